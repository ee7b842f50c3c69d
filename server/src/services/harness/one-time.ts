import type { RuntimeProcess } from '#runtime/adapter.ts';

/** The exit code of a process that gets no input; fails when it couldn't start. */
export function closed(process: RuntimeProcess): Promise<number | null> {
  // One that has gone already doesn't take the end of its input.
  process.stdin.on('error', () => {});
  process.stdin.end();
  return new Promise((resolve, reject) => {
    process.on('close', resolve);
    process.on('error', reject);
  });
}

/** Everything that a process puts out until its end. It gets this long, and is gone when it takes longer. */
export async function outputOf(process: RuntimeProcess, limitMs: number): Promise<string> {
  const end = closed(process);
  let output = '';
  for (const stream of [process.stdout, process.stderr]) {
    stream.setEncoding('utf8').on('data', (chunk: string) => {
      output += chunk;
    });
  }
  let limit: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    limit = setTimeout(() => {
      process.cancel();
      reject(new Error('Zeitüberschreitung'));
    }, limitMs);
  });
  try {
    await Promise.race([end, late]);
    return output;
  } finally {
    clearTimeout(limit);
  }
}
