import { type FSWatcher, statSync, watch } from 'node:fs';
import { join } from 'node:path';
import { NotStored } from '#db/outage.ts';
import type { Configuration } from './index.ts';
import { AGENTS } from './layout.ts';

/** The events of one save come within this time. */
const DEBOUNCE_MS = 400;

/** What counts in the data folder, where the database changes all the time. */
const WATCHED = new Set(['NORV.md', 'MEMORY.md', AGENTS, 'departments.yaml']);

/** Files that editors lay beside the one they have open. */
const TEMPORARY = /^\.|~$|\.sw[px]$/;

/**
 * Notices what people change with other programs. Folders are watched and not files, since many editors replace a
 * file when they save it. What the system doesn't report is found by looking at times and sizes.
 */
export class Watcher {
  readonly #config: Configuration;
  readonly #folders = new Map<string, FSWatcher>();
  #debounce: NodeJS.Timeout | undefined;
  #poll: NodeJS.Timeout | undefined;
  #signature = '';

  constructor(config: Configuration) {
    this.#config = config;
  }

  start(intervalMs: number): void {
    this.stop();
    this.#signature = this.#currentSignature();
    this.#renew();
    this.#poll = setInterval(() => this.#look(), intervalMs).unref();
  }

  stop(): void {
    clearTimeout(this.#debounce);
    clearInterval(this.#poll);
    for (const path of this.#folders.keys()) this.#close(path);
  }

  #trigger(): void {
    clearTimeout(this.#debounce);
    this.#debounce = setTimeout(() => {
      try {
        this.#config.sync();
      } catch (error) {
        // So the next look tries again: the index would stay behind the files until their next change.
        if (error instanceof NotStored) this.#signature = '';
        const cause = error instanceof NotStored ? error.message : error;
        console.error('[norvd] Abgleich der Agent-Dateien fehlgeschlagen', cause);
      }
      this.#renew();
    }, DEBOUNCE_MS).unref();
  }

  #look(): void {
    const signature = this.#currentSignature();
    if (signature === this.#signature) return;
    this.#signature = signature;
    this.#trigger();
  }

  /** Watches exactly the folders that are there now. */
  #renew(): void {
    const { root } = this.#config;
    const agents = join(root, AGENTS);
    const wanted = new Set([root, agents, ...this.#agentFolders()]);
    for (const path of this.#folders.keys()) if (!wanted.has(path)) this.#close(path);
    for (const path of wanted) {
      if (this.#folders.has(path)) continue;
      this.#open(path, (name) => {
        if (path === root) return name !== null && WATCHED.has(name);
        return path === agents || name === null || !TEMPORARY.test(name);
      });
    }
  }

  #open(path: string, counts: (name: string | null) => boolean): void {
    try {
      const watcher = watch(path, { persistent: false }, (_event, name) => {
        if (counts(name)) this.#trigger();
      });
      watcher.on('error', () => this.#close(path));
      this.#folders.set(path, watcher);
    } catch {
      // The next look finds what happens there.
    }
  }

  #close(path: string): void {
    this.#folders.get(path)?.close();
    this.#folders.delete(path);
  }

  #agentFolders(): string[] {
    try {
      return this.#config.folders.names().map((slug) => this.#config.agentFolder({ slug }));
    } catch {
      return [];
    }
  }

  /** Changes with every file that people may edit. */
  #currentSignature(): string {
    const shared = ['NORV.md', 'MEMORY.md', 'departments.yaml'].map((name) => join(this.#config.root, name));
    const own = this.#agentFolders().flatMap((folder) => [
      join(folder, 'AGENT.md'),
      join(folder, 'MEMORY.md'),
    ]);
    return [...shared, ...own]
      .flatMap((path) => {
        const status = statusOf(path);
        return status ? [`${path}:${status.mtimeMs}:${status.size}`] : [];
      })
      .join('|');
  }
}

function statusOf(path: string) {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
