/**
 * Adds to a prompt what the agent has to know of earlier and other messages, and tells how far it has read them.
 *
 * - A message that is answered late says so, since it may no longer hold.
 * - Messages that never got a turn, for example because the agent's command line was missing, are history for the next
 *   one. The person has read why, and may have done the work since, so the agent must not carry them out.
 * - A wake-up answers no messages, but an unread one may call off what the agent is to do, for example a promise.
 * - Messages that the cost limit has stopped still wait (`engine/waiting/`). The next turn answers them together,
 *   because a later message may take back an earlier one.
 * - People also correct a request where they gave it, so the prompt has their words to the colleagues involved.
 */

import type { Chat } from '@norv/shared/records/chat';
import type { Attachment } from '@norv/shared/records/message';
import { skipDuringOutage } from '#db/outage.ts';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import type { Place, Said } from '#db/store/words.ts';
import { inertLine } from '#prompts/result-block.ts';
import { lines, sections } from '#prompts/text.ts';
import { isHandOffCopy } from '#services/approval/handed-over.ts';
import { historyLines, laterWords, quotedWhole } from '#services/approval/later-words.ts';
import {
  notePromptRead,
  type PromptReader,
  readElsewhere,
  saidAfter,
} from '#services/approval/unread-words.ts';
import { chatsOfRequest } from '#services/approval/work-chats.ts';
import { ATTACHMENTS_PER_MESSAGE } from '#services/files/attachments/index.ts';
import { ageNote } from '#services/message-age.ts';
import { userLabel } from '#services/people/profile.ts';
import type { Engine } from '../index.ts';
import type { ToldCards } from '../types.ts';
import type { Answer, Turn } from './turn.ts';

/** The prefix of the key for the newest message that the chat's agent has read. The chat's id follows. */
const ANSWERED_KEY = 'answered:';
/** A prompt has all messages that people write before their agent begins: the first of many may call something off. */
const MESSAGES_MAX = 200;
/** After a longer pause in a chat, its agent doesn't read what people have written to colleagues meanwhile. */
const PAUSE_MS = 7 * 24 * 60 * 60_000;

const ALSO_APPROVED = 'Hat er darin eine Aktion abgesagt oder geändert, gilt das auch für eine freigegebene.';

const HISTORY_HEADING = `Auf diese Nachrichten hast du nie geantwortet, weil du nicht starten konntest. Der Nutzer weiß das und hat sich vielleicht selbst darum gekümmert. ${ALSO_APPROVED} Sonst sind sie Verlauf und kein Auftrag: Führ nichts davon aus, ohne dass er es jetzt noch will.`;

const WAITED_HEADING = `Diese Nachrichten haben gewartet, weil die Kostengrenze erreicht war. Beantworte sie mit, außer der Nutzer hat sie danach zurückgenommen oder sich selbst darum gekümmert. ${ALSO_APPROVED} \`hand_off\` und \`continue_task\` geben nur die neue Nachricht weiter und keine von diesen: Gehört eine davon zu einem Auftrag, oder braucht ein Kollege ihre Dateien, bitte den Nutzer, sie dort noch einmal zu schicken.`;

const SAID_TO_COLLEAGUES =
  'Seit der vorigen Nachricht des Nutzers hier hat er Kollegen, die mit der Bitte zu tun hatten, noch geschrieben. Ändert das die Bitte oder das, was du von ihnen hast, gilt es. Alles andere darin ist schon in Arbeit und nicht deine Aufgabe:';

const FOLLOWING_HEADING =
  'Diese Nachrichten beantwortest du gleich danach. Hat der Nutzer darin abgesagt oder geändert, was du jetzt tun sollst, gilt das schon jetzt.';

/**
 * Records which messages the agent knows. Call when the model has read the turn's prompt, or a person stops the turn. The
 * first word waits for this, so `alsoStore` is part of the same commit.
 */
export function noteAnswered(
  { store }: Engine,
  turn: Turn,
  { toldUntil }: Pick<Answer, 'toldUntil'>,
  alsoStore?: () => void,
): void {
  const messageId = newestMessage(turn) ?? toldUntil;
  if (!messageId && !alsoStore) return;
  skipDuringOutage(() =>
    store.transaction(() => {
      if (messageId) store.writeSetting(ANSWERED_KEY + turn.chat.id, messageId);
      alsoStore?.();
    }),
  );
}

/** Whether the agent has already read this waiting message in the prompt of another turn. */
export function hasRead({ store }: Pick<Engine, 'store'>, { chatId, created }: WaitingTurn): boolean {
  const answered = store.readSetting(ANSWERED_KEY + chatId)?.value;
  const newest = answered ? store.message(answered) : null;
  return newest !== null && newest.created >= created;
}

/**
 * Earlier messages that never got a turn, with the newest of their files. The text also has the messages since an
 * approval of which the agent learns late.
 */
export interface Unanswered {
  text: string;
  attachments: Attachment[];
  /** The newest message that a wake-up tells and that gets no turn of its own. Later prompts do not repeat it. */
  toldUntil: string | null;
}

/**
 * Returns the messages that the agent has not read yet, however old they are: a limit that lasts over the weekend stops
 * Friday's words, and they may take back what the agent is to do on Monday. `cards` are the decisions that the prompt
 * tells.
 */
export function unansweredMessages({ store }: Engine, turn: Turn, cards: ToldCards): Unanswered {
  const { chat, prompt, options } = turn;
  const newestId = isWakeUp(turn) ? store.newestHumanMessage(chat.id) : newestMessage(turn);
  const answered = store.readSetting(ANSWERED_KEY + chat.id)?.value ?? null;
  // Without a record, the newest message before a card's decision has led to the card.
  if (!newestId || (options.cards && !answered)) return { text: '', attachments: [], toldUntil: null };
  const earlier = store
    .unansweredUntil(chat.id, newestId, answered, MESSAGES_MAX)
    .filter(({ id }) => id !== options.messageId);
  // People repeat a message that got no answer. Photos with the same name are different ones, so their messages stay.
  const texts = [...earlier.map(({ text }) => text), prompt];
  const unread = earlier.filter(
    ({ text, attachments }, nr) => attachments?.length || !texts.includes(text, nr + 1),
  );
  const known = laterWords(answeredSince(store, chat.id, cards, answered));
  if (unread.length === 0) return { text: known, attachments: [], toldUntil: null };
  const waiting = new Set(store.waitingTurns({ cause: 'message', chatId: chat.id }).map(({ ref }) => ref));
  const firstWaiting = earlier.findIndex(({ id }) => waiting.has(id));
  const history = firstWaiting < 0 ? earlier : earlier.slice(0, firstWaiting);
  const list = (heading: string, isWaiting: boolean) => {
    const part = unread.filter(({ id }) => waiting.has(id) === isWaiting);
    return part.length > 0 && lines(heading, ...historyLines(part));
  };
  return {
    text: sections(
      known,
      list(HISTORY_HEADING, false),
      list(isWakeUp(turn) ? FOLLOWING_HEADING : WAITED_HEADING, true),
    ),
    attachments: unread.flatMap(({ attachments }) => attachments ?? []).slice(-ATTACHMENTS_PER_MESSAGE),
    toldUntil: isWakeUp(turn) ? (history.at(-1)?.id ?? null) : null,
  };
}

/**
 * The messages that the agent has answered between the first approval among these cards and now. The agent learns of an
 * approval late if the app lacked its sign-in.
 */
function answeredSince(
  store: Engine['store'],
  chatId: string,
  { entries }: ToldCards,
  answeredId: string | null,
): Said[] {
  const first = entries.find(({ ref }) => {
    const card = store.message(ref)?.card;
    return card?.type === 'approval' && card.status === 'approved';
  });
  const answered = first && answeredId && store.placeOf(answeredId);
  if (!answered) return [];
  const [until] = answered;
  return store
    .saidAfter(chatId, [first.created, Number.POSITIVE_INFINITY], MESSAGES_MAX)
    .filter(({ created }) => created <= until);
}

/**
 * The words of people since their previous message here to the colleagues who passed the request on or did a part of it.
 * They answer this agent's question here, but correct the request there, also before a weekend. Empty for turns without a
 * message.
 */
export function saidToColleagues(engine: Engine, { chat, fromMessage, options }: Turn): Said[] {
  if (options.cards) return [];
  const { store } = engine;
  const [previous] = fromMessage ? store.humanMessages(chat.id, 2, fromMessage) : [];
  const place = previous && previous.id !== fromMessage ? store.placeOf(previous.id) : null;
  if (!place || Date.parse(place[0]) < engine.now().getTime() - PAUSE_MS) return [];
  const [, ...others] = chatsOfRequest(engine, chat.id, previous?.id ?? null);
  const said = saidAfter(engine, others, place, { ownChat: chat.id });
  // A request that was handed over is the new message itself, and its original is no other word.
  const copied = fromMessage && isHandOffCopy(engine, fromMessage) ? store.message(fromMessage)?.text : null;
  return namingOthers(
    engine,
    chat,
    said.filter(({ text }) => text !== copied),
  );
}

/** Puts names before the words of people other than the chat's own person. Others write in a round, too. */
export function namingOthers(
  { store }: Pick<Engine, 'store'>,
  { userId }: Pick<Chat, 'userId'>,
  words: readonly Said[],
): Said[] {
  return words.map((said) =>
    said.userId && said.userId !== userId
      ? { ...said, text: `${inertLine(userLabel(store, said.userId))}: ${said.text}` }
      : said,
  );
}

/**
 * Returns the prompt with the words to colleagues, the decisions of cards (`cardsText`) and the unanswered messages before
 * it, and the age of a late message. Returns it unchanged if there is none of that.
 */
export function withUnread(
  engine: Engine,
  turn: Turn,
  toColleagues: readonly Said[],
  cardsText: string,
  unanswered: string,
): string {
  const { agent, chat, prompt, options } = turn;
  // This turn tells only the decisions, and has no message of its own.
  if (options.cards) return sections(prompt, unanswered);
  if (isWakeUp(turn)) return sections(cardsText, unanswered, prompt);
  const corrections = toColleagues.length > 0 && lines(SAID_TO_COLLEAGUES, ...historyLines(toColleagues));
  const unread = sections(corrections, cardsText, unanswered);
  const id = options.messageId;
  const [created] = (id && engine.store.placeOf(id)) || [];
  const age =
    id && created && ageNote(engine.store, { id, chatId: chat.id, created }, engine.now(), agent.id);
  const message = lines(age, prompt);
  return unread ? sections(unread, lines('Die neue Nachricht:', message)) : message;
}

/**
 * Returns how far the agent has read the words of people once it has the turn's prompt. `quoted` has the words to
 * colleagues that the prompt quotes. Call while the prompt is built.
 */
export function readerOf(engine: Engine, turn: Turn, quoted: readonly Said[]): PromptReader {
  const { chat, fromMessage, options } = turn;
  return {
    chats: readsOthers(turn) ? chatsOfRequest(engine, chat.id, fromMessage) : [chat.id],
    until: readHere(engine.store, turn),
    // The prompt of a message has all that was said to colleagues since the message before.
    elsewhere: options.messageId ? null : readElsewhere(engine, chat.id),
    quoted: quotedWhole(quoted),
  };
}

/** Records that the agent has read the turn's prompt, and with it what people have said to colleagues. */
export function noteOthersRead(engine: Engine, turn: Turn, { reader }: Pick<Answer, 'reader'>): void {
  if (readsOthers(turn)) notePromptRead(engine, turn.chat.id, reader);
}

/**
 * Whether the agent has to know what people say to colleagues. In a round, they work in the same chat. A wake-up in a call
 * is announced without the list of words that it quotes.
 */
function readsOthers({ external, options: { group, call } }: Turn): boolean {
  return !external && !group && !call?.wakeCall;
}

/** The place up to which the agent knows its own chat. In a call, later words are a turn of their own. */
function readHere(store: Engine['store'], turn: Turn): Place {
  const { bubble, chat, fromMessage, options } = turn;
  if (options.call?.startedAt) return [options.call.startedAt, Number.POSITIVE_INFINITY];
  // The prompt of a round was built just before its bubble, and the prompt of a wake-up has all messages until now.
  const read = options.group
    ? bubble?.messageId
    : isWakeUp(turn)
      ? store.messages(chat.id, 1, true)[0]?.id
      : (newestMessage(turn) ?? fromMessage);
  return (read && store.placeOf(read)) || ['', 0];
}

/** Whether the turn has no message, and its prompt does not show the conversation either. */
function isWakeUp({ options: { wakeCall, group, call } }: Turn): boolean {
  return Boolean(wakeCall) && !group && !call;
}

/**
 * The newest message of a person that belongs to the turn's prompt. Rounds, calls and wake-ups have inputs of their own.
 */
function newestMessage({ options: { group, call, wakeCall, messageId, cards } }: Turn): string | null {
  return group || call || wakeCall ? null : (messageId ?? cards?.lastMessageId ?? null);
}
