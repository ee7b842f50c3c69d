/** The content of a project's page: its files, its history and its texts, and single files for viewing or download. */

import { closeSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import type { HistoryEntry } from '@norv/shared/records/agent';
import {
  FILES_SHOWN,
  HISTORY_SHOWN,
  type ProjectDetails,
  type ProjectFile,
} from '@norv/shared/records/project';
import { Slices } from '#base/async/slices.ts';
import { Git } from '#base/git/index.ts';
import { HttpError } from '#base/http-error.ts';
import { openedRelative, openFileInside, readDirSafely, realPath } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import type { Store } from '#db/store/index.ts';
import { isSkippedDir } from '#services/node/project-folders/mirror-files.ts';
import { agentNamesFor, withPeopleNames, withRequester } from '#services/people/authors.ts';
import type { Projects } from './index.ts';
import { hasEntry, isFolder, isOnDevice, MEMORY_MD, META_FILES, norvTaskIn, PROJECT_MD } from './paths.ts';
import { hasGitPart } from './protected.ts';
import { metaText } from './valid-texts.ts';

/** How many levels of folders below the project folder the file list enters. */
const LIST_DEPTH_MAX = 6;

/** The most folders that one list reads. Without a limit, an agent's empty folders would keep the page waiting. */
const LIST_FOLDERS_MAX = 10_000;

/** The largest time that `Date` can hold. An agent can give a file a later one. */
const TIME_MAX_MS = 8.64e15;

export async function projectDetails(projects: Projects, projectId: string): Promise<ProjectDetails> {
  const history = await projectHistory(projects, projectId);
  const files = await projectFiles(projects, projectId);
  // Loaded after the history, which sets or clears the git warning.
  const project = projects.mustProject(projectId);
  const { computer, mirror } = projects.engine;
  return {
    project,
    chain: projects
      .chain(projectId)
      .slice(0, -1)
      .map(({ id, name }) => ({ id, name })),
    projectMd: metaText(projects, project, PROJECT_MD),
    briefing: projects.briefing(project),
    memory: metaText(projects, project, MEMORY_MD),
    folder: projects.folder(project),
    device: isOnDevice(project)
      ? {
          id: project.deviceId,
          name: projects.deviceName(project.deviceId),
          online: Boolean(computer?.node(project.deviceId)),
          mirror: mirror.status(projectId),
        }
      : null,
    files,
    history,
  };
}

/** The newest commits, including those that are still queued. */
export async function projectHistory(
  projects: Projects,
  projectId: string,
  n = HISTORY_SHOWN,
): Promise<HistoryEntry[]> {
  const project = projects.mustProject(projectId);
  if (project.location === 'norv') {
    return withPeopleNames(projects.engine.store, await projects.repositories.log(project.path, n));
  }
  try {
    return (await Git.exists(projects.folder(project))?.log([], n)) ?? [];
  } catch {
    // The repository is the person's own, and the page works without its history.
    return [];
  }
}

/**
 * Names the tasks of the commits, which hold only their ids or, if they are older, their titles, and the people who
 * asked agents for changes. Leaves out tasks and agents that the reader doesn't see: a title says what somebody has
 * ordered in a private chat.
 */
export function historyFor(store: Store, history: readonly HistoryEntry[], reader: string): HistoryEntry[] {
  const visible = store.visibleTasks(
    history.flatMap(({ taskId }) => taskId ?? []),
    reader,
  );
  const agentName = agentNamesFor(store, reader);
  return history.map(({ requestedBy: person, ...entry }) => {
    const { taskId, human } = entry;
    const requestedBy = person ?? store.taskRequester(taskId ?? null);
    const name = human ? entry.author : agentName(entry.author);
    // The reader must not learn to whom a private agent belongs.
    const isNamed = !human && requestedBy !== null && name === entry.author;
    const author = isNamed ? withRequester(store, name, requestedBy, reader) : name;
    if (taskId && !visible.has(taskId)) return { ...entry, author, message: `${name} · privater Auftrag` };
    const title = taskId && store.task(taskId)?.title;
    const message = title ? entry.message.replace(taskId, () => title) : entry.message;
    return { ...entry, author, message: message.replace(entry.author, () => name) };
  });
}

/** The `max` newest files of the project, most recently changed first. */
export async function projectFiles(
  projects: Projects,
  projectId: string,
  max = FILES_SHOWN,
): Promise<ProjectFile[]> {
  const slices = new Slices();
  const found: FoundFile[] = [];
  for (const files of filesByFolder(projects, projectId)) {
    for (const file of files) found.push(file);
    await slices.pause();
  }
  return found
    .sort((a, b) => b.mtimeMs - a.mtimeMs || (a.path < b.path ? -1 : 1))
    .slice(0, max)
    .map(({ path, size, mtimeMs }) => ({
      path,
      size,
      changed: new Date(Math.abs(mtimeMs) <= TIME_MAX_MS ? mtimeMs : 0).toISOString(),
    }));
}

/** Whether `projectFiles` has any file. */
export function hasFiles(projects: Projects, projectId: string): boolean {
  for (const files of filesByFolder(projects, projectId)) if (files.length > 0) return true;
  return false;
}

interface FoundFile {
  path: string;
  size: number;
  mtimeMs: number;
}

/** Yields the files of each folder of a project that its page lists. */
function* filesByFolder(projects: Projects, projectId: string): Generator<FoundFile[], void> {
  const project = projects.mustProject(projectId);
  const folder = projects.folder(project);
  const anchor = projects.anchorOf(folder);
  if (!isFolder(anchor)) return;
  const trusted = realPath(anchor);
  const top = names(relative(anchor, folder));
  const isOwnRepository = project.location === 'external' && hasEntry(join(folder, '.git'));
  const isListed = (name: string) => !name.startsWith('.') && !isSkippedDir(name, isOwnRepository);

  const waiting: string[][] = [[]];
  let foldersRead = 0;
  for (let parts = waiting.pop(); parts && foldersRead < LIST_FOLDERS_MAX; parts = waiting.pop()) {
    foldersRead++;
    const entries = readDirSafely(trusted, [...top, ...parts]) ?? [];
    const isTop = parts.length === 0;
    if (!isTop && entries.some(({ name }) => name === PROJECT_MD)) continue;
    const files: FoundFile[] = [];
    for (const entry of entries.filter(({ name }) => isListed(name))) {
      const path = [...parts, entry.name];
      const isMetaFile = isTop && META_FILES.some((name) => name === entry.name);
      if (entry.kind === 'dir' && path.length <= LIST_DEPTH_MAX) waiting.push(path);
      if (entry.kind === 'file' && !isMetaFile) files.push({ ...entry, path: path.join('/') });
    }
    yield files;
  }
}

/** Opens a file of the project for a person. The caller closes the descriptor. */
export function openProjectFile(
  projects: Projects,
  projectId: string,
  rel: string,
  userId: string,
): { path: string; fd: number } {
  const { store } = projects.engine;
  const folder = projects.folder(projects.mustProject(projectId));
  const path = resolve(folder, rel);
  const maySee = (place: string | null) => {
    const taskId = place && norvTaskIn(place);
    // The settings of a git repository can hold the login for its remote.
    return (
      place !== null && !hasGitPart(names(place)) && (!taskId || store.canSee(store.taskChat(taskId), userId))
    );
  };
  const fd = maySee(relative(folder, path)) ? openFileInside(path, folder, projects.anchorOf(folder)) : null;
  // A link inside the project may lead into another person's run folder, so the real location is checked too.
  if (fd !== null && maySee(openedRelative(fd, path, folder))) return { path, fd };
  if (fd !== null) closeSync(fd);
  throw new HttpError(404, 'Datei nicht gefunden');
}
