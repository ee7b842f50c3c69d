/**
 * Reads and writes the files of a run on behalf of people, apps and tools.
 *
 * A container can replace anything below its mount root with a link at any moment. Every operation here therefore
 * opens its file once through `base/safe-fs`, and takes size and content from that descriptor.
 */

import { closeSync, fstatSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { sizeText } from '@norv/shared/format';
import type { Attachment } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import {
  foldName,
  mkdirInside,
  openedRelative,
  openFileInside,
  readAll,
  readDirSafely,
  readInside,
  readWithTime,
  realPath,
  statInside,
  statusOf,
  writeInside,
} from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import { sha256Hex } from '#base/sha256.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { rootAbove, SKILLS_PLUGIN_DIR } from '#runtime/adapter.ts';
import { classify } from '#services/approval/policy/classify.ts';
import type { MailAttachment, PlannedFile, UrlFile } from '#services/approval/policy/planned-files.ts';
import type { ClassificationContext } from '#services/approval/policy/record.ts';
import { MAIL_ATTACHMENTS_MAX } from '#services/apps/builtin/index.ts';
import { computerKey, roundComputerKey } from '#services/computers/keys.ts';
import { likeliestFirst, versionTest } from '#services/files/attachments/names.ts';
import { OUTPUTS_DIR } from '#services/files/media/outputs-scan.ts';
import { DATA_URL_MAX, isMedium, mimeFromName } from '#services/files/media/types.ts';
import { type RunFolderPath, runFolderName, runFolderPath } from '#services/projects/paths.ts';
import { safeSkillMd } from '#services/skills/safe-md.ts';
import { keyedFolder } from './folders.ts';
import type { RunContext } from './state.ts';
import { type AssignedTask, isAssigned, mustTask } from './status.ts';

type TaskFilesEngine = Pick<Engine, 'store' | 'config' | 'projects' | 'tasks'>;
type AttachmentsEngine = TaskFilesEngine & Pick<Engine, 'workPrincipal'>;

/** A run that uses files: of a task, or of a chat if `taskId` is null. */
export interface FileRun {
  agentId: string;
  taskId: string | null;
  /** Set for a run of a chat. */
  chatId?: string;
  workDir: string;
  runDir: string;
}

/** A run that may name files in URL fields. */
export type UrlFileRun = Omit<FileRun, 'taskId'> & { external: boolean };

/** A project that gets a copy of an output. */
export interface OutputProject {
  id: string;
  folder: string;
  /** The person for whom the agent made the files. Null if that is not known. */
  requestedBy: string | null;
  /** Commits these files for the agent that made them. */
  commit(files: readonly string[]): Promise<unknown>;
}

interface ProjectResult {
  name: string;
  path: string;
  data: Buffer;
  modified: Date;
}

/** The folder in a project that holds the files of its tasks. */
const RESULTS_DIR = 'results';
const ATTACHMENTS_PER_MAIL = 10;
const NEWER_RESULTS_MAX = 5;
const FILE_GONE = 'Die Datei liegt nicht mehr dort. Vielleicht wurde sie verschoben oder umbenannt.';
const SKILL_MD_MAX = 10 * 1024 * 1024;

/**
 * Gives a task the files that a person has sent with words about it, which its agent could not find otherwise. Returns
 * the note that tells the agent where they are.
 */
export function addSentFiles(
  { attachments, computer, tasks }: Pick<Engine, 'attachments' | 'computer' | 'tasks'>,
  { id, agentId }: Pick<AssignedTask, 'id' | 'agentId'>,
  files: readonly Attachment[],
): string {
  const note = attachments.copyForAgent(tasks.folder(agentId, id), files);
  // A run on a person's machine works with copies of its folders.
  const run = tasks.liveRun(id);
  if (note && run) void computer?.syncFiles(run.context.computerKey);
  return note;
}

/** Fetches the files of a run that works on a person's machine. Resolves to whether all of them are here now. */
export async function fetchFiles(
  { computer }: Pick<Engine, 'computer'>,
  { computerKey, machine }: Pick<RunContext, 'computerKey' | 'machine'>,
): Promise<boolean> {
  if (!computer || !machine) return false;
  const isComplete = await computer.syncFiles(computerKey);
  // Once the machine is away, there is nothing to sync with, and the sync counts as complete.
  return isComplete && !machine.closed;
}

/** Opens a file of a result card. The caller has checked that the viewer sees the task, and closes the descriptor. */
export function openTaskFile(
  engine: TaskFilesEngine,
  taskId: string,
  name: string,
  viewer: string,
): { path: string; fd: number } {
  const task = mustTask(engine, taskId);
  for (const { agentId, folder, path } of resultPlaces(engine, task, name, viewer)) {
    const fd = openResultFile(engine, { agentId, taskId }, folder, path);
    if (fd !== null) return { path, fd };
  }
  throw new HttpError(404, FILE_GONE);
}

/** The name of a result file on its card, or null if the person could not open the file. */
export function resultPath(engine: TaskFilesEngine, run: RunContext, name: string): string | null {
  const { workDir, runDir, taskId } = run;
  const named = placeOf(run, name);
  for (const path of new Set([named.path, resolve(workDir, name), resolve(runDir, name)])) {
    for (const folder of new Set([workDir, runDir])) {
      const fd = openResultFile(engine, run, folder, path);
      if (fd === null) continue;
      closeSync(fd);
      const below = relative(folder, path);
      return folder === workDir ? below : runFolderName({ taskId, below });
    }
  }
  return null;
}

/** A file of a result card, and the folder of the run in which it lies. */
export interface ResultPlace {
  folder: string;
  path: string;
}

/** Finds the place of a card's file. In a project, cards name the files of the run folder in a form of their own. */
export function placeOf(
  { taskId, workDir, runDir }: Pick<RunContext, 'taskId' | 'workDir' | 'runDir'>,
  name: string,
): ResultPlace {
  const inRunFolder = runFolderPath(name);
  return inRunFolder?.taskId === foldName(taskId)
    ? { folder: runDir, path: resolve(runDir, inRunFolder.below) }
    : { folder: workDir, path: resolve(workDir, name) };
}

/** The place of a file that is named as `<task id>/<path>`. Null if the agent has no such task. */
export function ownTaskPlace(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  agentId: string,
  taskId: string,
  name: string,
): ResultPlace | null {
  if (store.task(taskId)?.agentId !== agentId) return null;
  const [workDir, runDir] = [tasks.base(agentId, taskId), tasks.folder(agentId, taskId)];
  return placeOf({ taskId, workDir, runDir }, name);
}

/** The files of a task's result, divided by whether other agents can use them. */
export interface SharedFiles {
  /** Full paths that other agents can read. */
  usable: string[];
  /** The names of the other files: they are hidden, or have special characters. */
  others: string[];
}

/** The colleague chose the files' names and paths, so they must be made safe for a prompt. */
export function sharedFiles(
  { tasks }: Pick<TaskFilesEngine, 'tasks'>,
  task: Task,
  files: readonly { name: string; path: string }[],
): SharedFiles {
  const shared: SharedFiles = { usable: [], others: [] };
  if (!task.agentId) return shared;
  const { id: taskId, agentId } = task;
  const workDir = tasks.base(agentId, taskId);
  const runDir = tasks.folder(agentId, taskId);
  const anchor = tasks.mountRoot(agentId, workDir) ?? workDir;
  for (const { name, path } of files) {
    const found = placeOf({ taskId, workDir, runDir }, path);
    const parts = relative(found.folder, found.path).split(/[/\\]/);
    const base = parts.findLast((part) => part !== '') ?? name;
    // Other agents can't read hidden files. Use the copy in `results` instead.
    const hidden = parts.some((part) => part.startsWith('.'));
    const place = hidden ? join(workDir, 'results', base) : found.path;
    const readable = inertLine(path) === path && (!hidden || statInside(place, workDir, anchor)?.isFile());
    if (readable) shared.usable.push(place);
    else shared.others.push(inertLine(base));
  }
  return shared;
}

export function attachmentFiles(
  engine: AttachmentsEngine,
  run: FileRun,
  paths: string[],
  context?: ClassificationContext,
): { files: MailAttachment[] } | { error: string } {
  if (paths.length > ATTACHMENTS_PER_MAIL) {
    return { error: `Höchstens ${ATTACHMENTS_PER_MAIL} Anhänge pro Mail.` };
  }
  const { agentId, taskId, workDir, runDir } = run;
  const rules = context ?? { ...engine.tasks.classContext(agentId, taskId), workDir, runDir };
  const limit = sizeText(MAIL_ATTACHMENTS_MAX);
  const files: MailAttachment[] = [];
  let totalBytes = 0;
  for (const raw of paths) {
    const file = runFile(engine, run, raw, rules);
    if ('error' in file) return { error: `Anhang ${raw}: ${file.error}` };
    // Using the file's own folder as the root ensures that no link on the way leads into a hidden folder.
    const content = readWithTime(file.path, dirname(file.path), file.anchor, MAIL_ATTACHMENTS_MAX);
    if (!content)
      return { error: `Anhang ${raw}: nicht gefunden, keine normale Datei oder größer als ${limit}.` };
    const { data, modified } = content;
    totalBytes += data.length;
    if (totalBytes > MAIL_ATTACHMENTS_MAX) return { error: `Die Anhänge sind zusammen größer als ${limit}.` };
    const name = basename(file.path);
    const source = { path: file.path, anchor: file.anchor, modified: modified.toISOString() };
    files.push({ name, mime: mimeFromName(name), data: data.toString('base64'), source });
  }
  return { files };
}

export function urlFile(
  { tasks }: Pick<Engine, 'tasks'>,
  { agentId, workDir, runDir, external }: UrlFileRun,
  raw: string,
): { file: UrlFile; data: Uint8Array } | { error: string } | null {
  const value = raw.trim();
  const isFileUrl = /^file:/i.test(value);
  if (!value || (!isFileUrl && /^[a-z][a-z\d+.-]*:/i.test(value))) return null;
  const isPathLike = isFileUrl || value.startsWith('~') || value.includes('/');
  if (external) return isPathLike ? { error: 'Aus einem Lauf von außen gehen keine Dateien an Apps.' } : null;
  const has = (place: string) => {
    const [named, anchor] = [resolve(place, value), tasks.mountRoot(agentId, place)];
    return anchor !== null && isVisibleBelow(place, named) && statInside(named, dirname(named), anchor);
  };
  const folder = !has(runDir) && has(workDir) ? workDir : runDir;
  const path = resolve(folder, value);
  const mime = mimeFromName(path);
  // A plain name that is not one of a photo or the like may be a web address without a scheme, or an id.
  const refusal =
    isPathLike || isMedium(mime)
      ? {
          error: `„${value}“: Als Datei geht nur, was in deinem Auftragsordner liegt — Bild, Ton, Video oder PDF bis 10 MB. Eine Web-Adresse gib vollständig mit https:// an.`,
        }
      : null;

  const anchor = tasks.mountRoot(agentId, folder);
  if (!anchor || !isVisibleBelow(folder, path) || !isMedium(mime)) return refusal;
  const fd = openFileInside(path, dirname(path), anchor);
  if (fd === null) return refusal;
  try {
    const { nlink, size, mtime } = fstatSync(fd);
    // A hard link may be another name of a file outside the run folder.
    if (nlink > 1) return refusal;
    if (size > DATA_URL_MAX) {
      return {
        error: `„${value}“ ist größer als 10 MB — so große Dateien übergibt Norvd nicht als Daten. Verkleinere die Datei oder nimm eine öffentliche https-URL.`,
      };
    }
    const data = readAll(fd, size);
    const sha256 = sha256Hex(data);
    const modified = mtime.toISOString();
    return { file: { path, name: basename(path), mime, size: data.length, sha256, modified }, data };
  } catch {
    return refusal;
  } finally {
    closeSync(fd);
  }
}

/**
 * The refusal of a call that would send an agent's own copy of a file that has a newer version in the project, or null.
 * The agent then takes that one, and nobody has to decide on a card. `approved` are the unused approvals for the tool: a
 * person who has approved the older file wants this one.
 */
export function newerInProject(
  { tasks }: Pick<Engine, 'tasks'>,
  workDir: string,
  files: readonly PlannedFile[],
  approved: readonly ApprovalRow[],
): string | null {
  const wanted = approved.flatMap(({ id }) => tasks.approvalFiles(id) ?? []);
  const places = files.flatMap(({ path, name, sha256, newer, newerPath }) => {
    // Only files that an agent has made are copied to the project. One that a person has sent is not.
    const isCopy = path.split(sep).includes(OUTPUTS_DIR) && !isVisibleBelow(workDir, path);
    // A newer file with another name may be another document, so the person decides.
    const isOld =
      isCopy && newer?.projectId && newer.name === name && !wanted.some((file) => file.sha256 === sha256);
    // Runs outside the project cannot attach its files. There the card names the newer one.
    return isOld && newerPath && isVisibleBelow(workDir, newerPath) ? newerPath : [];
  });
  return places.length > 0
    ? `Nichts gesendet: Im Projekt liegt inzwischen eine neuere Datei dieses Namens (${places.join(', ')}). Lies sie und nimm sie mit diesem Pfad. Ist sie für jemand anderen, speichere deine unter einem eigenen Namen und nimm die.`
    : null;
}

/**
 * The project's results that were written after `time` and may be versions of the file, going by their names. Only the
 * first few, because they are read: those with the same words in their names, and then the others, each newest first.
 */
export function newerResults(
  engine: TaskFilesEngine,
  project: Project,
  name: string,
  time: Date,
): ProjectResult[] {
  const folder = engine.projects.folder(project);
  const anchor = engine.tasks.mountRoot(null, folder);
  if (!anchor || !statusOf(anchor)) return [];
  const places = project.location === 'external' ? ownPlaces(engine, project, name, anchor) : [RESULTS_DIR];
  const isVersion = versionTest(name);
  const found = places.flatMap((place) => {
    const entries = readDirSafely(realPath(anchor), names(relative(anchor, join(folder, place)))) ?? [];
    const versions = entries.flatMap((entry) => {
      if (entry.kind !== 'file' || !isVersion(entry.name)) return [];
      // Agents read these names, and cannot read hidden files.
      const isPlain = !entry.name.startsWith('.') && inertLine(entry.name) === entry.name;
      const path = join(folder, place, entry.name);
      return isPlain ? { name: entry.name, path, time: entry.mtimeMs } : [];
    });
    return versions.length > 0 ? [versions] : [];
  });
  // Several of a person's folders may have files of one name for different customers, and then none counts.
  const [versions = []] = found.length === 1 ? found : [];
  const newer = versions.filter((version) => version.time > time.getTime()).sort((a, b) => b.time - a.time);
  return likeliestFirst(name, newer)
    .slice(0, NEWER_RESULTS_MAX)
    .flatMap(({ name, path }) => {
      const content = readWithTime(path, folder, anchor, MAIL_ATTACHMENTS_MAX);
      return content ? { name, path, ...content } : [];
    });
}

/**
 * The folders in a person's own folder that may have versions of the file, because it has no place for results: those in
 * which tasks have reported one of this name. What agents make in chats is reported nowhere, and people save it
 * themselves, at the top or in a folder for the customer.
 */
function ownPlaces(
  { store, projects }: TaskFilesEngine,
  project: Project,
  name: string,
  anchor: string,
): string[] {
  const folder = projects.folder(project);
  const paths = store
    .resultCardsInProjects([project.id])
    .flatMap(({ files }) => files.map(({ path }) => path));
  const reported = paths.filter(
    (path) => basename(path) === name && isVisibleBelow(folder, join(folder, path)),
  );
  if (reported.length > 0) return [...new Set(reported.map((path) => dirname(path)))];
  const entries = readDirSafely(realPath(anchor), names(relative(anchor, folder))) ?? [];
  const folders = entries.filter((entry) => entry.kind === 'dir' && !entry.name.startsWith('.'));
  const saved = ['.', ...folders.map((entry) => entry.name)].filter((place) =>
    statInside(join(folder, place, name), folder, anchor)?.isFile(),
  );
  return saved.length > 0 ? saved : ['.'];
}

export function writeIn(
  { tasks }: Pick<Engine, 'tasks'>,
  agentId: string,
  folder: string,
  name: string,
  data: string | Uint8Array,
  tool: string,
): boolean {
  const anchor = tasks.mountRoot(agentId, folder);
  if (!anchor) return false;
  try {
    return mkdirInside(folder, anchor) && writeInside(join(folder, name), folder, anchor, data);
  } catch (error) {
    console.warn(`[norvd] ${tool}`, error);
    return false;
  }
}

/**
 * A person may have edited the existing copy in the project. The first commit keeps their version in the history, and
 * `project.commit` stores the new one at once, because the next call would otherwise take it for a person's.
 *
 * A project's file that is somebody else's is only replaced by a file that the agent saves once more. It may be another
 * document of the same name, and the agent could not bring it back.
 */
export async function writeOutput(
  engine: Pick<Engine, 'tasks' | 'projects' | 'store'>,
  agentId: string,
  folder: string,
  name: string,
  data: Uint8Array,
  tool: string,
  project: OutputProject | null,
): Promise<string | null> {
  const { tasks, projects } = engine;
  const statusIn = (place: string) => {
    const anchor = tasks.mountRoot(agentId, place);
    return anchor && statInside(join(place, name), place, anchor);
  };
  const write = (place: string) => tasks.writeIn(agentId, place, name, data, tool);
  const before = statusIn(folder);
  let isReplaced = Boolean(before);
  if (!write(folder)) return null;
  let copy = '';
  if (project) {
    const results = join(project.folder, RESULTS_DIR);
    const file = `${RESULTS_DIR}/${name}`;
    const existing = statusIn(results);
    if (existing) {
      const isSavedAgain = before && before.mtimeMs > existing.mtimeMs;
      if (!isSavedAgain && (await isSomebodyElses(engine, project, file))) {
        return `. Unter ${file} liegt im Projekt schon eine Datei, die für jemand anderen entstanden ist. Sie ist geblieben. Ist deine die neue Fassung davon, speichere sie noch einmal, dann ersetzt sie sie. Sonst speichere sie unter einem eigenen Namen`;
      }
      isReplaced = true;
      await projects.commit(project.id, 'editor', `${file}: Stand vor der neuen Fassung`, [file]);
    }
    if (write(results)) {
      await project.commit([file]);
      copy = ` und unter ${file}`;
    }
  }
  return isReplaced
    ? `${copy}, anstelle der bisherigen Datei dieses Namens. War die für jemand anderen, speichere beide unter eigenen Namen`
    : copy;
}

/** Whether an agent made the newest version of the project's file for another person. */
async function isSomebodyElses(
  { projects, store }: Pick<Engine, 'projects' | 'store'>,
  { id, requestedBy }: OutputProject,
  file: string,
): Promise<boolean> {
  const path = `${projects.mustProject(id).path}/${file}`;
  // Without a history, nothing speaks against replacing the file.
  const [newest] = await projects.repositories.log(path, 1).catch(() => []);
  const person = newest?.requestedBy ?? store.taskRequester(newest?.taskId ?? null);
  return person !== null && requestedBy !== null && person !== requestedBy;
}

/** An agent could add rights to the file, and the harness would then skip the approval check. */
export function skillUntouched(
  { tasks }: Pick<Engine, 'tasks'>,
  { agentId, runDir }: Pick<RunContext, 'agentId' | 'runDir'>,
  name: string,
): boolean {
  const path = skillFile(runDir, name);
  if (path === null) return false;
  const anchor = tasks.mountRoot(agentId, path);
  return anchor !== null && isSafeSkill(readInside(path, anchor, anchor, SKILL_MD_MAX));
}

/** The same check for the node's copy of the file, which a harness on a node reads. True on this machine. */
export async function skillUntouchedOnNode(
  { computer }: Pick<Engine, 'computer'>,
  { computerKey: key, runDir }: Pick<RunContext, 'computerKey' | 'runDir'>,
  name: string,
): Promise<boolean> {
  if (!computer?.onNode(key)) return true;
  const path = skillFile(runDir, name);
  return path !== null && isSafeSkill(await computer.readOnNode(key, path).catch(() => null));
}

function skillFile(runDir: string, name: string): string | null {
  const slug = name.replace(/^\/?norv:/, '');
  if (!/^[\w.-]+$/.test(slug) || slug === '.' || slug === '..') return null;
  return join(runDir, SKILLS_PLUGIN_DIR, 'skills', slug, 'SKILL.md');
}

function isSafeSkill(content: Buffer | null): boolean {
  const text = content?.toString('utf8');
  return Boolean(text && text === safeSkillMd(text));
}

/** The places where a card's file may be, each with the agent in whose work folder or project it is. */
function resultPlaces(
  engine: TaskFilesEngine,
  task: AssignedTask,
  name: string,
  viewer: string,
): (ResultPlace & { agentId: string })[] {
  const { tasks } = engine;
  const { id, agentId } = task;
  const inRunFolder = runFolderPath(name);
  const folders = new Set([tasks.base(agentId, id), ...runFolders(engine, task, viewer)]);
  const places = [...folders].map((folder) => ({ agentId, folder, path: resolve(folder, name) }));
  // A card may also name a file of another task in the project.
  const other = inRunFolder && (inRunFolder.taskId === id ? task : readableTask(engine, id, inRunFolder));
  if (!other) return places;
  const { below } = inRunFolder;
  const inFolders = runFolders(engine, other, viewer).map((folder) => ({
    agentId: other.agentId,
    folder,
    path: resolve(folder, below),
  }));
  return [...inFolders, ...places];
}

/** The task in whose run folder the path lies, if the reading task may see it. */
function readableTask(
  { store, tasks }: TaskFilesEngine,
  readerId: string,
  { taskId, below }: RunFolderPath,
): AssignedTask | null {
  const task = store.task(taskId);
  const isForeign = tasks.foreignProjectTask(sep, readerId, join(sep, runFolderName({ taskId, below })));
  return isAssigned(task) && !isForeign ? task : null;
}

/** The run folders of a task, including those under earlier computer keys. */
function runFolders(engine: TaskFilesEngine, task: AssignedTask, viewer: string): string[] {
  const { store, tasks } = engine;
  const { id, agentId, chatId } = task;
  const folders = [tasks.folder(agentId, id)];
  if (store.isRound(chatId)) {
    folders.push(keyedFolder(engine, roundComputerKey(agentId, chatId), id));
    // Files from the time before other people joined the round are in its owner's private area.
    const isRoundOwner = viewer === (store.chatOwner(chatId) ?? OWNER_ID);
    if (isRoundOwner) folders.push(keyedFolder(engine, computerKey(agentId, viewer), id));
  } else if (tasks.externalOrigin(id)) {
    // Older versions ran external tasks in the project, from where their files moved to the task's person.
    folders.push(keyedFolder(engine, tasks.key(agentId, id), id));
  }
  return folders;
}

/**
 * Opens a regular file inside the folder, unless its real path is in the run folder of a task that the viewer may not
 * see.
 */
function openResultFile(
  { tasks }: Pick<Engine, 'tasks'>,
  { agentId, taskId }: { agentId: string; taskId: string },
  folder: string,
  path: string,
): number | null {
  const anchor = tasks.mountRoot(agentId, folder);
  const fd = anchor ? openFileInside(path, folder, anchor) : null;
  if (fd === null) return null;
  let isAllowed = false;
  try {
    const real = openedRelative(fd, path, folder);
    isAllowed = real !== null && !tasks.foreignProjectTask(folder, taskId, join(folder, real));
    return isAllowed ? fd : null;
  } finally {
    if (!isAllowed) closeSync(fd);
  }
}

/** Resolves the path of a mail attachment by the rules for reading, which exclude hidden files. */
function runFile(
  engine: AttachmentsEngine,
  { agentId, chatId, workDir, runDir }: FileRun,
  raw: string,
  context: ClassificationContext,
): { path: string; anchor: string } | { error: string } {
  const { store, tasks, projects } = engine;
  const inRunDir = resolve(runDir, raw);
  const runRoot = tasks.mountRoot(agentId, runDir);
  // Agents read of their finished tasks' files in this form, and those of a chat lie elsewhere.
  const [, taskId = '', name = ''] = /^(?:\.\.\/)?(tsk_\w+)\/(.+)$/.exec(raw) ?? [];
  const isHere = runRoot && statInside(inRunDir, runRoot, runRoot);
  const result = isHere ? null : ownTaskPlace(engine, agentId, taskId, name);
  const path = isHere ? inRunDir : (result?.path ?? resolve(workDir, raw));
  // A round's results lie in the round's folder, and the chats of its members may have them, too.
  const isSeen = chatId && store.inContext(store.task(taskId)?.chatId ?? null, engine.workPrincipal(chatId));
  const readRoots = [...(context.readRoots ?? []), ...(result && isSeen ? [result.folder] : [])];
  const { blocked } = classify('Read', { file_path: path }, { ...context, readRoots });
  if (blocked) return { error: blocked };

  const anchors = [...readRoots, projects.root, projects.externalFolders()]
    .flat()
    .map((folder) => resolve(folder));
  const anchor = rootAbove(path, anchors);
  const base = rootAbove(path, [runDir, ...anchors]);
  if (!anchor || !base || !isVisibleBelow(base, path)) {
    return { error: 'versteckte Dateien und Dateien außerhalb der Arbeitsordner gehen nicht.' };
  }
  return { path, anchor };
}

/** Whether the path lies strictly inside the folder, with no hidden name on the way. */
function isVisibleBelow(folder: string, path: string): boolean {
  // The relative path of a file outside the folder begins with "..", which counts as a hidden name.
  return relative(folder, path)
    .split(sep)
    .every((name) => name !== '' && !name.startsWith('.'));
}
