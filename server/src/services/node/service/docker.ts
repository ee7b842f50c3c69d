import { type ChildProcessWithoutNullStreams, execFile, spawn } from 'node:child_process';
import { errorText } from '@norv/shared/errors';

const ASK_MS = 10_000;
/** The time limit for removing containers and volumes. */
export const REMOVE_MS = 30_000;
const OUTPUT_MAX_BYTES = 20 * 1024 * 1024;
/** The node's own variables that docker gets. Nothing else of its environment reaches docker or the hub. */
const VARIABLES = ['PATH', 'HOME', 'DOCKER_HOST', 'DOCKER_CONTEXT', 'DOCKER_CONFIG'];
const UNKNOWN_OBJECT = /no such (?:object|container|volume)/i;

/** The answer to a question of the node's own. `missing`: docker does not know the container or volume. */
export type DockerAnswer = { state: 'ok'; out: string } | { state: 'missing' | 'failed' };

/** The node's docker command. It always runs in `/`, with few variables. */
export class NodeDocker {
  readonly #bin: string;

  constructor(bin: string) {
    this.#bin = bin;
  }

  /** Rejects with the end of docker's error output, or when the time is up. */
  run(args: readonly string[], timeout: number): Promise<string> {
    return new Promise((resolve, reject) => {
      // `docker run --rm` would pass a softer signal on to its container and keep waiting.
      const options = { timeout, killSignal: 'SIGKILL', maxBuffer: OUTPUT_MAX_BYTES } as const;
      execFile(this.#bin, args, { cwd: '/', env: dockerEnv(), ...options }, (error, stdout, stderr) => {
        if (error) reject(new Error(lastLines(stderr) || errorText(error)));
        else resolve(stdout);
      });
    });
  }

  /** Never rejects. */
  async ask(args: readonly string[], timeout: number = ASK_MS): Promise<DockerAnswer> {
    try {
      return { state: 'ok', out: await this.run(args, timeout) };
    } catch (error) {
      return { state: UNKNOWN_OBJECT.test(errorText(error)) ? 'missing' : 'failed' };
    }
  }

  /** Starts a process with streams. The node's own variables override `env`. */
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
