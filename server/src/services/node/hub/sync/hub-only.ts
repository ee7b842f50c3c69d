import { join } from 'node:path';
import { foldName } from '#base/safe-fs/index.ts';
import { inGitDir } from '../../folders/index.ts';
import type { FolderSync } from './index.ts';
import { isRunConfig } from './run-config.ts';

const META_FILE = /(?:^|\/)(?:project|memory)\.md$/;
/** Letters and dots that fold to those of ".md" are all outside ASCII. */
const MAYBE_META_FILE = /\.md$|[^\0-\x7f]/i;

/**
 * Whether only the hub's version of a file counts. Its changes on the node never return, and the node gets the hub's
 * version before its next run.
 */
export function isHubOnly({ link, folder }: Pick<FolderSync, 'link' | 'folder'>, name: string): boolean {
  if (inGitDir(name) || isRunConfig(name)) return true;
  // Compare the name first, because `isProtected` asks the database.
  return MAYBE_META_FILE.test(name) && META_FILE.test(foldName(name)) && link.isProtected(join(folder, name));
}
