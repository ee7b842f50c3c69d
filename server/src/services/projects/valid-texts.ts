/**
 * One answer to "which rules and which memory hold in this project?". In a person's own folder, any git command may take
 * the files away, and a typo makes a `PROJECT.md` unreadable. Until it is back, agents get the last valid texts.
 */

import { basename, dirname, join } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';
import { git } from '#base/git/run.ts';
import { HttpError } from '#base/http-error.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Projects } from './index.ts';
import {
  makeFolder,
  metaFile,
  parseContent,
  readContent,
  readMeta,
  tryWriteMeta,
  writeMeta,
} from './meta-files.ts';
import {
  isFolder,
  isOnDevice,
  MEMORY_MD,
  type MetaFileName,
  metaFolder,
  missingFolder,
  PROJECT_MD,
} from './paths.ts';
import { parseProjectMd } from './project-file.ts';
import { EXTERNAL_GITIGNORE, EXTERNAL_GITIGNORE_EARLIER } from './templates.ts';

/** The key of a project's last valid texts in the key-value table. */
const STORE_KEY = 'project-texts:';

export interface ProjectTexts {
  projectMd: string;
  /** Null if there is no readable `MEMORY.md`. */
  memory: string | null;
}

/** Keeps the texts of a valid `PROJECT.md` and the memory beside it. */
export function keepTexts({ engine: { store } }: Projects, place: ProjectPlace, texts: ProjectTexts): void {
  const before = store.readSetting(STORE_KEY + place.id)?.value ?? null;
  // In an own folder, git may have removed only the memory. In the data folder, a person has.
  const memory = texts.memory ?? (isOwnFolder(place) ? keptTexts(store, place.id)?.memory : null) ?? null;
  const value = JSON.stringify({ ...texts, memory });
  if (value !== before) store.writeSetting(STORE_KEY + place.id, value);
}

/** The body of the last valid `PROJECT.md`. */
export function briefing(projects: Projects, place: ProjectPlace): string {
  const content = readContent(metaFile(projects, place, PROJECT_MD));
  const current = content.state === 'read' ? parseContent(content) : null;
  const file = current?.ok
    ? current
    : parseProjectMd(keptTexts(projects.engine.store, place.id)?.projectMd ?? '');
  return file.ok ? file.body : '';
}

/** The text of a meta file, also of a faulty one. For a missing one, the last valid text, or '' if there was none. */
export function metaText(projects: Projects, place: ProjectPlace, name: MetaFileName): string {
  return readMeta(metaFile(projects, place, name)) ?? keptText(projects, place, name) ?? '';
}

/** The last valid text of a meta file that is missing now. */
export function keptText(
  { engine: { store } }: Projects,
  place: ProjectPlace,
  name: MetaFileName,
): string | null {
  const kept = keptTexts(store, place.id);
  return (name === MEMORY_MD ? kept?.memory : kept?.projectMd) ?? null;
}

/** Writes a meta file, and creates the folder `.norv` of an own folder if it is missing. Throws like `writeMeta`. */
export function writeMetaText(
  projects: Projects,
  place: ProjectPlace,
  name: MetaFileName,
  text: string,
): void {
  if (isOwnFolder(place)) {
    if (missingFolder(place.path) !== null) {
      throw new HttpError(409, `Der Ordner „${basename(place.path)}“ ist gerade nicht da (${place.path}).`);
    }
    makeOwnMetaFolder(projects, place);
  }
  writeMeta(metaFile(projects, place, name), text);
  // A sync keeps a copy of the memory only while `PROJECT.md` is valid, so the copy is also updated here.
  const { store } = projects.engine;
  const kept = name === MEMORY_MD && keptTexts(store, place.id);
  if (kept) skipDuringOutage(() => keepTexts(projects, place, { ...kept, memory: text }));
}

/** Creates the missing folder `.norv` of an own folder, with the rule that hides it from the person's git. */
export function makeOwnMetaFolder(projects: Projects, place: ProjectPlace): void {
  const folder = metaFolder(projects, place);
  if (isFolder(folder)) return;
  makeFolder({ path: folder, anchor: place.path });
  writeMeta(metaFile(projects, place, '.gitignore'), EXTERNAL_GITIGNORE);
}

/**
 * Hides the folders `.norv` that an earlier release has created from the person's git. Those whose rules the repository
 * tracks stay as they are.
 */
export async function hideMetaFolders(projects: Projects): Promise<void> {
  for (const place of projects.engine.store.projectPlaces('external').filter(isOwnFolder)) {
    const rules = metaFile(projects, place, '.gitignore');
    if (readMeta(rules) !== EXTERNAL_GITIGNORE_EARLIER) continue;
    if (!(await isTracked(rules.path))) tryWriteMeta(rules, EXTERNAL_GITIGNORE);
  }
}

/** Whether git tracks a file. True if git does not answer. */
async function isTracked(path: string): Promise<boolean> {
  try {
    let top = dirname(path);
    while (!statusOf(join(top, '.git'))) {
      if (top === dirname(top)) return false;
      top = dirname(top);
    }
    const args = ['--literal-pathspecs', 'ls-files', '-z', '--', path];
    return (await git({ folder: top, gitDir: join(top, '.git') }, { args })) !== '';
  } catch {
    return true;
  }
}

function isOwnFolder(place: ProjectPlace): boolean {
  return place.location === 'external' && !isOnDevice(place);
}

function keptTexts(store: Projects['engine']['store'], projectId: string): ProjectTexts | null {
  const { projectMd, memory } = fields(parseJson(store.readSetting(STORE_KEY + projectId)?.value));
  if (typeof projectMd !== 'string') return null;
  return { projectMd, memory: typeof memory === 'string' ? memory : null };
}
