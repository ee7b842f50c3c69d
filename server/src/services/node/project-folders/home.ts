import { homedir } from 'node:os';
import { relative, sep } from 'node:path';
import { foldName } from '#base/safe-fs/index.ts';
import { isWithin, realOrNull } from './roots.ts';

/**
 * Returns a function that tells whether an absolute path is in a part of the home folder that no agent may read or
 * write: `~/Library`, and hidden folders with keys or shell configuration.
 */
export function homeProtection(): (path: string) => boolean {
  const home = realOrNull(homedir());
  return (path) => {
    if (home === null || path === home || !isWithin(home, path)) return false;
    const top = foldName(relative(home, path).split(sep)[0] ?? '');
    return top === 'library' || top.startsWith('.');
  };
}
