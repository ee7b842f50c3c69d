/** An in-memory Docker and a manager that uses it, for tests of order and race conditions. */

import { EventEmitter } from 'node:events';
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import type { ServerEvent } from '@norv/shared/events';
import { onTestFinished } from 'vitest';
import { keyFolder } from '../keys.ts';
import type { DockerTarget, TargetProcess } from './docker.ts';
import { ensureImage } from './image.ts';
import { ComputerManager } from './index.ts';
import type { ComputerConfig, RuntimeState } from './types.ts';

/**
 * The record that `run -d` creates. `start`, `stop` and `exec` change it in place, so a reference
 * that a test holds stays current until `rm`.
 */
export interface MemoryContainer {
  image: string;
  labels: Record<string, string>;
  env: string[];
  /** The values of the `-v` arguments. */
  mounts: string[];
  running: boolean;
  /**
   * True after `run -d` and `start`. `stop` leaves it unchanged, so a look-up must check `running`
   * as well.
   */
  browserOpen: boolean;
  /** The published port of the remote control, which changes at every start. The live view has the next number. */
  port: number;
}

export class MemoryDocker implements DockerTarget {
  /**
   * A test can set this to false to pose as a node; `computerExecution`, for example, then passes
   * the run folder to a script instead of using `-w`.
   */
  local = true;
  readonly containers = new Map<string, MemoryContainer>();
  readonly volumes = new Set<string>();
  /**
   * While this is false, `image` commands other than `rm` fail. `build` and `pull` set it to true.
   */
  hasImage = true;
  /** The versions of the computer image besides the current one, the newest first. */
  olderImages: string[] = [];
  /** All commands so far, with their arguments joined by spaces. */
  readonly calls: string[] = [];
  /**
   * Keyed by the RegExp object, not its source: two equal literals are two hooks, while the same
   * object replaces its earlier hook. Patterns should not have the `g` flag, with which `test`
   * remembers its position between calls.
   */
  readonly #hooks = new Map<RegExp, () => unknown>();
  #nextPort = 40_000;

  /**
   * Runs `hook` before each matching command. The command waits for the hook and fails if the hook fails. Returns a
   * function that removes the hook.
   */
  before(pattern: RegExp, hook: () => unknown): () => void {
    this.#hooks.set(pattern, hook);
    return () => this.#hooks.delete(pattern);
  }

  /**
   * The rejection is created only when a command matches, so an unused failure causes no unhandled
   * rejection. The failed command is still listed in `calls`, but changes nothing in the memory.
   */
  fail(pattern: RegExp, error: string | Error): () => void {
    return this.before(pattern, () => Promise.reject(typeof error === 'string' ? new Error(error) : error));
  }

  /** Makes matching commands wait for `release`. `reached` resolves at the first of them. */
  hold(pattern: RegExp): { reached: Promise<void>; release(): void } {
    // A promise's executor runs at once, so the real resolver has replaced this placeholder before
    // `hold` returns it.
    let release = () => {};
    const released = new Promise<void>((resolve) => {
      release = resolve;
    });
    const reached = new Promise<void>((resolve) => {
      // The hook stays registered after `release`. Later matches then get the settled promise and
      // pass without waiting.
      this.before(pattern, () => {
        resolve();
        return released;
      });
    });
    return { reached, release };
  }

  /**
   * Counts commands when they are issued, so those that failed or are still held are included.
   */
  count(pattern: RegExp): number {
    return this.calls.filter((call) => pattern.test(call)).length;
  }

  container(name: string): MemoryContainer {
    const container = this.containers.get(name);
    if (!container) throw new Error(`No such container: ${name}`);
    return container;
  }

  /**
   * Without an environment, `-e NAME` in a `run` stores an empty value.
   */
  exec(args: string[]): Promise<string> {
    return this.#call(args, {});
  }

  /**
   * The command is recorded before this returns, but `close` or `error` comes later, so the caller
   * has time to attach its listeners. It needs one for `error`, because an emitter throws if
   * nobody listens. The streams carry nothing, and `kill` has no effect.
   */
  start(args: string[], env: NodeJS.ProcessEnv): TargetProcess {
    const streams = { stdin: new PassThrough(), stdout: new PassThrough(), stderr: new PassThrough() };
    const client = Object.assign(new EventEmitter(), streams, { exitCode: null, kill: () => {} });
    this.#call(args, env).then(
      () => client.emit('close', 0),
      (error) => client.emit('error', error),
    );
    return client;
  }

  async hostPort(port: number): Promise<number> {
    return port;
  }

  /**
   * Records the command, waits for the hooks and then changes the memory. Nothing after the last
   * `await` yields, so no other command can interleave with the change itself.
   */
  async #call(args: string[], env: NodeJS.ProcessEnv): Promise<string> {
    const line = args.join(' ');
    this.calls.push(line);
    // Matching hooks run one after another in the order of registration. The first that rejects
    // ends the command here.
    for (const [pattern, hook] of this.#hooks) if (pattern.test(line)) await hook();
    // Yields even if no hook matches, so that callers never see an effect synchronously, just as
    // with a real process.
    await Promise.resolve();
    // Collects each argument that directly follows the option: `-v a:/a -v b:/b` gives `a:/a` and
    // `b:/b`. The form `--name=x` is not recognised.
    const values = (option: string) => args.filter((_, index) => args[index - 1] === option);
    // The last argument is the container for `inspect`, `start` and `stop`, but the image for
    // `run`.
    const name = args.at(-1) ?? '';
    const [format = ''] = values('--format');

    switch (args[0]) {
      case 'images':
        return this.olderImages.join('\n');
      case 'image':
        if (args[1] === 'rm') {
          // Stopped containers count as well, since they remain in the map until `rm`.
          if ([...this.containers.values()].some(({ image }) => image === name)) throw new Error('in use');
          this.olderImages = this.olderImages.filter((image) => image !== name);
          return '';
        }
        if (!this.hasImage) throw new Error('No such image');
        return 'sha256:1';
      case 'build':
      case 'pull':
        this.hasImage = true;
        break;
      case 'ps': {
        // Only the label's name is compared: `label=a=b` looks for `a` and ignores `b`. Stopped
        // containers are listed too.
        const label = values('--filter')[0]?.split('=')[1] ?? '';
        const listed = [...this.containers].filter(([, { labels }]) => label in labels);
        return listed.map(([listedName]) => this.#render(format, listedName)).join('\n');
      }
      case 'inspect':
        return this.#render(format, name);
      case 'run':
        // A `run` without `-d` leaves no record, only its entry in `calls`.
        if (args.includes('-d')) this.#create(name, values, env);
        break;
      case 'start':
        Object.assign(this.container(name), this.#started());
        break;
      case 'stop':
        this.container(name).running = false;
        break;
      case 'rm':
        // Skips the command and one flag, so `rm -f a b` deletes `a` and `b`. Unknown names are
        // ignored.
        for (const removed of args.slice(2)) this.containers.delete(removed);
        break;
      case 'exec':
        // Expects one flag before the container's name, which makes it the third argument. Other
        // `exec` commands succeed without looking at the container.
        if (name === 'norv-chrome') this.container(args[2] ?? '').browserOpen = true;
        break;
      case 'volume':
        if (args[1] === 'ls') return [...this.volumes].join('\n');
        if (args[1] === 'rm') this.volumes.delete(name);
        else if (!this.volumes.has(name)) throw new Error(`Error: No such volume: ${name}`);
    }
    return '';
  }

  #create(image: string, values: (option: string) => string[], env: NodeJS.ProcessEnv): void {
    const [name = ''] = values('--name');
    // A stopped container still holds its name. The check comes first, so that a refused `run`
    // adds no volumes.
    if (this.containers.has(name)) throw new Error(`The container name ${name} is already in use`);
    const mounts = values('-v');
    // A source without a leading slash is a named volume: `data:/home` adds `data`. Removing the
    // container keeps it.
    for (const mount of mounts) if (!mount.startsWith('/')) this.volumes.add(mount.split(':')[0] ?? '');
    this.containers.set(name, {
      image,
      labels: Object.fromEntries(values('--label').map((label) => label.split('='))),
      env: values('-e').map((entry) => (entry.includes('=') ? entry : `${entry}=${env[entry] ?? ''}`)),
      mounts,
      ...this.#started(),
    });
  }

  #started() {
    // Steps by two, because the live view takes the number after `port`. The first start gets
    // 40002 and 40003, the next one 40004 and 40005.
    this.#nextPort += 2;
    return { running: true, browserOpen: true, port: this.#nextPort };
  }

  #render(format: string, name: string): string {
    const { image, labels, env, running, port, ...container } = this.container(name);
    const mounts = container.mounts.map((mount) => {
      // For example, `/w/ada:/w/ada:ro` becomes a bind mount with `RW` false, and `data:/home` a
      // writable volume.
      const [source = '', Destination, mode] = mount.split(':');
      const origin = source.startsWith('/')
        ? { Type: 'bind', Source: source }
        : { Type: 'volume', Name: source };
      return { ...origin, Destination, RW: mode !== 'ro' };
    });
    // The replacement below fills in single fields and cannot run a loop, so this template is
    // answered separately.
    if (format.startsWith('{{range .Mounts}}'))
      return mounts.map(({ Destination }) => Destination).join('\n');
    const ports = { '9223/tcp': [{ HostPort: `${port}` }], '6080/tcp': [{ HostPort: `${port + 1}` }] };
    const known: Record<string, string> = {
      '.Names': name,
      '.Image': image,
      '.Config.Image': image,
      '.State': running ? 'running' : 'exited',
      '.State.Running': String(running),
      'json .Config.Env': JSON.stringify(env),
      'json .Mounts': JSON.stringify(mounts),
      'json .NetworkSettings.Ports': JSON.stringify(running ? ports : {}),
    };
    return format.replace(/\{\{(.*?)\}\}/g, (_, field: string) => {
      // A field that is not in the table is read as a label look-up, with the label's name between
      // the first quotes. An unknown label gives an empty string.
      return known[field] ?? labels[field.split('"')[1] ?? ''] ?? '';
    });
  }
}

export interface TestManager {
  manager: ComputerManager;
  docker: MemoryDocker;
  events: ServerEvent[];
  /** The temporary folder below which all mounted folders lie. */
  root: string;
  /** A new manager with the same Docker and settings, as after a restart of the daemon. */
  restarted(change?: Partial<ComputerConfig>): ComputerManager;
}

/** A manager on which `init` has not been called yet. Its browser look-ups ask the `MemoryDocker`. */
export function testManager(config: Partial<ComputerConfig> = {}): TestManager {
  const docker = new MemoryDocker();
  const events: ServerEvent[] = [];
  // Resolved, because the system's temporary folder can itself lie behind a link, as on macOS.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'norv-computers-')));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));

  class Manager extends ComputerManager {
    override async cdpOk({ cdpPort }: RuntimeState): Promise<boolean> {
      const all = [...docker.containers.values()];
      // Compares ports, not names. A restart changes the port, so a state that still has the old
      // one gets false.
      return all.some(({ port, running, browserOpen }) => port === cdpPort && running && browserOpen);
    }

    override async guardCdp(): Promise<void> {}
  }

  function create(change: Partial<ComputerConfig> = {}): ComputerManager {
    const defaults: ComputerConfig = {
      dockerBin: 'docker',
      target: docker,
      imageDir: join(root, 'image'),
      idleMs: 20 * 60_000,
      workDir: (key) => join(root, 'work', keyFolder(key)),
      outsideAnchors: () => [root],
    };
    // Later settings win: `change` over the test's `config`, and that over the defaults. All
    // managers of a test report to the same `events`.
    const manager = new Manager({ ...defaults, ...config, ...change }, (event) => events.push(event));
    // Applies to restarted managers too. `restarted` does not shut down the earlier manager, which
    // shares the Docker until the test ends.
    onTestFinished(() => manager.shutdown());
    return manager;
  }
  return { manager: create(), docker, events, root, restarted: create };
}

/** A manager that is available and whose image is prepared. The Docker's list of calls starts empty. */
export async function readyManager(config: Partial<ComputerConfig> = {}): Promise<TestManager> {
  const made = testManager(config);
  await made.manager.init();
  await ensureImage(made.manager);
  // Emptied in place, since `calls` is a readonly field. Tests can then rely on `calls[0]` being
  // their own first command.
  made.docker.calls.length = 0;
  return made;
}
