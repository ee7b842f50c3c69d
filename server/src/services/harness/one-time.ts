import type { RuntimeProcess } from '#runtime/adapter.ts';

/** Closes the process's input and waits for its exit code. Rejects if the process could not be started. */
export function waitForExit(process: RuntimeProcess): Promise<number | null> {
  // Closing the input of a process that has already ended raises an error.
  process.stdin.on('error', () => {});
  process.stdin.end();
  return new Promise((resolve, reject) => {
    process.on('close', resolve);
    process.on('error', reject);
  });
}

/** Collects the output of a process until its end. After `limitMs` it cancels the process and rejects. */
export async function collectOutput(process: RuntimeProcess, limitMs: number): Promise<string> {
  const end = waitForExit(process);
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
