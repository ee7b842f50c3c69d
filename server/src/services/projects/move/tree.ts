/** Walks the files of a project that is merged into another one, and copies them on request. */

import { errorCode, errorText } from '@norv/shared/errors';
import type { Project } from '@norv/shared/records/project';
import { HttpError } from '#base/http-error.ts';
import { copyTreeSafely, foldName, realPath, TreeChanged, TreeTooLarge } from '#base/safe-fs/index.ts';
import { toStorageError } from '#db/outage.ts';
import type { Projects } from '../index.ts';
import type { ProjectMergePlan } from '../types.ts';
import { isNeverMerged, pathKey } from './ignored.ts';

/**
 * Lists the project's entries, without its meta files, its sub-projects and files that git ignores. With `dest` the
 * files are also copied there; `dest` must not exist yet. Links are listed, but never copied. Throws `HttpError` 409 if
 * there are too many entries, or if something changes meanwhile.
 */
export function walkSource(
  { root, mergeLimits }: Projects,
  { name, path }: Project,
  { subprojects, ignored }: Pick<ProjectMergePlan, 'subprojects' | 'ignored'>,
  dest?: string,
): ReturnType<typeof copyTreeSafely> {
  const ownTop = new Set(['project.md', 'memory.md', ...subprojects.map(({ from }) => foldName(from))]);
  const excluded = new Set(ignored.map((entry) => pathKey(entry.replace(/\/$/, ''))));
  const isSkipped = (entry: string) => {
    const last = entry.slice(entry.lastIndexOf('/') + 1);
    return (
      isNeverMerged(last) || (last === entry && ownTop.has(foldName(entry))) || excluded.has(pathKey(entry))
    );
  };
  const limits = { maxEntries: mergeLimits.entries, maxBytes: mergeLimits.bytes };
  try {
    return copyTreeSafely(realPath(root), path.split('/'), isSkipped, { dest, ...limits });
  } catch (error) {
    throw (dest && toStorageError(error)) || new HttpError(409, refusal(name, error));
  }
}

function refusal(name: string, error: unknown): string {
  if (error instanceof TreeTooLarge) {
    return `„${name}“ ist zum Zusammenführen zu groß (${error.message}) — nichts zusammengeführt.`;
  }
  if (error instanceof TreeChanged) {
    return `Im Ordner von „${name}“ hat sich beim Kopieren eine Datei geändert — nichts zusammengeführt. Später noch einmal versuchen.`;
  }
  return `Im Ordner von „${name}“ hat sich beim Lesen etwas gegen eine Verknüpfung getauscht oder ließ sich nicht lesen (${errorCode(error) ?? errorText(error)}) — Norvd folgt keiner Verknüpfung, nichts zusammengeführt.`;
}
