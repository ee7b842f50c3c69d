import { isAppOnlyApproval } from '@norv/shared/approvals/app-only';
import { plainMentions } from '@norv/shared/messages/mentions';
import {
  type CardBucket,
  CONFIRM_LABEL_CATEGORY,
  cardBucket,
  cardSummary,
} from '@norv/shared/messages/needs-you';
import { plainText } from '@norv/shared/messages/plain-text';
import type { Card, CardType } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { PushLevel } from '@norv/shared/records/devices';
import type { Attachment, Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { cut, singleLine, truncate } from '@norv/shared/text';
import { clockTimeText } from '#base/time/berlin-time.ts';
import type { Store } from '#db/store/index.ts';
import { userLabel } from '#services/people/profile.ts';
import { readViewSettings } from '#services/people/view-settings.ts';

export type PushKind = CardBucket | 'message' | 'reply' | 'artifact';

/** The payload of a notification. The phone app reads from it what a tap opens. */
export interface PushData {
  norv: 1;
  kind: string;
  cardType?: CardType;
  messageId?: string;
  chatId?: string;
  taskId?: string;
  attachmentId?: string;
  artifactId?: string;
  /** How many entries a digest stands for. */
  count?: number;
  [field: string]: unknown;
}

/** Something to tell people on their phones. One entry may wait in the queues of several devices. */
export interface Entry {
  kind: PushKind;
  /** The person, agent, round or artifact that it comes from. */
  who: string;
  /** Replaces `who` on devices that want no content, because titles of rounds and artifacts are content. */
  place?: 'Runde' | 'Live-Seite';
  /** The topic of a conversation with the CEO. Taken from its messages, so it counts as content. */
  topic?: string;
  /** One line, which may be empty if there are files. */
  text: string;
  /** The text is a notice that people have to read, so it gets a notification of its own. */
  isNotice?: true;
  /** Determines the buttons that the phone app offers. */
  category?: string;
  data: PushData;
  /** `name` is that of the first file. */
  files?: { count: number; name: string };
  /** Ids of people. */
  to: readonly string[];
}

const TEXT_MAX = 180;
/** In place of a person: only the values of the whole team are masked. */
const NOBODY = '';
/**
 * The most characters of a message that are read. It is far more than `TEXT_MAX`, because markup and link targets are
 * removed.
 */
const READ_MAX = 2000;

/** The text on one line with at most `max` characters. */
export function cutLine(text: string, max: number): string {
  return truncate(singleLine(text), max);
}

/** Whether a device with this level gets such an entry. */
export function isAllowed(level: PushLevel, kind: PushKind): boolean {
  if (level === 'decisions') return kind === 'decide' || kind === 'artifact';
  return level === 'all';
}

/**
 * The people whose phones a message is for. In a round, an agent's words in a task are for the person who gets the
 * task's cards.
 */
export function peopleFor(store: Store, message: Message): string[] {
  const isFromTask = message.author === 'agent' && message.taskId && store.isRound(message.chatId);
  return store.addressees(isFromTask ? { ...message, author: 'system' } : message);
}

/** An open card. */
export function cardEntry(store: Store, message: Message, card: Card): Entry {
  const { id: messageId, chatId, taskId } = message;
  const chat = store.chat(chatId);
  const kind = cardBucket(message);
  const summary = cardSummary(message);
  // Only questions are written in Markdown. Titles are plain text, and the command on an approval card must not be
  // changed.
  const title = words(store, summary, writersValues(store, message), card.type === 'question');
  const prefix = card.type === 'approval' ? 'Freigabe: ' : card.type === 'question' ? 'Fragt: ' : '';
  const entry: Entry = {
    kind,
    ...senderOf(store, message, chat),
    text: cutLine(prefix + title, TEXT_MAX),
    category: categoryOf(card, readViewSettings(store, chat?.userId ?? OWNER_ID).tasks),
    data: { norv: 1, kind, cardType: card.type, messageId, chatId, ...(taskId && { taskId }) },
    to: store.addressees(message),
  };
  addFiles(store, entry, message);
  return entry;
}

export function messageEntry(store: Store, message: Message, kind: 'message' | 'reply'): Entry {
  const chat = store.chat(message.chatId);
  const entry = entryWithoutText(store, message, chat, kind, kind);
  const values = writersValues(store, message);
  const memos = (message.attachments ?? []).flatMap(({ kind, transcript }) => {
    if (kind !== 'voice') return [];
    return transcript ? `Sprachmemo: ${words(store, transcript, values)}` : 'Sprachmemo';
  });
  const late = message.written && `um ${clockTimeText(new Date(message.written))} geschrieben`;
  const body = [late, words(store, message.text, values, true), ...memos].filter(Boolean).join(' · ');
  const writer = chat?.type === 'group' && chat.purpose !== 'dm' ? writerOf(store, message) : null;
  entry.text = cutLine([writer, body].filter(Boolean).join(': '), TEXT_MAX);
  addFiles(store, entry, message);
  return entry;
}

/** Tells people that they were added to a round. */
export function addedEntry(store: Store, chatId: string, people: readonly string[]): Entry {
  const by = words(store, userLabel(store, store.chatOwner(chatId)), NOBODY);
  return {
    kind: 'message',
    ...roundOf(store, store.chat(chatId)),
    text: cutLine(`${by} hat dich dazugeholt`, TEXT_MAX),
    data: { norv: 1, kind: 'message', chatId },
    to: people,
  };
}

/** Files that were added to a message after its notification. */
export function filesEntry(store: Store, message: Message, files: readonly Attachment[]): Entry {
  const entry = entryWithoutText(store, message, store.chat(message.chatId), 'message', 'files');
  addFiles(store, entry, { ...message, attachments: [...files] });
  return entry;
}

export function artifactEntry(
  store: Store,
  userId: string,
  artifactId: string,
  title: string,
  text: string,
): Entry {
  const values = store.maskUser({ chatId: store.artifact(artifactId)?.chatId ?? null });
  return {
    kind: 'artifact',
    who: cutLine(words(store, title, values), TEXT_MAX),
    place: 'Live-Seite',
    text: cutLine(words(store, text, values), TEXT_MAX),
    data: { norv: 1, kind: 'artifact', artifactId },
    to: [userId],
  };
}

/** The attachments that a notification names. Voice memos are part of the conversation and do not count as files. */
export function filesOf(attachments: readonly Attachment[] | undefined): Attachment[] {
  return attachments?.filter(({ kind }) => kind !== 'voice') ?? [];
}

/** Adds the message's attachments to its entry. A tap opens a single file, but for a decision always the card. */
export function addFiles(store: Store, entry: Entry, message: Message): void {
  const files = filesOf(message.attachments);
  const [first] = files;
  if (!first) return;
  const count = (entry.files?.count ?? 0) + files.length;
  entry.files = { count, name: entry.files?.name ?? fileName(store, message, first) };
  entry.data.attachmentId = count === 1 && entry.kind !== 'decide' ? first.id : undefined;
}

function entryWithoutText(
  store: Store,
  message: Message,
  chat: Chat | null,
  kind: PushKind,
  dataKind: string,
): Entry {
  return {
    kind,
    ...senderOf(store, message, chat),
    text: '',
    category: 'message',
    data: { norv: 1, kind: dataKind, messageId: message.id, chatId: message.chatId },
    to: peopleFor(store, message),
  };
}

function fileName(store: Store, message: Message, { name }: Attachment): string {
  return singleLine(words(store, name, writersValues(store, message)));
}

function senderOf(store: Store, message: Message, chat: Chat | null): Pick<Entry, 'who' | 'place' | 'topic'> {
  if (chat?.type === 'group') {
    const writer = chat.purpose === 'dm' && message.author === 'human' ? writerOf(store, message) : null;
    return writer ? { who: cutLine(writer, TEXT_MAX) } : roundOf(store, chat);
  }
  const who = store.agent(message.agentId ?? chat?.agentId ?? '')?.name ?? RECEPTION_NAME;
  const topic = chat?.type === 'norv' && chat.agentId ? chat.topic : null;
  const shownTopic = topic && cutLine(words(store, topic, chat?.userId ?? OWNER_ID), TEXT_MAX);
  return { who, ...(shownTopic && { topic: shownTopic }) };
}

function roundOf(store: Store, chat: Chat | null): Pick<Entry, 'who' | 'place'> {
  // Only the round's owner can change its title.
  const title = words(store, chat?.title ?? 'Runde', chat?.userId ?? OWNER_ID);
  return { who: cutLine(title, TEXT_MAX), place: 'Runde' };
}

/** The name of the message's author; null for system lines. */
function writerOf(store: Store, { author, agentId, chatId, userId }: Message): string | null {
  if (author === 'human') return words(store, userLabel(store, userId ?? store.chatOwner(chatId)), NOBODY);
  return author === 'agent' && agentId ? (store.agent(agentId)?.name ?? null) : null;
}

function categoryOf(card: Card, hasTasksView: boolean): string | undefined {
  switch (card.type) {
    case 'approval':
      // Offer no buttons: the person could otherwise approve this on the lock screen without having read the card.
      if (isAppOnlyApproval(card)) return undefined;
      return card.confirmLabel ? CONFIRM_LABEL_CATEGORY.get(card.confirmLabel) : 'approval';
    case 'question':
      return 'question';
    case 'result':
    case 'artifact':
      return hasTasksView ? 'result' : undefined;
    default:
      return undefined;
  }
}

/**
 * The person whose vault values are masked in a message besides those of the team: its writer, never its reader. People
 * could otherwise find out with their messages whether a guess is the reader's password.
 */
function writersValues(store: Store, message: Message): string {
  if (message.author !== 'human') return store.maskUser(message);
  return message.userId ?? store.chatOwner(message.chatId) ?? NOBODY;
}

/**
 * Prepares words for a notification, which leaves the house and stands on the lock screen. All words go through here, and
 * are shortened afterwards: a secret can't be found any more once its marks or its end have been removed.
 */
function words(store: Store, text: string, valuesOf: string, isMarkdown = false): string {
  // A name within a secret may have become a mention, so look again when the mentions are names.
  const masked = store.mask(plainMentions(store.mask(text, valuesOf)), valuesOf);
  return isMarkdown ? plainBeginning(masked) : masked;
}

/** Removes the Markdown from the beginning of a message. */
function plainBeginning(text: string): string {
  const withoutCode = cut(text, 50 * READ_MAX).replace(/```[\s\S]*?(?:```|$)/g, '[Code]');
  return plainText(cut(withoutCode, READ_MAX));
}
