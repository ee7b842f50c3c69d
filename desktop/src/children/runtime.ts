import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { compareVersions } from '@norv/shared/version';
import { findBin } from './search-path.ts';

const OLDEST = '20.19.0';
const VERSION_MS = 5000;

/**
 * The Node that runs the daemon and the command line tool: the one of the release, or else the one on the search path.
 * The app's own executable can't do that, because SQLite is not built for it.
 */
export function nodeForNorvd(rootDir: string): string {
  const shipped = join(rootDir, 'runtime/node');
  if (existsSync(shipped)) return shipped;
  const installed = findBin('node');
  const version = installed && versionOf(installed);
  if (installed && version && compareVersions(version, OLDEST) >= 0) return installed;
  const found = version ? `Gefunden wurde nur ${version}.` : 'Es wurde keines gefunden.';
  throw new Error(`norvd braucht Node.js 20.19 oder neuer. ${found} Installieren: https://nodejs.org`);
}

function versionOf(node: string): string | null {
  try {
    return execFileSync(node, ['--version'], { encoding: 'utf8', timeout: VERSION_MS }).trim();
  } catch {
    return null;
  }
}
