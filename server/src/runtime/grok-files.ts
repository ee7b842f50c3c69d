import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { privateFileMode } from '#base/container-access.ts';
import { createInSafely, type SafeEntry, unlinkSafely } from '#base/safe-fs/index.ts';
import { type Execution, rootAbove } from './adapter.ts';

/*
 * The files of a run of Grok. Its folder belongs to the agent, who may have put a link in place of anything there,
 * and other agents read it.
 */

/** A run folder, as the way down from a folder that no agent can swap. */
export interface GrokAnchor {
  root: string;
  rel: string[];
}

export interface RunFile {
  path: string;
  /** Never fails: by now the agent may have rebuilt everything. */
  remove(): void;
}

type Place = Pick<Execution, 'mountRoots' | 'privateDir' | 'completionAfterEnd'>;

/** Fails for a run folder outside all mounted ones: nothing is written there. */
export function grokAnchor(runFolder: string, { mountRoots = [] }: Place): GrokAnchor {
  const root = rootAbove(runFolder, mountRoots);
  if (root === undefined) {
    throw new Error('der Laufordner liegt in keinem eingehängten Ordner — norvd schreibt dort nichts');
  }
  mkdirSync(root, { recursive: true });
  return { root, rel: relative(root, runFolder).split(sep).filter(Boolean) };
}

/** A link or a file in place of `.grok` itself gives way, too. */
export function placeInGrokDir({ root, rel }: GrokAnchor, name: string, entry: SafeEntry): void {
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

export function removeFromGrokDir({ root, rel }: GrokAnchor, name: string): void {
  unlinkSafely(root, [...rel, '.grok', name]);
}

/** A file that the CLI takes from any path: where only this run's computer reads it, if there is such a folder. */
export function writeRunFile(runFolder: string, place: Place, name: string, data: string): RunFile {
  const folder = privateFolder(place);
  if (folder) return writePrivate(folder, name, data);
  const anchor = grokAnchor(runFolder, place);
  placeInGrokDir(anchor, name, { data, mode: privateFileMode() });
  return { path: join(runFolder, '.grok', name), remove: () => removeFromGrokDir(anchor, name) };
}

/** Of a remote place only the run folder is carried over. */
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
        // The agent has put a folder there, in a place that is its own anyway.
      }
    },
  };
}

/** By path, the configuration that lies there now. */
const placed = new Map<string, RunFile>();

/**
 * Places `.grok/config.toml`, from which the CLI learns the run's MCP servers with their tokens. Where the run's
 * computer has a folder of its own, only a link to there lies in the run folder.
 */
export function placeConfig(runFolder: string, place: Place, text: string): RunFile {
  const name = 'config.toml';
  const anchor = grokAnchor(runFolder, place);
  const path = join(runFolder, '.grok', name);
  const folder = privateFolder(place);
  const tokens = folder ? writePrivate(folder, `grok-${randomHex(12)}.toml`, text) : null;
  // On its way to a remote place the file must stay closed to agents on this machine that have a shell.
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
      // A later run of this folder may have placed its own by now.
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

/** By run folder, when the last start that has begun or waits there is over. */
const starts = new Map<string, Promise<void>>();

/**
 * Lets the runs of one folder start one after the other: each needs its own configuration there until its CLI has
 * read it. `free` completes when it is this one's turn. `leave` lets the next one start, and may come at any time.
 */
export function startInTurn(runFolder: string): { free: Promise<void>; leave: () => void } {
  let leave = () => {};
  const left = new Promise<void>((resolve) => {
    leave = resolve;
  });
  const free = starts.get(runFolder) ?? Promise.resolve();
  const over = free
    .then(() => left)
    .then(() => {
      if (starts.get(runFolder) === over) starts.delete(runFolder);
    });
  starts.set(runFolder, over);
  return { free, leave };
}
