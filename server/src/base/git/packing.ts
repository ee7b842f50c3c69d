import { existsSync, lstatSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { spareBytes } from '../files/free-space.ts';
import type { PrivateCopy } from './private-copy.ts';
import type { Setting } from './run.ts';
import { HASH, pause } from './shared-repository.ts';

/** The total size of single objects from which they are packed. */
const LOOSE_MAX_BYTES = 50_000_000;
/** Larger objects, such as films, stay single: packing would save nothing, and take as much room again meanwhile. */
const OBJECT_MAX_BYTES = 50_000_000;
/** The size of the objects for one pack. Only projects from before there were any packs have more. */
const PACK_MAX_BYTES = 500_000_000;
/** Without these limits, git compares ten objects of any size at once, and keeps them in memory. */
const MEMORY_LIMITS: readonly Setting[] = [
  ['core.bigFileThreshold', String(OBJECT_MAX_BYTES)],
  ['pack.deltaCacheSize', '32m'],
  ['pack.threads', '1'],
  ['pack.windowMemory', '200m'],
];
/** The file in the private copy with the name of the newest pack and the single objects that it replaces. */
const REPLACED = 'replaced-objects';

/**
 * Packs the single objects of a project's repository once there are many, in both of its folders. Git stores each version
 * of a file as a single object, and only packs store similar ones by their differences. `commit` is the newest one. If
 * `isRead` returns true when there is a pack, its single objects stay until the next call. Returns whether there is enough
 * left for another pack.
 */
export async function packObjects(
  copy: PrivateCopy,
  commit: string,
  isRead: () => boolean,
): Promise<boolean> {
  if (!(await removeReplaced(copy, isRead))) return false;
  if (sum(await looseObjects(copy)) <= LOOSE_MAX_BYTES) return false;
  // Git in a container may have packed some of them.
  await copy.takeOver([commit]);
  const loose = await looseObjects(copy);
  // Leave out what only the private copy has. Agents may have deleted it from their repository for good.
  const shared = new Set(await copy.shared.looseObjects());
  for (const hash of loose.keys()) if (!shared.has(hash)) loose.delete(hash);
  const total = sum(loose);
  // Until the single objects are removed, the pack takes room in both folders.
  const packMax = Math.min(PACK_MAX_BYTES, spareBytes(copy.at()) / 2);
  if (total <= LOOSE_MAX_BYTES || packMax < LOOSE_MAX_BYTES) return false;

  const folder = copy.at('objects', 'pack');
  // A killed git process leaves its unfinished pack behind.
  for (const name of readdirSync(folder))
    if (name.startsWith('tmp_')) rmSync(copy.at('objects', 'pack', name));
  const paths = await pathsOf(copy, commit);
  const pathOf = (hash: string) => paths.get(hash) ?? '';
  const hashes: string[] = [];
  let bytes = 0;
  // Versions of the same file belong in the same pack.
  for (const hash of [...loose.keys()].sort((a, b) => (pathOf(a) < pathOf(b) ? -1 : 1))) {
    if (bytes + (loose.get(hash) ?? 0) > packMax) break;
    hashes.push(hash);
    bytes += loose.get(hash) ?? 0;
  }

  const name = await copy.git({
    args: ['pack-objects', '-q', copy.at('objects', 'pack', 'pack')],
    input: hashes.map((hash) => `${hash} ${pathOf(hash)}\n`).join(''),
    settings: MEMORY_LIMITS,
    encoding: 'latin1',
    bulk: true,
  });
  await copy.handBackPack(name.trim());
  writeFileSync(copy.at(REPLACED), [name.trim(), ...hashes].join('\n'));
  return (await removeReplaced(copy, isRead)) && total - bytes > LOOSE_MAX_BYTES;
}

/** Removes the single objects that the newest pack replaces, in both folders. Returns false if that has to wait. */
async function removeReplaced(copy: PrivateCopy, isRead: () => boolean): Promise<boolean> {
  if (!existsSync(copy.at(REPLACED))) return true;
  if (isRead()) return false;
  const [pack, ...hashes] = readFileSync(copy.at(REPLACED), 'utf8').split('\n');
  // An agent's git may have replaced the pack meanwhile, and stored some of its objects singly again.
  const hasPack = copy.shared.has(['.git', 'objects', 'pack', `pack-${pack}.idx`]);
  if (hasPack) await copy.shared.removeObjects(hashes);
  await copy.git({ args: ['prune-packed', '-q'], bulk: true });
  rmSync(copy.at(REPLACED));
  return true;
}

function sum(sizes: ReadonlyMap<string, number>): number {
  return [...sizes.values()].reduce((total, bytes) => total + bytes, 0);
}

/** The sizes of the single objects in the private copy, by their hashes. */
async function looseObjects(copy: PrivateCopy): Promise<Map<string, number>> {
  const sizes = new Map<string, number>();
  for (const folder of readdirSync(copy.at('objects')).filter((name) => /^[0-9a-f]{2}$/.test(name))) {
    for (const name of readdirSync(copy.at('objects', folder))) {
      if (!HASH.test(folder + name)) continue;
      const { size } = lstatSync(copy.at('objects', folder, name));
      if (size <= OBJECT_MAX_BYTES) sizes.set(folder + name, size);
    }
    await pause();
  }
  return sizes;
}

/** The paths of the objects that are in no pack. Git compares objects with similar paths first. */
async function pathsOf(copy: PrivateCopy, commit: string): Promise<Map<string, string>> {
  const args = ['rev-list', '--objects', '--unpacked', commit];
  const lines = (await copy.git({ args, encoding: 'latin1', bulk: true })).split('\n');
  return new Map(
    lines.map((line) => {
      const end = line.indexOf(' ');
      return end < 0 ? [line, ''] : [line.slice(0, end), line.slice(end + 1)];
    }),
  );
}
