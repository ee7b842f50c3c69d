import type { Attachment, Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { truncate, withoutCopyNumber } from '@norv/shared/text';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { chatsBefore, isHandOffCopy } from '#services/approval/handed-over.ts';
import { ATTACHMENTS_PER_MESSAGE } from './limits.ts';

/*
 * Finds the files that somebody means with their words. People rarely name them: they send a file and write "Gib das
 * Ben" ten minutes later, when an agent has made a newer version of it.
 */

type StoreEngine = Pick<Engine, 'store'>;

/** The most files that a task gets at once. */
export const TASK_FILES_MAX = 6 * ATTACHMENTS_PER_MESSAGE;
/** The person's last messages whose files a new task gets. */
const RECENT_MESSAGES = 6;
/** The most messages of a thread that are searched for files. */
const THREAD_MAX = 120;
/** The most files of a chat that are searched for certain names. */
const SEARCHED_MAX = 200;
/** The most older files of one name that a task gets, and the most that agents have made. */
const SAME_NAME_MAX = 5;
/** How long files also belong to the person's next message. */
const FILES_MS = 30 * 60_000;
/** The most characters of the words with which a file was sent that agents read beside it. */
const WORDS_MAX = 150;

/**
 * The files for a new task: those that the person has sent lately or before `planMessage`, those that the `brief`
 * names, and the versions that agents have made of them since. Of too many files, the first ones matter least.
 */
export function filesForTask(
  engine: StoreEngine,
  chatId: string,
  fromMessage: string | null,
  planMessage: string | null,
  brief: string,
): Attachment[] {
  const planned = planMessage ? recentFiles(engine, chatId, planMessage) : [];
  const recent = recentFiles(engine, chatId, fromMessage);
  const known = [...new Map([...planned, ...recent].map((file) => [file.id, file])).values()];
  const sent = [...known, ...namedFiles(engine, chatId, fromMessage, brief, known)];
  // The folder of a project may have newer files than its chats.
  const isInProject = Boolean(engine.store.chat(chatId)?.projectId);
  return [...sent, ...madeFiles(engine, chatId, sent, ({ name }) => !isInProject && isNamed(brief, name))];
}

/**
 * The files to which a person's message refers: its own, or else those that the person sent right before it. Newer
 * versions that agents have made replace them. Also what else agents have made since the person's last message, unless
 * `onlySent` is set. The copy of a request that was handed over has brought its files along. `messageId` may also be a
 * later card that answers it.
 */
export function requestFiles(
  engine: StoreEngine,
  chatId: string,
  messageId: string,
  { onlySent = false } = {},
): Attachment[] {
  const earlier = engine.store.humanMessages(chatId, ATTACHMENTS_PER_MESSAGE + 1, messageId);
  const message = earlier.pop();
  if (!message) return [];
  const hasOwn = Boolean(message.attachments?.length) || isHandOffCopy(engine, message.id);
  const sent = filesOf(hasOwn ? [message] : seriesBefore(message, earlier));
  // An internal file from before the person's last message must not go out with what they ask for next.
  const last = (hasOwn ? message : earlier.at(-1))?.created ?? '';
  const oldest = new Date(Date.parse(message.created) - FILES_MS).toISOString();
  const isNew = ({ created }: Attachment) => !onlySent && created > last && created > oldest;
  const earlierOf = (file: Attachment) => {
    const earlier = sameFile(sent, file.name);
    // A task that was given before the person sent theirs has made another file of that name.
    return earlier && (madeIn(engine.store, file) ?? file).created > earlier.created ? earlier : undefined;
  };
  const made = madeFiles(engine, chatId, sent, isNew).filter((file) => !onlySent || earlierOf(file));
  const replaced = made.map(earlierOf);
  return [...sent.filter((file) => !replaced.includes(file)), ...made].slice(-ATTACHMENTS_PER_MESSAGE);
}

/**
 * The files of the person's last messages, and those of the thread that `fromMessage` answers, which may be much older.
 * Files that were sent one after another are not torn apart.
 */
export function recentFiles(
  { store }: StoreEngine,
  chatId: string,
  fromMessage: string | null,
): Attachment[] {
  const earlier = store.humanMessages(chatId, RECENT_MESSAGES + TASK_FILES_MAX, fromMessage);
  const recent = earlier.splice(-RECENT_MESSAGES);
  const [first] = recent;
  const newest = first?.attachments?.length ? [...seriesBefore(first, earlier), ...recent] : recent;
  const threadId = store.message(fromMessage ?? '')?.threadId;
  const inThread = threadId ? store.threadAfter(chatId, threadId, null, THREAD_MAX) : [];
  const older = inThread.filter(
    ({ author, created }) => author === 'human' && created < (newest[0]?.created ?? ''),
  );
  return filesOf([...older, ...newest]);
}

/**
 * The messages whose files belong to `next`: those right before it, back to the last one without a file or to a long
 * pause. People often send a PDF, or one photo after another, and then say what to do with them.
 */
function seriesBefore(next: Message, earlier: readonly Message[]): Message[] {
  const lastOther = earlier.findLastIndex(({ attachments, created }, index) => {
    const following = earlier[index + 1] ?? next;
    return !attachments?.length || Date.parse(following.created) - Date.parse(created) >= FILES_MS;
  });
  return earlier.slice(lastOther + 1);
}

function filesOf(messages: readonly Message[]): Attachment[] {
  return messages.flatMap(({ attachments = [] }) => attachments);
}

/**
 * The person's newest files of each name that stands in the brief, also without the number that a browser has added.
 * Several files of one name may be for different customers. Leaves out those that the task gets already.
 */
function namedFiles(
  { store }: StoreEngine,
  chatId: string,
  fromMessage: string | null,
  brief: string,
  known: readonly Attachment[],
): Attachment[] {
  const named: Attachment[] = [];
  for (const file of store.filesSentBefore(chatId, fromMessage, SEARCHED_MAX)) {
    const { id, name } = file;
    const isNamed = brief.includes(name) || brief.includes(withoutCopyNumber(name));
    const sameName = [...known, ...named].filter((other) => other.name === name);
    if (isNamed && sameName.length < SAME_NAME_MAX && !sameName.some((other) => other.id === id))
      named.push(file);
  }
  return named;
}

/**
 * The files that agents have made in this chat or in tasks given from it, the oldest first: newer versions of those in
 * `sent`, and others that are meant. Each task may have made a file of that name for another customer, so the newest
 * one of each counts. Also what the person has made of them elsewhere.
 */
function madeFiles(
  { store }: StoreEngine,
  chatId: string,
  sent: readonly Attachment[],
  isMeant: (file: Attachment) => boolean,
): Attachment[] {
  const principal = store.principalOf(chatId);
  const made: Attachment[] = [];
  // Newer files come first in the list.
  for (const file of store.filesMadeFor(chatId, SEARCHED_MAX)) {
    const earlier = sameFile(sent, file.name);
    if (earlier ? earlier.created >= file.created : !isMeant(file)) continue;
    if (!store.inContext(file.chatId, principal)) continue;
    const newer = made.filter(({ name }) => name === file.name);
    const isReplaced = newer.some((other) => madeIn(store, other)?.id === madeIn(store, file)?.id);
    if (!isReplaced && newer.length < SAME_NAME_MAX) made.unshift(file);
  }
  // People correct a file in the chat of the agent that has made it, and have somebody else send it.
  const corrected = made.flatMap((file) => (file.chatId === chatId ? [] : correctedSince(store, file)));
  return [...new Map([...made, ...corrected].map((file) => [file.id, file])).values()];
}

/** The versions that the person has sent since in the chat where an agent has shown the file, the oldest first. */
function correctedSince(store: Engine['store'], { chatId, name, created }: Attachment): Attachment[] {
  return store
    .filesSentBefore(chatId, null, SEARCHED_MAX)
    .filter((file) => file.created > created && withoutCopyNumber(file.name) === withoutCopyNumber(name))
    .slice(0, SAME_NAME_MAX)
    .reverse();
}

/**
 * Finds the file of which one with this name is another version: the newest file of the same name, or else the newest
 * one whose name differs only by a browser's number. Two different files may be called "Vertrag.docx" and
 * "Vertrag (1).docx".
 */
function sameFile(files: readonly Attachment[], name: string): Attachment | undefined {
  const original = withoutCopyNumber(name);
  const newestFirst = [...files].sort((a, b) => Date.parse(b.created) - Date.parse(a.created));
  return (
    newestFirst.find((file) => file.name === name) ??
    newestFirst.find((file) => withoutCopyNumber(file.name) === original)
  );
}

/**
 * Tells agents where a file comes from: the task that has made it, or the words with which the person has sent it. Two
 * files of one name are often for different customers, and only these words say which is whose. Empty if unknown.
 */
export function originOf({ store }: StoreEngine, file: Attachment): string {
  const task = madeIn(store, file);
  if (task) return `aus dem Auftrag „${inertLine(task.title)}“`;
  const message = store.message(file.messageId ?? '');
  if (message?.author !== 'human') return '';
  if (isHandOffCopy({ store }, message.id)) {
    const original = originalOf(store, file, chatsBefore({ store }, message.id));
    return original ? originOf({ store }, original) : '';
  }
  const words = inertLine(message.text);
  return words && `geschickt mit den Worten „${truncate(words, WORDS_MAX)}“`;
}

/** The file of which one in a request that was handed over is a copy. Undefined if several could be it. */
function originalOf(store: Engine['store'], copy: Attachment, chats: string[]): Attachment | undefined {
  const files = chats.flatMap((chatId) => [
    ...store.filesSentBefore(chatId, null, SEARCHED_MAX),
    ...store.filesMadeFor(chatId, SEARCHED_MAX),
  ]);
  const alike = files.filter(
    ({ id, name, size, created }) =>
      id !== copy.id && name === copy.name && size === copy.size && created <= copy.created,
  );
  return new Set(alike.map(({ id }) => id)).size === 1 ? alike[0] : undefined;
}

/** The task in which an agent has made the file. */
function madeIn(store: Engine['store'], { messageId }: Attachment): Task | null {
  const message = store.message(messageId ?? '');
  return message?.author === 'agent' && message.taskId ? store.task(message.taskId) : null;
}

/**
 * Whether the brief names a file other than by its full path. The path already leads to the right one of several files
 * with that name, which may be for different customers.
 */
function isNamed(brief: string, name: string): boolean {
  const before = brief.split(name).slice(0, -1);
  return before.some((part) => !FULL_PATH.test(part.slice(-PATH_MAX).split(/\s/).at(-1) ?? ''));
}

const FULL_PATH = /(?:^|[^\p{L}\p{N}._~-])\/(?:.*\/)?$/u;
const PATH_MAX = 500;
