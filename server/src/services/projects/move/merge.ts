/**
 * Merges one project into another: its files into a folder there, its sub-projects beside that, and its tasks and chats
 * along with them. The source then goes to the archive with all that it had, except for its sub-projects. Everything up
 * to the commit happens without waiting.
 */

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Project } from '@norv/shared/records/project';
import { grantTreeSync } from '#base/files/container-access.ts';
import { foldName } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import type { CardChange } from '#db/store/projects.ts';
import { withLineEnd } from '#db/text-files.ts';
import { moveTaskRules } from '#services/live/rules/stored.ts';
import { emitTask } from '#services/tasks/status.ts';
import type { Projects } from '../index.ts';
import { metaFile, readMeta } from '../meta-files.ts';
import { hasEntry, MEMORY_MD, PROJECT_MD, runFolderName } from '../paths.ts';
import type { MergeResult, ProjectMergePlan } from '../types.ts';
import { hasGitPart } from './entries.ts';
import { pathKey } from './ignored.ts';
import { finishMerge, type MergeEnd, noteMergeEnd } from './merge-end.ts';
import { type Names, StagedMove } from './staged-move.ts';
import { emitArtifacts, emitCards, withNewPaths } from './task.ts';
import { isInRunFolder } from './task-plan.ts';
import { walkSource } from './tree.ts';

export async function merge(
  projects: Projects,
  plan: ProjectMergePlan,
  author: string,
  stored?: () => void,
): Promise<MergeResult> {
  const { engine } = projects;
  const source = projects.mustProject(plan.sourceId);
  const target = projects.mustProject(plan.targetId);
  const cards = mergedCards(projects, source, plan);
  const end: MergeEnd = {
    sourceId: source.id,
    targetId: target.id,
    memory: plan.memory,
    newMembers: plan.newMembers,
    author,
    message: commitMessage(source, plan),
    paths: [plan.folder, ...plan.subprojects.map(({ to }) => to), PROJECT_MD, MEMORY_MD],
  };
  const artifacts = StagedMove.run(projects, 'merge', source.id, target.name, (move) => {
    copyFiles(projects, source, plan, move);
    const arrival = [...target.path.split('/'), plan.folder];
    move.placeCopy(arrival, `„${plan.folder}“ ließ sich in „${target.name}“ nicht ohne Verknüpfung anlegen`);
    moveSubprojects(source, target, plan, move);
    return move.commit(() => {
      noteMergeEnd(projects, end);
      const moved = engine.store.mergeProjectInto(source.id, target.id, cards);
      moveTaskRules(engine.store, source.id, target.id);
      stored?.();
      return moved;
    });
  });

  engine.memory.moveProject(source.id, target.id);
  const finished = finishMerge(projects, end);
  for (const taskId of plan.tasks) emitTask(engine, taskId);
  for (const chatId of plan.chats) {
    const chat = engine.store.chat(chatId);
    if (chat) engine.emit({ type: 'chat.updated', chat });
  }
  emitCards(projects, cards);
  emitArtifacts(projects, artifacts);
  engine.emitProject(target.id);
  return finished;
}

/** Prepares the folder for the target: the source's files, its briefing, and its memory if that is too long to add. */
function copyFiles(projects: Projects, source: Project, plan: ProjectMergePlan, move: StagedMove): void {
  const copied = walkSource(projects, source, plan, move.copy)
    .filter(({ kind }) => kind === 'file')
    .map(({ path }) => `${plan.folder}/${path}`)
    .sort();
  if (copied.join('\0') !== plan.files.join('\0')) {
    move.refuse(`Inzwischen geändert: die Dateien von „${source.name}“`);
  }
  const add = (name: string, text: string) =>
    writeFileSync(join(move.copy, name), text, { flag: 'wx', mode: 0o664 });
  if (plan.briefing) {
    add(plan.briefing.slice(plan.folder.length + 1), withLineEnd(projects.briefing(source)));
  }
  if (plan.memory === 'file') add(MEMORY_MD, readMeta(metaFile(projects, source, MEMORY_MD)) ?? '');
  // A moved folder keeps its access rights, so agents get theirs before it moves.
  grantTreeSync(move.copy);
}

function moveSubprojects(source: Project, target: Project, plan: ProjectMergePlan, move: StagedMove): void {
  for (const { from, to } of plan.subprojects) {
    const old = [...source.path.split('/'), from];
    const arrival = [...target.path.split('/'), to];
    move.move(old, arrival, 'dir', `Das Unterprojekt „${from}“`);
    // Move entries that the source ignores back to it. The target's rules may not ignore them, and they would then be
    // committed there.
    for (const path of plan.ignored.filter((path) => pathKey(path).startsWith(pathKey(`${from}/`)))) {
      const below = names(path).slice(1);
      const what = `Das in „${from}“ ausgeschlossene „${below.join('/')}“`;
      move.move([...arrival, ...below], [...old, ...below], 'any', what);
    }
  }
}

/**
 * Returns the result cards whose paths change. This only checks which paths exist and reads no file, so links are
 * harmless.
 */
function mergedCards(projects: Projects, source: Project, plan: ProjectMergePlan): CardChange[] {
  const { store } = projects.engine;
  const subfolders = new Map(plan.subprojects.map(({ from, to }) => [foldName(from), to]));
  const newPath = (path: Names, taskId: string): string | null => {
    const [first = '', ...below] = path;
    const top = foldName(first);
    if (hasGitPart(path) || top === '.norv') return null;
    if (!hasEntry(join(projects.root, source.path, ...path)) && isInRunFolder(projects, taskId, path)) {
      return runFolderName({ taskId, below: path.join('/') });
    }
    const subfolder = subfolders.get(top);
    if (subfolder) return [subfolder, ...below].join('/');
    if (below.length === 0 && top === 'memory.md') {
      return plan.memory === 'file' ? `${plan.folder}/${MEMORY_MD}` : MEMORY_MD;
    }
    if (below.length === 0 && top === 'project.md') return plan.briefing ?? `${plan.folder}/${PROJECT_MD}`;
    return [plan.folder, ...path].join('/');
  };
  return store.resultCardsInProjects([source.id]).flatMap(({ messageId, taskId }) => {
    const card = store.message(messageId)?.card;
    const changed = card?.type === 'result' ? withNewPaths(card, (path) => newPath(path, taskId)) : null;
    return changed ? [{ messageId, card: changed }] : [];
  });
}

function commitMessage({ id, name }: Project, plan: ProjectMergePlan): string {
  const subfolders = plan.subprojects.map(({ to }) => `${to}/`).join(', ');
  return [
    `„${name}“ zusammengeführt`,
    '',
    `Aufträge: ${plan.tasks.length} · Chats: ${plan.chats.length}`,
    `Dateien: ${plan.folder}/ (${plan.files.length})`,
    ...(subfolders ? [`Unterprojekte: ${subfolders}`] : []),
    `Projekt ${id}`,
  ].join('\n');
}
