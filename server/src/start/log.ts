import { format } from 'node:util';

/**
 * Ignores errors when writing to the log, for example on a full disk or after the log's reader has exited. Node would
 * otherwise end the process.
 */
export function ignoreLogErrors(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

/**
 * Masks vault values in everything that is logged from now on. Error messages of outside programs may contain the
 * values that these programs were given, and logs are often copied and sent to others.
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
      // Masking fails if the database does. Log the line anyway, because it may report that failure.
      return text;
    }
  }
}
