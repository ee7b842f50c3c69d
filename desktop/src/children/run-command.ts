import { execFile } from 'node:child_process';
import { errorText } from '@norv/shared/errors';

export interface CommandResult {
  /** 0 for success; 1 also when the command could not run, took too long or printed too much. */
  code: number;
  out: string;
  /** The command's error output, or else the reason why it failed. */
  err: string;
}

export interface CommandOptions {
  timeoutMs?: number;
  env?: NodeJS.ProcessEnv;
  cwd?: string;
  /** Ends the command. */
  signal?: AbortSignal;
}

const OUTPUT_MAX_BYTES = 16 * 1024 * 1024;

/** Runs an outside command without a shell. Never rejects. */
export function runCommand(
  command: string,
  args: readonly string[],
  { timeoutMs = 120_000, env = process.env, cwd, signal }: CommandOptions = {},
): Promise<CommandResult> {
  return new Promise((resolve) => {
    const options = {
      timeout: timeoutMs,
      env,
      cwd,
      signal,
      maxBuffer: OUTPUT_MAX_BYTES,
      encoding: 'utf8',
      windowsHide: true,
    } as const;
    const child = execFile(command, args, options, (error, out, err) => {
      const code = error ? (typeof error.code === 'number' && error.code) || 1 : 0;
      resolve({ code, out, err: err || (error ? errorText(error) : '') });
    });
    // Close the input, so that a command that asks a question does not wait forever.
    child.stdin?.on('error', () => {}).end();
  });
}
