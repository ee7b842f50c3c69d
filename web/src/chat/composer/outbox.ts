import type { Attachment, Message } from '@norv/shared/records/message';
import { useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { draftOf, hasMoved, queueKey, setDraft, useComposerDraft } from '../../client/draft.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { sharedMap, useSharedEntry } from '../../client/shared-value.ts';
import { getAppState } from '../../client/store.ts';
import { attachmentQueue, type QueueItem, updateQueue } from '../attachments/queue.ts';
import { DeliveryError, deliverMessage, isStopCommand, watchForMessage } from './delivery.ts';

/** A chat, or a thread in it. */
export interface ChatOrThread {
  chatId: string;
  threadId?: string | undefined;
}

/** A message that the daemon hasn't stored yet, as far as the page knows. */
interface PendingMessage {
  /** The message as the daemon will store it, shown in the list until the real one arrives. */
  message: Message;
  /** A voice memo that is still being uploaded and belongs to the message. */
  memo: Promise<Attachment | undefined> | undefined;
  resolve: (message: Message | undefined) => void;
}

/** A message that was returned to the composer, although the daemon may have stored it. */
interface UncertainMessage {
  message: Message;
  /** Whether messages that waited behind this one have returned too. These were certainly not sent. */
  hasOthers: boolean;
  unwatch: () => void;
}

interface Outbox {
  /** In the order in which they are sent. Only the first one is on its way. */
  pending: readonly PendingMessage[];
  /** The reason why sending the last message failed. */
  error: string | null;
  uncertain: UncertainMessage | null;
}

const EMPTY: Outbox = { pending: [], error: null, uncertain: null };
const NO_ANSWER = 'Keine Antwort von norvd.';
const REPEATABLE = `${NO_ANSWER} „Senden“ schickt es nicht doppelt.`;
const UNSENT = 'Noch nicht gesendet.';
const STOP_UNCERTAIN = `${NO_ANSWER} Läuft noch etwas, schick „/stopp“ noch einmal.`;

// Outboxes live outside the composer: the person may be in another chat when the daemon answers.
const outboxes = sharedMap(EMPTY);
/** The keys of the outboxes from which messages are being sent. */
const delivering = new Set<string>();

/**
 * Sends a text with all uploaded attachments, and with a memo that is still being uploaded. The messages of one chat
 * or thread are sent one after the other. When one fails, it and those waiting behind it return to the composer,
 * before any text that is there by then. Resolves to the stored message, or to undefined.
 *
 * If the text begins with a message that has returned without an answer, that one is repeated under its id, and what
 * was added to it becomes a message of its own.
 */
export async function postMessage(
  place: ChatOrThread,
  text: string,
  memo?: Promise<Attachment | undefined>,
): Promise<Message | undefined> {
  const key = queueKey(place.chatId, place.threadId);
  const { uncertain } = outboxes.get(key);
  const rest = uncertain && textAfter(uncertain.message, text);
  if (!uncertain || rest === null) return enqueue(place, text, memo);
  uncertain.unwatch();
  setOutbox(key, { uncertain: null });
  const { id, text: earlierText, attachments: earlierFiles = [] } = uncertain.message;
  const files = takeReady(
    key,
    earlierFiles.map((file) => file.id),
  );
  const repeated = enqueue(place, earlierText, undefined, { id, files });
  const added = enqueue(place, rest, memo);
  return (await added) ?? repeated;
}

function enqueue(
  place: ChatOrThread,
  text: string,
  memo?: Promise<Attachment | undefined>,
  { id, files }: { id?: string; files?: Attachment[] } = {},
): Promise<Message | undefined> {
  const key = queueKey(place.chatId, place.threadId);
  const attachments = files ?? takeReady(key);
  if (!text && !memo && attachments.length === 0) return Promise.resolve(undefined);
  return new Promise((resolve) => {
    const message = previewOf(place, text, attachments, id);
    const entry: PendingMessage = { message, memo: undefined, resolve };
    entry.memo = memo?.then((attachment) => {
      // Skip an entry that was returned to the composer meanwhile: its memo then stays in the attachment queue.
      if (attachment && outboxes.get(key).pending.includes(entry))
        attachments.push(...takeReady(key, [attachment.id]));
      return attachment;
    });
    const { pending } = outboxes.get(key);
    setOutbox(key, { pending: [...pending, entry], error: null });
    if (!delivering.has(key)) void deliver(key, place);
  });
}

/** The unsent messages of a chat or thread, and why the last one failed. */
export function useOutbox({ chatId, threadId }: ChatOrThread): Pick<Outbox, 'pending' | 'error'> {
  const { pending, error, uncertain } = useSharedEntry(outboxes, queueKey(chatId, threadId));
  const [draft] = useComposerDraft(chatId, threadId);
  // Once the person has changed the text, sending it makes another message.
  const isChanged = error === REPEATABLE && uncertain && textAfter(uncertain.message, draft) === null;
  return { pending, error: isChanged ? NO_ANSWER : error };
}

/** Why sending the last message failed; null if it didn't. */
export function sendingError({ chatId, threadId }: ChatOrThread): string | null {
  return outboxes.get(queueKey(chatId, threadId)).error;
}

/** Messages that are being sent and are not in the chat's own list yet. */
export function useOutgoing(place: ChatOrThread): readonly Message[] {
  const { pending } = useOutbox(place);
  return useMemo(() => {
    const messages = pending.map(({ message }) => message);
    return messages.filter(
      (message) => message.attachments?.length || (message.text && !isStopCommand(message)),
    );
  }, [pending]);
}

/** Whether the message is still being sent. */
export function isOutgoing({ id, chatId, threadId }: Message): boolean {
  return outboxes.get(queueKey(chatId, threadId)).pending.some(({ message }) => message.id === id);
}

async function deliver(key: string, place: ChatOrThread): Promise<void> {
  delivering.add(key);
  try {
    for (let entry = firstOf(key); entry; entry = firstOf(key)) {
      const { message, memo, resolve } = entry;
      // The memo's chip already shows the error of its upload.
      if (memo && !(await memo)) return returnToComposer(key, place, null);
      const stored = await deliverMessage(message, () => removeFirst(key));
      removeFiles(place, message);
      resolve(stored);
    }
  } catch (error) {
    if (!(error instanceof DeliveryError)) throw error;
    const missing = error.status === 400 ? await missingFiles(firstOf(key)) : [];
    returnToComposer(key, place, error);
    if (missing.length > 0) markMissing(key, missing);
  } finally {
    delivering.delete(key);
  }
}

/** The files of a refused message that the daemon has deleted meanwhile, because they were attached long ago. */
async function missingFiles(entry: PendingMessage | undefined): Promise<Attachment[]> {
  const files = entry?.message.attachments ?? [];
  const present = await Promise.all(files.map(({ id }) => api.hasAttachment(id).catch(() => true)));
  return files.filter((_, index) => !present[index]);
}

/** Marks the files in the composer, and asks the person to attach them again. */
function markMissing(key: string, missing: readonly Attachment[]): void {
  const names = missing.map(({ name }) => `„${name}“`).join(', ');
  const isOne = missing.length === 1;
  const error = `${names} ${isOne ? 'liegt' : 'liegen'} nicht mehr bereit. Häng die ${isOne ? 'Datei' : 'Dateien'} noch einmal an.`;
  setOutbox(key, { error });
  const isMissing = ({ attachment }: QueueItem) => missing.some(({ id }) => id === attachment?.id);
  updateQueue(key, (list) =>
    list.map((item) =>
      isMissing(item)
        ? { ...item, status: 'error', attachment: null, error: 'liegt nicht mehr bereit' }
        : item,
    ),
  );
}

function firstOf(key: string): PendingMessage | undefined {
  return outboxes.get(key).pending[0];
}

/** Call when the first message has been stored. An uncertain message is forgotten unless the field still has it. */
function removeFirst(key: string): void {
  const { pending, uncertain } = outboxes.get(key);
  const isInField = uncertain?.message.text && textAfter(uncertain.message, draftOf(key)) !== null;
  if (!isInField) uncertain?.unwatch();
  setOutbox(key, { pending: pending.slice(1), ...(!isInField && { uncertain: null }) });
}

/** Removes the message's files from the composer. */
function removeFiles({ chatId, threadId }: ChatOrThread, { attachments = [] }: Message): void {
  const { flush, listRef } = attachmentQueue(chatId, threadId);
  const isSent = ({ attachment }: QueueItem) => attachments.some(({ id }) => id === attachment?.id);
  flush(listRef.current.filter(isSent).map((item) => item.key));
}

/** Builds the message that is shown until the stored one arrives. */
function previewOf(
  { chatId, threadId }: ChatOrThread,
  text: string,
  attachments: Attachment[],
  id = newMessageId(),
): Message {
  return {
    id,
    chatId,
    author: 'human',
    userId: selectMyUserId(getAppState()),
    agentId: null,
    taskId: null,
    text,
    card: null,
    status: 'done',
    runId: null,
    costEur: null,
    tokens: null,
    created: new Date().toISOString(),
    attachments,
    ...(threadId && { threadId }),
  };
}

function newMessageId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(8));
  return `msg_${Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')}`;
}

/** Marks all uploaded attachments, or only the given ones, as being sent, and returns them. */
function takeReady(key: string, only?: readonly string[]): Attachment[] {
  const taken: Attachment[] = [];
  const take = (item: QueueItem): QueueItem => {
    const { status, attachment } = item;
    if (status !== 'done' || !attachment || (only && !only.includes(attachment.id))) return item;
    taken.push(attachment);
    return { ...item, status: 'sending' };
  };
  updateQueue(key, (list) => list.map(take));
  return taken;
}

/** Returns the texts and attachments of all unsent messages to the composer, in order. */
function returnToComposer(key: string, place: ChatOrThread, error: DeliveryError | null): void {
  const { pending, uncertain: earlier } = outboxes.get(key);
  const [first] = pending;
  const isStop = first !== undefined && isStopCommand(first.message);
  const text = error && (error.refusal ?? (isStop ? STOP_UNCERTAIN : REPEATABLE));
  setOutbox(key, { pending: [], error: text });
  // In another chat, the text makes another message.
  if (first && error?.isUncertain && !isStop && !hasMoved(place.chatId)) {
    const { message } = first;
    earlier?.unwatch();
    const unwatch = watchForMessage(message, () => takeBack(key, place, message));
    setOutbox(key, { uncertain: { message, hasOthers: pending.length > 1, unwatch } });
  }
  updateQueue(key, (list) =>
    list.map((item) => (item.status === 'sending' ? { ...item, status: 'done' } : item)),
  );
  setDraft(key, [...pending.map(({ message }) => message.text), draftOf(key)].filter(Boolean).join('\n'));
  for (const { resolve } of pending) resolve(undefined);
}

/** Removes a returned message from the composer, because it has turned up in the chat. */
function takeBack(key: string, place: ChatOrThread, message: Message): void {
  if (hasMoved(place.chatId)) return;
  const hasOthers = outboxes.get(key).uncertain?.hasOthers;
  setOutbox(key, { error: hasOthers ? UNSENT : null, uncertain: null });
  const rest = textAfter(message, draftOf(key));
  if (rest !== null) setDraft(key, rest);
  removeFiles(place, message);
}

/**
 * Returns what the person has written after a returned message, or null if the text no longer begins with it. "Jan" doesn't
 * begin with "Ja".
 */
function textAfter({ text }: Message, written: string): string | null {
  if (!written.startsWith(text)) return null;
  const rest = written.slice(text.length);
  const isLongerWord = /[\p{L}\p{N}]$/u.test(text) && /^[\p{L}\p{N}]/u.test(rest);
  return isLongerWord ? null : rest.trimStart();
}

function setOutbox(key: string, change: Partial<Outbox>): void {
  const outbox = { ...outboxes.get(key), ...change };
  const isEmpty = outbox.pending.length === 0 && !outbox.error && !outbox.uncertain;
  outboxes.set(key, isEmpty ? EMPTY : outbox);
}
