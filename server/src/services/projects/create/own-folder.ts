/**
 * Creates a project from a person's own folder on this machine. Only a `.norv` folder is added, and the person's git
 * repository is never changed. A folder that was a project before is restored with the same id. The copy of a project's
 * folder, such as last year's for the new one, becomes a project of its own.
 */

import { basename } from 'node:path';
import type { Project, ProjectFolderCheck } from '@norv/shared/records/project';
import { HttpError } from '#base/http-error.ts';
import { machineName } from '#base/machine-name.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { id as newId } from '#db/store/core.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import { slugify } from '#services/config/slug.ts';
import { gitSummary } from '#services/node/project-folders/index.ts';
import type { Projects } from '../index.ts';
import { activeProject, roleCandidates } from '../lookup.ts';
import { type MetaFile, metaFile, parseContent, readContent, writeMeta } from '../meta-files.ts';
import { hasEntry, isOnDevice, MEMORY_MD, missingFolder, PROJECT_MD } from '../paths.ts';
import {
  idIn,
  type ParsedProjectMd,
  type ProjectHeader,
  parseProjectMd,
  patchHeader,
} from '../project-file.ts';
import { entryFrom } from '../sync.ts';
import { briefingTemplateExternal, EXTERNAL_GITIGNORE, memoryTemplate } from '../templates.ts';
import type { NewProject } from '../types.ts';
import { keptText, makeOwnMetaFolder } from '../valid-texts.ts';
import { checkMacFolder, realOr } from './folder-checks.ts';
import { nameFor, newProjectFile } from './new-file.ts';

export function createExternal(
  projects: Projects,
  values: NewProject & { macFolder: string },
  author: string,
): Project {
  if (values.parentId) {
    const where = `Ordner vom ${machineName()}`;
    throw new HttpError(400, `${where} gehen nur als eigenes Projekt, nicht als Unterprojekt.`);
  }
  const path = checkMacFolder(projects, values.macFolder);
  const file = metaFile(projects, placeAt(path), PROJECT_MD);
  const before = readExisting(file);
  const earlier = before ? null : earlierProject(projects, path);
  const { id, header, text } =
    earlier ??
    (before ? takenOver(projects, file, before, values) : newFile(projects, values, basename(path)));

  const place = placeAt(path, id);
  makeOwnMetaFolder(projects, place);
  writeIfMissing(metaFile(projects, place, '.gitignore'), EXTERNAL_GITIGNORE);
  const memory = keptText(projects, place, MEMORY_MD) ?? memoryTemplate(header.name);
  writeIfMissing(metaFile(projects, place, MEMORY_MD), memory);
  if (text !== null) writeMeta(file, text);
  const data = { name: header.name, macFolder: path, back: before !== null || earlier !== null };
  const project = indexExternal(projects, place, header, () =>
    projects.engine.store.audit(author, 'project.created', id, data),
  );
  projects.engine.ownFolders.projectAdded(id);
  return project;
}

/** Returns what would happen if a person chose this folder for a project. */
export async function previewOwnFolder(projects: Projects, raw: string): Promise<ProjectFolderCheck> {
  const path = checkMacFolder(projects, raw);
  const content = readContent(metaFile(projects, placeAt(path), PROJECT_MD));
  const file = content.state === 'read' ? parseContent(content) : null;
  const known = file?.ok ? file.header : (earlierProject(projects, path)?.header ?? null);
  const header = known && isCopy(projects, path, known) ? null : known;
  const active = header?.id ? activeProject(projects, header.id) : null;
  return {
    path,
    name: header?.name ?? basename(path),
    deviceId: null,
    deviceName: null,
    git: await gitSummary(path),
    existing: header && {
      id: header.id ?? null,
      name: header.name,
      moves: active !== null && hasLostFolder(active),
    },
  };
}

/** Adds a project on an own folder or a device to the index. `record` writes its audit entry. */
export function indexExternal(
  projects: Projects,
  place: ProjectPlace,
  header: ProjectHeader,
  record: () => void,
): Project {
  const { engine } = projects;
  const slug = slugify(basename(place.path));
  const file = metaFile(projects, place, PROJECT_MD).path;
  engine.store.projectIndex(
    entryFrom(projects, { ...place, parentId: null, slug }, header, roleCandidates(projects), file),
  );
  const project = projects.mustProject(place.id);
  engine.emit({ type: 'project.updated', project });
  skipDuringOutage(record);
  return project;
}

export function writeIfMissing(file: MetaFile, text: string): void {
  if (!hasEntry(file.path)) writeMeta(file, text);
}

/** Whether a header has the id of a project that goes on in another folder. */
export function isElsewhere(projects: Projects, { id }: ProjectHeader): boolean {
  const active = id ? activeProject(projects, id) : null;
  return active !== null && !hasLostFolder(active);
}

/**
 * Whether a folder with this header is a copy of a project's folder. That of an archived project counts while it is still
 * at its place, because a person may archive last year's project before they go on in the copy.
 */
function isCopy(projects: Projects, path: string, header: ProjectHeader): boolean {
  const project = header.id ? projects.engine.store.project(header.id) : null;
  if (!project || isElsewhere(projects, header)) return project !== null;
  const original = project.path.replace(`#${project.id}`, '');
  if (project.location === 'norv' || isOnDevice(project) || realOr(original) === path) return false;
  const content = readContent(metaFile(projects, placeAt(original), PROJECT_MD));
  return content.state === 'read' && idIn(parseContent(content)) === project.id;
}

/** Whether the project's own folder on this machine was moved or renamed, or is on a disk that is away. */
export function hasLostFolder(project: Project): boolean {
  return project.location === 'external' && !isOnDevice(project) && missingFolder(project.path) !== null;
}

interface FolderFile {
  id: string;
  header: ProjectHeader;
  /** The text to write; null leaves the file as it is. */
  text: string | null;
}

function newFile(projects: Projects, values: NewProject, folderName: string): FolderFile {
  const id = values.id ?? newId('prj');
  const name = nameFor(values.name, folderName);
  return { id, ...newProjectFile(projects, id, name, values, briefingTemplateExternal) };
}

/** The archived project of this folder, if git has removed its files there meanwhile. */
function earlierProject(projects: Projects, path: string): FolderFile | null {
  const { store } = projects.engine;
  const earlier = store
    .projects({ archived: true })
    .find(
      ({ id, deviceId, path: stored }) =>
        !deviceId && stored === `${path}#${id}` && store.projectArchived(id),
    );
  const text = earlier ? keptText(projects, earlier, PROJECT_MD) : null;
  const file = text === null ? null : parseProjectMd(text);
  return earlier && file?.ok ? { id: earlier.id, header: file.header, text: file.raw } : null;
}

function takenOver(
  projects: Projects,
  { path, anchor }: MetaFile,
  file: ParsedProjectMd,
  values: NewProject,
): FolderFile {
  if (!file.ok) throw new HttpError(409, `${path} ist fehlerhaft: ${file.error}`);
  const { header, raw, body } = file;
  if (isCopy(projects, anchor, header)) {
    return newFile(projects, { ...values, briefing: values.briefing || body }, basename(anchor));
  }
  if (header.id) return { id: header.id, header, text: null };
  const id = newId('prj');
  const patched = parseProjectMd(patchHeader(raw, { id }));
  if (!patched.ok) throw new HttpError(409, patched.error);
  return { id, header: patched.header, text: patched.raw };
}

/**
 * Reads the `PROJECT.md` of a folder; null if there is none. Throws `HttpError` 409 for one that cannot be read, or
 * that is no regular file.
 */
function readExisting(file: MetaFile): ParsedProjectMd | null {
  const content = readContent(file);
  if (content.state === 'read') return parseContent(content);
  if (!hasEntry(file.path)) return null;
  const reasons = { absent: 'Verknüpfung?', 'too-large': 'zu groß' };
  const reason = content.state === 'failed' ? content.code : reasons[content.state];
  throw new HttpError(409, `${file.path} lässt sich nicht lesen (${reason}).`);
}

function placeAt(path: string, id = ''): ProjectPlace {
  return { id, path, location: 'external', deviceId: null };
}
