/**
 * Updates the index from the project files, which are the source of truth.
 *
 * A sync walks the folders, decides which project each one is, writes the rows that differ in one transaction, and
 * announces them. A project whose file is broken keeps its last valid values. A project is archived only when its
 * folder or file no longer exists, never because it could not be read.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import { StorageError, skipDuringOutage } from '#db/outage.ts';
import { id as newId } from '#db/store/core.ts';
import type { ProjectEntry, ProjectPlace } from '#db/store/projects.ts';
import { replaceFormerNames } from './agent-renames.ts';
import type { Projects } from './index.ts';
import { agentFrom } from './lookup.ts';
import { metaFile, parseContent, readContent, tryWriteMeta } from './meta-files.ts';
import {
  hasEntry,
  isFolder,
  isInTree,
  isOnDevice,
  MEMORY_MD,
  metaFolder,
  missingFolder,
  PROJECT_MD,
  repositoryPlace,
} from './paths.ts';
import { type ProjectHeader, parseProjectMd, patchHeader } from './project-file.ts';
import {
  loadSnapshots,
  type ProjectSnapshot,
  type ProjectSnapshots,
  readProject,
  saveSnapshots,
} from './snapshots.ts';
import { memoryTemplate, PROJECT_GITIGNORE } from './templates.ts';
import { keepTexts, type ProjectTexts } from './valid-texts.ts';
import { type Stamp, signatureOf, type Walk, type WalkedFolder, walk } from './walk.ts';

/** The fields of a record that come from its file and its place, besides the members. */
const INDEXED_FIELDS = [
  'parentId',
  'slug',
  'name',
  'goal',
  'path',
  'location',
  'status',
  'inherits',
  'lead',
  'departmentId',
] as const;

/** The state of one sync. */
interface SyncState {
  projects: Projects;
  agents: Agent[];
  /** The records before the sync, without archived ones. */
  before: Map<string, Project>;
  /** The project files as read by this sync. */
  snapshots: ProjectSnapshots;
  /** The project files as read by the previous sync. The first sync gets those stored at the last start. */
  previous: ProjectSnapshots;
  isFirst: boolean;
  /** The paths at and below which nothing is archived, because they could not be read. */
  unreadable: string[];
  /** The ids of the projects that still exist. */
  found: Set<string>;
  /** The rows to write: what a valid file says, or why a file is broken. */
  updates: (ProjectEntry | { id: string; error: string; isFolderMissing: boolean })[];
  warnings: Set<string>;
  /** The valid texts that this sync has read, by the path of their meta folder. */
  texts: Map<string, ProjectTexts>;
  /** The projects whose texts are to be kept. */
  read: { place: ProjectPlace; texts: ProjectTexts }[];
}

/** The sync and its poll, with the state that they keep between runs. */
export class ProjectSync {
  readonly #projects: Projects;
  #snapshots: ProjectSnapshots = new Map();
  #hasSynced = false;
  /** The warnings of the previous sync, which are not logged again. */
  #warnings = new Set<string>();
  /** The signature of the files after the last handled poll. Null makes the next poll sync. */
  #signature: string | null = null;
  /** The root projects in which a meta file changed since the last editor commit. */
  readonly #editedRoots = new Set<string>();
  /**
   * Whether all roots were checked for external edits once since the start. Files may have been edited while the daemon
   * was off.
   */
  #hasAskedAllRoots = false;

  constructor(projects: Projects) {
    this.#projects = projects;
  }

  /** The sync at start-up, which runs no git. */
  start(): void {
    const { store } = this.#projects.engine;
    const stored = loadSnapshots(store);
    const walked = this.#walk();
    this.#snapshots = stored;
    this.#signature = signatureOf(walked);
    this.run(null, walked);
    skipDuringOutage(() => saveSnapshots(store, this.#snapshots, stored));
  }

  /** Syncs with an editor commit if the files have changed since the last poll. Never throws. */
  poll(): void {
    try {
      const walked = this.#walk();
      const signature = signatureOf(walked);
      if (signature === this.#signature) return;
      this.#signature = signature;
      this.run('editor', walked);
    } catch (error) {
      logSyncFailure(error);
    }
  }

  /** Returns the ids of the projects whose records changed. After a failure the next poll tries again. */
  run(commitAs: string | null, walked = this.#walk()): string[] {
    if (!isFolder(this.#projects.root)) return [];
    // The files may change back before the next poll, which would then see the old signature and not correct the index.
    if (signatureOf(walked) !== this.#signature) this.invalidate();
    try {
      const isFirst = !this.#hasSynced;
      const changed = this.#index(walked);
      // A project that somebody moved back from the archive may still have run folders of an older version.
      if (changed.length > 0 && !isFirst) this.#projects.moveRunFolders();
      if (commitAs !== null) this.#commitEdits(commitAs);
      return changed;
    } catch (error) {
      this.invalidate();
      throw error;
    }
  }

  /** Makes the next poll sync even if it finds the files unchanged. */
  invalidate(): void {
    this.#signature = null;
  }

  #walk(): Walk {
    replaceFormerNames(this.#projects);
    return walk(this.#projects);
  }

  #index(walked: Walk): string[] {
    const projects = this.#projects;
    const { store } = projects.engine;
    // Both queries are slow with much data, and a start without projects should not pay for them.
    const isEmpty = walked.folders.length === 0 && store.projectPlaces().length === 0;
    const state: SyncState = {
      projects,
      agents: isEmpty ? [] : store.agents(),
      before: new Map((isEmpty ? [] : store.projects()).map((project) => [project.id, project])),
      snapshots: new Map(),
      previous: this.#snapshots,
      isFirst: !this.#hasSynced,
      unreadable: [...walked.unreadable],
      found: new Set(walked.external.map(({ place }) => place.id)),
      updates: [],
      warnings: new Set(),
      texts: new Map(),
      read: [],
    };
    planDataFolder(state, walked.folders);
    for (const { place, stamp } of walked.external) planExternal(state, place, stamp);
    const removed = [...state.before.values()].filter((project) => isGone(state, project));
    write(state, removed);
    if (state.read.length > 0) {
      const keep = () => {
        for (const { place, texts } of state.read) keepTexts(projects, place, texts);
      };
      skipDuringOutage(() => store.transaction(keep));
    }

    for (const warning of state.warnings) if (!this.#warnings.has(warning)) console.warn(warning);
    for (const rootSlug of editedRoots(state)) this.#editedRoots.add(rootSlug);
    this.#warnings = state.warnings;
    this.#snapshots = state.snapshots;
    this.#hasSynced = true;
    const hasFailedRead = [...state.snapshots.values()].some(({ state }) => state === 'failed');
    if (hasFailedRead || walked.unreadable.length > 0) this.invalidate();
    return announce(state, removed);
  }

  #commitEdits(author: string): void {
    const { engine, repositories } = this.#projects;
    const roots = new Set(
      engine.store.projectPlaces('norv').map(({ path }) => repositoryPlace(path).rootSlug),
    );
    const edited = [...this.#editedRoots].filter((rootSlug) => roots.has(rootSlug));
    repositories.commitEdits(this.#hasAskedAllRoots ? edited : [...edited, ...roots], author);
    this.#hasAskedAllRoots = true;
    this.#editedRoots.clear();
  }
}

export function logSyncFailure(error: unknown): void {
  console.error(
    '[norvd] Abgleich der Projekte fehlgeschlagen',
    error instanceof StorageError ? error.message : error,
  );
}

/**
 * The index row for a valid header. Unknown agents are dropped. `file` names the header's file in the warning about
 * an unknown department.
 */
export function entryFrom(
  { engine }: Projects,
  place: ProjectPlace & Pick<Project, 'parentId' | 'slug'>,
  header: ProjectHeader,
  agents: readonly Agent[],
  file: string,
): ProjectEntry {
  const lead = agentFrom(header.lead, agents)?.id ?? null;
  const members = new Set(header.members.flatMap((member) => agentFrom(member, agents)?.id ?? []));
  return {
    id: place.id,
    workspaceId: engine.workspaceId,
    parentId: place.parentId,
    slug: place.slug,
    path: place.path,
    location: place.location,
    deviceId: place.deviceId,
    name: header.name,
    goal: header.goal ?? '',
    status: header.status,
    inherits: header.inherits,
    lead,
    members: [...members].filter((member) => member !== lead),
    departmentId: engine.departments.resolve(header.department, file),
  };
}

function planDataFolder(state: SyncState, walked: readonly WalkedFolder[]): void {
  const folders = walked.map((folder) => ({
    ...folder,
    snapshot: read(state, placeAt(folder.path), folder.stamp),
  }));
  const carried = new Set(folders.map(({ snapshot }) => snapshot.id));
  // If somebody deleted the id from a file, the project still belongs to its folder.
  const lostIds = new Map<string, string>();
  // A copy of a project's folder contains the same id, but must not replace the project.
  const originals = new Map<string, string>();
  const snapshots = new Map(folders.map(({ path, snapshot }) => [path, snapshot]));
  for (const { id, path, location } of state.before.values()) {
    if (location === 'norv' && !carried.has(id)) lostIds.set(path, id);
    const known = snapshots.get(path);
    if (known?.id === id || known?.state === 'failed') originals.set(id, path);
  }

  const idByPath = new Map<string, string>();
  const failed: string[] = [];
  for (const { path, parentPath, lacksGitignore, snapshot } of folders) {
    // Without the id of a parent that could not be read, its sub-projects would be indexed as roots.
    if (failed.some((top) => isInTree(top, path))) continue;
    if (snapshot.state === 'failed') failed.push(path);
    const isTaken = (id: string) => state.found.has(id) || (originals.get(id) ?? path) !== path;
    if (snapshot.id !== null && isTaken(snapshot.id)) {
      state.warnings.add(
        `[norvd] projects/${path}: id ${snapshot.id} ist schon vergeben — Ordner wird ignoriert`,
      );
      continue;
    }
    const parentId = (parentPath && idByPath.get(parentPath)) ?? null;
    const id = planFolder(state, path, parentId, snapshot, lostIds.get(path));
    if (id === null) continue;
    idByPath.set(path, id);
    state.found.add(id);
    if (parentPath === null && lacksGitignore && snapshot.state === 'valid') {
      tryWriteMeta(metaFile(state.projects, placeAt(path), '.gitignore'), PROJECT_GITIGNORE);
    }
  }
  state.unreadable.push(...failed);
}

/** Returns the id of the folder's project, or null when the folder is skipped. */
function planFolder(
  state: SyncState,
  path: string,
  parentId: string | null,
  snapshot: ProjectSnapshot,
  lostId: string | undefined,
): string | null {
  const { projects } = state;
  const file = `projects/${path}/${PROJECT_MD}`;
  if (snapshot.state === 'broken') {
    const known =
      snapshot.id && (state.before.get(snapshot.id) ?? projects.engine.store.project(snapshot.id));
    const id = known ? known.id : (lostId ?? null);
    if (id === null) state.warnings.add(`[norvd] ${file}: ${snapshot.error}`);
    else planError(state, placeAt(path, id), `${file} — ${snapshot.error}`);
    return id;
  }
  if (snapshot.state !== 'valid') return null;

  const place = placeAt(path, snapshot.id ?? lostId ?? newId('prj'));
  // A known project stays even if its id cannot be written back: its folder identifies it.
  if (snapshot.id === null && !writeId(state, place) && lostId === undefined) return null;
  const slug = path.slice(path.lastIndexOf('/') + 1);
  planEntry(
    state,
    entryFrom(projects, { ...place, parentId, slug }, snapshot.header, state.agents, file),
    place,
  );
  return place.id;
}

function planExternal(state: SyncState, place: ProjectPlace, stamp: Stamp | null): void {
  const { projects, agents } = state;
  const file = metaFile(projects, place, PROJECT_MD).path;
  const snapshot = read(state, place, stamp);
  const project = state.before.get(place.id);
  if (snapshot.state === 'valid' && project) {
    const entry = entryFrom(projects, { ...project, parentId: null }, snapshot.header, agents, file);
    planEntry(state, entry, place);
  } else if (snapshot.state === 'broken') {
    planError(state, place, `${file} — ${snapshot.error}`);
  } else {
    const missing = isOnDevice(place) ? null : missingFolder(place.path);
    const fault = hasEntry(file) ? `${file} ist eine Verknüpfung` : `${file} fehlt`;
    planError(state, place, missing ?? fault, missing !== null);
  }
}

function planEntry(state: SyncState, entry: ProjectEntry, place: ProjectPlace): void {
  const texts = state.texts.get(metaFolder(state.projects, place));
  if (texts) state.read.push({ place, texts });
  const before = state.before.get(entry.id);
  const isSame =
    before?.configError === null &&
    INDEXED_FIELDS.every((field) => before[field] === entry[field]) &&
    before.members.join() === entry.members.join();
  if (!isSame || hasNewText(state, metaFolder(state.projects, place))) state.updates.push(entry);
}

function planError(state: SyncState, place: ProjectPlace, error: string, isFolderMissing = false): void {
  const before = state.before.get(place.id) ?? state.projects.engine.store.project(place.id);
  if (before?.configError !== error || hasNewText(state, metaFolder(state.projects, place))) {
    state.updates.push({ id: place.id, error, isFolderMissing });
  }
}

/** Gives a hand-made project its id, so that its folder is recognised after a move, and a memory if it has none. */
function writeId(state: SyncState, place: ProjectPlace): boolean {
  const { projects } = state;
  const file = metaFile(projects, place, PROJECT_MD);
  const content = readContent(file);
  const current = content.state === 'read' ? parseContent(content) : null;
  if (!current?.ok || current.header.id) return false;
  const patched = parseProjectMd(patchHeader(current.raw, { id: place.id }));
  if (!patched.ok) {
    state.warnings.add(
      `[norvd] projects/${place.path}/${PROJECT_MD}: id nicht eingetragen — ${patched.error}`,
    );
    return false;
  }
  if (!tryWriteMeta(file, patched.raw)) return false;
  const memory = metaFile(projects, place, MEMORY_MD);
  if (!hasEntry(memory.path)) tryWriteMeta(memory, memoryTemplate(patched.header.name));
  // Read the files again. Otherwise the next sync would treat these writes as an edit and announce the project again.
  read(state, place, null);
  return true;
}

function read(
  { projects, previous, snapshots, texts }: SyncState,
  place: ProjectPlace,
  stamp: Stamp | null,
): ProjectSnapshot {
  const folder = metaFolder(projects, place);
  const snapshot = readProject(projects, place, stamp, previous.get(folder), (read) =>
    texts.set(folder, read),
  );
  snapshots.set(folder, snapshot);
  return snapshot;
}

/** Whether the text of a meta file in this folder differs from the previous sync. At a start no page is open yet. */
function hasNewText({ isFirst, previous, snapshots }: SyncState, folder: string): boolean {
  return !isFirst && previous.get(folder)?.textHash !== snapshots.get(folder)?.textHash;
}

function isGone({ found, unreadable }: SyncState, { id, path }: Project): boolean {
  return !found.has(id) && !unreadable.some((top) => top === '' || isInTree(top, path));
}

function write({ projects, updates }: SyncState, removed: readonly Project[]): void {
  if (removed.length === 0 && updates.length === 0) return;
  const { store } = projects.engine;
  store.transaction(() => {
    for (const { id } of removed) store.archiveProject(id);
    for (const update of updates) {
      if ('error' in update) {
        store.projectError(update.id, update.error, update.isFolderMissing);
        store.touchProject(update.id);
      } else {
        store.projectIndex(update);
      }
    }
  });
}

/** The root folders in which a meta file was changed, added or removed. */
function editedRoots(state: SyncState): string[] {
  const prefix = `${state.projects.root}/`;
  return [...state.snapshots.keys(), ...state.previous.keys()]
    .filter((folder) => folder.startsWith(prefix) && hasNewText(state, folder))
    .map((folder) => repositoryPlace(folder.slice(prefix.length)).rootSlug);
}

function announce({ projects, before, updates }: SyncState, removed: readonly Project[]): string[] {
  if (removed.length === 0 && updates.length === 0) return [];
  const { engine, repositories } = projects;
  // A root project that has left its folder no longer needs the private copy of its repository.
  const paths = new Map(engine.store.projectPlaces('norv').map(({ id, path }) => [id, path]));
  for (const { id, path, location, depth } of before.values()) {
    if (location === 'norv' && depth === 0 && paths.get(id) !== path) repositories.forget(path);
  }
  if (removed.length > 0) engine.emit({ type: 'project.removed', projectIds: removed.map(({ id }) => id) });
  const ids = new Set(updates.map(({ id }) => id));
  const changed = engine.store.projects().filter(({ id }) => ids.has(id));
  for (const project of changed) engine.emit({ type: 'project.updated', project });
  for (const update of updates) if ('error' in update && update.isFolderMissing) restartTasks(engine, update);
  return changed.map(({ id }) => id);
}

/**
 * Interrupts the tasks in an own folder that is gone, because they would create a new, empty one in its place. Their next
 * runs go on if it is back by then. Otherwise they can't start, and the chats say why.
 */
function restartTasks(
  { store, tasks }: Projects['engine'],
  { id, error }: { id: string; error: string },
): void {
  for (const taskId of store.taskIdsInProject(id)) tasks.restart(taskId, { hint: `${error}.` });
}

function placeAt(path: string, id = ''): ProjectPlace {
  return { id, path, location: 'norv', deviceId: null };
}
