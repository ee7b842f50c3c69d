/**
 * Keeps the index in step with the project files, which are the truth.
 *
 * A sync walks the folders, decides which project each one is, writes the rows that differ in one transaction, and
 * announces them. A project whose file is broken keeps its last good values. A project is archived only when its
 * folder or file is gone, never because it could not be read.
 */

import { createHash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import type { YamlReader } from '#base/front-matter.ts';
import { NotStored } from '#db/outage.ts';
import { id as newId } from '#db/store/core.ts';
import type { ProjectEntry, ProjectPlace } from '#db/store/projects.ts';
import type { Projects } from './index.ts';
import { agentFrom } from './lookup.ts';
import { type MetaContent, metaFile, parseContent, readContent, tryWriteMeta } from './meta-files.ts';
import {
  hasEntry,
  isFolder,
  isInTree,
  isOnDevice,
  MEMORY_MD,
  metaFolder,
  PROJECT_MD,
  repositoryPlace,
} from './paths.ts';
import { idIn, type ProjectHeader, parseProjectMd, patchHeader } from './project-file.ts';
import { memoryTemplate, PROJECT_GITIGNORE } from './templates.ts';
import { type Stamp, signatureOf, type Walk, type WalkedFolder, walk } from './walk.ts';

/** For this long after a change, a file can change again without getting a new time. */
const SETTLED_MS = 2_000;

/** What a sync needs of a project's two meta files. */
type Reading =
  | { state: 'valid'; header: ProjectHeader; id: string | null; textHash: string }
  | { state: 'broken'; error: string; id: string | null; textHash: string }
  | { state: 'gone' | 'failed'; id: null; textHash: string };

/** The state of one sync. */
interface Pass {
  projects: Projects;
  readYaml: YamlReader | undefined;
  agents: Agent[];
  /** The records before the sync, without archived ones. */
  before: Map<string, Project>;
  /** What this sync has read, by meta folder. `stamp` is set when the next sync may rely on it. */
  readings: Map<string, { reading: Reading; stamp: string | null }>;
  /** The same for the previous sync; null at the first one. */
  previous: Pass['readings'] | null;
  /** The paths at and below which nothing is archived, because they could not be read. */
  unreadable: string[];
  /** The ids of the projects that still exist. */
  found: Set<string>;
  /** The rows to write: what a valid file says, or why a file is broken. */
  updates: (ProjectEntry | { id: string; error: string })[];
  warnings: Set<string>;
}

/** The sync and its poll, with what they remember from one time to the next. */
export class ProjectSync {
  readonly #projects: Projects;
  #readings: Pass['readings'] | null = null;
  /** The warnings of the previous sync, which are not logged again. */
  #warnings = new Set<string>();
  /** The signature of the files that the poll has dealt with. Null makes the next poll sync. */
  #signature: string | null = null;
  /** The root projects in which a meta file changed since the last editor commit. */
  readonly #editedRoots = new Set<string>();
  /** Files may have been edited while the daemon was off, so the first editor commit asks every root. */
  #hasAskedAllRoots = false;

  constructor(projects: Projects) {
    this.#projects = projects;
  }

  /** The sync at start-up, which runs no git. */
  start(readYaml: YamlReader): void {
    const walked = walk(this.#projects);
    this.#signature = signatureOf(walked);
    this.run(null, walked, readYaml);
  }

  /** Syncs with an editor commit if the files have changed since the last poll. Never throws. */
  poll(): void {
    try {
      const walked = walk(this.#projects);
      const signature = signatureOf(walked);
      if (signature === this.#signature) return;
      this.#signature = signature;
      this.run('editor', walked);
    } catch (error) {
      logSyncFailure(error);
    }
  }

  /** Returns the ids of the projects whose records changed. After a failure the next poll tries again. */
  run(commitAs: string | null, walked = walk(this.#projects), readYaml?: YamlReader): string[] {
    if (!isFolder(this.#projects.root)) return [];
    try {
      const changed = this.#index(walked, readYaml);
      if (commitAs !== null) this.#commitEdits(commitAs);
      return changed;
    } catch (error) {
      this.#signature = null;
      throw error;
    }
  }

  #index(walked: Walk, readYaml: YamlReader | undefined): string[] {
    const projects = this.#projects;
    const { store } = projects.engine;
    // Both queries are slow with much data, and a start without projects should not pay for them.
    const isEmpty = walked.folders.length === 0 && store.projectPlaces().length === 0;
    const pass: Pass = {
      projects,
      readYaml,
      agents: isEmpty ? [] : store.agents(),
      before: new Map((isEmpty ? [] : store.projects()).map((project) => [project.id, project])),
      readings: new Map(),
      previous: this.#readings,
      unreadable: [...walked.unreadable],
      found: new Set(walked.external.map(({ place }) => place.id)),
      updates: [],
      warnings: new Set(),
    };
    planDataFolder(pass, walked.folders);
    for (const { place, stamp } of walked.external) planExternal(pass, place, stamp);
    const removed = [...pass.before.values()].filter((project) => isGone(pass, project));
    write(pass, removed);

    for (const warning of pass.warnings) if (!this.#warnings.has(warning)) console.warn(warning);
    for (const rootSlug of editedRoots(pass)) this.#editedRoots.add(rootSlug);
    this.#warnings = pass.warnings;
    this.#readings = pass.readings;
    const hasFailedRead = [...pass.readings.values()].some(({ reading }) => reading.state === 'failed');
    if (hasFailedRead || walked.unreadable.length > 0) this.#signature = null;
    return announce(pass, removed);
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
    error instanceof NotStored ? error.message : error,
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

function planDataFolder(pass: Pass, walked: readonly WalkedFolder[]): void {
  const folders = walked.map((folder) => ({
    ...folder,
    reading: read(pass, placeAt(folder.path), folder.stamp),
  }));
  const carried = new Set(folders.map(({ reading }) => reading.id));
  // A project whose id no file carries any more still belongs to its folder: somebody deleted the line.
  const lostIds = new Map<string, string>();
  for (const { id, path, location } of pass.before.values()) {
    if (location === 'norv' && !carried.has(id)) lostIds.set(path, id);
  }

  const idByPath = new Map<string, string>();
  const failed: string[] = [];
  for (const { path, parentPath, reading } of folders) {
    // Without the id of a parent that could not be read, its sub-projects would be indexed as roots.
    if (failed.some((top) => isInTree(top, path))) continue;
    if (reading.state === 'failed') failed.push(path);
    if (reading.id !== null && pass.found.has(reading.id)) {
      pass.warnings.add(
        `[norvd] projects/${path}: id ${reading.id} ist schon vergeben — Ordner wird ignoriert`,
      );
      continue;
    }
    const parentId = (parentPath && idByPath.get(parentPath)) ?? null;
    const id = planFolder(pass, path, parentId, reading, lostIds.get(path));
    if (id === null) continue;
    idByPath.set(path, id);
    pass.found.add(id);
  }
  pass.unreadable.push(...failed);
}

/** Returns the id of the folder's project, or null when the folder is skipped. */
function planFolder(
  pass: Pass,
  path: string,
  parentId: string | null,
  reading: Reading,
  lostId: string | undefined,
): string | null {
  const { projects } = pass;
  const file = `projects/${path}/${PROJECT_MD}`;
  if (reading.state === 'broken') {
    const known = reading.id && (pass.before.get(reading.id) ?? projects.engine.store.project(reading.id));
    const id = known ? known.id : (lostId ?? null);
    if (id === null) pass.warnings.add(`[norvd] ${file}: ${reading.error}`);
    else planError(pass, placeAt(path, id), `${file} — ${reading.error}`);
    return id;
  }
  if (reading.state !== 'valid') return null;

  const place = placeAt(path, reading.id ?? lostId ?? newId('prj'));
  // A known project stays even if its id cannot be written back: its folder identifies it.
  if (reading.id === null && !writeId(pass, place) && lostId === undefined) return null;
  const slug = path.slice(path.lastIndexOf('/') + 1);
  planEntry(
    pass,
    entryFrom(projects, { ...place, parentId, slug }, reading.header, pass.agents, file),
    place,
  );
  if (slug === path) {
    const gitignore = metaFile(projects, place, '.gitignore');
    if (!hasEntry(gitignore.path)) tryWriteMeta(gitignore, PROJECT_GITIGNORE);
  }
  return place.id;
}

function planExternal(pass: Pass, place: ProjectPlace, stamp: Stamp | null): void {
  const { projects, agents } = pass;
  const file = metaFile(projects, place, PROJECT_MD).path;
  const reading = read(pass, place, stamp);
  const project = pass.before.get(place.id);
  if (reading.state === 'valid' && project) {
    const entry = entryFrom(projects, { ...project, parentId: null }, reading.header, agents, file);
    planEntry(pass, entry, place);
  } else if (reading.state === 'broken') {
    planError(pass, place, `${file} — ${reading.error}`);
  } else if (!isOnDevice(place) && !isFolder(place.path)) {
    planError(pass, place, `Ordner fehlt: ${place.path}`);
  } else {
    planError(pass, place, hasEntry(file) ? `${file} ist eine Verknüpfung` : `${file} fehlt`);
  }
}

function planEntry(pass: Pass, entry: ProjectEntry, place: ProjectPlace): void {
  const before = pass.before.get(entry.id);
  const isSame = before && isDeepStrictEqual({ ...before, ...entry, configError: null }, before);
  if (!isSame || hasNewText(pass, metaFolder(pass.projects, place))) pass.updates.push(entry);
}

function planError(pass: Pass, place: ProjectPlace, error: string): void {
  const before = pass.before.get(place.id) ?? pass.projects.engine.store.project(place.id);
  if (before?.configError !== error || hasNewText(pass, metaFolder(pass.projects, place))) {
    pass.updates.push({ id: place.id, error });
  }
}

/** Gives a hand-made project its id, so that its folder is recognised after a move, and a memory if it has none. */
function writeId(pass: Pass, place: ProjectPlace): boolean {
  const { projects } = pass;
  const file = metaFile(projects, place, PROJECT_MD);
  const content = readContent(file);
  const current = content.state === 'read' ? parseContent(content) : null;
  if (!current?.ok || current.header.id) return false;
  const patched = parseProjectMd(patchHeader(current.raw, { id: place.id }));
  if (!patched.ok) {
    pass.warnings.add(
      `[norvd] projects/${place.path}/${PROJECT_MD}: id nicht eingetragen — ${patched.error}`,
    );
    return false;
  }
  if (!tryWriteMeta(file, patched.raw)) return false;
  const memory = metaFile(projects, place, MEMORY_MD);
  if (!hasEntry(memory.path)) tryWriteMeta(memory, memoryTemplate(patched.header.name));
  // Otherwise the next sync would take these writes for an edit and announce the project again.
  read(pass, place, null);
  return true;
}

/** Reads the meta files of a folder, or reuses the previous reading if the stamp shows that they are unchanged. */
function read(pass: Pass, place: ProjectPlace, stamp: Stamp | null): Reading {
  const folder = metaFolder(pass.projects, place);
  const previous = pass.previous?.get(folder);
  if (stamp && previous?.stamp === stamp.value) {
    pass.readings.set(folder, previous);
    return previous.reading;
  }
  const project = readContent(metaFile(pass.projects, place, PROJECT_MD));
  const memory = readContent(metaFile(pass.projects, place, MEMORY_MD));
  const reading = readingOf(pass, project, memory, previous?.reading);
  const isReliable =
    stamp &&
    Date.now() - stamp.changedMs > SETTLED_MS &&
    project.state !== 'failed' &&
    memory.state !== 'failed';
  pass.readings.set(folder, { reading, stamp: isReliable ? stamp.value : null });
  return reading;
}

function readingOf(
  pass: Pass,
  project: MetaContent,
  memory: MetaContent,
  previous: Reading | undefined,
): Reading {
  if (project.state === 'failed') return { state: 'failed', id: null, textHash: previous?.textHash ?? '' };
  if (project.state !== 'read') return { state: 'gone', id: null, textHash: '' };
  const textHash = createHash('sha256')
    .update(`${project.text.length}:${project.text}${memory.state === 'read' ? memory.text : ''}`)
    .digest('base64');
  const file = parseContent(project, pass.readYaml);
  const id = idIn(file);
  return file.ok
    ? { state: 'valid', header: file.header, id, textHash }
    : { state: 'broken', error: file.error, id, textHash };
}

/** Whether the text of a meta file in this folder differs from the previous sync. False at the first sync. */
function hasNewText({ previous, readings }: Pass, folder: string): boolean {
  return (
    previous !== null && previous.get(folder)?.reading.textHash !== readings.get(folder)?.reading.textHash
  );
}

function isGone({ found, unreadable }: Pass, { id, path }: Project): boolean {
  return !found.has(id) && !unreadable.some((top) => top === '' || isInTree(top, path));
}

function write({ projects, updates }: Pass, removed: readonly Project[]): void {
  if (removed.length === 0 && updates.length === 0) return;
  const { store } = projects.engine;
  store.transaction(() => {
    for (const { id } of removed) store.archiveProject(id);
    for (const update of updates) {
      if ('error' in update) {
        store.projectError(update.id, update.error);
        store.touchProject(update.id);
      } else {
        store.projectIndex(update);
      }
    }
  });
}

/** The root folders in which a meta file was changed, added or removed. */
function editedRoots(pass: Pass): string[] {
  const prefix = `${pass.projects.root}/`;
  return [...pass.readings.keys(), ...(pass.previous?.keys() ?? [])]
    .filter((folder) => folder.startsWith(prefix) && hasNewText(pass, folder))
    .map((folder) => repositoryPlace(folder.slice(prefix.length)).rootSlug);
}

function announce({ projects, before, updates }: Pass, removed: readonly Project[]): string[] {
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
  return changed.map(({ id }) => id);
}

function placeAt(path: string, id = ''): ProjectPlace {
  return { id, path, location: 'norv', deviceId: null };
}
