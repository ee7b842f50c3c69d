/** Checks whether one project can be merged into another, and plans where its files go. */

import { join } from 'node:path';
import { PROJECT_DEPTH_MAX, type Project, type ProjectMergePreview } from '@norv/shared/records/project';
import { MEMORY_MAX } from '@norv/shared/team/memory-sections';
import { OWNER_ID } from '@norv/shared/team/people';
import { cleanName, unsafeName } from '@norv/shared/text';
import { firstFree, uniqueName } from '#base/files/free-names.ts';
import { HttpError } from '#base/http-error.ts';
import { foldName } from '#base/safe-fs/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { withoutComments } from '#services/config/templates.ts';
import type { Projects } from '../index.ts';
import { activeProject, descendants, ownFolderText } from '../lookup.ts';
import { hasEntry, NO_SUBPROJECTS } from '../paths.ts';
import type { ProjectMergePlan } from '../types.ts';
import { compareNames } from '../walk.ts';
import { entryKind } from './entries.ts';
import { ignoredIn, pathKey } from './ignored.ts';
import { assertNotMerging, mergedMemory } from './merge-end.ts';
import { walkSource } from './tree.ts';

const NOTHING_MERGED = 'nichts zusammengeführt';
/**
 * Caps the file paths that a preview lists. Its `files` count still covers them all.
 */
const SAMPLE_MAX = 8;

/** The parts of a plan that are known before git is asked. */
interface Checked {
  source: Project;
  target: Project;
  /** The source and everything below it. */
  tree: Project[];
  /**
   * A free name in the target. The source's own files go below it, while its sub-projects land
   * beside it.
   */
  folder: string;
  /**
   * Direct sub-projects only. Deeper ones travel inside their parent's folder.
   */
  subprojects: ProjectMergePlan['subprojects'];
}

/** Waits only for git. The rest of the plan is made synchronously after git's answer. */
export async function planMerge(
  projects: Projects,
  sourceId: string,
  targetId: string,
): Promise<ProjectMergePlan> {
  // The first check refuses early, before git is asked. Projects, tasks and folders can change
  // during the wait, so its result is dropped except for the source.
  const ignored = await ignoredIn(projects, check(projects, sourceId, targetId).source);
  // Checks again after the wait. Nothing is awaited from here on, so the names, tasks and files in
  // the plan all describe the same moment.
  return plan(projects, check(projects, sourceId, targetId), ignored);
}

/**
 * Reduces a plan to counts, cleaned names and a digest. `check` hashes the whole plan, so a
 * preview also changes with parts that it doesn't show, such as `people` or the name of a single
 * ignored file.
 */
export function previewOf(projects: Projects, plan: ProjectMergePlan): ProjectMergePreview {
  const { store } = projects.engine;
  const { sourceId, targetId, folder, files, links, ignored, subprojects, memory, briefing } = plan;
  // Holds the raw names. `unsafe` has to be counted on these, as the names in the preview have
  // already been through `cleanName`.
  const paths = [...files, ...links, ...ignored, ...subprojects.map(({ to }) => to)];
  return {
    toProjectId: targetId,
    fromName: store.projectName(sourceId) ?? '',
    toName: store.projectName(targetId) ?? '',
    folder,
    tasks: plan.tasks.length,
    chats: plan.chats.length,
    subprojects: subprojects.map(({ id, from, to }) => ({
      name: store.projectName(id) ?? from,
      to: cleanName(to),
    })),
    files: files.length,
    sample: files.slice(0, SAMPLE_MAX).map(cleanName),
    links: links.length,
    memory,
    briefing,
    ignored: ignored.length,
    members: plan.newMembers.map((id) => store.agent(id)?.name ?? id).sort(compareNames),
    unsafe: paths.filter(unsafeName).length,
    check: sha256Hex(JSON.stringify(plan)).slice(0, 32),
  };
}

/**
 * Runs the checks on the projects as they are now and throws at the first one that fails. The sync
 * has to come first, because every later step relies on the paths and `configError` of the
 * records.
 */
function check(projects: Projects, sourceId: string, targetId: string): Checked {
  // Folders may have been renamed and files broken by hand since the last sync.
  projects.sync({ commitAs: null });
  const source = activeProject(projects, sourceId);
  if (!source) throw new HttpError(404, 'Projekt nicht gefunden');
  const target = activeProject(projects, targetId);
  if (!target) throw new HttpError(404, 'Zielprojekt nicht gefunden');
  if (source.id === target.id) {
    refuse(
      `„${source.name}“ ist Quelle und Ziel zugleich — zusammenführen geht nur mit zwei verschiedenen Projekten.`,
    );
  }
  // Both sides are checked: a project whose own merge is still unfinished can be neither merged
  // again nor receive another one.
  for (const project of [source, target]) {
    assertInDataFolder(projects, project);
    assertNotMerging(projects, project);
  }
  const tree = descendants(projects, source.id);
  // The record of a broken sub-project would keep its old path and be archived with the source.
  for (const { name, configError } of [...tree, target]) {
    if (configError) refuse(`PROJECT.md von „${name}“ ist fehlerhaft — erst reparieren.`);
  }
  // Has to precede `freeFolders`, which picks names in the target and assumes that the target lies
  // outside the source.
  assertTreeFits(source, target, tree);
  assertIdle(projects, source, target, tree);
  for (const { name, path } of [source, target]) {
    const { kind } = entryKind(projects, path.split('/'));
    // Links are told apart first, so that their message doesn't claim that the folder is missing.
    if (kind === 'link') refuseLink(`Der Ordner von „${name}“`);
    if (kind !== 'dir') refuse(`Der Ordner von „${name}“ fehlt — ${NOTHING_MERGED}.`);
  }
  return { source, target, tree, ...freeFolders(projects, source, target, tree) };
}

function assertInDataFolder(projects: Projects, project: Project): void {
  if (project.location === 'norv') return;
  refuse(`${ownFolderText(projects, project)} — zusammenführen geht nur mit Projekten im Norvd-Ordner.`);
}

/**
 * Refuses a target inside the source's own tree, and a target so deep that the moved sub-projects
 * would exceed the depth limit.
 */
function assertTreeFits(source: Project, target: Project, tree: readonly Project[]): void {
  if (tree.some(({ id }) => id === target.id)) {
    refuse(
      `„${target.name}“ liegt in „${source.name}“ — ein Projekt kann nicht in eines seiner Unterprojekte aufgehen (es würde mit archiviert).`,
    );
  }
  // Levels below the source. For `alt`, `alt/teil` and `alt/teil/tief` the depths are 0, 1 and 2,
  // which gives 2. Direct sub-projects land one level below the target, so the deepest ends at
  // `target.depth + height`: under `neu/b/c` (depth 2) that is 4, which a maximum of 4 refuses, as
  // depths start at 0.
  const height = Math.max(...tree.map(({ depth }) => depth)) - source.depth;
  if (target.depth + height >= PROJECT_DEPTH_MAX) {
    refuse(
      `Zu tief: Unter „${target.name}“ hätten die Unterprojekte von „${source.name}“ mehr als ${PROJECT_DEPTH_MAX} Ebenen — erst Unterprojekte auflösen oder ein Ziel weiter oben wählen.`,
    );
  }
}

/**
 * Refuses when the source's tree holds too many tasks or when anything in the tree or the target
 * is running. The count comes first, so the loop below doesn't ask about an unlimited number of
 * the source's tasks.
 */
function assertIdle(projects: Projects, source: Project, target: Project, tree: readonly Project[]): void {
  const { store, tasks } = projects.engine;
  const { entries: limit } = projects.mergeLimits;
  if (store.taskCount(tree.map(({ id }) => id)) > limit) {
    refuse(
      `In „${source.name}“ liegen mehr als ${limit} Aufträge — zum Zusammenführen zu viele, ${NOTHING_MERGED}.`,
    );
  }
  for (const { id, name, running } of [...tree, target]) {
    // The task may be another person's, whose title is private.
    if (running > 0 || store.taskIdsInProject(id).some((task) => tasks.busy(task))) {
      refuse(`In „${name}“ läuft gerade ein Auftrag — erst anhalten oder fertig werden lassen.`);
    }
  }
}

/** Chooses free names in the target for the source's files and for its direct sub-projects. */
function freeFolders(
  projects: Projects,
  source: Project,
  target: Project,
  tree: readonly Project[],
): Pick<Checked, 'folder' | 'subprojects'> {
  // Names already given out in this call. They aren't on disk yet, so `hasEntry` can't see them.
  // If `alt` has a sub-project `alt` and the target has neither, the files get `alt` and the
  // sub-project gets `alt-2`.
  const chosen = new Set<string>();
  const choose = (base: string): string => {
    const name = firstFree(
      base,
      (name) =>
        chosen.has(foldName(name)) ||
        NO_SUBPROJECTS.includes(name) ||
        hasEntry(join(projects.folder(target), name)),
    );
    // Stored folded, so that two names that differ only in case count as the same one.
    chosen.add(foldName(name));
    return name;
  };
  // The source's files choose first. A sub-project of the same name has to give way.
  const folder = choose(source.slug);
  const subprojects = tree
    .filter(({ parentId }) => parentId === source.id)
    .map(({ id, name, path }) => {
      const { kind } = entryKind(projects, path.split('/'));
      if (kind === 'absent') refuse(`Der Ordner des Unterprojekts „${name}“ fehlt — ${NOTHING_MERGED}.`);
      if (kind !== 'dir') refuseLink(`Das Unterprojekt „${name}“`);
      const from = path.slice(path.lastIndexOf('/') + 1);
      return { id, from, to: choose(from) };
    });
  return { folder, subprojects };
}

/**
 * Builds the plan without waiting and without changing anything. Most lists are sorted, so that
 * the digest in `previewOf` doesn't depend on the order in which the store or the disk returned
 * them.
 */
function plan(projects: Projects, checked: Checked, ignored: string[]): ProjectMergePlan {
  const { source, target, tree, folder, subprojects } = checked;
  assertIgnoredFits(projects, checked, ignored);
  const { store } = projects.engine;
  // Only the source's own tasks and chats change their project. Those of sub-projects stay with
  // them.
  const tasks = store.tasksInProject([source.id], null, projects.mergeLimits.entries);

  const entries = walkSource(projects, source, { subprojects, ignored });
  const files = entries.filter(({ kind }) => kind === 'file').map(({ path }) => path);
  const links = entries.filter(({ kind }) => kind === 'link').map(({ path }) => path);
  // Folded first parts of all paths, folders included. If the source has its own `BRIEFING.md`,
  // the project's briefing becomes `BRIEFING-2.md` beside it.
  const topNames = new Set(entries.map(({ path }) => foldName(path.split('/', 1)[0] ?? '')));
  const briefingName = uniqueName('BRIEFING.md', (name) => topNames.has(foldName(name)));
  // A briefing that consists only of comments counts as none.
  const hasBriefing = withoutComments(projects.briefing(source)) !== '';
  const memory = mergedMemory(projects, source, target);
  // The target's lead counts as present, so a source member who leads the target isn't added
  // again. The source's lead joins as an ordinary member.
  const present = new Set([target.lead, ...target.members]);
  const newMembers = new Set([source.lead, ...source.members].filter((id) => id && !present.has(id)));
  // Unlike `tasks` and `chats`, `people` covers the whole tree, because sub-projects move too.
  const treeIds = tree.map(({ id }) => id);
  return {
    sourceId: source.id,
    targetId: target.id,
    folder,
    subprojects,
    tasks: tasks.map(({ id }) => id).sort(),
    chats: store
      .chatsInProject([source.id], null)
      .map(({ id }) => id)
      .sort(),
    people: peopleIn(projects, treeIds),
    files: files.map((path) => `${folder}/${path}`).sort(),
    links: links.sort(),
    memory: memory === null ? 'none' : memory.length > MEMORY_MAX ? 'file' : 'append',
    briefing: hasBriefing ? `${folder}/${briefingName}` : null,
    ignored,
    newMembers: [...newMembers].filter((id) => id !== null).sort(),
  };
}

function assertIgnoredFits(
  projects: Projects,
  { source, tree, subprojects }: Checked,
  ignored: readonly string[],
): void {
  // Only folders excluded as a whole can swallow a sub-project. Single excluded files below one
  // are handled by the count further down.
  const folders = ignored.filter((path) => path.endsWith('/')).map(pathKey);
  for (const { name, path } of tree.slice(1)) {
    // The path relative to the source, with a slash at the end: `alt/teil/tief` becomes
    // `teil/tief/`. The slash lets it match an excluded folder of exactly that name, and keeps
    // `teil/` from matching `teil2/`.
    const below = pathKey(`${path.slice(source.path.length + 1)}/`);
    if (folders.some((folder) => below.startsWith(folder))) {
      refuse(
        `Die .gitignore von „${source.name}“ schließt das Unterprojekt „${name}“ ganz aus — erst klären, ${NOTHING_MERGED}.`,
      );
    }
  }
  const { entries: limit } = projects.mergeLimits;
  const inSubprojects = new Set(subprojects.map(({ from }) => pathKey(from)));
  // Counts entries by their first part. With `.env`, `build/`, `teil/.env` and `teil/tief/x/.env`,
  // two lie in the sub-project `teil`, so a limit of 1 refuses.
  if (ignored.filter((path) => inSubprojects.has(pathKey(path.split('/', 1)[0] ?? ''))).length > limit) {
    refuse(
      `In den Unterprojekten von „${source.name}“ schließt die .gitignore mehr als ${limit} einzelne Einträge aus — sie zurückzulegen hielte norvd zu lange an, ${NOTHING_MERGED}.`,
    );
  }
}

/** Everybody with a chat or a task in these projects. */
function peopleIn({ engine: { store } }: Projects, projectIds: readonly string[]): string[] {
  const people = new Set<string>();
  // A set, because a chat can turn up both through its project and through several tasks. Null
  // stands for a task without a chat.
  const chats = new Set<string | null>(store.chatsInProject(projectIds, null).map(({ id }) => id));
  for (const task of projectIds.flatMap((id) => store.taskIdsInProject(id))) {
    people.add(store.taskOwner(task));
    chats.add(store.taskChat(task));
  }
  for (const chat of chats) {
    // Where the store knows no owner, the chat counts as the owner's.
    people.add(store.chatOwner(chat) ?? OWNER_ID);
    // A round has more participants than its owner, so all of them are added.
    if (chat && store.isRound(chat)) for (const person of store.roundPeople(chat)) people.add(person);
  }
  return [...people].sort();
}

function refuseLink(what: string): never {
  refuse(
    `${what} ist eine Verknüpfung (oder liegt hinter einer) — Norvd folgt ihr nicht, ${NOTHING_MERGED}.`,
  );
}

/**
 * Every refusal in this module other than an unknown project is a 409. Returning `never` tells the
 * compiler that code after a call isn't reached.
 */
function refuse(message: string): never {
  throw new HttpError(409, message);
}
