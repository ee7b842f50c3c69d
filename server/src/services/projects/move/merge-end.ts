/**
 * The steps after a merge was stored: update the target's memory and members, commit, and archive the source. They are
 * stored in the database together with the merge, so that the next start continues them if the daemon is killed.
 */

import { errorText } from '@norv/shared/errors';
import type { Project } from '@norv/shared/records/project';
import { HttpError } from '#base/http-error.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { withoutComments } from '#services/config/templates.ts';
import type { Projects } from '../index.ts';
import { activeProject } from '../lookup.ts';
import { metaFile, readMeta, tryWriteMeta } from '../meta-files.ts';
import { MEMORY_MD } from '../paths.ts';
import type { MergeResult, ProjectMergePlan } from '../types.ts';

export interface MergeEnd extends Pick<ProjectMergePlan, 'sourceId' | 'targetId' | 'memory' | 'newMembers'> {
  author: string;
  /** The message and the paths of the commit in the target. */
  message: string;
  paths: string[];
}

const KEY = 'project-merge:';

/** Stores the steps that remain. Call it in the transaction that stores the merge. */
export function noteMergeEnd({ engine }: Projects, end: MergeEnd): void {
  engine.store.writeSetting(`${KEY}${end.sourceId}`, JSON.stringify(end));
}

/**
 * Refuses a project that is about to be archived after a merge. Anything that is moved into it now would be archived as
 * well.
 */
export function assertNotMerging({ engine }: Projects, { id, name }: Project): void {
  if (!engine.store.readSetting(`${KEY}${id}`)) return;
  throw new HttpError(409, `„${name}“ wird gerade zusammengeführt und kommt dann ins Archiv.`);
}

/**
 * Carries out the steps. Everything before the commit is synchronous. A step that fails becomes a hint in the result.
 */
export async function finishMerge(projects: Projects, end: MergeEnd): Promise<MergeResult> {
  const { sourceId, targetId, author, message, paths } = end;
  const source = projects.mustProject(sourceId);
  const target = projects.mustProject(targetId);
  const hints = [...addMemory(projects, source, target, end), ...addMembers(projects, target, end)];
  projects.sync({ commitAs: null });
  const commit = await projects.commit(targetId, author, message, paths);
  let archive: string | null = null;
  try {
    ({ archive } = await projects.archive(sourceId, author));
  } catch (error) {
    console.warn('[norvd] Projekte zusammenführen: Archivieren fehlgeschlagen', sourceId, errorText(error));
    hints.push(`„${source.name}“ ließ sich nicht archivieren: ${errorText(error)}`);
  }
  skipDuringOutage(() => projects.engine.store.deleteSetting(`${KEY}${sourceId}`));
  return { commit, archive, hints };
}

/** Finishes the merges that were stored when the daemon was killed. */
export async function finishInterruptedMerges(projects: Projects): Promise<void> {
  const { store } = projects.engine;
  for (const key of store.heartbeatKeys(KEY)) {
    try {
      const end: MergeEnd = JSON.parse(store.readSetting(key)?.value ?? '');
      // If one of the projects is archived, the daemon was killed after the last step.
      const isUnfinished = activeProject(projects, end.sourceId) && activeProject(projects, end.targetId);
      if (isUnfinished) await finishMerge(projects, end);
      else store.deleteSetting(key);
    } catch (error) {
      console.warn('[norvd] Projekte zusammenführen: nicht zu Ende gebracht', key, errorText(error));
    }
  }
}

/** Returns a hint if the target's memory could not be written. */
function addMemory(projects: Projects, source: Project, target: Project, { memory }: MergeEnd): string[] {
  const text = memory === 'append' ? mergedMemory(projects, source, target) : null;
  if (text === null || tryWriteMeta(metaFile(projects, target, MEMORY_MD), text)) return [];
  return [
    `MEMORY.md von „${target.name}“ ließ sich nicht schreiben — das Gedächtnis von „${source.name}“ liegt im Archiv.`,
  ];
}

/** Returns a hint if the target's members could not be changed. */
function addMembers(
  projects: Projects,
  { id, members }: Project,
  { newMembers, author }: MergeEnd,
): string[] {
  if (newMembers.length === 0) return [];
  try {
    projects.change(id, { members: [...members, ...newMembers] }, author, { commit: false });
    return [];
  } catch (error) {
    return [`Mitglieder nicht vereinigt: ${errorText(error)}`];
  }
}

/**
 * Returns the target's memory, with the missing lines of the source under a separate heading. Null when no line is
 * missing.
 */
export function mergedMemory(projects: Projects, source: Project, target: Project): string | null {
  const read = (project: Project) => readMeta(metaFile(projects, project, MEMORY_MD)) ?? '';
  const mine = read(target);
  const known = new Set(
    withoutComments(mine)
      .split(/\r?\n/)
      .map((line) => line.trim()),
  );
  const added = withoutComments(read(source))
    .split(/\r?\n/)
    .filter((line) => !line.trim() || !known.has(line.trim()))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  if (!added) return null;
  const before = mine.trimEnd();
  return `${before}${before && '\n\n'}## Aus ‚${source.name}‘\n\n${added}\n`;
}
