/**
 * Finds out whether a file that an agent is about to send has a newer version. Agents often have an older one at hand,
 * because a colleague or a person has corrected the file in another chat. The card then names the newer one.
 *
 * Files for different customers often share a name, too. Another file only counts as a version of this one
 * - if it is from the same chat, project or task, or from a chat that has had this very file,
 * - if it was asked for when this file was there already,
 * - and if no other recipient gets it from here.
 */

import { join, sep } from 'node:path';
import type { NewerFile } from '@norv/shared/records/approval';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { readStored } from '#base/files/stored-file.ts';
import { sha256Hex } from '#base/sha256.ts';
import type { FilePlace, NamedFile } from '#db/store/attachments.ts';
import { agentLabel, userName } from '#db/store/user-names.ts';
import type { Engine } from '#engine/index.ts';
import { isHandOffCopy } from '#services/approval/handed-over.ts';
import { inputRecipients } from '#services/approval/policy/mail-recipients.ts';
import { approvalFilesKey, type PlannedFile } from '#services/approval/policy/planned-files.ts';
import { newerResult } from '#services/tasks/files.ts';
import { SEARCHED_MAX } from './limits.ts';
import { originOf } from './origins.ts';
import { storedFile } from './read.ts';
import { ATTACHMENTS } from './write.ts';

type NewerFilesEngine = Pick<Engine, 'store' | 'config' | 'projects' | 'tasks'>;

/** The most characters of a person's words that the card shows beside a file. */
const WORDS_MAX = 60;

/** How long people have several agents work on a draft that they have sent. */
const DRAFT_MS = 24 * 60 * 60_000;
/** The most bytes that are read to compare files, because nothing else runs meanwhile. */
const READ_MAX = 50 * 1024 * 1024;

/** Adds to each file the newest other version of it that all readers of the chat may open. */
export function withNewer(
  engine: NewerFilesEngine,
  { chatId, taskId }: Pick<FilePlace, 'chatId' | 'taskId'>,
  files: readonly PlannedFile[],
  input: unknown,
): PlannedFile[] {
  if (files.length === 0) return [];
  const { store } = engine;
  const projectId = (taskId ? store.task(taskId)?.projectId : store.chatProject(chatId)) ?? null;
  const place = { chatId, taskId, projectId };
  const names = [...new Set(files.flatMap(({ name }) => [name, withoutNumber(name)]))];
  const named = store.filesNamed(names, store.principalOf(chatId), place, SEARCHED_MAX);
  const recipients = inputRecipients(input);
  const search: Search = { engine, place, sent: files, recipients, hashes: new Map(), bytesRead: 0 };
  return files.map((file) => {
    const original = named.find(
      (one) => one.name === withoutNumber(file.name) && hasSameContent(search, one, file),
    );
    const { name } = original ?? file;
    const newer = newerThan(
      search,
      { ...file, name },
      named.filter((one) => one.name === name),
    );
    return newer ? { ...file, newer, newerPath: pathOf(engine, newer) } : file;
  });
}

/** The name that a file had before it was copied into a task where "Angebot.xlsx" existed: "Angebot-2.xlsx". */
function withoutNumber(name: string): string {
  return name.replace(/-\d+(?=(\.[^.]*)?$)/, '');
}

function pathOf({ store, projects }: NewerFilesEngine, newer: NewerFile): string | undefined {
  const { attachmentId, projectId, path = '' } = newer;
  const project = projectId ? store.project(projectId) : null;
  return project
    ? join(projects.folder(project), path)
    : (store.attachmentPath(attachmentId ?? '') ?? undefined);
}

interface Search {
  engine: NewerFilesEngine;
  place: FilePlace;
  /** All files that go out with the call. */
  sent: readonly PlannedFile[];
  /** The addresses to which they go. */
  recipients: readonly string[];
  /** The hashes of the attachments that were read, by id. */
  hashes: Map<string, string>;
  bytesRead: number;
}

type Content = Pick<PlannedFile, 'size' | 'sha256'> | NamedFile;

/** The newest other version of the file. `named` are all known files of its name, newest first. */
function newerThan(search: Search, file: PlannedFile, named: readonly NamedFile[]): NewerFile | null {
  const { engine, sent } = search;
  const { store } = engine;
  const isSame = (one: Content, other: Content) => hasSameContent(search, one, other);
  const own = named.filter((other) => isSame(other, file));
  const time = timeOf(engine, file, own);
  if (!time) return null;
  const near = named.filter(({ isHere }) => isHere);
  // The result of a task that was given from here is also in the chat of the colleague who made it.
  const shared = named.filter((other) => other.isHere || [file, ...near].some((one) => isSame(one, other)));
  // Since when people could ask for another version in that chat. A file that they sent long ago was for something else.
  const lately = new Date(Date.parse(time) - DRAFT_MS).toISOString();
  const knownSince = ({ isHere, chatId }: NamedFile) => {
    const first = isHere
      ? near.findLast(({ author, created }) => author === 'human' && created > lately)
      : shared.findLast((one) => one.chatId === chatId);
    return first && first.created < time ? first.created : time;
  };
  // Several files of one message are for different purposes. Agents often show them one by one as well.
  const together = named.filter(({ messageId }) => own.some((one) => one.messageId === messageId));
  // A request that was handed over brings all versions at once.
  const beside = together.filter(({ messageId }) => !isHandOffCopy(engine, messageId));
  const goesOut = (content: Content) => sent.some((one) => isSame(one, content));
  const isOld = (content: Content) => named.some((one) => one.created <= time && isSame(one, content));

  const isLeftBehind = (other: NamedFile) =>
    file.path.split(sep).includes(ATTACHMENTS) && !together.some((one) => isSame(one, other));

  const newest = named.find(
    (other) =>
      other.created > time &&
      (other.isHere || shared.some(({ chatId }) => chatId === other.chatId)) &&
      !beside.some((one) => isSame(one, other)) &&
      // Phones give all photos one name.
      !own.some((one) => isPhoto(one) && isPhoto(other)) &&
      !isHandOffCopy(engine, other.messageId) &&
      !goesOut(other) &&
      !(other.isHere && isForOthers(search, other)) &&
      (other.author === 'human' ||
        (!isOld(other) && isAskedLater(search, other, own, knownSince(other), isLeftBehind(other)))),
  );
  const inProject = newerInProject(search, file.name, newest?.created ?? time);
  const isKnown =
    inProject &&
    (goesOut(inProject) ||
      isOld(inProject) ||
      isForOthers(search, inProject) ||
      (newest && isSame(newest, inProject)));
  if (inProject && !isKnown) return inProject.newer;
  if (!newest) return null;
  const { id, author, agentId, userId, created } = newest;
  const isSent = author === 'human';
  const by = isSent ? userName(store, userId) : agentLabel(store, agentId);
  const origin = originOf(store, newest, WORDS_MAX);
  return {
    created,
    ...(by && { by }),
    ...(isSent && { userId }),
    ...(origin && { origin }),
    attachmentId: id,
  };
}

/**
 * Since when this version exists. An agent that copies or shows an old one does not make it newer, but a person who sends
 * it once more wants this one. Empty if unknown: cards of earlier releases lack the time of a file's last change.
 */
function timeOf(engine: NewerFilesEngine, file: PlannedFile, own: readonly NamedFile[]): Timestamp {
  const { modified = '' } = file;
  const [first = modified] = [modified, ...own.map(({ created }) => created)].filter(Boolean).sort();
  const sent = own.find(({ author, messageId }) => author === 'human' && !isHandOffCopy(engine, messageId));
  return sent && sent.created > first ? sent.created : first;
}

/**
 * Whether an agent has made the other file on words or in a task from `time` or later, or in this task. Otherwise nobody
 * can have meant it as a correction.
 *
 * If one task or the same words have led to both files, the agent has made them for different purposes, because it would
 * have replaced this one. Only a copy that somebody has got without the other (`isLeftBehind`) stays as it was.
 */
function isAskedLater(
  { engine, place }: Search,
  { taskId, ordered, chatId, messageId }: NamedFile,
  own: readonly NamedFile[],
  time: Timestamp,
  isLeftBehind: boolean,
): boolean {
  const [words] = ordered === null ? engine.store.humanMessages(chatId, 1, messageId) : [];
  const since = ordered ?? words?.created ?? '';
  const isMadeWith = own.some(
    (one) =>
      one.author === 'agent' &&
      one.taskId === taskId &&
      (taskId !== null || (one.chatId === chatId && one.created >= since)),
  );
  if (isMadeWith) return isLeftBehind;
  return !since || since >= time || (taskId !== null && taskId === place.taskId);
}

/** Whether a card has asked to send the file, and only to other people than this call. */
function isForOthers(search: Search, file: Content): boolean {
  const { engine, recipients } = search;
  const inputs = engine.store.inputsWithFile(approvalFilesKey(''), hashOf(search, file));
  const others = inputs.flatMap(inputRecipients);
  return recipients.length > 0 && others.length > 0 && !others.some((other) => recipients.includes(other));
}

/** The file of this name among the results of the project, if it was changed after `time`. */
function newerInProject(
  { engine, place }: Search,
  name: string,
  time: Timestamp,
): (Pick<PlannedFile, 'size' | 'sha256'> & { newer: NewerFile }) | null {
  const project = place.projectId ? engine.store.project(place.projectId) : null;
  const result = project && newerResult(engine, engine.projects.folder(project), name, new Date(time));
  if (!result) return null;
  const content = { size: result.data.length, sha256: sha256Hex(result.data) };
  const path = `results/${name}`;
  const created = result.modified.toISOString();
  return { ...content, newer: { created, origin: `im Projekt unter ${path}`, projectId: project.id, path } };
}

function isPhoto({ author, kind }: NamedFile): boolean {
  return author === 'human' && kind === 'image';
}

/** Reads files only if their sizes are equal. Once many were read, equal sizes are enough. */
function hasSameContent(search: Search, one: Content, other: Content): boolean {
  if (one.size !== other.size) return false;
  return search.bytesRead > READ_MAX || hashOf(search, one) === hashOf(search, other);
}

function hashOf(search: Search, content: Content): string {
  if ('sha256' in content) return content.sha256;
  const { engine, hashes } = search;
  const { id, size } = content;
  const known = hashes.get(id);
  if (known !== undefined) return known;
  search.bytesRead += size;
  const file = storedFile(engine, id);
  const data = file && readStored(file);
  // A file that is gone has no content in common with another one.
  const hash = data ? sha256Hex(data) : id;
  hashes.set(id, hash);
  return hash;
}
