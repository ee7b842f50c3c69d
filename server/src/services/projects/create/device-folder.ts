/**
 * Creates a project from a folder on a person's other device. Nothing is written there: the project's own files lie in
 * its data home on this machine, and the mirror copies the folder's files. The device's answer is judged and the index
 * row written without an `await` in between, so that two projects cannot get the same folder. The copy of a
 * project's folder becomes a project of its own, as on this machine.
 */

import { basename, isAbsolute, join } from 'node:path';
import { errorCode, errorText } from '@norv/shared/errors';
import type { Project, ProjectFolderCheck, ProjectFolderList } from '@norv/shared/records/project';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { names } from '#base/safe-fs/open.ts';
import { id as newId } from '#db/store/core.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import type { FolderInfo, MirrorManifest } from '#services/node/project-folders/types.ts';
import type { Projects } from '../index.ts';
import { activeProject, deviceName } from '../lookup.ts';
import { makeFolder, metaFile, parseContent, readForRewrite, writeMeta } from '../meta-files.ts';
import { folder, hasEntry, isOnDevice, MEMORY_MD, metaFolder, PROJECT_MD } from '../paths.ts';
import { type ProjectHeader, parseProjectMd } from '../project-file.ts';
import { briefingTemplateExternal, memoryTemplate } from '../templates.ts';
import type { NewProject } from '../types.ts';
import { checkOverlap, TOO_HIGH } from './folder-checks.ts';
import { nameFor, newProjectFile } from './new-file.ts';
import { hasLostFolder, indexExternal, isElsewhere, writeIfMissing } from './own-folder.ts';

/** A device's answer about a folder. */
interface Answer {
  deviceId: string;
  deviceName: string;
  info: FolderInfo;
  /** The id of the project whose folder was moved here from another disk. */
  movedId: string | null;
  /** The id of the project whose files this folder mostly has, on another computer of the same person. */
  copiedId: string | null;
}

/** The preview of a device's folder, with further data for creating a project there. */
interface DeviceFolder {
  check: ProjectFolderCheck & { deviceId: string };
  /** A project that has lost its folder on this machine or its device, and which will continue in this folder. */
  moving: Project | null;
  /** The folder's own `PROJECT.md` and `MEMORY.md`, if the first one is valid. */
  file: { header: ProjectHeader; text: string; briefing: string; memory: string | null } | null;
}

/** Creates a project on a folder of another device. */
export async function createProjectOnDevice(
  projects: Projects,
  values: NewProject & { macFolder: string; deviceId: string },
  author = 'human',
): Promise<Project> {
  if (values.parentId) {
    throw new HttpError(400, 'Eigene Ordner gehen nur als eigenes Projekt, nicht als Unterprojekt.');
  }
  const answer = await askAbout(projects, values.macFolder, values.deviceId);
  const found = judge(projects, answer);
  const { check, moving } = found;
  const { path, deviceId } = check;
  const id = check.existing?.id ?? newId('prj');
  const place: ProjectPlace = { id, path, location: 'external', deviceId };
  const header = writeDataHome(projects, place, values, found);

  const data = { name: header.name, deviceId, folder: path, back: check.existing !== null };
  const project = indexExternal(projects, place, header, () =>
    projects.engine.store.audit(author, moving ? 'project.moved' : 'project.created', id, {
      ...data,
      ...(moving && { from: moving.path }),
    }),
  );
  projects.engine.mirror.projectAdded(id);
  return project;
}

/** Returns what would happen if a person chose this folder for a project. */
export async function previewDeviceFolder(
  projects: Projects,
  path: string,
  deviceId: string,
): Promise<ProjectFolderCheck> {
  return judge(projects, await askAbout(projects, path, deviceId)).check;
}

/** The folders that a device has released, or the sub-folders of one of them. */
export async function listDeviceFolder(
  projects: Projects,
  deviceId: string,
  path: string | null,
): Promise<ProjectFolderList> {
  const node = nodeFor(projects, deviceId);
  return ask(projects, deviceId, () => node.folderList(path?.trim() || null));
}

async function askAbout(projects: Projects, path: string, deviceId: string): Promise<Answer> {
  const node = nodeFor(projects, deviceId);
  const info = await ask(projects, deviceId, () => node.folderInfo(path.trim()));
  // A folder that is known by its identity needs no look at its files, which takes long for a large one.
  const isKnown = orphanedProject(projects, info, deviceId) !== null;
  const unknown = { movedId: null, copiedId: null };
  const similar = isKnown ? unknown : await similarProject(projects, node, info).catch(() => unknown);
  return { deviceId, deviceName: node.hello.name, info, ...similar };
}

/**
 * Finds the project whose folder was moved here from another disk, from a computer that this one replaces or from that of
 * a person who has left, which has given it a new identity. The folder is gone at its earlier place, and has the same name
 * and mostly the same files. While the person has not removed the earlier computer, the folder counts as copied.
 */
async function similarProject(
  projects: Projects,
  node: NodeConnection,
  { path, name }: FolderInfo,
): Promise<Pick<Answer, 'movedId' | 'copiedId'>> {
  const { store, mirror } = projects.engine;
  let files: MirrorManifest | null = null;
  let copiedId: string | null = null;
  for (const place of store.projectPlaces('external').filter(isOnDevice)) {
    if (place.path === path || basename(place.path) !== name) continue;
    const isHere = place.deviceId === node.deviceId;
    const isGone = isHere
      ? await node.folderInfo(place.path).then(
          () => false,
          (error) => errorCode(error) === 'not_found',
        )
      : isReplaced(projects, place.deviceId, node.deviceId) || hasLeft(projects, place.deviceId);
    const isCopied = !isHere && personOf(projects, place.deviceId) === personOf(projects, node.deviceId);
    if (!isGone && !isCopied) continue;
    files ??= (await node.mirrorManifest(path)).files;
    if (!mirror.hasMostFiles(place.id, files)) continue;
    if (isGone) return { movedId: place.id, copiedId: null };
    copiedId = place.id;
  }
  return { movedId: null, copiedId };
}

/** Decides what the folder would become. The result holds only until the next `await`. */
function judge(projects: Projects, { deviceId, deviceName, info, movedId, copiedId }: Answer): DeviceFolder {
  const { path, git } = info;
  if (!isAbsolute(path) || names(path).length < 2) throw new HttpError(400, TOO_HIGH);
  checkOverlap(projects, path, deviceId);

  const parsed = info.projectMd === null ? null : parseProjectMd(info.projectMd);
  const file = parsed?.ok
    ? { header: parsed.header, text: parsed.raw, briefing: parsed.body, memory: info.memoryMd }
    : null;
  // An archived project may be the second one of a folder whose first project had to wait for this device.
  const moving =
    movableProject(projects, file?.header.id) ??
    orphanedProject(projects, info, deviceId) ??
    (movedId === null ? null : activeProject(projects, movedId));
  const isCopy = file !== null && isElsewhere(projects, file.header);
  const existing = moving ?? earlierDeviceProject(projects, info, deviceId) ?? (isCopy ? null : file?.header);
  const elsewhere = existing ? null : projectElsewhere(projects, path, deviceId, copiedId);
  return {
    check: {
      path,
      name: existing?.name ?? info.name,
      deviceId,
      deviceName,
      git,
      existing: existing ? { id: existing.id ?? null, name: existing.name, moves: moving !== null } : null,
      ...(elsewhere && { elsewhere }),
    },
    moving,
    file,
  };
}

/** Creates the missing parts of the project's data home, and returns the header of its `PROJECT.md`. */
function writeDataHome(
  projects: Projects,
  place: ProjectPlace,
  values: NewProject,
  { check, file }: DeviceFolder,
): ProjectHeader {
  const projectMd = metaFile(projects, place, PROJECT_MD);
  const memoryMd = metaFile(projects, place, MEMORY_MD);
  let header: ProjectHeader;
  let text: string | null = null;
  if (hasEntry(projectMd.path)) {
    const content = readForRewrite(projectMd);
    const current = content.state === 'read' ? parseContent(content) : null;
    if (!current?.ok) {
      throw new HttpError(409, `${projectMd.path} ist fehlerhaft: ${current?.error ?? 'nicht lesbar'}`);
    }
    header = current.header;
  } else if (file && file.header.id === place.id) {
    ({ header, text } = file);
  } else {
    const name = nameFor(values.name, check.name);
    const briefing = values.briefing || file?.briefing || '';
    const given = { ...values, briefing, departmentId: null };
    ({ header, text } = newProjectFile(projects, place.id, name, given, briefingTemplateExternal));
  }

  makeFolder({ path: folder(projects, place), anchor: projects.deviceRoot });
  makeFolder({ path: join(metaFolder(projects, place), 'tasks'), anchor: projects.deviceRoot });
  if (text !== null) writeMeta(projectMd, text);
  writeIfMissing(memoryMd, file?.memory || memoryTemplate(header.name));
  return header;
}

/** The archived project that had this folder, perhaps under another name, if its data home is still there. */
function earlierDeviceProject(projects: Projects, info: FolderInfo, deviceId: string): Project | null {
  const { store } = projects.engine;
  const earlier = store
    .projects({ archived: true })
    .filter(
      (project) =>
        store.projectArchived(project.id) &&
        hadFolder(projects, project, info, deviceId) &&
        hasEntry(metaFile(projects, project, PROJECT_MD).path),
    );
  return earlier.find((project) => isPathOf(project, info.path)) ?? earlier[0] ?? null;
}

/** The project with this id, if it lived on a folder of this machine that is gone, as after a move to a server. */
function movableProject(projects: Projects, id: string | undefined): Project | null {
  const project = id ? activeProject(projects, id) : null;
  return project && hasLostFolder(project) ? project : null;
}

/** The project of this folder, if the folder was renamed or its computer was paired again. */
function orphanedProject(projects: Projects, info: FolderInfo, deviceId: string): Project | null {
  const { store } = projects.engine;
  const orphan = store.projectPlaces('external').find((place) => hadFolder(projects, place, info, deviceId));
  return orphan ? store.project(orphan.id) : null;
}

/** The project of this folder on another computer of the same person, as on one that this device replaces. */
function projectElsewhere(
  projects: Projects,
  path: string,
  deviceId: string,
  copiedId: string | null,
): ProjectFolderCheck['elsewhere'] {
  const { store } = projects.engine;
  const person = personOf(projects, deviceId);
  const place = store
    .projectPlaces('external')
    .filter(isOnDevice)
    .find(
      (other) =>
        other.id === copiedId || (other.path === path && personOf(projects, other.deviceId) === person),
    );
  return (
    place && { name: store.projectName(place.id) ?? '', deviceName: deviceName(projects, place.deviceId) }
  );
}

function personOf({ engine }: Projects, deviceId: string): string {
  return engine.devices.device(deviceId)?.userId ?? OWNER_ID;
}

/**
 * Whether a project of the same person, or of one who has left the team, lies or lay in this folder of a device. A folder
 * that was made anew is recognised by its path if the person has removed the earlier device.
 */
function hadFolder(
  projects: Projects,
  place: ProjectPlace,
  { path, identity }: FolderInfo,
  deviceId: string,
): boolean {
  if (!isOnDevice(place)) return false;
  const isOwn = personOf(projects, place.deviceId) === personOf(projects, deviceId);
  if (projects.engine.mirror.isFolderOf(place.id, identity))
    return isOwn || hasLeft(projects, place.deviceId);
  const isSameDevice = place.deviceId === deviceId;
  return isPathOf(place, path) && (isSameDevice || isReplaced(projects, place.deviceId, deviceId));
}

/** Whether the person of a device has removed this earlier one of theirs. */
function isReplaced(projects: Projects, earlierId: string, deviceId: string): boolean {
  const isRevoked = Boolean(projects.engine.devices.device(earlierId)?.revoked);
  return isRevoked && personOf(projects, earlierId) === personOf(projects, deviceId);
}

/** Whether the person of a device has left the team. Somebody else may then continue the projects on it. */
function hasLeft(projects: Projects, deviceId: string): boolean {
  return projects.engine.store.removedUser(personOf(projects, deviceId)) !== null;
}

/** Whether the project has this path, or had it until it was archived. */
function isPathOf({ id, path }: ProjectPlace, folder: string): boolean {
  return path === folder || path === `${folder}#${id}`;
}

function nodeFor(projects: Projects, deviceId: string): NodeConnection {
  const node = projects.engine.computer?.node(deviceId);
  if (!node) throw new HttpError(409, `${deviceName(projects, deviceId)} ist gerade nicht verbunden.`);
  if (!node.hello.folders) {
    throw new HttpError(
      409,
      `${node.hello.name} hat eine ältere Norvd-Version — nach dem Update lassen sich dort Ordner wählen.`,
    );
  }
  return node;
}

/** Sends a request to a device, and converts a refusal into a message for the folder dialog. */
async function ask<T>(projects: Projects, deviceId: string, request: () => Promise<T>): Promise<T> {
  try {
    return await request();
  } catch (error) {
    const device = deviceName(projects, deviceId);
    const message = errorText(error);
    const code = errorCode(error);
    // Error codes of the operating system are upper case. They mean a broken connection, not a refusal by the device.
    if (!code || code === code.toUpperCase()) throw new HttpError(502, `${device}: ${message}`);
    if (code === 'outside_roots') {
      throw new HttpError(
        403,
        `${message} — am Gerät freigeben: in der Norvd-App auf ${device} über „Wählen…“ oder mit norvd node roots add <ordner>.`,
      );
    }
    const isMissing = code === 'not_found';
    throw new HttpError(
      400,
      isMissing ? message.replace(/^Ordner nicht gefunden/, `Ordner nicht gefunden auf ${device}`) : message,
    );
  }
}
