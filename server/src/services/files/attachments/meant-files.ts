import type { Attachment, Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { withoutCopyNumber } from '@norv/shared/text';
import type { Store } from '#db/store/index.ts';
import type { Engine } from '#engine/index.ts';
import { chatsBefore, isHandOffCopy } from '#services/approval/handed-over.ts';
import { ATTACHMENTS_PER_MESSAGE, SEARCHED_MAX } from './limits.ts';
import { filesIn, madeIn, orderOf } from './origins.ts';

/*
 * Finds the files that somebody means with their words. People rarely name them: they send a file and write "Gib das
 * Ben" ten minutes later, when an agent has made a newer version of it.
 */

type StoreEngine = Pick<Engine, 'store'>;

/** The most files that a task or a colleague gets at once. Phones send many photos in several messages. */
export const FILES_MAX = 6 * ATTACHMENTS_PER_MESSAGE;
/** The person's last messages whose files a new task gets. */
const RECENT_MESSAGES = 6;
/** The most messages of a thread that are searched for files. */
const THREAD_MAX = 120;
/** The most files with one name that come along because of their name. Each correction of a file counts. */
const SAME_NAME_MAX = 10;
/** How long files also belong to the person's next message. */
const FILES_MS = 30 * 60_000;

/**
 * The files for a new task: those that the person has sent lately or before `planMessage`, those to which their message
 * refers, all others whose name stands in the `brief`, and newer versions that agents have made. Of too many files, the
 * first ones matter least.
 */
export function filesForTask(
  { store }: StoreEngine,
  chatId: string,
  fromMessage: string | null,
  planMessage: string | null,
  brief: string,
): Attachment[] {
  const planned = planMessage ? recentFiles({ store }, chatId, planMessage) : [];
  const recent = [...planned, ...recentFiles({ store }, chatId, fromMessage)];
  // "Clara soll es verschicken" means what an agent has just made, and a brief rarely has its full name.
  const requested = fromMessage ? requestFiles({ store }, chatId, fromMessage) : [];
  // Tasks for different customers make files of one name, and the person may mean an older one than the last.
  const made = requested.filter((file) => madeIn(store, file)).map(({ name }) => name);
  const words = [brief, ...made].join('\n');
  return distinct([...recent, ...requested, ...otherFiles(store, chatId, fromMessage, recent, words)]);
}

/**
 * The files to which a person's message refers: its own, or else those that the person sent right before it. Newer
 * versions that agents have made replace them. Also what else agents have made since those files or the person's last
 * message, unless `onlySent` is set, and all other files whose name stands in `words`. The copy of a request that was
 * handed over has brought its files along. `messageId` may also be a later card that answers it.
 */
export function requestFiles(
  { store }: StoreEngine,
  chatId: string,
  messageId: string,
  { onlySent = false, words = '' } = {},
): Attachment[] {
  const earlier = store.humanMessages(chatId, FILES_MAX + 1, messageId);
  const message = earlier.pop();
  if (!message) return [];
  const series = isHandOffCopy({ store }, message.id) ? [message] : requestSeries(message, earlier);
  const sent = filesOf(series);
  // An internal file from before these files, or before the person's last message, must not go out with what they ask
  // for next.
  const first = Date.parse((series[0] ?? earlier.at(-1))?.created ?? '') || 0;
  const since = Math.max(first, Date.parse(message.created) - FILES_MS);
  // The name of a file that comes with the message means that file, and no older one.
  const otherWords = filesOf([message]).reduce((text, { name }) => text.replaceAll(name, ' '), words);
  // A task that was given before the person sent theirs has made another file, and so may an agent in another chat.
  const replacedBy = (file: Attachment) => {
    const task = madeIn(store, file);
    const isFromHere = task !== null || file.chatId === chatId;
    return isFromHere ? versionBefore(sent, file.name, (task ?? file).created) : undefined;
  };
  const others = otherFiles(store, chatId, message.id, sent, otherWords, onlySent ? undefined : since).filter(
    (file) => !onlySent || replacedBy(file),
  );
  const replaced = new Set(others.map(replacedBy));
  return distinct([...sent.filter((file) => !replaced.has(file)), ...others])
    .sort(byAge)
    .slice(-FILES_MAX);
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
  const earlier = store.humanMessages(chatId, RECENT_MESSAGES + FILES_MAX, fromMessage);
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
 * The messages whose files a request means: itself, or else those before it. Of too many files for one message, the web
 * page sends the first ones in full messages without words, and the rest with the words.
 */
function requestSeries(request: Message, earlier: readonly Message[]): Message[] {
  const before = seriesBefore(request, earlier);
  if (!request.attachments?.length) return before;
  const isFull = ({ text, attachments = [] }: Message) =>
    text === '' && attachments.length >= ATTACHMENTS_PER_MESSAGE;
  return [...before.slice(before.findLastIndex((message) => !isFull(message)) + 1), request];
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

function byAge(a: Attachment, b: Attachment): number {
  return Date.parse(a.created) - Date.parse(b.created);
}

/**
 * The files of the chat whose name stands in the words, newer versions that agents have made of these and the `known`
 * ones, and everything that agents have made after `since`. Of files from another chat, or that a colleague got from
 * this one, also the later versions there. Of each order, only the newest file of a name counts.
 */
function otherFiles(
  store: Store,
  chatId: string,
  until: string | null,
  known: readonly Attachment[],
  words: string,
  since = Number.POSITIVE_INFINITY,
): Attachment[] {
  const principal = store.principalOf(chatId);
  const isReadable = (file: Attachment) => store.inContext(file.chatId, principal);
  // The folder of a project may have newer files than its chats.
  const isInProject = Boolean(store.chat(chatId)?.projectId);
  const sent = store
    .filesSentBefore(chatId, until, SEARCHED_MAX)
    .filter(({ name }) => words.includes(name) || words.includes(withoutCopyNumber(name)));
  const earlier = [...known, ...sent];
  const made = store.filesMadeFor(chatId, SEARCHED_MAX).filter((file) => {
    const { name, created } = file;
    const isMeant =
      Date.parse(created) > since ||
      (!isInProject && isNamed(words, name)) ||
      versionBefore(earlier, name, created);
    return isMeant && isReadable(file);
  });
  const handedOver = earlier.flatMap((file) =>
    chatsBefore({ store }, file.messageId).map((before) => ({ ...file, chatId: before })),
  );
  const delivered = made.filter((file) => file.chatId !== chatId);
  // Apps only take files of the task and its project, and most agents of invited people have no shell to copy others.
  const results = resultsAt(store, words).filter(isReadable);
  const passedOn = passedOnFrom(store, chatId, [...earlier, ...made]);
  const elsewhere = [...delivered, ...results, ...[...handedOver, ...passedOn].filter(isReadable)];
  return newestOfEach(store, [...sent, ...made, ...results, ...correctionsOf(store, elsewhere)]);
}

/** The copies of these files that colleagues got with requests from this chat. */
function passedOnFrom(store: Store, chatId: string, files: readonly Attachment[]): Attachment[] {
  const [oldest] = [...files].sort(byAge);
  const cardIds = oldest ? store.cardMessagesSince(chatId, oldest.created) : [];
  const chatIds = cardIds.flatMap((id) => {
    const card = store.message(id)?.card;
    return card?.type === 'handoff' && card.direction === 'outgoing' ? card.chatId : [];
  });
  const sent = [...new Set(chatIds)].flatMap((id) => store.filesSentBefore(id, null, SEARCHED_MAX));
  return sent.filter(
    ({ name, created, messageId }) =>
      chatsBefore({ store }, messageId).includes(chatId) && versionBefore(files, name, created),
  );
}

/** The files of tasks to whose folders the words give a path. Agents get the results of others in this way. */
function resultsAt(store: Store, words: string): Attachment[] {
  const taskIds = new Set(Array.from(words.matchAll(/\/(tsk_\w+)\//g), ([, id = '']) => id));
  return [...taskIds]
    .flatMap((id) => filesOf(store.messagesForTask(id)))
    .filter(({ name }) => words.includes(`/${name}`));
}

/**
 * The later versions of these files in the chats of their makers: people correct a file there and have somebody else
 * send it. Results of other tasks are no corrections.
 */
function correctionsOf(store: Store, files: readonly Attachment[]): Attachment[] {
  return [...new Set(files.map(({ chatId }) => chatId))].flatMap((chatId) => {
    const originals = files.filter((file) => file.chatId === chatId);
    return filesIn(store, chatId).filter((file) => {
      const original = versionBefore(originals, file.name, file.created);
      return original && original.id !== file.id && !madeIn(store, file);
    });
  });
}

/**
 * The newest file of each name and order, because several files of one name are often for different customers. Leaves
 * out the oldest if there are very many of one name.
 */
function newestOfEach(store: Store, files: readonly Attachment[]): Attachment[] {
  const byOrder = new Map(
    [...files].sort(byAge).map((file) => [`${orderOf(store, file).id}/${file.name}`, file]),
  );
  const newest = [...byOrder.values()].sort(byAge);
  return newest.filter(
    ({ name }, nr) => newest.slice(nr + 1).filter((newer) => newer.name === name).length < SAME_NAME_MAX,
  );
}

/**
 * The file of which one with this name and time is a newer version: the last one before it of the same name, or else
 * the last one whose name differs only by a browser's number. Two different files may be called "Vertrag.docx" and
 * "Vertrag (1).docx".
 */
function versionBefore(files: readonly Attachment[], name: string, time: Timestamp): Attachment | undefined {
  const original = withoutCopyNumber(name);
  const versions = files
    .filter((file) => file.created <= time && withoutCopyNumber(file.name) === original)
    .sort(byAge);
  return versions.findLast((file) => file.name === name) ?? versions.at(-1);
}

/**
 * Whether the words name a file other than by its full path. The path already leads to the right one of several files
 * with that name, which may be for different customers.
 */
function isNamed(words: string, name: string): boolean {
  const before = words.split(name).slice(0, -1);
  return before.some((part) => !FULL_PATH.test(part.slice(-PATH_MAX).split(/\s/).at(-1) ?? ''));
}

/**
 * Matches the folders of a full path. Those of an agent's chat don't count: a newer file replaces the one of its name
 * there, so the path means the newest.
 */
const FULL_PATH = /(?:^|[^\p{L}\p{N}._~-])\/(?:.*\/)?(?<!\/chat\/outputs\/)$/u;
const PATH_MAX = 500;
