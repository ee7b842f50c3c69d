/** Tells the hub when files in watched project folders have changed. */

import { relative } from 'node:path';
import type { AsyncSubscription, Event } from '@parcel/watcher';
import { isFolder, resolveInside } from './roots.ts';

const QUIET_MS = 1_500;
const FOLDERS_MAX = 200;

/** Passed to the watcher, which on Linux then needs no watch for their sub-folders. */
const IGNORED_GLOBS = ['node_modules', '.git', '.norv*'].flatMap((name) => [`**/${name}`, `**/${name}/**`]);
const IGNORED = /(^|[/\\])(node_modules|\.git|\.norv[^/\\]*)([/\\]|$)|\.ds_store$/i;

interface Watch {
  /** The real path. */
  path: string;
  subscription: Promise<AsyncSubscription | null>;
  timer?: NodeJS.Timeout;
  /** A folder was created since the subscription began. */
  hasNewFolder?: boolean;
}

export class FolderWatcher {
  readonly #rootsFile: string;
  readonly #onChange: (folder: string) => void;
  readonly #quietMs: number;
  /** By folder, as the hub named it. */
  readonly #watches = new Map<string, Watch>();

  /** `onChange` gets the folder as the hub named it, once its files have rested for `quietMs`. */
  constructor(rootsFile: string, onChange: (folder: string) => void, quietMs = QUIET_MS) {
    this.#rootsFile = rootsFile;
    this.#onChange = onChange;
    this.#quietMs = quietMs;
  }

  /**
   * Replaces the list of watched folders. Folders that are not released are left out. Resolves when all watches have
   * begun, and never rejects.
   */
  async set(folders: unknown): Promise<void> {
    const wanted = new Map<string, string>();
    for (const folder of Array.isArray(folders) ? folders.slice(0, FOLDERS_MAX) : []) {
      try {
        wanted.set(String(folder), resolveInside(this.#rootsFile, String(folder)));
      } catch {
        // The hub asks for the folder itself when it needs to know why.
      }
    }
    for (const folder of this.#watches.keys()) {
      if (!wanted.has(folder)) this.#end(folder);
    }
    for (const [folder, path] of wanted) {
      if (this.#watches.has(folder)) continue;
      const watch: Watch = { path, subscription: Promise.resolve(null) };
      this.#watches.set(folder, watch);
      this.#subscribe(folder, watch);
    }
    await Promise.all([...this.#watches.values()].map(({ subscription }) => subscription));
  }

  close(): void {
    for (const folder of this.#watches.keys()) this.#end(folder);
  }

  #subscribe(folder: string, watch: Watch): void {
    const isCurrent = () => this.#watches.get(folder) === watch;
    watch.subscription = subscribe(watch.path, (error, events) => {
      if (!isCurrent()) return;
      // The next `watch` message of the hub begins anew.
      if (error) return this.#end(folder);
      const relevant = events.filter(({ path }) => !IGNORED.test(relative(watch.path, path)));
      if (relevant.length === 0) return;
      watch.hasNewFolder ||= relevant.some(({ type, path }) => type === 'create' && isFolder(path));
      clearTimeout(watch.timer);
      watch.timer = setTimeout(() => void this.#report(folder, watch), this.#quietMs);
    }).catch(() => {
      if (isCurrent()) this.#watches.delete(folder);
      return null;
    });
  }

  async #report(folder: string, watch: Watch): Promise<void> {
    if (watch.hasNewFolder && process.platform === 'linux') {
      // On Linux, the folders inside a new folder are not watched when they were created right after it.
      watch.hasNewFolder = false;
      await unsubscribe(watch);
      if (this.#watches.get(folder) !== watch) return;
      this.#subscribe(folder, watch);
      await watch.subscription;
    }
    if (this.#watches.get(folder) === watch) this.#onChange(folder);
  }

  #end(folder: string): void {
    const watch = this.#watches.get(folder);
    this.#watches.delete(folder);
    if (!watch) return;
    clearTimeout(watch.timer);
    void unsubscribe(watch);
  }
}

/** Loads the native package only when a folder is watched. */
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
    // The folder is gone, and its watch with it.
  }
}
