/**
 * Stores which files a node's folder had after the last sync. Each device and folder has its own file, so that a lost
 * connection or a restart between two syncs loses no work.
 */

import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { fields, parseJson } from '@norv/shared/json';
import { replaceFileAsync } from '#base/files/durable-file.ts';
import { sha256Hex } from '#base/sha256.ts';
import { type Manifest, readManifest, sameEntry } from '../../folders/index.ts';

/** The folder for these files, in the data folder. Backups skip names that begin with ".tmp-". */
const NODE_STATE_DIR = '.tmp-node-state';

export function stateFile(dataDir: string, deviceId: string, folder: string): string {
  const name = sha256Hex(`${deviceId}\0${folder}`).slice(0, 32);
  return join(dataDir, NODE_STATE_DIR, `${name}.json`);
}

/** Reads the state. Returns null if the folder was never synced or the file is damaged. */
export async function readState(file: string): Promise<Manifest | null> {
  const text = await readFile(file, 'utf8').catch(() => '');
  const stored = fields(parseJson(text));
  await setImmediate();
  return readManifest(stored.files);
}

/** Replaces the file atomically. Does nothing if the state is unchanged. */
export async function writeState(file: string, files: Manifest, before: Manifest | null): Promise<void> {
  if (before && sameFiles(files, before)) return;
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await replaceFileAsync(file, `${file}.part`, JSON.stringify({ files }));
}

function sameFiles(one: Manifest, other: Manifest): boolean {
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length && names.every((name) => sameEntry(one[name], other[name]))
  );
}
