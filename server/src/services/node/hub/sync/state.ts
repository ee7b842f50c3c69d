/**
 * Stores which folder of a node the last sync has met, and which files it had then. Each device and folder has its own
 * file, so that a lost connection or a restart between two syncs loses no work.
 */

import { mkdir, readdir, readFile, rename } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { fields, parseJson, textOf } from '@norv/shared/json';
import { replaceFileAsync } from '#base/files/durable-file.ts';
import { sha256Hex } from '#base/sha256.ts';
import { type MachineFolder, type Manifest, readManifest, sameEntry } from '../../folders/index.ts';

/** The folder for these files, in the data folder. Backups skip names that begin with ".tmp-". */
const NODE_STATE_DIR = '.tmp-node-state';

export interface NodeState extends MachineFolder {
  files: Manifest;
}

export function stateFile(dataDir: string, deviceId: string, folder: string): string {
  const name = sha256Hex(`${deviceId}\0${folder}`).slice(0, 32);
  return join(dataDir, NODE_STATE_DIR, `${name}.json`);
}

/** Reads the state. Returns null if the folder was never synced or the file is damaged. */
export async function readState(file: string): Promise<NodeState | null> {
  const text = await readFile(file, 'utf8').catch(() => '');
  const stored = fields(parseJson(text));
  await setImmediate();
  const files = readManifest(stored.files);
  // Up to version 0.40, only the files were stored.
  return (
    files && { files, deviceId: textOf(stored.deviceId) || null, identity: textOf(stored.identity) || null }
  );
}

/**
 * Finds the state of a folder that was last synced under another device id, because its machine was paired again, and
 * moves it to `file`. Without it, old copies of files that the hub has deleted since would count as new work.
 */
export async function adoptState(file: string, identity: string | null): Promise<NodeState | null> {
  if (identity === null) return null;
  const folder = dirname(file);
  for (const name of await readdir(folder).catch(() => [])) {
    const state = await readState(join(folder, name));
    if (state?.identity !== identity) continue;
    await rename(join(folder, name), file);
    return state;
  }
  return null;
}

/** Replaces the file atomically. Does nothing if the state is unchanged. */
export async function writeState(file: string, state: NodeState, before: NodeState | null): Promise<void> {
  const isSame = before?.deviceId === state.deviceId && before.identity === state.identity;
  if (isSame && sameFiles(state.files, before.files)) return;
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await replaceFileAsync(file, `${file}.part`, JSON.stringify(state));
}

function sameFiles(one: Manifest, other: Manifest): boolean {
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length && names.every((name) => sameEntry(one[name], other[name]))
  );
}
