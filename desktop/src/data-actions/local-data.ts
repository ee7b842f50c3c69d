/**
 * The installation of a Mac during a data action. After stopping the daemon, this app holds the lock of the data
 * folder, because anything that a daemon wrote after the export would be lost.
 */
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { removeTempFoldersOf } from '@norv/server/base/files/temp-folder';
import { removeOrphanedLocks } from '@norv/server/base/git/locks';
import { acquireLock, isLockHeld } from '@norv/server/base/processes/lock';
import { agentContainerIds, stopContainers } from '@norv/server/services/computers/agent-containers';
import { instanceId } from '@norv/server/services/computers/instance';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import type { LocalNorvd } from '../children/local-norvd.ts';
import { runCommand } from '../children/run-command.ts';
import { nodeForNorvd } from '../children/runtime.ts';
import { findBin } from '../children/search-path.ts';
import type { Shell } from '../shell.ts';
import { assertImportable } from './archive.ts';
import { lastLine } from './frame.ts';

/** The beginning of the sentence about a daemon that can't be stopped. */
export const STILL_RUNNING = 'norvd läuft noch (z. B. aus dem Quellcode mit make local). Bitte erst anhalten';
const PROBE_MS = 800;
/** How long to wait for the lock: a daemon closes its port before it ends. */
const LOCK_MS = 15_000;
const LOCK_POLL_MS = 200;
const EXPORT_MS = 30 * 60_000;
const REMOVE_MS = 120_000;

export class LocalData {
  readonly dataDir: string;
  readonly #shell: Shell;
  readonly #daemon: LocalNorvd;
  #releaseLock: (() => void) | null = null;

  constructor(shell: Shell, daemon: LocalNorvd) {
    this.#shell = shell;
    this.#daemon = daemon;
    this.dataDir = resolve(shell.settings.dataDir);
  }

  /** Rejects if the window shows a daemon with another data folder, which this app can't stop or export. */
  async assertShown(): Promise<void> {
    if (isLockHeld(this.#lockFile()) || !(await this.isRunning())) return;
    throw new Error(
      `Der laufende norvd nutzt nicht ${this.dataDir} — das geht hier nur im Terminal (norvd export).`,
    );
  }

  isRunning(): Promise<boolean> {
    return this.#daemon.responds(`${this.#shell.settings.localUrl}/api/health`, PROBE_MS);
  }

  /**
   * Stops the daemon and its agents' containers, and prevents their start until `release` or `restart`. `advice` ends
   * the sentence about a daemon that can't be stopped.
   */
  async stop(advice = '.'): Promise<void> {
    this.#daemon.isBlocked = true;
    await this.#daemon.stopLocalNorvd();
    const message = STILL_RUNNING + advice;
    if (await this.isRunning()) throw new Error(message);
    this.#releaseLock = await this.#takeLock(message);
    await stopContainers(dockerBin(), await agentContainerIds(dockerBin(), this.#instance()));
  }

  /** Writes all data and the master key into a file, with the command line tool that is part of the app. */
  async exportLocalPackage(target: string, signal?: AbortSignal): Promise<void> {
    const { rootDir } = this.#shell.platform.app;
    // The settings of an installed daemon could name another data folder. The tool ignores them in development.
    const { NORV_CONFIG: _config, NORV_KONFIG: _legacy, ...env } = process.env;
    const tool = join(rootDir, 'server/dist/norvd.cjs');
    const { code, out, err } = await runCommand(nodeForNorvd(rootDir), [tool, 'export', target], {
      timeoutMs: EXPORT_MS,
      cwd: rootDir,
      signal,
      env: { ...env, NORV_DEV: '1', NORV_DATA_DIR: this.dataDir, COPYFILE_DISABLE: '1' },
    });
    if (code !== 0 || !existsSync(target))
      throw new Error(`Export fehlgeschlagen: ${lastLine(err) || lastLine(out)}`);
    assertImportable(target, out);
  }

  async removeContainers(): Promise<void> {
    const ids = await agentContainerIds(dockerBin(), this.#instance(), { includeStopped: true });
    if (ids.length === 0) return;
    const { code, err } = await runCommand(dockerBin(), ['rm', '-f', ...ids], { timeoutMs: REMOVE_MS });
    if (code !== 0) throw new Error(lastLine(err));
  }

  /** Releases the lock, so that a daemon can use the data folder again. */
  release(): void {
    this.#releaseLock?.();
    this.#releaseLock = null;
    this.#daemon.isBlocked = false;
  }

  /** Starts the installation again after a failure. */
  async restart(): Promise<void> {
    this.release();
    if (!this.#shell.isQuitting) await this.#daemon.restartLocalNorvd().catch(() => {});
  }

  async #takeLock(message: string): Promise<() => void> {
    for (const limit = Date.now() + LOCK_MS; isLockHeld(this.#lockFile()); await wait(LOCK_POLL_MS))
      if (Date.now() > limit) break;
    return acquireLock(this.#lockFile(), { held: () => message, contested: message }, (killed) => {
      // Do the clean-up of a daemon's start here: the next daemon skips it, because it won't find the lock of the
      // killed one.
      removeOrphanedLocks(join(this.dataDir, '.git'));
      removeTempFoldersOf(killed);
    });
  }

  #lockFile(): string {
    return join(this.dataDir, DAEMON_LOCK);
  }

  /** The id of this installation, calculated with the same environment as that of the daemon. */
  #instance(): string {
    return instanceId(this.dataDir, { ...process.env, ...this.#shell.settings.daemonEnvironment });
  }
}

function dockerBin(): string {
  return process.env.NORV_DOCKER_BIN || findBin('docker') || 'docker';
}
