/**
 * Keeps the copies of several servers' files apart. Their data folders often have the same path, so their files would
 * lie in the same folder here, and each server would take the other server's files for new work.
 */

import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFile } from '#base/files/durable-file.ts';
import { tryTo } from '#base/safe-fs/handles.ts';

const OWNER_FILE = 'mirror-owner';
const UNKNOWN = 'earlier';

/**
 * Makes the mirror folder that of this server, and puts the one of another server aside until that is connected again.
 * Call while no container uses the folder of another server. After a kill, the next call completes the exchange.
 *
 * Up to version 0.40, the owner was not stored. With `isNewPairing`, such a folder may belong to another server, so it
 * stays aside.
 */
export function useMirrorOf(server: string, mirror: string, isNewPairing = false): void {
  const file = join(dirname(mirror), OWNER_FILE);
  const owner = existsSync(file) ? readFileSync(file, 'utf8') : isNewPairing ? UNKNOWN : server;
  const asideFor = (id: string) => `${mirror}-${id}`;
  // An empty folder may have been created by the search for old containers.
  tryTo(() => rmdirSync(mirror));
  if (owner !== server && existsSync(mirror)) renameSync(mirror, asideFor(owner));
  if (owner !== server || !existsSync(file)) replaceFile(file, `${file}.part`, server);
  if (!existsSync(mirror) && existsSync(asideFor(server))) renameSync(asideFor(server), mirror);
  mkdirSync(mirror, { recursive: true });
}
