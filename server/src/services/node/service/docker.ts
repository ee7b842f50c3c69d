import { type ChildProcessWithoutNullStreams, execFile, spawn } from 'node:child_process';
import { errorText } from '@norv/shared/errors';

const ASK_MS = 10_000;
/** The time limit for removing containers and volumes. */
export const REMOVE_MS = 30_000;
const OUTPUT_MAX_BYTES = 20 * 1024 * 1024;
/** The variables of the node's environment that docker gets. Docker and the hub get no others. */
const VARIABLES = ['PATH', 'HOME', 'DOCKER_HOST', 'DOCKER_CONTEXT', 'DOCKER_CONFIG'];
const UNKNOWN_OBJECT = /no such (?:object|container|volume)/i;

/** The answer to one of the node's own questions. `missing` means that docker does not know the container or volume. */
export type DockerAnswer = { state: 'ok'; out: string } | { state: 'missing' | 'failed' };

/** Runs docker commands on the node, always in `/` and with few environment variables. */
export class NodeDocker {
  readonly #bin: string;

  constructor(bin: string) {
    this.#bin = bin;
  }

  /** Runs a command and returns its output. Rejects with the end of docker's error output, or at the time limit. */
  run(args: readonly string[], timeout: number): Promise<string> {
    return new Promise((resolve, reject) => {
      // Use SIGKILL, because `docker run --rm` would pass another signal on to its container and keep waiting.
      const options = { timeout, killSignal: 'SIGKILL', maxBuffer: OUTPUT_MAX_BYTES } as const;
      execFile(this.#bin, args, { cwd: '/', env: dockerEnv(), ...options }, (error, stdout, stderr) => {
        if (error) reject(new Error(lastLines(stderr) || errorText(error)));
        else resolve(stdout);
      });
    });
  }

  /** Runs a command and returns the answer. Never rejects. */
  async ask(args: readonly string[], timeout: number = ASK_MS): Promise<DockerAnswer> {
    try {
      return { state: 'ok', out: await this.run(args, timeout) };
    } catch (error) {
      return { state: UNKNOWN_OBJECT.test(errorText(error)) ? 'missing' : 'failed' };
    }
  }

  /** Starts a process with streams. Variables in `env` cannot override the node's own. */
  spawn(args: readonly string[], env: Record<string, string>): ChildProcessWithoutNullStreams {
    return spawn(this.#bin, args, { cwd: '/', env: { ...env, ...dockerEnv() } });
  }
}

function dockerEnv(): Record<string, string> {
  return Object.fromEntries(
    VARIABLES.flatMap((name) => {
      const value = process.env[name];
      return value === undefined ? [] : [[name, value]];
    }),
  );
}

function lastLines(text: string): string {
  return text
    .trim()
    .split('\n')
    .slice(-2)
    .map((line) => line.trim())
    .join(' ');
}
