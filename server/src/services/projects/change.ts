/**
 * Changes to a project's files. Each is checked, written to the file, taken into the index by a sync, and then
 * committed. Nothing waits between the first check and the last write; the commit is only queued. It contains only the
 * changed file: agents may be working in the folder, and the history would name this person for their files.
 */

import type { Project } from '@norv/shared/records/project';
import { truncate, unsafeName } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { unixLines, withLineEnd } from '#db/text-files.ts';
import { assertMemoryFits } from '#services/config/memory-files.ts';
import { asText } from '#services/text.ts';
import type { Projects } from './index.ts';
import { mustAgent, roleCandidates } from './lookup.ts';
import { metaFile, readForRewrite } from './meta-files.ts';
import { hasEntry, type MetaFileName, PROJECT_MD } from './paths.ts';
import {
  cleanGoal,
  HEADER_STATUSES,
  type HeaderPatch,
  PROJECT_NAME_MAX,
  type ProjectHeader,
  parseProjectMd,
  patchHeader,
  UNSAFE_NAME_TEXT,
} from './project-file.ts';
import type { ChangeOptions, ProjectPatch } from './types.ts';
import { keptText, writeMetaText } from './valid-texts.ts';

export function change(
  projects: Projects,
  projectId: string,
  patch: ProjectPatch,
  author: string,
  { commit = true, requestedBy }: ChangeOptions,
): Project {
  const { engine } = projects;
  const project = projects.mustProject(projectId);
  if (patch.pinned !== undefined) {
    engine.store.projectUi(projectId, { pinned: Boolean(patch.pinned) });
    engine.emitProject(projectId);
  }
  const values = headerValues(projects, patch);
  const briefing = patch.briefing === undefined ? undefined : unixLines(mustText('briefing', patch.briefing));
  const changed = [...Object.keys(values), ...(briefing === undefined ? [] : ['Briefing'])];
  if (changed.length === 0) return projects.mustProject(projectId);

  const file = metaFile(projects, project, PROJECT_MD);
  const content = readForRewrite(file);
  const before = content.state === 'read' ? content.text : missingText(projects, project, file.path);
  if (before === null) throw new HttpError(409, 'PROJECT.md fehlt oder ist eine Verknüpfung.');
  if (!parseProjectMd(before).ok) {
    throw new HttpError(409, `PROJECT.md ist fehlerhaft — erst reparieren (${project.configError ?? ''})`);
  }
  const text = patchHeader(before, values, briefing);
  const { name } = mustParse(text);
  if (content.state === 'read' && text === unixLines(before)) return projects.mustProject(projectId);

  writeMetaText(projects, project, PROJECT_MD, text);
  projects.sync({ commitAs: null });
  if (commit) {
    const message = `${name}: ${changed.join(', ')} geändert`;
    void projects.commit(projectId, author, message, [PROJECT_MD], { text, requestedBy });
  }
  return projects.mustProject(projectId);
}

export function writeProjectFile(
  projects: Projects,
  projectId: string,
  name: MetaFileName,
  given: string,
  author = 'human',
): Project {
  const project = projects.mustProject(projectId);
  const text =
    name === PROJECT_MD ? checkedProjectMd(projectId, unixLines(given)) : checkedMemory(unixLines(given));
  const file = metaFile(projects, project, name);
  // The person edited what the page showed, which is not the file's text if it could not be read or decoded.
  readForRewrite(file);
  writeMetaText(projects, project, name, text);
  projects.sync({ commitAs: null });
  void projects.commit(projectId, author, `${project.name}: ${name} bearbeitet`, [name], { text });
  return projects.mustProject(projectId);
}

/**
 * The last valid text of the `PROJECT.md` that git has taken out of an own folder. Null if something else is in its
 * place. In the data folder, a project without the file is about to be archived.
 */
function missingText(projects: Projects, project: Project, path: string): string | null {
  return project.location === 'norv' || hasEntry(path) ? null : keptText(projects, project, PROJECT_MD);
}

/** Checks the given fields and translates them into header values, in the order in which a commit names them. */
function headerValues(projects: Projects, patch: ProjectPatch): HeaderPatch {
  const { name, goal, status, inherits, departmentId, lead, members } = patch;
  const values: HeaderPatch = {};
  if (name !== undefined) values.name = checkedName(mustText('name', name).trim());
  if (goal !== undefined) values.goal = cleanGoal(mustText('goal', goal ?? '')) || null;
  if (status !== undefined) {
    values.status = HEADER_STATUSES.find((known) => known === status);
    if (!values.status) throw new HttpError(400, 'Status: active, paused oder done');
  }
  if (inherits !== undefined) values.inherits = Boolean(inherits);
  if (departmentId !== undefined) {
    if (departmentId && !projects.engine.departments.has(departmentId)) {
      throw new HttpError(400, `Abteilung „${truncate(departmentId, 200)}“ gibt es nicht`);
    }
    values.department = departmentId || null;
  }
  if (lead !== undefined) {
    const reference = mustText('lead', lead ?? '');
    values.lead = reference ? mustAgent(reference, roleCandidates(projects)).slug : null;
  }
  if (members !== undefined) {
    if (!Array.isArray(members)) throw new HttpError(400, 'members muss eine Liste sein');
    const candidates = roleCandidates(projects);
    values.members = [...new Set(members.map((member) => mustAgent(asText(member), candidates).slug))];
  }
  return values;
}

function checkedName(name: string): string {
  if (!name || name.length > PROJECT_NAME_MAX)
    throw new HttpError(400, `Name: 1–${PROJECT_NAME_MAX} Zeichen`);
  if (unsafeName(name)) throw new HttpError(400, UNSAFE_NAME_TEXT);
  return name;
}

function mustText(field: string, value: unknown): string {
  if (typeof value !== 'string') throw new HttpError(400, `${field} muss Text sein`);
  return value;
}

function mustParse(text: string): ProjectHeader {
  const file = parseProjectMd(text);
  if (!file.ok) throw new HttpError(400, file.error);
  return file.header;
}

/** Returns the text with the project's id in its header. */
function checkedProjectMd(projectId: string, text: string): string {
  const { id } = mustParse(text);
  if (id === projectId) return text;
  if (id !== undefined) throw new HttpError(400, 'Die id im Kopf darf nicht geändert werden.');
  const withId = patchHeader(text, { id: projectId });
  mustParse(withId);
  return withId;
}

function checkedMemory(text: string): string {
  assertMemoryFits(text);
  return withLineEnd(text);
}
