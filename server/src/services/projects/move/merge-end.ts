/**
 * The steps that follow once a merge is stored: the target's memory and members, the commit, and the source's way to
 * the archive. They are noted in the database together with the merge, so that the next start does them if the daemon
 * is killed before.
 */

import { errorText } from '@norv/shared/errors';
import type { Project } from '@norv/shared/records/project';
import { ifStorable } from '#db/outage.ts';
import type { Projects } from '../index.ts';
import { activeProject } from '../lookup.ts';
import { metaFile, tryWriteMeta } from '../meta-files.ts';
import { MEMORY_MD } from '../paths.ts';
import type { MergeResult, ProjectMergePlan } from '../types.ts';
import { mergedMemory } from './merge-plan.ts';

export interface MergeEnd extends Pick<ProjectMergePlan, 'sourceId' | 'targetId' | 'memory' | 'newMembers'> {
  author: string;
  /** The message and the paths of the commit in the target. */
  message: string;
  paths: string[];
}

const KEY = 'project-merge:';

/** Call it in the transaction that stores the merge. */
export function noteMergeEnd({ engine }: Projects, end: MergeEnd): void {
  engine.store.writeHeartbeat(`${KEY}${end.sourceId}`, JSON.stringify(end));
}

/** Only the commit and the archive make this wait. A step that fails becomes a hint. */
export async function finishMerge(projects: Projects, end: MergeEnd): Promise<MergeResult> {
  const { sourceId, targetId, author, message, paths } = end;
  const source = projects.mustProject(sourceId);
  const target = projects.mustProject(targetId);
  const hints = [...addMemory(projects, source, target, end), ...addMembers(projects, target, end)];
  projects.sync({ commitAs: null });
  const commit = await projects.commit(targetId, author, message, paths);
  let archive: string | null = null;
  try {
    ({ archive } = await projects.archive(sourceId, author, { onlyOwnFolder: true }));
  } catch (error) {
    console.warn('[norvd] Projekte zusammenführen: Archivieren fehlgeschlagen', sourceId, errorText(error));
    hints.push(`„${source.name}“ ließ sich nicht archivieren: ${errorText(error)}`);
  }
  ifStorable(() => projects.engine.store.deleteHeartbeat(`${KEY}${sourceId}`));
  return { commit, archive, hints };
}

/** Finishes the merges that were stored when the daemon was killed. */
export async function finishInterruptedMerges(projects: Projects): Promise<void> {
  const { store } = projects.engine;
  for (const key of store.heartbeatKeys(KEY)) {
    try {
      const end: MergeEnd = JSON.parse(store.readHeartbeat(key)?.value ?? '');
      // Otherwise the kill came after the last step.
      const isUnfinished = activeProject(projects, end.sourceId) && activeProject(projects, end.targetId);
      if (isUnfinished) await finishMerge(projects, end);
      else store.deleteHeartbeat(key);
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
