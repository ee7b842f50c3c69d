/** Lists the entries that a repository's ignore rules exclude. They stay behind when the project is merged. */

import { errorText } from '@norv/shared/errors';
import type { Project } from '@norv/shared/records/project';
import { cut } from '@norv/shared/text';
import { GitConfigRefused } from '#base/git/index.ts';
import { GitFailed } from '#base/git/run.ts';
import { HttpError } from '#base/http-error.ts';
import { foldName } from '#base/safe-fs/index.ts';
import type { Projects } from '../index.ts';
import { repositoryPlace } from '../paths.ts';
import { PROJECT_GITIGNORE } from '../templates.ts';

/** Entries that never belong to a project's files, at every depth. */
const NEVER_MERGED: ReadonlySet<string> = new Set(
  ['.git', ...PROJECT_GITIGNORE.split('\n').filter((line) => line && !line.startsWith('#'))].map((name) =>
    foldName(name.replace(/\/$/, '')),
  ),
);

export function isNeverMerged(name: string): boolean {
  return NEVER_MERGED.has(foldName(name));
}

/** A path as git's and the disk's are compared. On a Mac, git composes characters that the disk often has in parts. */
export function pathKey(path: string): string {
  return process.platform === 'darwin' ? path.normalize('NFC') : path;
}

/** The excluded paths, relative to the project and sorted. A folder that is excluded as a whole ends in a slash. */
export async function ignoredIn(projects: Projects, source: Project): Promise<string[]> {
  const { rootSlug, subPath } = repositoryPlace(source.path);
  const prefix = subPath && `${subPath}/`;
  let listed: string[] | null;
  try {
    listed = await projects.repositories.use(rootSlug, async (git) => {
      const paths = await git.ignored(subPath || '.');
      // Git also lists folders that only happen to hold nothing but excluded entries.
      const excluded = new Set(await git.excluded(paths.filter((path) => path.endsWith('/'))));
      return paths.filter((path) => !path.endsWith('/') || excluded.has(path));
    });
  } catch (error) {
    throw new HttpError(409, refusal(source.name, error));
  }
  return (listed ?? [])
    .filter((path) => pathKey(path).startsWith(pathKey(prefix)))
    .map((path) => path.slice(prefix.length))
    .filter((path) => path !== '' && !path.split('/').some(isNeverMerged))
    .sort();
}

function refusal(name: string, error: unknown): string {
  if (error instanceof GitConfigRefused) {
    return `Die Git-Einstellungen von „${name}“ sind abgelehnt — Norvd kann nicht sicher sagen, was dort per .gitignore ausgeschlossen ist. Erst reparieren, nichts zusammengeführt.`;
  }
  const output = (error instanceof GitFailed && error.stderr.trim()) || errorText(error);
  const reason = cut(output.split('\n', 1)[0]?.trim() ?? '', 200);
  return `Git konnte nicht sagen, was „${name}“ per .gitignore ausschließt (${reason}) — nichts zusammengeführt.`;
}
