import { format } from 'node:util';

/** A line that can't be written is lost, as on a full disk or when its reader has left. Node would end the process. */
export function outliveLog(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

/**
 * Masks all that is logged from now on. Outside programs say in their errors what they were given, and logs are
 * copied, collected and sent around.
 */
export function maskLog(mask: (text: string) => string): void {
  for (const level of ['log', 'warn', 'error'] as const) {
    const write = console[level].bind(console);
    console[level] = (...parts: unknown[]) => write(masked(format(...parts)));
  }

  function masked(text: string): string {
    try {
      return mask(text);
    } catch {
      // The database has failed, and this line may be the one that tells.
      return text;
    }
  }
}
