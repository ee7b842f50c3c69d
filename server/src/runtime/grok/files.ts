import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import { privateFileMode } from '#base/files/container-access.ts';
import { createInSafely, type SafeEntry, unlinkSafely } from '#base/safe-fs/index.ts';
import { type Execution, rootAbove } from '../adapter.ts';

/**
 * The files that a Grok run needs. The run folder belongs to the agent, who may have replaced anything in it by a link,
 * and other agents can read it.
 */

/** A run folder, as a path from a folder that no agent can replace. */
export interface GrokAnchor {
  root: string;
  rel: string[];
}

export interface RunFile {
  path: string;
  /** Deletes the file. Never throws, although the agent may have changed the folders above it. */
  remove(): void;
}

type Place = Pick<Execution, 'mountRoots' | 'privateDir' | 'completionAfterEnd'>;

/**
 * Locates a run folder below one of the mounted folders. Throws if it is outside all of them, because nothing may be
 * written there.
 */
export function grokAnchor(runFolder: string, { mountRoots = [] }: Place): GrokAnchor {
  const root = rootAbove(runFolder, mountRoots);
  if (root === undefined) {
    throw new Error('der Laufordner liegt in keinem eingehängten Ordner — norvd schreibt dort nichts');
  }
  mkdirSync(root, { recursive: true });
  return { root, rel: relative(root, runFolder).split(sep).filter(Boolean) };
}

/** Writes an entry into `.grok`. If the agent has put a link or a file in place of that folder, it is replaced. */
function placeInGrokDir({ root, rel }: GrokAnchor, name: string, entry: SafeEntry): void {
  const folder = [...rel, '.grok'];
  const place = () => createInSafely(root, [...folder, name], entry);
  try {
    place();
  } catch {
    try {
      if (!unlinkSafely(root, folder)) throw new Error('.grok steht im Weg');
      place();
    } catch (error) {
      throw new Error(`${name} lässt sich in .grok nicht sicher anlegen`, { cause: error });
    }
  }
}

function removeFromGrokDir({ root, rel }: GrokAnchor, name: string): void {
  unlinkSafely(root, [...rel, '.grok', name]);
}

/**
 * Writes a file whose path the CLI takes as an argument. If the run's computer has a private folder, the file goes
 * there, where no other computer can read it.
 */
export function writeRunFile(runFolder: string, place: Place, name: string, data: string): RunFile {
  const folder = privateFolder(place);
  if (folder) return writePrivate(folder, name, data);
  const anchor = grokAnchor(runFolder, place);
  placeInGrokDir(anchor, name, { data, mode: privateFileMode() });
  return { path: join(runFolder, '.grok', name), remove: () => removeFromGrokDir(anchor, name) };
}

/** The computer's private folder. None for a remote place, to which only the run folder is copied. */
function privateFolder({ privateDir, completionAfterEnd }: Place): string | undefined {
  return completionAfterEnd ? undefined : privateDir;
}

function writePrivate(folder: string, name: string, data: string): RunFile {
  const path = join(folder, name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(path, data, { flag: 'wx', mode: privateFileMode() });
  return {
    path,
    remove: () => {
      try {
        rmSync(path, { force: true });
      } catch {
        // The agent has put a folder in place of the file. It lies in the agent's own area, so leave it.
      }
    },
  };
}

/** The configuration that is currently in place, by its path. */
const placed = new Map<string, RunFile>();

/**
 * Writes `.grok/config.toml`, from which the CLI reads the run's MCP servers with their tokens. If the run's computer
 * has a private folder, the content goes there, and the run folder only gets a link to it.
 */
export function placeConfig(runFolder: string, place: Place, text: string): RunFile {
  const name = 'config.toml';
  const anchor = grokAnchor(runFolder, place);
  const path = join(runFolder, '.grok', name);
  const folder = privateFolder(place);
  const tokens = folder ? writePrivate(folder, `grok-${randomHex(12)}.toml`, text) : null;
  // The file is copied from here to the remote place. Until then, agents with a shell on this machine must not be able
  // to read it.
  const mode = place.completionAfterEnd ? 0o600 : privateFileMode();
  try {
    placeInGrokDir(anchor, name, tokens ? { link: tokens.path } : { data: text, mode });
  } catch (error) {
    tokens?.remove();
    throw error;
  }
  const file: RunFile = {
    path,
    remove: () => {
      // A later run in this folder may have replaced the configuration by its own.
      if (placed.get(path) === file) {
        placed.delete(path);
        removeFromGrokDir(anchor, name);
      }
      tokens?.remove();
    },
  };
  placed.set(path, file);
  return file;
}

export function randomHex(digits: number): string {
  return randomBytes(digits / 2).toString('hex');
}

/** The starts of runs, by run folder. */
const starts = new KeyedQueue();

/**
 * Queues the starts of runs in the same folder: each needs its own configuration there until its CLI has read it.
 * `free` completes when this run may start. Call `leave` to let the next one start; it may be called at any time.
 */
export function queueStart(runFolder: string): { free: Promise<void>; leave: () => void } {
  let leave = () => {};
  const left = new Promise<void>((resolve) => {
    leave = resolve;
  });
  const free = starts.ended(runFolder);
  void starts.run(runFolder, () => left);
  return { free, leave };
}
