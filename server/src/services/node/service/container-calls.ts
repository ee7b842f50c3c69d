import type { ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { errorText } from '@norv/shared/errors';
import {
  Denied,
  type DockerChannel,
  type Guarded,
  guardDocker,
  mirrorBind,
  startEnv,
} from '../guard/index.ts';
import type { HubMessage } from '../messages.ts';
import type { NodeDocker } from './docker.ts';
import type { HubFolder } from './hub-folder.ts';
import type { Log } from './log.ts';
import type { HubSession } from './session.ts';
import type { StartChecks } from './start-checks.ts';

export type DockerCall = Extract<HubMessage, { t: 'docker' }>;
export type ProcessStart = Extract<HubMessage, { t: 'start' }>;
export type ProcessInput = Extract<HubMessage, { t: 'in' | 'signal' }> | { t: 'in-end'; id: string };

const CALL_MS = 60_000;
const CALL_MAX_MS = 30 * 60_000;
/** The exit code of a command that was refused. */
const REFUSED_EXIT = 126;
/**
 * The signals that the hub may send. SIGSTOP is not among them, because a stopped process would block the checks and
 * the shutdown.
 */
const SIGNALS: ReadonlyMap<unknown, NodeJS.Signals> = new Map(
  (['SIGINT', 'SIGTERM', 'SIGKILL', 'SIGHUP'] as const).map((signal) => [signal, signal]),
);

export interface ContainerServices {
  /** The node's image. The hub may use no other. */
  image: string;
  docker: NodeDocker;
  hubFolder: HubFolder;
  checks: StartChecks;
  log: Log;
  /** Called after docker was asked to start a container in the background. */
  onContainerStart(): void;
  /** Tells the hub if Docker has come or gone. */
  checkDocker(): Promise<void>;
}

/** Runs the docker calls of one connection. They end when the connection ends. */
export class ContainerCalls {
  readonly #services: ContainerServices;
  readonly #session: HubSession;
  readonly #processes = new Map<string, ChildProcess>();
  /** Input that arrived for processes that have not started yet. */
  readonly #waiting = new Map<string, ProcessInput[]>();

  constructor(services: ContainerServices, session: HubSession) {
    this.#services = services;
    this.#session = session;
    session.closed.addEventListener('abort', () => {
      this.#waiting.clear();
      for (const process of this.#processes.values()) process.kill('SIGTERM');
    });
  }

  /** Runs a command and returns its output. Resolves with null if the connection ends before the command starts. */
  async run(call: DockerCall): Promise<{ out: string } | null> {
    try {
      return await this.#run(call);
    } catch (error) {
      // A call also fails when Docker has quit. The hub has to know that before it looks for another place.
      await this.#services.checkDocker();
      throw error;
    }
  }

  async #run({ args, timeout }: DockerCall): Promise<{ out: string } | null> {
    const { docker, hubFolder, checks } = this.#services;
    await hubFolder.settled();
    if (!this.#session.isOpen) return null;
    const call = this.#guard('docker', args);
    const release = await checks.admit(call);
    try {
      if (!this.#session.isOpen) return null;
      await checks.prepare(call, hubFolder.mirror);
      if (!this.#session.isOpen) return null;
      const running = docker.run(call.args, Math.min(timeout ?? CALL_MS, CALL_MAX_MS));
      const hasStarted = await running.then(
        () => true,
        () => false,
      );
      const reason = await this.#afterStart(call, hasStarted);
      if (reason !== null) throw new Denied(reason);
      return { out: await running };
    } finally {
      release();
    }
  }

  /** Starts a process with streams. From now on, its input is accepted. */
  start(message: ProcessStart): void {
    const { id } = message;
    // Ignore a repeated id, because the first process could no longer be ended.
    if (this.#waiting.has(id) || this.#processes.has(id)) return;
    this.#waiting.set(id, []);
    void this.#start(message);
  }

  input(message: ProcessInput): void {
    const { id } = message;
    const queue = this.#waiting.get(id);
    if (queue) {
      queue.push(message);
      return;
    }
    const process = this.#processes.get(id);
    if (message.t === 'in') process?.stdin?.write(message.bytes);
    else if (message.t === 'in-end') process?.stdin?.end();
    else {
      const signal = SIGNALS.get(message.sig);
      if (signal) process?.kill(signal);
    }
  }

  async #start(message: ProcessStart): Promise<void> {
    const { id, args } = message;
    const { hubFolder, checks, checkDocker, log } = this.#services;
    let release = () => {};
    try {
      await hubFolder.settled();
      if (!this.#waiting.has(id)) return;
      const call = this.#guard('start', args);
      release = await checks.admit(call);
      if (!this.#waiting.has(id)) return;
      await checks.prepare(call, hubFolder.mirror);
      if (!this.#waiting.has(id)) return;
      const code = await this.#runProcess(message, call);
      // A process also fails when Docker quits. The hub has to know that before it judges the run.
      if (code !== 0) await checkDocker();
      const reason = await this.#afterStart(call, code === 0);
      if (reason !== null && code === 0) throw new Denied(reason);
      if (reason !== null) log(new Denied(reason).message);
      this.#session.send({ t: 'end', id, code });
    } catch (error) {
      await checkDocker();
      if (error instanceof Denied) log(error.message);
      this.#session.send({ t: 'out', id, stream: 'stderr' }, Buffer.from(`${errorText(error)}\n`));
      this.#session.send({ t: 'end', id, code: REFUSED_EXIT });
    } finally {
      this.#waiting.delete(id);
      release();
    }
  }

  /** Resolves with the exit code, or with null if a signal ended the process. */
  async #runProcess({ id, env }: ProcessStart, call: Guarded): Promise<number | null> {
    const child = this.#services.docker.spawn(call.args, startEnv(call.envNames, env));
    this.#processes.set(id, child);
    // The process may exit while the hub is still sending input.
    child.stdin.on('error', () => {});
    this.#forward(id, 'stdout', child.stdout);
    this.#forward(id, 'stderr', child.stderr);
    child.on('error', (error) => {
      this.#session.send({ t: 'out', id, stream: 'stderr' }, Buffer.from(`${error.message}\n`));
    });
    const ended = new Promise<number | null>((resolve) => child.on('close', resolve));
    const queue = this.#waiting.get(id) ?? [];
    this.#waiting.delete(id);
    for (const message of queue) this.input(message);
    const code = await ended;
    this.#processes.delete(id);
    return code;
  }

  async #afterStart(call: Guarded, hasStarted: boolean): Promise<string | null> {
    if (call.targets.length === 0) return null;
    const { checks, hubFolder, onContainerStart } = this.#services;
    onContainerStart();
    return await checks.afterStart(call, hasStarted, hubFolder.mirror);
  }

  #forward(id: string, stream: 'stdout' | 'stderr', output: Readable): void {
    output.on('data', async (bytes: Buffer) => {
      this.#session.send({ t: 'out', id, stream }, bytes);
      if (!this.#session.isBusy()) return;
      output.pause();
      await this.#session.drained();
      output.resume();
    });
  }

  #guard(channel: DockerChannel, args: readonly string[]): Guarded {
    const { image, hubFolder } = this.#services;
    return guardDocker(channel, args, { image, bind: (folder) => mirrorBind(hubFolder.mirror, folder) });
  }
}
