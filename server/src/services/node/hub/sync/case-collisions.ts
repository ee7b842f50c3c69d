import { foldName } from '#base/safe-fs/index.ts';

/**
 * Returns the names that collide with an earlier one on a Mac, whose file system ignores upper and lower case. This
 * includes folders: of "Src/a" and "src/b", the second file would be placed in the first one's folder. Names that the
 * Mac already has take precedence.
 */
export function findCaseCollisions(
  names: readonly string[],
  isOnMac: (name: string) => boolean,
): Set<string> {
  const collisions = new Set<string>();
  /** The first spelling of each path, by its folded form. */
  const spellings = new Map<string, string>();
  /** The folded form of each folder, or null if the folder exists already in another spelling. */
  const folders = new Map<string, string | null>([['', '']]);
  const claim = (path: string, folded: string) => {
    const first = spellings.get(folded);
    if (first === undefined) spellings.set(folded, path);
    return first === undefined || first === path;
  };
  const folderOf = (path: string): string | null => {
    const known = folders.get(path);
    if (known !== undefined) return known;
    const folded = foldedPath(path, folderOf);
    const mine = folded !== null && claim(path, folded) ? folded : null;
    folders.set(path, mine);
    return mine;
  };
  const inOrder = [...names].sort((a, b) => Number(isOnMac(b)) - Number(isOnMac(a)) || (a < b ? -1 : 1));
  for (const name of inOrder) {
    const folded = foldedPath(name, folderOf);
    if (folded === null || !claim(name, folded)) collisions.add(name);
  }
  return collisions;
}

function foldedPath(path: string, folderOf: (path: string) => string | null): string | null {
  const slash = path.lastIndexOf('/');
  const folder = folderOf(path.slice(0, Math.max(0, slash)));
  return folder === null ? null : `${folder}/${foldName(path.slice(slash + 1))}`;
}
