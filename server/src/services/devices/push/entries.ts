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
  /** The topic of a conversation with the CEO. Taken from its messages, so it counts as content. */
  topic?: string;
  /** One line, which may be empty if there are files. */
  text: string;
  /** Determines the buttons that the phone app offers. */
  category?: string;
  data: PushData;
  /** `name` is that of the first file. */
  files?: { count: number; name: string };
  /** Ids of people. */
  to: readonly string[];
}

const TEXT_MAX = 180;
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

/** An open card. */
export function cardEntry(store: Store, message: Message, card: Card): Entry {
  const { id: messageId, chatId, taskId } = message;
  const chat = store.chat(chatId);
  const kind = cardBucket(message);
  const summary = cardSummary(message);
  // Only questions are written in Markdown. Titles are plain text, and the command on an approval card must not be
  // changed.
  const title = card.type === 'question' ? plainBeginning(summary) : plainMentions(summary);
  const prefix = card.type === 'approval' ? 'Freigabe: ' : card.type === 'question' ? 'Fragt: ' : '';
  const entry: Entry = {
    kind,
    ...senderOf(store, message, chat),
    text: cutLine(prefix + title, TEXT_MAX),
    category: categoryOf(card, readViewSettings(store, chat?.userId ?? OWNER_ID).tasks),
    data: { norv: 1, kind, cardType: card.type, messageId, chatId, ...(taskId && { taskId }) },
    to: store.addressees(message),
  };
  addFiles(entry, message.attachments);
  return entry;
}

export function messageEntry(store: Store, message: Message, kind: 'message' | 'reply'): Entry {
  const chat = store.chat(message.chatId);
  const entry = entryWithoutText(store, message, chat, kind, kind);
  const body = plainBeginning(message.text);
  const writer = chat?.type === 'group' && chat.purpose !== 'dm' ? writerOf(store, message) : null;
  entry.text = cutLine([writer, body].filter(Boolean).join(': '), TEXT_MAX);
  addFiles(entry, message.attachments);
  return entry;
}

/** Files that were added to a message after its notification. */
export function filesEntry(store: Store, message: Message, files: readonly Attachment[]): Entry {
  const entry = entryWithoutText(store, message, store.chat(message.chatId), 'message', 'files');
  addFiles(entry, files);
  return entry;
}

export function artifactEntry(userId: string, artifactId: string, title: string, text: string): Entry {
  return {
    kind: 'artifact',
    who: cutLine(title, TEXT_MAX),
    text: cutLine(text, TEXT_MAX),
    data: { norv: 1, kind: 'artifact', artifactId },
    to: [userId],
  };
}

/** The attachments that a notification names. Voice memos are part of the conversation and do not count as files. */
export function filesOf(attachments: readonly Attachment[] | undefined): Attachment[] {
  return attachments?.filter(({ kind }) => kind !== 'voice') ?? [];
}

/** Adds the attachments to an entry. A tap opens a single file, but for a decision always the card. */
export function addFiles(entry: Entry, attachments: readonly Attachment[] | undefined): void {
  const files = filesOf(attachments);
  const [first] = files;
  if (!first) return;
  const count = (entry.files?.count ?? 0) + files.length;
  entry.files = { count, name: entry.files?.name ?? singleLine(first.name) };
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
    to: store.addressees(message),
  };
}

function senderOf(store: Store, message: Message, chat: Chat | null): Pick<Entry, 'who' | 'topic'> {
  if (chat?.type === 'group') {
    const isFromPerson = chat.purpose === 'dm' && message.author === 'human';
    return { who: cutLine((isFromPerson && writerOf(store, message)) || chat.title, TEXT_MAX) };
  }
  const who = store.agent(message.agentId ?? chat?.agentId ?? '')?.name ?? RECEPTION_NAME;
  const topic = chat?.type === 'norv' && chat.agentId ? chat.topic : null;
  return { who, ...(topic && { topic: cutLine(topic, TEXT_MAX) }) };
}

/** The name of the message's author; null for system lines. */
function writerOf(store: Store, { author, agentId, chatId, userId }: Message): string | null {
  if (author === 'human') return userLabel(store, userId ?? store.chatOwner(chatId));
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

/** Removes the Markdown from the beginning of a message. */
function plainBeginning(text: string): string {
  const withoutCode = cut(text, 50 * READ_MAX).replace(/```[\s\S]*?(?:```|$)/g, '[Code]');
  return plainText(cut(withoutCode, READ_MAX));
}
