/** Reports changes of files in watched project folders to the hub. */

import { stat } from 'node:fs/promises';
import { join, relative } from 'node:path';
import type { AsyncSubscription, Event } from '@parcel/watcher';
import { isOnOtherDisk } from './home.ts';
import { isFolder, resolveInside } from './roots.ts';

const QUIET_MS = 1_500;
/** How long a change may wait for its report while a program goes on writing, such as a log. */
const REPORT_MAX_MS = 60_000;
/** How often to check that the watched folders are there. The system does not report that their disk was unplugged. */
const LOOK_MS = 5_000;
/** How often a folder on another disk counts as changed; see `isOnOtherDisk`. */
const OTHER_DISK_MS = 10 * 60_000;
const FOLDERS_MAX = 200;

/** Passed to the native watcher, so that on Linux it does not have to watch the sub-folders of these. */
const IGNORED_GLOBS = ['node_modules', '.git', '.norv*'].flatMap((name) => [`**/${name}`, `**/${name}/**`]);
const IGNORED = /(^|[/\\])(node_modules|\.git|\.norv[^/\\]*)([/\\]|$)|\.ds_store$/i;

/** The parts of a repository that change with each new commit and each push, but not when git only reads. */
const COMMIT_TRACES = ['.git/logs/HEAD', '.git/refs/remotes/origin'];

interface Watch {
  /** The folder's real path. Null while the folder is away, such as on a disk that is unplugged, or is not released. */
  path: string | null;
  subscription: Promise<AsyncSubscription | null>;
  timer?: NodeJS.Timeout;
  /** The time of the last report, or of the beginning of the watch. */
  reportedMs: number;
  /** When the earliest change that was not reported yet happened. */
  changedMs?: number;
  /** The time of the last reported commit or push, or of the beginning of the watch. */
  committedMs: number;
  /** Set if the subscription may miss further changes. The next report replaces the subscription. */
  isIncomplete?: boolean;
}

export class FolderWatcher {
  readonly #rootsFile: string;
  readonly #onChange: (folder: string, isOngoing?: boolean) => void;
  readonly #quietMs: number;
  readonly #reportMaxMs: number;
  readonly #otherDiskMs: number;
  /** The watched folders, by the name that the hub uses. */
  readonly #watches = new Map<string, Watch>();
  readonly #looking = setInterval(() => void this.#look(), LOOK_MS).unref();
  #isLooking = false;

  /**
   * Calls `onChange` with the name that the hub uses, after the folder's files have not changed for `quietMs`, but at
   * the latest `reportMaxMs` after a change. Already at the first change, calls it with `isOngoing`, because a person
   * may save a price and ask an agent about it in the same second.
   */
  constructor(
    rootsFile: string,
    onChange: (folder: string, isOngoing?: boolean) => void,
    quietMs = QUIET_MS,
    reportMaxMs = REPORT_MAX_MS,
    otherDiskMs = OTHER_DISK_MS,
  ) {
    this.#rootsFile = rootsFile;
    this.#onChange = onChange;
    this.#quietMs = quietMs;
    this.#reportMaxMs = reportMaxMs;
    this.#otherDiskMs = otherDiskMs;
  }

  /**
   * Replaces the list of watched folders. The watch of a folder that is away begins, with a report, once the folder is
   * there. Resolves when all other watches have begun. Never rejects.
   */
  async set(folders: unknown): Promise<void> {
    const wanted = new Set((Array.isArray(folders) ? folders.slice(0, FOLDERS_MAX) : []).map(String));
    for (const folder of this.#watches.keys()) {
      if (!wanted.has(folder)) this.#end(folder);
    }
    for (const folder of wanted) {
      if (this.#watches.has(folder)) continue;
      const watch: Watch = {
        path: null,
        reportedMs: performance.now(),
        committedMs: Date.now(),
        subscription: Promise.resolve(null),
      };
      this.#watches.set(folder, watch);
      this.#subscribe(folder, watch);
    }
    await Promise.all([...this.#watches.values()].map(({ subscription }) => subscription));
  }

  close(): void {
    clearInterval(this.#looking);
    for (const folder of this.#watches.keys()) this.#end(folder);
  }

  #subscribe(folder: string, watch: Watch): void {
    const isCurrent = () => this.#watches.get(folder) === watch;
    const top = this.#pathOf(folder);
    watch.path = top;
    if (top === null) {
      watch.subscription = Promise.resolve(null);
      watch.isIncomplete = true;
      this.#reportIn(this.#reportMaxMs, folder, watch);
      return;
    }
    watch.subscription = subscribe(top, (error, events) => {
      if (!isCurrent()) return;
      const relevant = events.filter(({ path }) => !IGNORED.test(relative(top, path)));
      if (!error && relevant.length === 0) return;
      // The system drops events while very many files change, and reports nothing about a new folder that takes the
      // place of the watched one. On Linux, folders that are created right after their parent folder are not watched.
      watch.isIncomplete ||=
        error !== null ||
        relevant.some(({ type, path }) =>
          type === 'delete'
            ? path === top
            : type === 'create' && process.platform === 'linux' && isFolder(path),
        );
      if (watch.changedMs === undefined) this.#onChange(folder, true);
      watch.changedMs ??= performance.now();
      const leftMs = this.#reportMaxMs - (performance.now() - watch.changedMs);
      this.#reportIn(Math.min(this.#quietMs, leftMs), folder, watch);
    }).catch(() => {
      // The folder is gone, or the system watches no more folders.
      watch.isIncomplete = true;
      if (isCurrent()) this.#reportIn(this.#reportMaxMs, folder, watch);
      return null;
    });
  }

  /**
   * Reports the folders that have gone, and begins to wait for them. Also reports those with new commits, which change
   * none of the watched files, and those on other disks from time to time. A network drive that is off may not answer
   * for minutes, which must not block the node.
   */
  async #look(): Promise<void> {
    if (this.#isLooking) return;
    this.#isLooking = true;
    for (const [folder, watch] of [...this.#watches]) {
      const { path } = watch;
      if (path === null) continue;
      const status = await stat(path).catch(() => null);
      const isOld = performance.now() - watch.reportedMs > this.#otherDiskMs;
      const isDue = isOld && (await isOnOtherDisk(path));
      const committedMs = await lastCommitMs(path);
      if (this.#watches.get(folder) !== watch || watch.path !== path) continue;
      const isThere = status?.isDirectory() === true;
      if (!isThere) watch.isIncomplete = true;
      const hasNewCommit = committedMs > watch.committedMs;
      if (hasNewCommit) watch.committedMs = committedMs;
      if (!isThere || isDue || hasNewCommit) this.#reportIn(0, folder, watch);
    }
    this.#isLooking = false;
  }

  #reportIn(delayMs: number, folder: string, watch: Watch): void {
    clearTimeout(watch.timer);
    watch.timer = setTimeout(() => void this.#report(folder, watch), delayMs);
  }

  async #report(folder: string, watch: Watch): Promise<void> {
    delete watch.changedMs;
    watch.reportedMs = performance.now();
    const wasAway = watch.path === null;
    if (watch.isIncomplete) {
      watch.isIncomplete = false;
      await unsubscribe(watch);
      if (this.#watches.get(folder) !== watch) return;
      this.#subscribe(folder, watch);
      await watch.subscription;
    }
    const isStillAway = wasAway && watch.path === null;
    if (this.#watches.get(folder) === watch && !isStillAway) this.#onChange(folder);
  }

  #pathOf(folder: string): string | null {
    try {
      return resolveInside(this.#rootsFile, folder);
    } catch {
      // The hub gets the reason when it requests the folder itself.
      return null;
    }
  }

  #end(folder: string): void {
    const watch = this.#watches.get(folder);
    this.#watches.delete(folder);
    if (!watch) return;
    clearTimeout(watch.timer);
    void unsubscribe(watch);
  }
}

/** Returns the time of the last commit or push in a folder's repository, and 0 without one. Never rejects. */
async function lastCommitMs(folder: string): Promise<number> {
  const traces = COMMIT_TRACES.map((name) => stat(join(folder, name)).catch(() => null));
  return Math.max(...(await Promise.all(traces)).map((trace) => trace?.mtimeMs ?? 0));
}

/** Subscribes to changes. Loads the native package only now, because most nodes watch no folders. */
async function subscribe(
  folder: string,
  onEvents: (error: Error | null, events: Event[]) => void,
): Promise<AsyncSubscription> {
  const watcher = await import('@parcel/watcher');
  return watcher.subscribe(folder, (error, events) => onEvents(error, events ?? []), {
    ignore: IGNORED_GLOBS,
  });
}

async function unsubscribe({ subscription }: Watch): Promise<void> {
  try {
    await (await subscription)?.unsubscribe();
  } catch {
    // The folder no longer exists, so its watch has ended by itself.
  }
}
