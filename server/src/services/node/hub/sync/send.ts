/** Brings a node's folder to the state of the hub's folder. */

import {
  chunks,
  entryAt,
  inGitDir,
  type Manifest,
  packSafely,
  sameEntry,
  TRANSFER_MAX_BYTES,
} from '../../folders/index.ts';
import { texts } from '../../messages.ts';
import type { FolderSync } from './index.ts';
import * as lines from './lines.ts';
import { foldTwins } from './twins.ts';

/** Sends the changed files. Files that could not be sent are listed in the run's error output. */
export async function send(sync: FolderSync): Promise<void> {
  const { link, folder, stagingRoot, before, hub, node, held, isHidden, signal, notice } = sync;
  const differing = Object.keys(hub).filter((name) => !sameEntry(hub[name], node[name]) && !held.has(name));
  const toDelete = Object.keys(node).filter((name) => {
    const mayGo = before === null || before[name] !== undefined || inGitDir(name);
    return hub[name] === undefined && mayGo && !held.has(name) && !isHidden(name);
  });
  if (differing.length === 0 && toDelete.length === 0) return;

  const twins =
    link.hello.platform === 'mac'
      ? foldTwins(Object.keys(hub), (name) => node[name] !== undefined)
      : new Set<string>();
  const cannotTravel = (name: string) =>
    twins.has(name) || isHidden(name) || (hub[name]?.[0] ?? 0) > TRANSFER_MAX_BYTES;
  const rejected = differing.filter(cannotTravel);
  const travelling = differing.filter((name) => !cannotTravel(name));

  const unpack = async (archive: Buffer, files: Manifest, deletions: readonly string[]) => {
    const names = Object.keys(files);
    const expect: Manifest = Object.create(null);
    for (const name of [...names, ...deletions]) if (node[name]) expect[name] = node[name];
    const { fields } = await link.request(
      { t: 'unpack', folder, delete: deletions, files: names, ...(sync.isNodeKnown && { expect }) },
      { bytes: archive },
    );
    const refused = new Set(texts(fields.rejected));
    const kept = new Set(texts(fields.kept));
    for (const name of deletions) if (!kept.has(name)) delete node[name];
    for (const [name, entry] of Object.entries(files)) {
      if (refused.has(name)) rejected.push(name);
      else node[name] = entry;
    }
  };

  try {
    let deletions: readonly string[] = toDelete;
    for (const names of chunks(travelling, (name) => hub[name]?.[0] ?? 0)) {
      signal?.throwIfAborted();
      const { archive, files } = await packSafely(folder, names, stagingRoot);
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
