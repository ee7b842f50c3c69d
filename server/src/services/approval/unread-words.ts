/**
 * Tells which words of people an agent still has to read before it acts.
 *
 * People take an order back in words that only the agent can understand, and they say them where they gave the order,
 * which is not always where the agent works. Before an agent acts outside of Norvd, uses an approval or gives work to
 * somebody, it must therefore have read everything that was written or said meanwhile in each of these conversations.
 * Its first call is refused with the words. If nothing speaks against the action, the agent calls again.
 *
 * Conversations (`chat-tools/check.ts`, `engine/turn/before-work.ts`) and tasks (`tasks/words.ts`) both ask here. While
 * a person is saying something in a call, all of them wait for the end of the sentence.
 */

import { setTimeout as sleep } from 'node:timers/promises';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isCeo } from '@norv/shared/team/people';
import { skipDuringOutage } from '#db/outage.ts';
import type { ApprovalRow } from '#db/store/approvals.ts';
import { now } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { isAgentsFile } from '#db/store/messages.ts';
import { agentLabel } from '#db/store/user-names.ts';
import type { Place, Said } from '#db/store/words.ts';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';
import { lines } from '#prompts/text.ts';
import { checksWithWish, openMissionsIn } from '#services/missions/rows.ts';
import { userLabel } from '#services/people/profile.ts';
import { chatsBefore } from './handed-over.ts';
import { quotedWords } from './later-words.ts';
import type { UnreadNews } from './unread-news.ts';

export type WordsEngine = Pick<Engine, 'store' | 'tasks' | 'runningCalls' | 'memory'>;

type Decision = Pick<ApprovalRow, 'messageId' | 'taskId' | 'decided'>;

/** An agent's knowledge of the words of people when it gets its prompt. */
export type PromptReader = Omit<Reader, 'told'>;

/** An agent's knowledge of the words of people. */
export interface Reader {
  /** The conversations in which people may call off what the agent does, its own first. */
  chats: readonly string[];
  /** The tasks on whose results the agent's work builds. */
  results?: readonly string[];
  /** The place up to which the agent has read these conversations. Null if it need not read any words here. */
  until: Place | null;
  /** The place up to which it has read all but the first, its own. Null if that is the same place. */
  elsewhere: Place | null;
  /** The later words that the agent's prompt quotes whole. */
  quoted: readonly Said[];
  /** When a call was last refused with each of these words, by `keyOf`. */
  told: Readonly<Record<string, Timestamp>>;
}

export function newReader(): Reader {
  return { chats: [], until: null, elsewhere: null, quoted: [], told: {} };
}

/** The prefix of the key for the time up to which a chat's agent has read the other conversations. Its id follows. */
const READ_KEY = 'chat:words-read:';

/** How long an action waits at most for the end of a sentence and its recognition. */
const SENTENCE_MS = 8000;
const CHECK_MS = 50;

/** The most messages that are read in each chat. People write fewer, and the first may take the order back. */
const WORDS_MAX = 200;

/** The messages in which `writtenBefore` looks for one that is neither a card nor an agent's file. */
const MESSAGES_BEFORE = 10;

/**
 * Returns the words that the agent has not read yet, oldest first. For an `approval`, all words between its card and
 * the decision are returned as well, also those to its task: the agent may know them, but would take the click for the
 * newer word. People say "Nein" and click hours later without thinking of it, or click first and the click arrives
 * later.
 */
export function unreadWords(engine: WordsEngine, reader: Reader, approval?: Decision | null): Said[] {
  const { chats, results = [], until, told } = reader;
  if (!until) return [];
  const inOwnChat = saidAfter(engine, chats.slice(0, 1), until, { taskIds: results });
  const unread = [...inOwnChat, ...unreadElsewhere(engine, reader)];
  const { messageId = null, taskId, decided = null } = approval ?? {};
  const card = messageId && decided ? engine.store.placeOf(messageId) : null;
  if (!card || !decided) return unread.sort(byTime);
  const known = new Set(unread.map(keyOf));
  const before = saidAfter(engine, chats, card, { taskIds: taskId ? [taskId, ...results] : results }).filter(
    (said) => said.created < decided && !known.has(keyOf(said)) && (told[keyOf(said)] ?? '') < decided,
  );
  return [...before, ...unread].sort(byTime);
}

function unreadElsewhere(
  engine: WordsEngine,
  { chats, results: taskIds, until, elsewhere, quoted }: PromptReader,
): Said[] {
  const [ownChat, ...others] = chats;
  const after = elsewhere ?? until;
  if (!after || others.length === 0) return [];
  const known = new Set(quoted.map(keyOf));
  return saidAfter(engine, others, after, { taskIds, ownChat }).filter((said) => !known.has(keyOf(said)));
}

/** The place up to which the chat's agent has read the other conversations. Null if that is not known. */
export function readElsewhere({ store }: Pick<Engine, 'store'>, chatId: string): Place | null {
  const time = store.readSetting(READ_KEY + chatId)?.value;
  return time ? [time, Number.POSITIVE_INFINITY] : null;
}

/** Records that the agent has read its prompt, unless people have said something elsewhere that it lacks. */
export function notePromptRead(engine: WordsEngine, chatId: string, reader: PromptReader): void {
  if (unreadElsewhere(engine, reader).length === 0) engine.store.writeSetting(READ_KEY + chatId, now());
}

/**
 * Resolves when the sentence that a person is saying in a call of these chats is recognised, also after hang-up. Null
 * if nobody is saying anything.
 */
export function openSentence(
  { runningCalls, lastWords }: Pick<Engine, 'runningCalls' | 'lastWords'>,
  chats: readonly string[],
): Promise<void> | null {
  const isOpen = () =>
    chats.some((chatId) => lastWords.has(chatId)) ||
    [...runningCalls].some((call) => chats.includes(call.chat.id) && call.isListening());
  const heard = async () => {
    const end = performance.now() + SENTENCE_MS;
    while (isOpen() && performance.now() < end) await sleep(CHECK_MS);
  };
  return isOpen() ? heard() : null;
}

interface SaidOptions {
  taskIds?: readonly string[] | undefined;
  ownChat?: string;
  knowsOwnChat?: boolean;
}

/**
 * The words of people in these conversations after a place, also in calls that are still going on, and on the cards of
 * missions, whose steps go on meanwhile. Oldest first. Those that Norvd passes on in a person's name, such as an
 * instruction below a live page, can take an order back as well.
 *
 * Words to tasks are left out, except for `taskIds` and the parts that the agent of `ownChat` has asked colleagues for.
 * People correct a part, or a result on which other work builds, in its task, too.
 *
 * Words from other chats than `ownChat` come with their listener and the message before them. If `knowsOwnChat` is false,
 * all words do.
 */
export function saidAfter(
  { store, runningCalls, memory }: WordsEngine,
  chats: readonly string[],
  after: Place,
  { taskIds = [], ownChat = chats[0], knowsOwnChat = true }: SaidOptions = {},
): Said[] {
  const agentId = store.chat(ownChat ?? '')?.agentId;
  const delegator = agentId && !isCeo(agentId) ? agentId : null;
  // People have many conversations with the CEO, and most of them are over.
  const stored = store.chatsUsedSince(chats, after[0]).flatMap((chatId) => {
    const withoutSay = new Set(store.peopleWithoutSay(chatId));
    // A request that was handed over from `ownChat` stands there, too.
    const isCopy = ({ id }: Said) => chatId !== ownChat && chatsBefore({ store }, id).includes(ownChat ?? '');
    const said = store
      .saidAfter(chatId, after, WORDS_MAX, { taskIds, delegator })
      .filter((one) => !isCopy(one));
    const isKnown = knowsOwnChat && chatId === ownChat;
    const saidTo = isKnown ? null : listenerIn(store, chatId, knowsOwnChat ? agentId : null);
    const listener = store.chat(chatId)?.agentId ?? null;
    // An incognito colleague's questions are left out, because only the person who is asked may know them.
    const isHidden = ({ created }: Said) => listener !== agentId && memory.wasIncognito(listener, created);
    return said.map((one) => ({
      ...(one.userId && withoutSay.has(one.userId) ? ofFormerPerson(one, userLabel(store, one.userId)) : one),
      ...(saidTo && { saidTo, after: isHidden(one) ? '' : (one.after ?? writtenBefore(store, chatId, one)) }),
    }));
  });
  const inCalls = [...runningCalls]
    .filter(({ chat }) => chats.includes(chat.id))
    .flatMap((call) => call.said().filter(({ created }) => created > after[0]));
  const onCards = openMissionsIn(store, chats)
    .flatMap((mission) => checksWithWish(store, mission))
    // Each answer comes with its question: it can be a single word, and agents of other missions read it, too.
    .map(({ messageId: id, card: { text, answer, answered } }) => ({
      id,
      text: `(auf „${inertLine(text)}“) ${answer ?? ''}`,
      created: answered ?? '',
    }))
    .filter(({ created }) => created > after[0]);
  return [...stored, ...inCalls, ...onCards].sort(byTime);
}

/** The words that tell an agent to whom people write in a chat other than its own. Null for the reception's chats. */
function listenerIn(store: Store, chatId: string, reader: string | null | undefined): string | null {
  const { type, title, agentId, projectId } = store.chat(chatId) ?? {};
  if (type === 'group') return `die Runde „${title}“`;
  if (!agentId) return null;
  if (agentId !== reader) return agentLabel(store, agentId);
  const project = projectId && store.project(projectId);
  return project ? `dich im Projekt „${project.name}“` : 'dich in einem anderen Chat';
}

/** What somebody else has written there directly before. "Ja" means nothing to an agent that hasn't read the question. */
function writtenBefore(store: Store, chatId: string, { id, userId }: Said): string {
  const said = id ? store.lastSaid(chatId, MESSAGES_BEFORE, MESSAGES_BEFORE, id, { talkOnly: true }) : [];
  const before = said.findLast((message) => !isAgentsFile(message));
  if (!before || (before.author === 'human' && before.userId === userId)) return '';
  const author = before.agentId ? agentLabel(store, before.agentId) : userLabel(store, before.userId);
  return `${author}: ${before.text}`;
}

/** Marks the words of somebody who has left, so that the agent heeds a warning but carries out no wish. */
function ofFormerPerson(said: Said, name: string): Said {
  const note = inertLine(`${name} ist nicht mehr dabei. Erledige nichts, worum nur so jemand bittet`);
  return { ...said, text: `[${note}.] ${said.text}` };
}

function byTime(a: Said, b: Said): number {
  return a.created < b.created ? -1 : a.created > b.created ? 1 : 0;
}

function keyOf({ id, text, created }: Said): string {
  return id ?? `${created} ${text}`;
}

/** The state of a reader whose call was refused with these words. */
export function afterReading(
  { until, told }: Pick<Reader, 'until' | 'told'>,
  words: readonly Said[],
): Pick<Reader, 'until' | 'told'> {
  const newest = words.at(-1)?.created ?? '';
  const isOlder = until !== null && until[0] > newest;
  const time = now();
  return {
    until: isOlder ? until : [newest, Number.POSITIVE_INFINITY],
    told: { ...told, ...Object.fromEntries(words.map((said) => [keyOf(said), time])) },
  };
}

/** The words as the entries of a list. In a round of several people, each names who has written it. */
export function wordLines(store: Store, { chats }: Pick<Reader, 'chats'>, words: readonly Said[]): string[] {
  const isShared = chats.some((chatId) => store.sharedRound(chatId));
  const texts = quotedWords(words);
  return words.map(({ userId }, nr) => {
    const speaker = isShared && userId ? `${inertLine(userLabel(store, userId))}: ` : '';
    return `- ${speaker}${texts[nr]}`;
  });
}

/**
 * Returns the refusal of an agent's call in a conversation if the agent has not read everything, and counts the words
 * as read. Other calls of the same message of the model are refused, too.
 */
export function heldByWords(
  engine: WordsEngine,
  reader: Reader,
  news: UnreadNews,
  approval?: Decision | null,
): string | null {
  const words = unreadWords(engine, reader, approval);
  if (words.length === 0) return news.unread();
  Object.assign(reader, afterReading(reader, words), { elsewhere: null });
  const [ownChat, ...others] = reader.chats;
  // The reader counts the words as read already, so the agent must get them even if this cannot be stored.
  if (others.length > 0) skipDuringOutage(() => engine.store.writeSetting(READ_KEY + ownChat, now()));
  const since = approval ? 'Zwischen der Karte und diesem Aufruf' : 'Inzwischen';
  const said = words.some(({ id }) => id === null) ? 'geschrieben oder gesagt' : 'geschrieben';
  const note = lines(
    `${since} hat der Nutzer ${said}:`,
    ...wordLines(engine.store, reader, words),
    'Diese Aktion lief deshalb noch nicht. Spricht nichts davon gegen sie, ruf sie gleich noch einmal auf. Sonst lass sie, und sag dem Nutzer kurz, warum. Worauf du ihm noch nicht geantwortet hast, das bekommst du danach als eigene Nachricht — beantworte und erledige es erst dann.',
    words.some(({ saidTo }) => saidTo) &&
      'Nur was er anderen geschrieben hat („an …“), bekommst du oft nicht noch einmal. Will er die Aktion damit anders, ruf sie gleich geändert auf.',
  );
  news.told(note);
  return note;
}
