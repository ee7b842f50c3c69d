/** Runs docker commands for the manager, on this machine or on a node. */

import { execFile, spawn } from 'node:child_process';
import { childEnv } from '#base/processes/child-env.ts';
import type { RuntimeProcess } from '#runtime/adapter.ts';

/** The place where docker commands run. */
export interface DockerTarget {
  /** True for the daemon's own Docker, false for a node. */
  readonly local: boolean;
  /** Runs one command and returns its standard output. Rejects with docker's error text. */
  exec(args: string[], timeoutMs: number): Promise<string>;
  /**
   * Starts a command with streams. `env` is the whole environment of the docker client. A node synchronises the
   * folders in `folder` before and after the command, for the run `runId`.
   */
  start(
    args: string[],
    env: NodeJS.ProcessEnv,
    options?: { folder?: string[]; runId?: string | undefined },
  ): TargetProcess;
  /** Makes a port that a container published on the target reachable here, and returns the local port. */
  hostPort(port: number): Promise<number>;
  /** On a node: exchanges the changes in these folders while a command works in them. */
  sync?(folders: readonly string[]): Promise<void>;
  /** On a node: reads a file of a folder as the commands there see it. Null if there is no such regular file. */
  readFile?(folder: string, name: string): Promise<Buffer | null>;
}

/** A running docker client. Killing it does not end the process inside the container. */
export type TargetProcess = Omit<RuntimeProcess, 'cancel'> & {
  kill(signal?: NodeJS.Signals): unknown;
  /** On a node: ends the command if its folders are still on their way. False once the command has started. */
  endBeforeStart?(): boolean;
};

/** The time limit of a docker call that names none. */
export const DOCKER_MS = 15_000;
/** The time limit for starting, stopping and removing containers and volumes. */
export const SLOW_DOCKER_MS = 30_000;

/**
 * The time limit of `docker stop` in seconds. The image needs up to 14 s to close the browser, which only then saves
 * its logins.
 */
const STOP_SECONDS = '15';

const OUTPUT_MAX_BYTES = 20 * 1024 * 1024;

/** A failed command of the local docker. The message is the last two lines of its error output. */
export class DockerError extends Error {
  readonly stderr: string;
  /** Null if the command could not start or was killed. */
  readonly exitCode: number | null;
  readonly timedOut: boolean;

  constructor(message: string, details: { stderr: string; exitCode: number | null; timedOut: boolean }) {
    super(message);
    this.stderr = details.stderr;
    this.exitCode = details.exitCode;
    this.timedOut = details.timedOut;
  }
}

/** This machine's Docker. Commands run in `/`, because the daemon's working folder may belong to an agent. */
export function localTarget(dockerBin: string): DockerTarget {
  return {
    local: true,
    exec: (args, timeout) =>
      new Promise((resolve, reject) => {
        // Use SIGKILL, because `docker run` forwards other signals to its container and keeps waiting.
        const limits = { timeout, killSignal: 'SIGKILL', maxBuffer: OUTPUT_MAX_BYTES } as const;
        execFile(dockerBin, args, { cwd: '/', env: childEnv(), ...limits }, (error, stdout, stderr) => {
          if (!error) return resolve(stdout);
          const exitCode = typeof error.code === 'number' ? error.code : null;
          const timedOut = error.killed === true;
          const fallback = timedOut ? noAnswer(args) : error.message;
          reject(new DockerError(lastLines(stderr.trim() || fallback), { stderr, exitCode, timedOut }));
        });
      }),
    start(args, env) {
      const child = spawn(dockerBin, args, { cwd: '/', env, stdio: ['pipe', 'pipe', 'pipe'] });
      // Ignore write errors. The `close` event reports that the process has ended.
      child.stdin.on('error', () => {});
      return child;
    },
    hostPort: async (port) => port,
  };
}

/** Runs a command whose secrets travel in the client's environment (`-e NAME`), so that no process list shows them. */
export function dockerWithEnv(
  target: DockerTarget,
  args: string[],
  extra: Record<string, string>,
  timeoutMs: number,
): Promise<string> {
  return new Promise((resolve, reject) => {
    const client = target.start(args, target.local ? { ...childEnv(), ...extra } : extra);
    const stdout: Buffer[] = [];
    const stderr: Buffer[] = [];
    const timer = setTimeout(() => {
      reject(new Error(noAnswer(args)));
      client.kill('SIGKILL');
    }, timeoutMs);
    client.stdout.on('data', (chunk: Buffer) => stdout.push(chunk));
    client.stderr.on('data', (chunk: Buffer) => stderr.push(chunk));
    client.on('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
    client.on('close', (code) => {
      clearTimeout(timer);
      if (code === 0) return resolve(Buffer.concat(stdout).toString());
      reject(new Error(lastLines(Buffer.concat(stderr).toString()) || `docker ${args[0]}: Exit ${code}`));
    });
    client.stdin.end();
  });
}

/** Stops a container normally. Never fails, because the container may already be stopped or gone. */
export async function stopContainer(target: DockerTarget, name: string): Promise<void> {
  await target.exec(['stop', '-t', STOP_SECONDS, name], SLOW_DOCKER_MS).catch(() => {});
}

/** Stops a container first, so that its browser saves cookies and session, and then removes it. */
export async function removeContainer(target: DockerTarget, name: string): Promise<void> {
  await stopContainer(target, name);
  await target.exec(['rm', '-f', name], SLOW_DOCKER_MS);
}

/** Removes a container without stopping it first. Never fails. */
export async function killContainer(
  target: DockerTarget,
  name: string,
  timeoutMs = SLOW_DOCKER_MS,
): Promise<void> {
  await target.exec(['rm', '-f', name], timeoutMs).catch(() => {});
}

export async function removeVolume(target: DockerTarget, name: string): Promise<void> {
  await target.exec(['volume', 'rm', '-f', name], SLOW_DOCKER_MS);
}

/** Inspects a container and returns one value per template. */
export async function inspect(target: DockerTarget, name: string, templates: string[]): Promise<string[]> {
  const output = await target.exec(['inspect', '--format', templates.join('\t'), name], DOCKER_MS);
  return output.split('\t').map((value) => value.trim());
}

/** Lists the containers with a label, running or not, as one row of values each. */
export async function listContainers(
  target: DockerTarget,
  label: string,
  templates: string[],
): Promise<string[][]> {
  const args = ['ps', '-a', '--filter', `label=${label}`, '--format', templates.join('\t')];
  const lines = (await target.exec(args, DOCKER_MS)).split('\n').filter((line) => line.trim() !== '');
  return lines.map((line) => line.split('\t').map((value) => value.trim()));
}

function noAnswer(args: string[]): string {
  return `docker ${args[0]}: keine Antwort`;
}

function lastLines(text: string): string {
  return text.trim().split('\n').slice(-2).join(' ');
}
