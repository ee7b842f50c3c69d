/**
 * A box in which the command line tool may do everything. It has this machine's files, but what it changes in /etc,
 * /opt, /usr/local, /var/lib and /run stays in the box, and so do its processes and its network, which has only a
 * loopback with Docker's usual bridge address. First on its PATH stand small programs that log their calls
 * (`test/fakes/outside-program.ts`), so no service or firewall of this machine is ever touched.
 *
 * Keep in mind:
 * - `giveDocker` (`docker.ts`) replaces the stand-in `docker` by the real Compose on podman.
 *   `tools/deployment-programs.mjs` fetches Caddy and Compose.
 * - `test/fakes/macos.mjs` makes the tool take the box for a Mac.
 * - `bootMachine` (`machine.ts`) boots a new Debian with systemd and without Node, on which `release.test.ts` installs
 *   and updates real release packages.
 */

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, onTestFinished } from 'vitest';
import { deploymentProgramsFetched } from '../../tools/deployment-programs.mjs';
import { isolatedEnv } from '../daemon/environment.ts';
import { type Answer, CALLS, loggedCalls, OUTSIDE_PROGRAM, writeAnswers } from '../fakes/outside-program.ts';
import { hasPrograms, met } from '../programs.ts';

const PROGRAMS = [
  'docker',
  'systemctl',
  'systemd-run',
  'journalctl',
  'ufw',
  'tailscale',
  'launchctl',
  'apt-get',
  'dpkg-reconfigure',
  'sshd',
  'sw_vers',
  'open',
];
/** The folder with the built command line tool. `test/daemon/build.ts` puts it beside the daemon. */
const TOOL_FOLDER = dirname(process.env.TEST_DAEMON ?? '');
/** Prints the answer to one request. The arguments are its address and its options. */
const ASK = `
  const [url, text] = process.argv.slice(1);
  const { body, ...options } = JSON.parse(text);
  // Pass the parts of the address separately, because node:http would normalise the path of a whole URL.
  const { hostname, port, origin } = new URL(url);
  const request = require('http').request({ hostname, port, path: url.slice(origin.length), ...options });
  request.on('response', async (response) => {
    let body = '';
    for await (const piece of response) body += piece;
    console.log(JSON.stringify({ status: response.statusCode, body }));
  });
  request.on('error', (error) => console.error(error));
  request.end(body);
`;
const QUIET = {
  NORV_RUNTIME: 'mock',
  NORV_COMPUTER: 'off',
  NORV_NOSTR: 'off',
  NORV_PUSH: 'off',
  NORV_HEARTBEAT: 'off',
};
const OVERLAYS = ['/etc', '/opt', '/usr/local', '/var/lib', '/run'];
/** Any user that is not root. */
const OTHER_USER = 1000;

export interface Result {
  code: number | null;
  out: string;
  err: string;
}

interface Reply {
  status: number;
  body: string;
}

interface RunningDaemon {
  /** Ends the daemon as Ctrl-C does, and waits for its end. */
  stop(): Promise<void>;
}

interface CommandOptions {
  env?: Record<string, string>;
  /** Runs the command without root's rights. */
  asUser?: boolean;
  input?: string;
}

export interface Box {
  /** The built tool, for programs that start it themselves. */
  tool: string;
  /** The home folder, the same path inside and outside. Its content is visible only through the box. */
  home: string;
  /** A shell pattern for the folders with all that the box has changed in `OVERLAYS`, and nothing of this machine. */
  changed: string;
  /** Runs the tool and waits for its end. */
  norvd(args: string[], options?: CommandOptions): Promise<Result>;
  /** Runs any program. */
  run(command: string[], options?: CommandOptions): Promise<Result>;
  /** Starts a program that keeps running. It ends with the box. */
  start(command: string[], options?: CommandOptions): ChildProcess;
  /** Sends a request inside the box, with the address exactly as given. */
  ask(
    url: string,
    options?: { method?: string; headers?: Record<string, string>; body?: string },
  ): Promise<Reply>;
  /**
   * Starts the daemon as a service would, without models, containers or a relay, and waits until it answers. It ends with
   * the test at the latest, so that a failed one does not leave it to the next.
   */
  startDaemon(env?: Record<string, string>): Promise<RunningDaemon>;
  /** The path under which this process reaches a file of the box. */
  path(file: string): string;
  read(file: string): string;
  write(file: string, text: string, mode?: number): void;
  exists(file: string): boolean;
  /** Sets how the stand-ins answer from now on. The first matching row counts. */
  answer(answers: Answer[]): void;
  /** Returns the calls of the stand-ins since the last `calls()`, each as one line. */
  calls(): string[];
  /** Returns the environment of the last matching call since the last `calls()`. */
  envOf(pattern: RegExp): Record<string, string>;
}

/** Whether this machine can run boxes: they need root. */
export function canBox(): boolean {
  return (
    hasPrograms('unshare', 'ip', 'setpriv') &&
    met(process.getuid?.() === 0, 'tests of the command line need root')
  );
}

/** Whether the real Caddy and Docker Compose are here. */
export function hasDeploymentPrograms(): boolean {
  return met(
    deploymentProgramsFetched(),
    '`node tools/prepare.mjs test` as root fetches Caddy and Docker Compose',
  );
}

const open = new Set<() => Promise<void>>();

afterAll(async () => {
  for (const close of open) await close();
});

/** Opens a box, which is removed after the test file. */
export async function openBox(): Promise<Box> {
  // Let the box's other user run the tool, too.
  chmodSync(TOOL_FOLDER, 0o755);
  const home = mkdtempSync(join(tmpdir(), 'norv-box-'));
  const setUp = [
    'set -e',
    `mount -t tmpfs -o mode=755,size=20g box ${home}`,
    ...OVERLAYS.flatMap((folder, index) => {
      const [upper, work] = [`${home}/.upper-${index}`, `${home}/.work-${index}`];
      return [
        `mkdir ${upper} ${work}`,
        `chmod --reference=${folder} ${upper}`,
        `mount -t overlay -o lowerdir=${folder},upperdir=${upper},workdir=${work} box ${folder}`,
      ];
    }),
    'ip link set lo up',
    'ip address add 172.17.0.1/32 dev lo',
    `mkdir ${home}/bin`,
    `for name in ${PROGRAMS.join(' ')}; do ln -s ${OUTSIDE_PROGRAM} ${home}/bin/$name; done`,
    // Let every user write to the log of calls.
    `install -m 666 /dev/null ${home}/${CALLS}`,
    'echo ready',
    'exec sleep infinity',
  ].join('\n');
  const flags = ['--mount', '--net', '--pid', '--fork', '--kill-child', '--mount-proc'];
  // End the box with this process, so that an interrupted test run leaves none behind.
  const holder = spawn('setpriv', ['--pdeathsig', 'KILL', 'unshare', ...flags, 'sh', '-c', setUp], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const exited = once(holder, 'exit');
  open.add(async () => {
    holder.kill('SIGKILL');
    await exited;
    rmSync(home, { recursive: true, force: true });
  });
  const [said] = await Promise.race([once(holder.stdout, 'data'), exited]);
  if (String(said).trim() !== 'ready') throw new Error('The box could not be set up.');

  return boxOf(home, String(childOf(holder.pid)));
}

/** Returns the id of a process's only child. `unshare` and `nsenter` start the actual program as such a child. */
function childOf(pid: number | undefined): number {
  return Number(readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8'));
}

function boxOf(home: string, pid: string): Box {
  const path = (file: string) => `/proc/${pid}/root${file}`;
  const logged = () => loggedCalls(path(home));

  const start: Box['start'] = (command, { env, asUser } = {}) => {
    const user = ['setpriv', `--reuid=${OTHER_USER}`, `--regid=${OTHER_USER}`, '--clear-groups', '--'];
    const enter = ['-t', pid, '--mount', '--net', '--pid', '--'];
    return spawn('nsenter', [...enter, ...(asUser ? user : []), ...command], {
      env: {
        ...isolatedEnv(home),
        PATH: `${home}/bin:${process.env.PATH}`,
        NORV_TAILSCALE_BIN: 'tailscale',
        ...env,
      },
      stdio: 'pipe',
    });
  };
  const run: Box['run'] = async (command, options = {}) => {
    const child = start(command, options);
    const result: Result = { code: null, out: '', err: '' };
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      result.out += text;
    });
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      result.err += text;
    });
    child.stdin?.end(options.input);
    const [code] = await once(child, 'close');
    return { ...result, code };
  };

  const ask: Box['ask'] = async (url, options = {}) => {
    const { out, err } = await run([process.execPath, '-e', ASK, url, JSON.stringify(options)]);
    if (!out) throw new Error(err);
    return JSON.parse(out);
  };

  return {
    home,
    changed: `${home}/.upper-*`,
    tool: join(TOOL_FOLDER, 'norvd.cjs'),
    start,
    run,
    ask,
    async startDaemon(env = {}) {
      const tool = [process.execPath, join(TOOL_FOLDER, 'norvd.cjs'), 'run'];
      const child = start(tool, { env: { ...QUIET, ...env } });
      const stop = async () => {
        if (child.exitCode !== null) return;
        const closed = once(child, 'close');
        const daemon = childOf(child.pid);
        // A daemon that has just ended by itself has no id any more, and 0 would be this process's own group.
        if (daemon > 0) process.kill(daemon, 'SIGINT');
        await closed;
      };
      onTestFinished(stop);
      let log = '';
      for (const stream of [child.stdout, child.stderr]) {
        stream?.on('data', (text) => {
          log += text;
        });
      }
      await until(() => {
        if (child.exitCode !== null) throw new Error(log);
        return log.includes('läuft auf');
      });
      return { stop };
    },
    path,
    norvd: (args, options) => run([process.execPath, join(TOOL_FOLDER, 'norvd.cjs'), ...args], options),
    read: (file) => readFileSync(path(file), 'utf8'),
    exists: (file) => existsSync(path(file)),
    write(file, text, mode = 0o644) {
      mkdirSync(dirname(path(file)), { recursive: true });
      writeFileSync(path(file), text, { mode });
    },
    answer: (answers) => writeAnswers(path(home), answers),
    calls() {
      const calls = logged().map(({ call }) => call);
      writeFileSync(path(`${home}/${CALLS}`), '');
      return calls;
    },
    envOf: (pattern) => logged().findLast(({ call }) => pattern.test(call))?.env ?? {},
  };
}

/**
 * Plays a daemon that answers every request on the usual port, or only from a second after the stand-ins' call
 * `after` on. Returns a function that ends it.
 */
export async function playDaemon(box: Box, after = ''): Promise<() => Promise<void>> {
  const script = `
    const server = require('node:http').createServer((request, response) => response.end('{}'));
    const listen = (done) => server.listen(4317, '127.0.0.1', done);
    const [calls, after] = process.argv.slice(1);
    const ready = () => console.log('ready');
    if (after) {
      ready();
      const look = setInterval(() => {
        if (!require('node:fs').readFileSync(calls, 'utf8').includes(after)) return;
        clearInterval(look);
        setTimeout(listen, 1000);
      }, 50);
    } else listen(ready);
    process.stdin.resume().on('end', () => process.exit());
  `;
  const daemon = box.start([process.execPath, '-e', script, `${box.home}/${CALLS}`, after]);
  await new Promise((resolve) => daemon.stdout?.once('data', resolve));
  return async () => {
    daemon.stdin?.end();
    await once(daemon, 'close');
  };
}

/** Waits until `look` returns a value. Throws after a minute. */
export async function until<T>(look: () => T | Promise<T>): Promise<NonNullable<T>> {
  for (const limit = Date.now() + 60_000; Date.now() < limit; await wait(50)) {
    const found = await look();
    if (found) return found;
  }
  throw new Error('Waited a minute in vain.');
}
