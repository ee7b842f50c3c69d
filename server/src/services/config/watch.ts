import { type FSWatcher, watch } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '#db/attempt.ts';
import { StorageError } from '#db/outage.ts';
import { statusOf } from './folders.ts';
import type { Configuration } from './index.ts';
import { AGENTS } from './layout.ts';
import { noticeEdits } from './memory-files.ts';

/** One save causes several events within this time. */
const DEBOUNCE_MS = 400;

/** The files in the data folder that people may edit. Each agent has more in its own folder. */
const SHARED_FILES = ['NORV.md', 'MEMORY.md', 'departments.yaml'];

/**
 * The watched entries of the data folder. Events for others are ignored, because the database changes all the time.
 */
const WATCHED = new Set([...SHARED_FILES, AGENTS]);

/** Temporary files that editors create beside an open file. */
const TEMPORARY = /^\.|~$|\.sw[px]$/;

/**
 * Notices edits by other programs and starts a sync. Watches folders instead of files, because many editors replace a
 * file when they save it. Changes that the system does not report are found by polling times and sizes, and so are facts
 * that have left a memory file.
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
        // Forget the signature, so that the next poll starts another sync. The database would otherwise stay outdated
        // until the files change again.
        if (error instanceof StorageError) this.#signature = '';
        const cause = error instanceof StorageError ? error.message : error;
        console.error('[norvd] Abgleich der Agent-Dateien fehlgeschlagen', cause);
      }
      this.#renew();
    }, DEBOUNCE_MS).unref();
  }

  #look(): void {
    attempt('Gedächtnis abgleichen', () => noticeEdits(this.#config));
    const signature = this.#currentSignature();
    if (signature === this.#signature) return;
    this.#signature = signature;
    this.#trigger();
  }

  /** Watches all current folders and no others. */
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
      // Polling finds the changes in this folder.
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

  /** A text that changes whenever one of the files that people may edit changes. */
  #currentSignature(): string {
    const shared = SHARED_FILES.map((name) => join(this.#config.root, name));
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
