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
/** The most files of one name that are searched for by it. */
const SAME_NAME_MAX = 5;
/** How long files also belong to the person's next message. */
const FILES_MS = 30 * 60_000;
/** The most characters of the words with which a file was sent that agents read beside it. */
const WORDS_MAX = 150;

/**
 * The files for a new task: those that the person has sent lately or before `planMessage`, all others whose name stands
 * in the `brief`, and newer versions that agents have made. Of too many files, the first ones matter least.
 */
export function filesForTask(
  engine: StoreEngine,
  chatId: string,
  fromMessage: string | null,
  planMessage: string | null,
  brief: string,
): Attachment[] {
  const planned = planMessage ? recentFiles(engine, chatId, planMessage) : [];
  const recent = [...planned, ...recentFiles(engine, chatId, fromMessage)];
  return distinct([...recent, ...otherFiles(engine, chatId, fromMessage, recent, brief)]);
}

/**
 * The files to which a person's message refers: its own, or else those that the person sent right before it. Newer
 * versions that agents have made replace them. Also what else agents have made since those files or the person's last
 * message, unless `onlySent` is set, and all files whose name stands in `words`. The copy of a request that was handed
 * over has brought its files along. `messageId` may also be a later card that answers it.
 */
export function requestFiles(
  engine: StoreEngine,
  chatId: string,
  messageId: string,
  { onlySent = false, words = '' } = {},
): Attachment[] {
  const earlier = engine.store.humanMessages(chatId, ATTACHMENTS_PER_MESSAGE + 1, messageId);
  const message = earlier.pop();
  if (!message) return [];
  const hasOwn = Boolean(message.attachments?.length) || isHandOffCopy(engine, message.id);
  const series = hasOwn ? [message] : seriesBefore(message, earlier);
  const sent = filesOf(series);
  // An internal file from before these files, or before the person's last message, must not go out with what they ask
  // for next.
  const since = (series[0] ?? earlier.at(-1))?.created ?? '';
  const oldest = new Date(Date.parse(message.created) - FILES_MS).toISOString();
  const isNew = ({ created }: Attachment) => !onlySent && created > since && created > oldest;
  // Two of the files may have one name. A task that was given before the person sent theirs has made another file.
  const earlierOf = (file: Attachment) => {
    const ordered = (madeIn(engine.store, file) ?? file).created;
    return sameFile(
      sent.filter(({ created }) => created <= ordered),
      file.name,
    );
  };
  const others = otherFiles(engine, chatId, message.id, sent, words, isNew).filter(
    (file) => !onlySent || earlierOf(file),
  );
  const replaced = others.map(earlierOf);
  const kept = sent.filter((file) => !replaced.includes(file));
  return distinct([...kept, ...others])
    .sort((a, b) => Date.parse(a.created) - Date.parse(b.created))
    .slice(-ATTACHMENTS_PER_MESSAGE);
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

function distinct(files: readonly Attachment[]): Attachment[] {
  return [...new Map(files.map((file) => [file.id, file])).values()];
}

/**
 * The files of the chat whose name stands in the words, newer versions of those that are known, and what else agents
 * have made that is meant.
 */
function otherFiles(
  engine: StoreEngine,
  chatId: string,
  until: string | null,
  known: readonly Attachment[],
  words: string,
  isMeant: (file: Attachment) => boolean = () => false,
): Attachment[] {
  const { store } = engine;
  const named = store
    .filesSentBefore(chatId, until, SEARCHED_MAX)
    .filter(({ name }) => words.includes(name) || words.includes(withoutCopyNumber(name)));
  // The folder of a project may have newer files than its chats.
  const isInProject = Boolean(store.chat(chatId)?.projectId);
  const made = madeFiles(
    engine,
    chatId,
    [...known, ...named],
    words,
    (file) => isMeant(file) || (!isInProject && isNamed(words, file.name)),
  );
  return newestOfEach(store, [...named, ...made]);
}

/**
 * The files that agents have made in this chat or in tasks given from it: newer versions of those in `sent`, and others
 * that are meant. Also later versions of them, and of results to which `words` give the path, from the chat where an
 * agent has delivered them: people correct a file there and have somebody else send it.
 */
function madeFiles(
  { store }: StoreEngine,
  chatId: string,
  sent: readonly Attachment[],
  words: string,
  isMeant: (file: Attachment) => boolean,
): Attachment[] {
  const principal = store.principalOf(chatId);
  const isReadable = (file: Attachment) => store.inContext(file.chatId, principal);
  const made = store.filesMadeFor(chatId, SEARCHED_MAX).filter((file) => {
    const earlier = sameFile(sent, file.name);
    const isNewer = earlier !== undefined && earlier.created < file.created;
    return (isNewer || isMeant(file)) && isReadable(file);
  });
  const delivered = made.filter((file) => file.chatId !== chatId);
  const corrected = [...delivered, ...resultsAt(store, words).filter(isReadable)].flatMap((file) => {
    const sentThere = store.filesSentBefore(file.chatId, null, SEARCHED_MAX);
    const madeThere = store.filesMadeFor(file.chatId, SEARCHED_MAX).filter((other) => !madeIn(store, other));
    return [...sentThere, ...madeThere].filter(
      ({ name, created }) => created > file.created && sameFile([file], name),
    );
  });
  return [...made, ...corrected];
}

/** The files of tasks to whose folders the words give a path. Agents get the results of others in this way. */
function resultsAt(store: Engine['store'], words: string): Attachment[] {
  const taskIds = new Set(Array.from(words.matchAll(/\/(tsk_\w+)\//g), ([, id = '']) => id));
  return [...taskIds]
    .flatMap((id) => filesOf(store.messagesForTask(id)))
    .filter(({ name }) => words.includes(`/${name}`));
}

/**
 * The newest files of each name, the oldest first. Several files of one name are often for different customers, so the
 * newest one of each order counts.
 */
function newestOfEach(store: Engine['store'], files: readonly Attachment[]): Attachment[] {
  const kept: Attachment[] = [];
  for (const file of [...files].sort((a, b) => Date.parse(b.created) - Date.parse(a.created))) {
    const newer = kept.filter(({ name }) => name === file.name);
    const isReplaced = newer.some((other) => orderOf(store, other) === orderOf(store, file));
    if (!isReplaced && newer.length < SAME_NAME_MAX) kept.unshift(file);
  }
  return kept;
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
 * Tells agents where a file comes from: the task that has made it, or the person's words. Two files of one name are
 * often for different customers, and only these words say which is whose. Empty if unknown.
 */
export function originOf({ store }: StoreEngine, file: Attachment): string {
  const task = madeIn(store, file);
  if (task) return `aus dem Auftrag „${inertLine(task.title)}“`;
  const message = wordsFor(store, file);
  if (!message) return '';
  const isSent = message.id === file.messageId;
  if (isSent && isHandOffCopy({ store }, message.id)) {
    const original = originalOf(store, file, chatsBefore({ store }, message.id));
    return original ? originOf({ store }, original) : '';
  }
  const words = truncate(inertLine(message.text), WORDS_MAX);
  return words && `${isSent ? 'geschickt mit den Worten' : 'erstellt auf die Worte'} „${words}“`;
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

/** The id of what a file was made for: a task, or else the person's words. A file that a person has sent has its own. */
function orderOf(store: Engine['store'], file: Attachment): string | undefined {
  const task = madeIn(store, file);
  if (task) return task.id;
  const message = wordsFor(store, file);
  return message?.id === file.messageId ? file.id : message?.id;
}

/** The message with which a person has sent the file, or else their last one before an agent has shown it. */
function wordsFor(store: Engine['store'], { chatId, messageId }: Attachment): Message | undefined {
  return store.humanMessages(chatId, 1, messageId)[0];
}

/** The task in which an agent has made the file. */
function madeIn(store: Engine['store'], { messageId }: Attachment): Task | null {
  const message = store.message(messageId ?? '');
  return message?.author === 'agent' && message.taskId ? store.task(message.taskId) : null;
}

/**
 * Whether the words name a file other than by its full path. The path already leads to the right one of several files
 * with that name, which may be for different customers.
 */
function isNamed(words: string, name: string): boolean {
  const before = words.split(name).slice(0, -1);
  return before.some((part) => !FULL_PATH.test(part.slice(-PATH_MAX).split(/\s/).at(-1) ?? ''));
}

const FULL_PATH = /(?:^|[^\p{L}\p{N}._~-])\/(?:.*\/)?$/u;
const PATH_MAX = 500;
