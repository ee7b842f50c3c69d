import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Device } from '@norv/shared/records/devices';
import { reservePort } from '../../tools/port.mjs';
import { isolatedEnv } from './environment.ts';
import { openSocket, type TestSocket } from './socket.ts';
import { withSourcePositions } from './source-positions.ts';

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
const START_LIMIT_MS = 100_000;

const BUILD_FOLDER = dirname(process.env.TEST_DAEMON ?? '');

/** The command line tool that was built with the daemon. */
export const COMMAND_LINE_TOOL = join(BUILD_FOLDER, 'norvd.cjs');

/** Returns the bundle of a program that tests start as a process of its own. `build.ts` lists them. */
export function testProcess(name: 'node' | 'sandbox'): string {
  return join(BUILD_FOLDER, `${name}.mjs`);
}

/** Returns the script of the daemon that was built for this test run, so that no test uses an old build. */
function builtForTests(): string[] {
  const { TEST_DAEMON } = process.env;
  return TEST_DAEMON ? [TEST_DAEMON] : ['--conditions=norv-source', '--import', 'tsx', 'server/src/main.ts'];
}

/**
 * The default settings of test daemons: no real model, no containers, no outside connections, and no work that starts
 * by itself.
 */
const QUIET = {
  NORV_RUNTIME: 'mock',
  NORV_COMPUTER: 'off',
  // A test that switches computers on must never adopt or stop the containers of this machine's own Docker.
  NORV_DOCKER_BIN: '/nonexistent/docker',
  NORV_NOSTR: 'off',
  NORV_PUSH: 'off',
  NORV_HEARTBEAT: 'off',
};

/**
 * The header that a proxy adds. Without it, every request from this machine counts as the owner's, whatever token it
 * has.
 */
export const FROM_OUTSIDE = { 'x-forwarded-for': '203.0.113.7' };

/** The environment of a daemon whose agents answer through the stand-in for the Claude command line. */
export const WITH_COMMAND_LINE = {
  NORV_RUNTIME: 'claude',
  NORV_CLAUDE_BIN: join(import.meta.dirname, '../fakes/claude.mjs'),
  CLAUDE_CODE_OAUTH_TOKEN: 'token',
};

export interface StartOptions {
  /** Added to `isolatedEnv` and `QUIET`, and overrides both. */
  env?: Record<string, string>;
  /**
   * A data folder that is kept when this daemon ends, to start a second one on it. By default the daemon gets its
   * own.
   */
  dataDir?: string;
  /** Node's arguments; the bench starts the built daemon. */
  args?: string[];
  /** A command that executes Node, to give it other limits or rights or its own process group. */
  through?: string[];
  /** Called with the daemon's process before it answers requests. */
  spawned?: (child: ChildProcess) => void;
  /** The pause between two checks of whether the daemon answers. */
  pollMs?: number;
  /** How long the start may take. */
  limitMs?: number;
}

interface Answer<T> {
  status: number;
  headers: Headers;
  body: T;
}

/** Sends requests to the daemon as one person or device. */
export interface Caller {
  /** Calls a route; a body is sent as JSON, and an answer that is JSON comes back read. */
  api<T = unknown>(
    method: string,
    path: string,
    body?: unknown,
    headers?: Record<string, string>,
  ): Promise<Answer<T>>;
  socket(path?: string, headers?: Record<string, string>): Promise<TestSocket>;
}

/** A device that is paired with a daemon. Its requests count as its person's. */
export interface TestDevice extends Caller {
  device: Device;
  token: string;
}

/** A daemon in its own process. Daemons that a test leaves running are stopped after the test file. */
export interface TestDaemon extends Caller {
  url: string;
  dataDir: string;
  process: ChildProcess;
  /** The time from the start of the process to its first answer. */
  startMs: number;
  /** Returns everything that the daemon has printed so far. */
  log(): string;
  /** Returns the warnings and errors that it has printed. */
  complaints(): string;
  /** Redeems an invitation as a phone, or as another device. Throws when it isn't let in at once. */
  pair(
    invitation: { secret?: string; code?: string },
    device?: { deviceName: string; platform?: string },
  ): Promise<TestDevice>;
  /** Ends the daemon and waits for its end. Returns the exit code, or null when the signal ended it. */
  kill(signal?: NodeJS.Signals): Promise<number | null>;
}

const running = new Set<{ daemon: TestDaemon; cleanUp: () => Promise<void> }>();

export async function startDaemon(options: StartOptions = {}): Promise<TestDaemon> {
  const claim = await reservePort();
  const dataDir = options.dataDir ?? (await mkdtemp(join(tmpdir(), 'norv-test-')));
  const home = await mkdtemp(join(tmpdir(), 'norv-home-'));
  const begun = performance.now();
  const [program = '', ...args] = [
    ...(options.through ?? []),
    process.execPath,
    ...(options.args ?? builtForTests()),
  ];
  const child = spawn(program, args, {
    cwd: ROOT,
    env: {
      ...isolatedEnv(home),
      ...QUIET,
      NORV_ROOT: ROOT,
      NORV_HOST: '127.0.0.1',
      NORV_PORT: String(claim.port),
      NORV_DATA_DIR: dataDir,
      ...options.env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let log = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      log += text;
    });
  }
  let complaints = '';
  child.stderr.on('data', (text: string) => {
    complaints += text;
  });
  const exited = once(child, 'exit');
  options.spawned?.(child);

  const host = options.env?.NORV_HOST ?? '127.0.0.1';
  const url = `http://${host.includes(':') ? `[${host}]` : host}:${options.env?.NORV_PORT ?? claim.port}`;
  const daemon: TestDaemon = {
    url,
    dataDir,
    process: child,
    startMs: Number.NaN,
    log: () => log,
    complaints: () => complaints,
    ...callerAt(url),
    async pair({ secret, code }, other) {
      const values = { secret, code, platform: 'ios', deviceName: 'Handy', ...other };
      const { status, body } = await daemon.api<{ device: Device; token: string }>(
        'POST',
        '/api/devices/pair',
        values,
      );
      if (status !== 200) throw new Error(`Not paired (${status}): ${JSON.stringify(body)}`);
      return { ...body, ...callerAt(url, { ...FROM_OUTSIDE, authorization: `Bearer ${body.token}` }) };
    },
    async kill(signal = 'SIGTERM') {
      child.kill(signal);
      await exited;
      return child.exitCode;
    },
  };
  running.add({
    daemon,
    async cleanUp() {
      await daemon.kill('SIGKILL');
      claim.release();
      // A command line may still write there for a moment after its daemon has ended.
      await rm(home, { recursive: true, force: true, maxRetries: 10 });
      if (!options.dataDir) await rm(dataDir, { recursive: true, force: true, maxRetries: 10 });
    },
  });
  // With a given port, another program may answer there. So also wait for the daemon's own line in the log.
  await answering(daemon, () => !options.env?.NORV_PORT || log.includes('läuft auf'), options);
  daemon.startMs = performance.now() - begun;
  return daemon;
}

/** Stops all daemons that this process started and removes their data. */
export async function stopDaemons(): Promise<void> {
  const left = [...running];
  running.clear();
  await Promise.all(left.map(({ cleanUp }) => cleanUp()));
}

export function runningDaemons(): TestDaemon[] {
  return [...running].map(({ daemon }) => daemon);
}

// Kill the daemons when the test run is interrupted.
process.on('exit', () => {
  for (const { daemon } of running) daemon.process.kill('SIGKILL');
});

async function answering(
  daemon: TestDaemon,
  listens: () => boolean,
  { pollMs = 10, limitMs = START_LIMIT_MS }: StartOptions,
): Promise<void> {
  const limit = Date.now() + limitMs;
  while (daemon.process.exitCode === null && daemon.process.signalCode === null && Date.now() < limit) {
    const answer = await fetch(`${daemon.url}/api/health`).catch(() => null);
    if (answer?.ok && listens()) return;
    await wait(pollMs);
  }
  const { exitCode } = daemon.process;
  throw new Error(
    `The daemon did not come up (exit code ${exitCode}). It printed:\n${withSourcePositions(daemon.log())}`,
  );
}

/** Returns a caller that sends these headers with every request. */
export function callerAt(url: string, own: Record<string, string> = {}): Caller {
  return {
    api: (method, path, body, headers) => callApi(url + path, method, body, { ...own, ...headers }),
    socket: (path = '/ws', headers = {}) =>
      openSocket(url.replace('http', 'ws') + path, { ...own, ...headers }),
  };
}

async function callApi<T>(
  url: string,
  method: string,
  body: unknown,
  headers: Record<string, string> = {},
): Promise<Answer<T>> {
  const response = await fetch(url, {
    method,
    headers: { ...(body === undefined ? {} : { 'content-type': 'application/json' }), ...headers },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  const text = await response.text();
  const json = response.headers.get('content-type')?.startsWith('application/json');
  return { status: response.status, headers: response.headers, body: json ? JSON.parse(text) : text };
}
