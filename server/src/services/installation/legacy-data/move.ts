import { lstatSync, renameSync } from 'node:fs';

/**
 * Renames a file or folder of an earlier release, unless the new name is taken. Then `both` is returned, and a person
 * has to merge the two.
 */
export function moveLegacy(from: string, to: string): 'moved' | 'both' | 'absent' {
  if (!exists(from)) return 'absent';
  if (exists(to)) return 'both';
  renameSync(from, to);
  return 'moved';
}

export function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
