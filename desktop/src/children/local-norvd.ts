/**
 * The daemon of this computer. If one is already running, the app uses it. Otherwise it starts one as its child
 * process, which ends with the app. Moving and resetting the data stop the whole installation for a while, even if it
 * runs as a service.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createWriteStream, existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { lockHolder } from '@norv/server/base/processes/lock';
import { launchAgentFile, loadLaunchAgent, unloadLaunchAgent } from '@norv/server/cli/launchd';
import { DAEMON_LABEL } from '@norv/server/cli/templates/launchd';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import { fields } from '@norv/shared/json';
import { runCommand } from './run-command.ts';
import { nodeForNorvd } from './runtime.ts';
import { findBin, fixPath } from './search-path.ts';

export interface LocalNorvdOptions {
  /** The folder of the installation, with `server/dist`. */
  rootDir: string;
  dataDir: string;
  port: number;
  /** The operating system. */
  platform: string;
  /** Variables for the daemon in addition to the app's environment. */
  environment: Record<string, string>;
  isQuitting: () => boolean;
  /** Shows a text that the person can only close. */
  showError: (title: string, text: string) => void;
}

const DAEMON = 'server/dist/main.mjs';
const RESPONSE_MS = 1500;
const POLL_MS = 400;
const KILL_MS = 4000;
const STOP_MS = 15_000;
const DOCKER_MS = 4000;

export class LocalNorvd {
  readonly #options: LocalNorvdOptions;
  readonly #health: string;
  /** The daemon that this app has started. */
  #child: ChildProcess | null = null;
  /** How many callers wait for a daemon to answer. */
  #waiting = 0;
  /** Why the child has ended. Null once the person has been told. */
  #endReason: string | null = null;
  /** Set while a data action uses the data folder. The daemon can't be started then. */
  isBlocked = false;

  constructor(options: LocalNorvdOptions) {
    this.#options = options;
    this.#health = `http://127.0.0.1:${options.port}/api/health`;
    // Writing fails after the terminal in which the app was started has been closed.
    for (const own of [process.stdout, process.stderr]) own.on('error', () => {});
  }

  get logFile(): string {
    return join(this.#options.dataDir, 'norvd-app.log');
  }

  fixPath(): void {
    fixPath();
  }

  /**
   * Starts the container runtime if none is running. Returns at once, because the daemon notices the runtime by
   * itself.
   */
  nudgeDocker(): void {
    if (this.#options.platform !== 'darwin') return;
    const { NORV_DOCKER_BIN } = process.env;
    const docker = NORV_DOCKER_BIN || findBin('docker') || join(homedir(), '.orbstack/bin/docker');
    // The daemon then uses the same command.
    if (!NORV_DOCKER_BIN && existsSync(docker)) process.env.NORV_DOCKER_BIN = docker;
    void runCommand(docker, ['info'], { timeoutMs: DOCKER_MS }).then(({ code }) => {
      if (code !== 0 && !this.#options.isQuitting()) startContainerRuntime();
    });
  }

  /**
   * Starts the daemon, unless the app's own is still running. Throws if there is no Node for it, and during a data
   * action. If the daemon ends unexpectedly, the person is told.
   */
  startNorvd(): void {
    if (this.#child) return;
    if (this.isBlocked)
      throw new Error(
        'Norvd auf diesem Rechner wird gerade umgezogen oder zurückgesetzt. Danach noch einmal versuchen.',
      );
    const { rootDir, dataDir, port, environment } = this.#options;
    const node = nodeForNorvd(rootDir);
    mkdirSync(dataDir, { recursive: true });
    this.#endReason = null;
    const log = createWriteStream(this.logFile, { flags: 'a' });
    // Without a listener, a full disk would end the app.
    log.on('error', () => {});
    log.write(`\n── ${new Date().toISOString()} Norvd-App startet norvd ──\n`);
    const child = spawn(node, [join(rootDir, DAEMON)], {
      cwd: rootDir,
      env: { ...process.env, ...environment, NORV_PORT: String(port), NORV_DATA_DIR: dataDir },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    for (const [from, to] of [
      [child.stdout, process.stdout],
      [child.stderr, process.stderr],
    ] as const) {
      from.on('data', (text) => {
        log.write(text);
        to.write(text);
      });
    }
    child.on('close', () => log.end());
    child.on('error', (error) => this.#ended(child, error.message));
    child.on('exit', (code, signal) => this.#ended(child, signal ?? `Code ${code}`));
    this.#child = child;
  }

  /** Ends the app's own daemon, if there is one. */
  stopNorvd(): void {
    const child = this.#child;
    this.#child = null;
    if (!child) return;
    child.kill('SIGTERM');
    const timer = setTimeout(() => child.kill('SIGKILL'), KILL_MS).unref();
    child.once('exit', () => clearTimeout(timer));
  }

  /** Whether a GET request to the address succeeds within the time limit. */
  async responds(address: string, limitMs = RESPONSE_MS): Promise<boolean> {
    try {
      const response = await fetch(address, { signal: AbortSignal.timeout(limitMs) });
      await response.body?.cancel();
      return response.ok;
    } catch {
      return false;
    }
  }

  /** Waits until the address answers. Resolves to false after the time limit, or when the app quits. */
  async waitFor(address: string, seconds: number): Promise<boolean> {
    this.#waiting++;
    let answers = false;
    for (const limit = Date.now() + seconds * 1000; Date.now() < limit; await wait(POLL_MS)) {
      if (this.#options.isQuitting()) break;
      answers = await this.responds(address);
      if (answers) break;
    }
    this.#waiting--;
    void this.#reportEnd();
    return answers;
  }

  /**
   * Stops the installation, even if it runs as a service. Never rejects, so check afterwards whether its port is
   * free.
   */
  async stopLocalNorvd(): Promise<void> {
    const hasChild = this.#child !== null;
    this.stopNorvd();
    // Ignore a failure here: the caller checks whether the daemon has ended, and tells the person.
    if (this.serviceFile()) await unloadLaunchAgent(DAEMON_LABEL).catch(() => {});
    if (!hasChild) await this.#stopLeftOver();
    const limit = Date.now() + STOP_MS;
    while (Date.now() < limit && (await this.responds(this.#health, 800))) await wait(POLL_MS);
  }

  /**
   * Ends the daemon that a killed app has left if it isn't of this version. The app's update has replaced its files, so
   * it would show pages that it doesn't fit.
   */
  async stopOutdated(version: string): Promise<void> {
    const running = await fetch(this.#health, { signal: AbortSignal.timeout(RESPONSE_MS) })
      .then((response) => response.json())
      .catch(() => null);
    if (running === null || fields(running).version === version || !(await this.#stopLeftOver())) return;
    // Until it has ended, no other daemon can start.
    const lock = join(this.#options.dataDir, DAEMON_LOCK);
    for (const limit = Date.now() + STOP_MS; Date.now() < limit && lockHolder(lock) !== null; ) {
      await wait(POLL_MS);
    }
  }

  /**
   * Starts the installation again after a failed data action. Does nothing without data, or if it is already running.
   */
  async restartLocalNorvd(): Promise<void> {
    const { dataDir, platform } = this.#options;
    if (!existsSync(join(dataDir, 'norv.db')) || (await this.responds(this.#health))) return;
    if (this.serviceFile()) {
      // Unload the service first: a label can't be loaded again while its service is still ending.
      await unloadLaunchAgent(DAEMON_LABEL);
      await loadLaunchAgent(DAEMON_LABEL);
    } else if (platform !== 'win32') this.startNorvd();
  }

  /**
   * The launch agent file with which a Mac starts the daemon by itself; null if there is none. Only an installation
   * in the usual folder can have one.
   */
  serviceFile(): string | null {
    const { platform, dataDir } = this.#options;
    const file = launchAgentFile(DAEMON_LABEL);
    const isUsual = resolve(dataDir) === resolve(homedir(), '.norv');
    return platform === 'darwin' && isUsual && existsSync(file) ? file : null;
  }

  /**
   * Ends a daemon that is left over from a killed app, and returns whether there was one. People can't end it easily,
   * because it has no terminal and is no service.
   */
  async #stopLeftOver(): Promise<boolean> {
    const { rootDir, dataDir } = this.#options;
    const pid = lockHolder(join(dataDir, DAEMON_LOCK));
    if (pid === null) return false;
    const { out } = await runCommand('ps', ['-ww', '-o', 'ppid=,args=', '-p', String(pid)]);
    // A leftover daemon has the parent process 1, in contrast to one that was started in a terminal.
    const isLeftOver = /^\s*1\s/.test(out) && out.includes(join(rootDir, DAEMON));
    if (isLeftOver) await runCommand('kill', [String(pid)]);
    return isLeftOver;
  }

  #ended(child: ChildProcess, reason: string): void {
    // Report only an unexpected end: `stop` has already cleared the field.
    if (this.#child !== child) return;
    this.#child = null;
    this.#endReason = reason;
    void this.#reportEnd();
  }

  /**
   * Tells the person that the child has ended. If a service was just starting, the child found the data folder locked
   * and ended at once. That is no failure once the service answers, so the message waits as long as a connection is
   * being opened.
   */
  async #reportEnd(): Promise<void> {
    const reason = this.#endReason;
    if (reason === null || this.#waiting > 0) return;
    this.#endReason = null;
    if ((await this.responds(this.#health)) || this.#options.isQuitting()) return;
    const connection = this.#options.platform === 'win32' ? 'Dieser PC' : 'Dieser Mac';
    this.#options.showError(
      'norvd wurde beendet',
      [
        `norvd ist unerwartet beendet (${reason}). Agenten und Routinen stehen still.`,
        `Neu starten: Menü „Verbindung“ › „${connection}“.`,
        `Log: ${this.logFile}`,
      ].join('\n\n'),
    );
  }
}

function startContainerRuntime(): void {
  const orb = findBin('orb');
  const app = ['OrbStack', 'Docker'].find((name) => existsSync(`/Applications/${name}.app`));
  if (!orb && !app) return;
  const [command, args] = orb ? [orb, ['start']] : ['open', ['-ga', app ?? '']];
  spawn(command, args, { detached: true, stdio: 'ignore' })
    .on('error', () => {})
    .unref();
}
