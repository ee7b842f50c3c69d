import { closeSync, futimesSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { sizeText } from '@norv/shared/format';
import type { Attachment } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { withoutCopyNumber } from '@norv/shared/text';
import { uniqueName } from '#base/files/free-names.ts';
import { openStored, readStored, type StoredFile } from '#base/files/stored-file.ts';
import { removeInside, statusOf } from '#base/safe-fs/index.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { storedExtract } from './extract.ts';
import { ATTACHMENTS_PER_MESSAGE } from './limits.ts';
import { sameFile, stemOf } from './names.ts';
import { storedFile } from './read.ts';
import { fileSeriesBefore } from './series.ts';
import { ATTACHMENTS, writeAttachment } from './write.ts';

/*
 * Copies attachments into the folder of a task. A task's folder may move and its agent may change the files in it,
 * while the originals stay as the person sent them.
 */

type TaskCopyEngine = Pick<Engine, 'store' | 'config' | 'tasks'>;

export function inTask(
  engine: TaskCopyEngine,
  chatId: string,
  fromMessage: string | null,
  taskFolder: string,
  planMessage: string | null = null,
  brief = '',
): string {
  const planned = planMessage ? recentAttachments(engine, chatId, planMessage) : [];
  const recent = recentAttachments(engine, chatId, fromMessage);
  const isPlanned = ({ id }: Attachment) => planned.some((file) => file.id === id);
  const known = [...planned, ...recent.filter((file) => !isPlanned(file))];
  const sent = [...known, ...namedFiles(engine, chatId, fromMessage, brief, known)];
  // Of too many files, the first ones are left out.
  return copyForAgent(engine, taskFolder, [...sent, ...filesOfAgents(engine, chatId, sent, brief)]);
}

/**
 * The versions that agents have made of these files since, also in tasks given from this chat. The person means them when
 * they order another change. Also the files that only the brief names, except in a project, whose folder may have newer
 * ones. Each task may have made a file of that name for another customer, so the newest one of each counts.
 */
function filesOfAgents(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  sent: readonly Attachment[],
  brief: string,
): Attachment[] {
  const isNamed = (name: string) => namesAnyVersion(brief, name) && !store.chat(chatId)?.projectId;
  const made: Attachment[] = [];
  // Newer files come first in the list.
  for (const file of filesMadeFor(store, chatId)) {
    const earlier = sameFile(sent, file.name);
    const isMeant = earlier ? earlier.created < file.created : isNamed(file.name);
    const newer = made.filter(({ name }) => name === file.name);
    const isReplaced = newer.some((other) => madeIn(store, other)?.id === madeIn(store, file)?.id);
    if (isMeant && !isReplaced && newer.length < SAME_NAME_MAX) made.unshift(file);
  }
  return made;
}

/** The task in which an agent has made the file. */
export function madeIn(store: Engine['store'], { messageId }: Attachment): Task | null {
  const message = store.message(messageId ?? '');
  return message?.author === 'agent' && message.taskId ? store.task(message.taskId) : null;
}

/**
 * Whether the text names a file other than by its full path. The path already leads to the right one of several files
 * with that name, which may be for different customers.
 */
function namesAnyVersion(text: string, name: string): boolean {
  const before = text.split(name).slice(0, -1);
  return before.some((part) => !FULL_PATH.test(part.slice(-PATH_MAX).split(/\s/).at(-1) ?? ''));
}

const FULL_PATH = /(?:^|[^\p{L}\p{N}._~-])\/(?:.*\/)?$/u;
const PATH_MAX = 500;

/** The files that agents have made in this chat or in tasks given from it, the newest first. */
export function filesMadeFor(store: Engine['store'], chatId: string): Attachment[] {
  const principal = store.principalOf(chatId);
  return store
    .filesMadeFor(chatId, NAMED_FILES_MAX)
    .filter(({ chatId: place }) => store.inContext(place, principal));
}

/**
 * The newest file of each name that stands in the brief, also without the number that a browser has added. Leaves out
 * names that the task gets already.
 */
function namedFiles(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  fromMessage: string | null,
  brief: string,
  known: readonly Attachment[],
): Attachment[] {
  const names = new Set(known.map(({ name }) => name));
  const isNamed = (name: string) => brief.includes(name) || brief.includes(withoutCopyNumber(name));
  return store
    .filesSentBefore(chatId, fromMessage, NAMED_FILES_MAX)
    .filter(({ name }) => isNamed(name) && !names.has(name) && names.add(name));
}

/**
 * Copies attachments into the folder of a task. Returns the note that tells its agent where the copies are, and which
 * files are missing.
 */
export function copyForAgent(
  engine: TaskCopyEngine,
  taskFolder: string,
  attachments: readonly Attachment[],
): string {
  if (attachments.length === 0) return '';
  const target = targetIn(engine, taskFolder);
  if (!target) return NOT_COPIED;
  let copied = 0;
  const files = attachments.slice(-FILES_MAX).sort((a, b) => Date.parse(a.created) - Date.parse(b.created));
  const lines = files.map((attachment, index) => {
    const { name, messageId } = attachment;
    // The newest version keeps the name, because the brief calls it that.
    const isReplaced = files.slice(index).some((file) => file.name === name && file.messageId !== messageId);
    if (isReplaced) target.names.add(name);
    else target.names.delete(name);
    const copy = copyOne(engine, target, attachment, `Anhang ${name}`);
    if (!copy) return `- ${attachment.name} fehlt, denn die Datei ließ sich nicht kopieren`;
    copied += 1;
    const transcript = attachment.transcript && writeBeside(target, stemOf(copy.name), attachment.transcript);
    const extract = storedExtract(engine, attachment.id);
    const text = extract && writeBeside(target, copy.name, extract.text);
    const more = transcript
      ? ` — Abschrift in ${ATTACHMENTS}/${transcript}`
      : text
        ? ` — Inhalt als Text in ${ATTACHMENTS}/${text}`
        : '';
    const task = madeIn(engine.store, attachment);
    const origin = task ? `, aus dem Auftrag „${inertLine(task.title)}“` : '';
    return `- ${ATTACHMENTS}/${copy.name} (${attachment.mime}, ${sizeText(copy.size)}${origin})${more}`;
  });
  if (copied === 0) return NOT_COPIED;
  if (attachments.length > FILES_MAX) lines.push(TOO_MANY);
  // A corrected file often has the name of the one before it, whose copy is then called "Angebot-2.xlsx".
  const order = files.length > 1 ? ', die neueste zuletzt' : '';
  const heading = `Der Nutzer hat Dateien mitgeschickt, sie liegen in deinem Arbeitsordner${order}:`;
  return [heading, ...lines].join('\n');
}

/** Copies these attachments into the folder of a task. Returns the path of each copy. */
export function copyToTask(
  engine: TaskCopyEngine,
  taskFolder: string,
  attachments: readonly Attachment[],
): Map<Attachment, string> {
  const copies = new Map<Attachment, string>();
  const target = attachments.length > 0 && targetIn(engine, taskFolder);
  if (!target) return copies;
  for (const attachment of attachments) {
    const copy = copyOne(engine, target, attachment, attachment.name);
    if (copy) copies.set(attachment, join(target.folder, copy.name));
  }
  return copies;
}

const MESSAGES_OF_PEOPLE = 6;
/** The most files of a chat that are searched for certain names. */
const NAMED_FILES_MAX = 200;
/** The most messages of a thread that are searched for files. */
const THREAD_MAX = 120;
/** The most files that a task gets at once. */
const FILES_MAX = MESSAGES_OF_PEOPLE * ATTACHMENTS_PER_MESSAGE;
/** The most files of one name that a task gets of those that agents have made. */
const SAME_NAME_MAX = 5;
const TOO_MANY = `Das sind nur die neuesten ${FILES_MAX} Dateien, die älteren fehlen. Sag das dem Nutzer.`;
const NOT_COPIED =
  'Der Nutzer hat Dateien mitgeschickt, die sich nicht in deinen Arbeitsordner kopieren ließen. Brauchst du sie, bitte ihn, sie noch einmal zu schicken.';

/**
 * The files of the person's last messages, and those of the thread that `fromMessage` answers, which may be much older.
 * Files that were sent one after another are not torn apart.
 */
export function recentAttachments(
  { store }: Pick<Engine, 'store'>,
  chatId: string,
  fromMessage: string | null,
): Attachment[] {
  const earlier = store.humanMessages(chatId, MESSAGES_OF_PEOPLE + FILES_MAX, fromMessage);
  const recent = earlier.splice(-MESSAGES_OF_PEOPLE);
  const [first] = recent;
  const series = first?.attachments?.length ? fileSeriesBefore(first, earlier) : [];
  const newest = [...series, ...recent];
  const threadId = store.message(fromMessage ?? '')?.threadId;
  const inThread = threadId ? store.threadAfter(chatId, threadId, null, THREAD_MAX) : [];
  const older = inThread.filter(
    ({ author, created }) => author === 'human' && created < (newest[0]?.created ?? ''),
  );
  return [...older, ...newest].flatMap(({ attachments = [] }) => attachments);
}

interface Target {
  folder: string;
  /** The deepest folder above the task's folder that no container can replace; null if no container writes there. */
  anchor: string | null;
  /** The names that this call has used so far. */
  names: Set<string>;
}

/**
 * Returns the task's folder for attachments, after removing a link in its place. Null if the link cannot be removed.
 */
function targetIn({ tasks, config }: TaskCopyEngine, taskFolder: string): Target | null {
  const folder = join(taskFolder, ATTACHMENTS);
  const anchor = tasks.mountRoot(null, taskFolder);
  try {
    if (statusOf(folder)?.isSymbolicLink()) {
      if (anchor === null) unlinkSync(folder);
      else removeInside(folder, anchor, config.trashDir());
    }
    return { folder, anchor, names: new Set() };
  } catch (error) {
    console.warn(`[norvd] Verknüpfung ${folder} nicht entfernt`, error);
    return null;
  }
}

function copyOne(
  engine: TaskCopyEngine,
  { folder, anchor, names }: Target,
  { id, name: wanted, created }: Attachment,
  what: string,
): { name: string; size: number } | null {
  const file = storedFile(engine, id);
  const data = file && readStored(file);
  if (!data) return null;
  const name = uniqueName(wanted, (free) => names.has(free) || statusOf(join(folder, free)) !== undefined);
  names.add(name);
  try {
    writeAttachment(anchor, join(folder, name), data, { exclusive: true });
    // Cards that list the file show when the person has sent it.
    setModified({ path: join(folder, name), anchor }, created);
    return { name, size: data.length };
  } catch (error) {
    console.warn(`[norvd] ${what} nicht in den Auftragsordner kopiert`, errorText(error));
    return null;
  }
}

function setModified(file: StoredFile, time: Timestamp): void {
  const fd = openStored(file);
  if (fd === null) return;
  try {
    futimesSync(fd, new Date(time), new Date(time));
  } finally {
    closeSync(fd);
  }
}

/**
 * Writes a memo's transcript or a file's extracted text beside the copy. Returns the file's name, or null if that name
 * is taken.
 */
function writeBeside({ folder, anchor }: Target, copy: string, text: string): string | null {
  const name = `${copy}.txt`;
  try {
    writeAttachment(anchor, join(folder, name), `${text}\n`, { exclusive: true });
    return name;
  } catch {
    return null;
  }
}
