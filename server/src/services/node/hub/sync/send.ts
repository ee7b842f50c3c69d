/** Brings a node's folder to the state of the hub's folder. */

import { textsOf } from '@norv/shared/json';
import {
  chunks,
  entryAt,
  type Manifest,
  packSafely,
  readIdentity,
  sameEntry,
  TRANSFER_MAX_BYTES,
} from '../../folders/index.ts';
import { findCaseCollisions } from './case-collisions.ts';
import { isHubOnly } from './hub-only.ts';
import type { FolderSync } from './index.ts';
import * as lines from './lines.ts';
import { withoutRepositories } from './node-repositories.ts';

/**
 * Sends the changed files. Files that could not be sent are listed in the run's error output. During a run, only files
 * are sent that the run has not touched, and none are deleted.
 */
export async function send(sync: FolderSync, time: 'before' | 'during'): Promise<void> {
  const { link, folder, stagingRoot, before, hub, node, untransferred, isHidden, signal, notice } = sync;
  // A file that the run has deleted is missing in `node` but still has an entry in `before`, so it
  // counts as touched and is not sent again. A file that neither list has is new on the hub and
  // may go.
  const isUntouched = (name: string) =>
    node[name] === undefined ? before[name] === undefined : sameEntry(node[name], before[name]);
  const maySend = (name: string) =>
    time === 'before' ? sync.repositoryWith(name) === null : isUntouched(name) && !isHubOnly(sync, name);
  const differing = Object.keys(hub).filter(
    (name) => !sameEntry(hub[name], node[name]) && !untransferred.has(name) && maySend(name),
  );
  // A file that only the node has and that the last sync did not know is new work there, so it
  // stays. Hub-only files go even without an earlier entry.
  const mayDelete = (name: string) => before[name] !== undefined || isHubOnly(sync, name);
  const missing = Object.keys(node).filter(
    (name) =>
      time === 'before' &&
      hub[name] === undefined &&
      mayDelete(name) &&
      !untransferred.has(name) &&
      !isHidden(name),
  );
  const toDelete = withoutRepositories(sync, missing);
  if (differing.length === 0 && toDelete.length === 0) return;

  const collisions =
    link.hello.platform === 'mac'
      ? findCaseCollisions(Object.keys(hub), (name) => node[name] !== undefined)
      : new Set<string>();
  const isTooLarge = (name: string) => (hub[name]?.[0] ?? 0) > TRANSFER_MAX_BYTES;
  const tooLarge = differing.filter(isTooLarge);
  if (tooLarge.length > 0) sync.onTooLarge?.(tooLarge, 'hub');
  const cannotTravel = (name: string) => collisions.has(name) || isHidden(name) || isTooLarge(name);
  const rejected = differing.filter(cannotTravel);
  const travelling = differing.filter((name) => !cannotTravel(name));
  sync.onSending?.(travelling.reduce((sum, name) => sum + (hub[name]?.[0] ?? 0), 0));

  const unpack = async (archive: Buffer, files: Manifest, deletions: readonly string[]) => {
    const names = Object.keys(files);
    const expect: Manifest = Object.create(null);
    // These are the entries that the hub believes the node has, for comparison with what is really
    // there. Without a list from the node, `expect` is left out, because an empty one would claim
    // that the files are missing there.
    for (const name of [...names, ...deletions]) if (node[name]) expect[name] = node[name];
    const { fields } = await link.request(
      { t: 'unpack', folder, delete: deletions, files: names, ...(sync.isNodeKnown && { expect }) },
      { bytes: archive },
    );
    sync.identity = readIdentity(fields.identity);
    const refused = new Set(textsOf(fields.rejected));
    const kept = new Set(textsOf(fields.kept));
    // `node` must follow what really happened, because the next state is built from it. A kept or
    // refused file therefore keeps its old entry.
    for (const name of deletions) if (!kept.has(name)) delete node[name];
    for (const [name, entry] of Object.entries(files)) {
      if (refused.has(name)) rejected.push(name);
      else node[name] = entry;
    }
  };

  try {
    // Deletions travel with the first part only. If no file travels, the loop does not run, and
    // the request after it carries them with an empty archive.
    let deletions = toDelete;
    for (const names of chunks(travelling, (name) => hub[name]?.[0] ?? 0)) {
      signal?.throwIfAborted();
      const { archive, files } = await packSafely(folder, names, stagingRoot);
      // Packing takes time, so a stop in between is noticed here before the archive is sent.
      signal?.throwIfAborted();
      // If the file is gone, an agent has deleted it since the folder was listed, and it does not count as rejected.
      rejected.push(...names.filter((name) => !files[name] && entryAt(folder, name)));
      await unpack(archive, files, deletions);
      deletions = [];
    }
    if (deletions.length > 0) await unpack(Buffer.alloc(0), Object.create(null), deletions);
  } finally {
    if (rejected.length > 0) notice(lines.notSent(rejected));
  }
}
