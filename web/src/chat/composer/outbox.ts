import { errorText } from '@norv/shared/errors';
import { ATTACHMENTS_PER_MESSAGE } from '@norv/shared/limits';
import type { Attachment, Message } from '@norv/shared/records/message';
import { cutWithEllipsis } from '@norv/shared/text';
import { useEffect, useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { draftOf, prependToDraft, queueKey, setDraft } from '../../client/draft.ts';
import { RequestError } from '../../client/http.ts';
import { openChat } from '../../client/open-chat.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { sharedMap, useSharedEntry } from '../../client/shared-value.ts';
import { getAppState } from '../../client/store.ts';
import { takeBackApprovals } from '../../client/wishes/index.ts';
import { keptList, randomId } from '../../client/wishes/kept.ts';
import { Replaced } from '../../client/wishes/repeat.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { copyText } from '../../widgets/copy.ts';
import {
  attachmentQueue,
  isChatGone,
  isUploading,
  type QueueItem,
  restoreFiles,
  saveMemo,
  updateQueue,
  uploaded,
} from '../attachments/queue.ts';
import { deliverMessage, isStopCommand, watchForMessage } from './delivery.ts';

/** A chat, or a thread in it. */
export interface ChatOrThread {
  chatId: string;
  threadId?: string | undefined;
}

/** A message that the daemon hasn't stored yet, as far as the page knows. */
interface PendingMessage {
  /** The message as the daemon will store it, shown in the list until the real one arrives. */
  message: Message;
  /** The keys of files that belong to the message and may still be uploading, such as a voice memo. */
  uploads: readonly string[];
  resolve: (message: Message | undefined) => void;
}

/** A pending message as the browser keeps it, with the files of its message. */
interface KeptMessage {
  message: Message;
  uploads: readonly string[];
  files: readonly QueueItem[];
}

interface Outbox {
  /** In the order in which they are sent. Only the first one is on its way. */
  pending: readonly PendingMessage[];
  /** The first message waits for a connection. */
  isWaiting: boolean;
  /** The reason why sending the last message failed. */
  error: string | null;
}

const EMPTY: Outbox = { pending: [], isWaiting: false, error: null };

// Outboxes live outside the composer: the person may be in another chat when the daemon answers.
const outboxes = sharedMap(EMPTY);
/** The deliveries under way, by the keys of their outboxes. */
const deliveries = new Map<string, AbortController>();
/** The keys of the outboxes whose errors stand above a field at the moment. */
const shown = new Set<string>();

const kept = keptList<KeptMessage>('message', (_, { message, uploads = [], files }) => {
  const key = queueKey(message.chatId, message.threadId);
  // Two windows can take a message over from each other after a sleep, while its files are still uploading.
  const own = outboxes.get(key).pending.find((entry) => entry.message.id === message.id);
  if (own) return keep(own.message, own.uploads);
  restoreFiles(key, files);
  void enqueue(message, uploads);
});

/**
 * Sends a text with the files in the composer, also with those that are still uploading. The messages of one chat or
 * thread are sent one after the other, and repeated until the daemon has them, also after a reload. When it refuses
 * one, that one and those waiting behind it return to the composer, before any text that is there by then. Resolves to
 * the stored message, or to undefined.
 */
export function postMessage(place: ChatOrThread, text: string): Promise<Message | undefined> {
  const { listRef } = attachmentQueue(place.chatId, place.threadId);
  const files = listRef.current.filter(
    (item) => !item.isTaken && (item.status === 'done' || isUploading(item)),
  );
  // The files of many messages can return together, and people would have to delete those that are too many for one.
  // The text comes last, because it can be about all of them.
  while (files.length > ATTACHMENTS_PER_MESSAGE) {
    void postFiles(place, '', files.splice(0, ATTACHMENTS_PER_MESSAGE));
  }
  return postFiles(place, text, files);
}

function postFiles(
  place: ChatOrThread,
  text: string,
  files: readonly QueueItem[],
): Promise<Message | undefined> {
  const key = queueKey(place.chatId, place.threadId);
  const attachments = takeReady(key, (item) => files.some((file) => file.key === item.key));
  const uploads = files.filter(isUploading).map((item) => item.key);
  if (!text && uploads.length === 0 && attachments.length === 0) return Promise.resolve(undefined);
  const message = previewOf(place, text, attachments);
  if (isStopCommand(message)) {
    takeBackApprovals(place.chatId);
    // The command waits behind the message whose files are uploading, but the agent has to stop at once. A failure
    // stands above the field.
    const isBehindFiles = outboxes.get(key).pending.some((earlier) => earlier.uploads.length > 0);
    if (isBehindFiles) api.stop(place.chatId).catch(() => {});
  }
  return enqueue(message, uploads);
}

function enqueue(message: Message, uploads: readonly string[]): Promise<Message | undefined> {
  const key = queueKey(message.chatId, message.threadId);
  return new Promise((resolve) => {
    const { pending } = outboxes.get(key);
    setOutbox(key, { pending: [...pending, { message, uploads, resolve }], error: null });
    updateQueue(key, (list) =>
      list.map((item) => (uploads.includes(item.key) ? { ...item, isTaken: true } : item)),
    );
    keep(message, uploads);
    for (const itemKey of uploads) void keepUploaded(key, message, itemKey);
    if (!deliveries.has(key)) void deliver(key);
  });
}

/**
 * Notes that a file of a message that waits was uploaded or removed. The browser deletes such a file, so another page
 * could not upload it again.
 */
async function keepUploaded(key: string, message: Message, itemKey: string): Promise<void> {
  await uploaded(key, itemKey);
  const waiting = outboxes.get(key).pending.find(({ uploads }) => uploads.includes(itemKey));
  if (waiting && kept.isOurs(message.id)) keep(message, waiting.uploads);
}

function keep(message: Message, uploads: readonly string[]): void {
  const isOurs = ({ key: itemKey, attachment }: QueueItem) =>
    uploads.includes(itemKey) || message.attachments?.some(({ id }) => id === attachment?.id);
  const files = attachmentQueue(message.chatId, message.threadId).listRef.current.filter(isOurs);
  const wanted = Date.parse(message.created);
  kept.keep(
    message.id,
    { message, uploads, files },
    { kind: 'queued', wanted, chatId: message.chatId, isSent: false, isLate: false },
  );
}

/**
 * Moves the messages that wait for a connection back to the composer. The first message may have reached the daemon
 * although the answer got lost. When it turns up in the chat, the composer says so and no longer holds it.
 */
export function takeBack({ chatId, threadId }: ChatOrThread): void {
  const key = queueKey(chatId, threadId);
  const message = firstOf(key)?.message;
  if (!message || !outboxes.get(key).isWaiting) return;
  returnToComposer(key, null);
  deliveries.get(key)?.abort();
  const unwatch = watchForMessage(message, () => {
    unwatch();
    removeFiles(message);
    const draft = `${draftOf(key)}\n`;
    const own = `${message.text}\n`;
    if (draft.startsWith(own)) setDraft(key, draft.slice(own.length, -1));
    setOutbox(key, { error: 'Die zurückgeholte Nachricht war schon angekommen.' });
  });
}

/** The unsent messages of a chat or thread, whether they wait for a connection, and why the last one failed. */
export function useOutbox({ chatId, threadId }: ChatOrThread): Outbox {
  return useSharedEntry(outboxes, queueKey(chatId, threadId));
}

/** Notes that the calling view shows the errors of the outbox. Without such a view, a toast reports them. */
export function useShowsErrors({ chatId, threadId }: ChatOrThread): void {
  const key = queueKey(chatId, threadId);
  useEffect(() => {
    shown.add(key);
    return () => void shown.delete(key);
  }, [key]);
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

async function deliver(key: string): Promise<void> {
  // A stop command also means the messages before it, so it is as old as the moment in which the last one arrived.
  let lastStored = 0;
  try {
    for (let entry = firstOf(key); entry; entry = firstOf(key)) {
      const delivery = new AbortController();
      deliveries.set(key, delivery);
      const message = await withUploads(key, entry);
      if (!message && isRemoved(entry)) {
        removeFirst(key);
        entry.resolve(undefined);
        continue;
      }
      if (!message) {
        // In the chat, the file's chip shows why its upload was refused.
        returnToComposer(key, null);
        const refused = uploadsOf(entry).find(({ status, canRetry }) => status === 'error' && !canRetry);
        if (refused) tellWithContent(key, refused.error);
        else tellElsewhere(key, 'Ein Anhang kam nicht an.');
        return;
      }
      const written = Date.parse(message.created);
      const stored = await deliverMessage(message, {
        signal: delivery.signal,
        wanted: isStopCommand(message) ? Math.max(written, lastStored) : written,
        kept,
        onWaiting: (isWaiting) => setOutbox(key, { isWaiting }),
        onStored: () => removeFirst(key),
      }).catch((error: unknown) => {
        if (delivery.signal.aborted) return undefined;
        if (!(error instanceof Replaced)) throw error;
        removeFirst(key);
        return undefined;
      });
      if (delivery.signal.aborted) continue;
      lastStored = Date.now();
      removeFiles(message);
      entry.resolve(stored);
    }
  } catch (error) {
    const isRefused = error instanceof RequestError && error.status === 400;
    const missing = isRefused ? await missingFiles(firstOf(key)) : [];
    returnToComposer(key, errorText(error));
    if (missing.length > 0) markMissing(key, missing);
    if (isChatGone(error)) tellWithContent(key, errorText(error));
    else tellElsewhere(key, outboxes.get(key).error);
  } finally {
    deliveries.delete(key);
  }
}

/** Says that a message has returned to its field, to a person who may have left the chat hours ago. */
function tellElsewhere(key: string, reason: string | null): void {
  if (shown.has(key)) return;
  const [chatId = ''] = key.split('#');
  tellNotSent(reason, { label: 'Zum Chat', onClick: () => openChat(chatId) });
}

/**
 * Says that messages were not sent, and offers their text and voice memos, because nobody can open their field any more.
 * Each has a notice of its own, because a click on its button closes it.
 */
function tellWithContent(key: string, reason: string | null): void {
  const [chatId = '', threadId] = key.split('#');
  const text = draftOf(key);
  const { current: files } = attachmentQueue(chatId, threadId).listRef;
  const memos = files.filter(({ voice, attachment }) => voice && !attachment);
  if (text) {
    const quoted = `„${cutWithEllipsis(text, 200)}“ — ${reason}`;
    tellNotSent(quoted, { label: 'Text kopieren', onClick: () => void copyText(text) });
  }
  for (const { key: itemKey } of memos) {
    tellNotSent(reason, { label: 'Sprachmemo speichern', onClick: () => void saveMemo(itemKey) });
  }
  if (!text && memos.length === 0) tellNotSent(reason);
}

function tellNotSent(description: string | null, action?: { label: string; onClick: () => void }): void {
  const duration = Number.POSITIVE_INFINITY;
  toast.error('Eine Nachricht wurde nicht gesendet', { description, duration, action });
}

/** Returns the message with its files once they are uploaded; undefined if one was refused or removed. */
async function withUploads(key: string, { message, uploads }: PendingMessage): Promise<Message | undefined> {
  if (uploads.length === 0) return message;
  const files = uploads.map(async (itemKey) => (await uploaded(key, itemKey)) ?? Promise.reject());
  // Don't wait for the other files: the person who removes one is still looking, and sees the message return.
  const isComplete = await Promise.all(files).then(
    () => true,
    () => false,
  );
  if (!isComplete) return undefined;
  const ready = takeReady(key, (item) => uploads.includes(item.key));
  const complete = { ...message, attachments: [...(message.attachments ?? []), ...ready] };
  const [first, ...others] = outboxes.get(key).pending;
  if (first) setOutbox(key, { pending: [{ ...first, message: complete, uploads: [] }, ...others] });
  // Another window may have taken the message over during a long upload.
  if (kept.isOurs(message.id)) keep(complete, []);
  return complete;
}

/** Whether the person has removed everything that a message contained, such as a memo for somebody else. */
function isRemoved(entry: PendingMessage): boolean {
  const { text, attachments } = entry.message;
  return !text && !attachments?.length && uploadsOf(entry).length === 0;
}

/** The files of a message that were not uploaded when it was written, without those that the person has removed. */
function uploadsOf({ message, uploads }: PendingMessage): QueueItem[] {
  const { listRef } = attachmentQueue(message.chatId, message.threadId);
  return listRef.current.filter((item) => uploads.includes(item.key));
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
  setOutbox(key, { error: `Häng ${names} noch einmal an. Der Upload ist abgelaufen.` });
  const isMissing = ({ attachment }: QueueItem) => missing.some(({ id }) => id === attachment?.id);
  updateQueue(key, (list) =>
    list.map((item) =>
      isMissing(item)
        ? { ...item, status: 'error', attachment: null, canRetry: false, error: 'Der Upload ist abgelaufen.' }
        : item,
    ),
  );
}

function firstOf(key: string): PendingMessage | undefined {
  return outboxes.get(key).pending[0];
}

function removeFirst(key: string): void {
  const [first, ...others] = outboxes.get(key).pending;
  if (first) kept.drop(first.message.id);
  setOutbox(key, { pending: others, isWaiting: false });
}

/** Removes the message's files from the composer. */
function removeFiles({ chatId, threadId, attachments = [] }: Message): void {
  const { flush, listRef } = attachmentQueue(chatId, threadId);
  const isSent = ({ attachment }: QueueItem) => attachments.some(({ id }) => id === attachment?.id);
  flush(listRef.current.filter(isSent).map((item) => item.key));
}

/** Builds the message that is shown until the stored one arrives. */
function previewOf({ chatId, threadId }: ChatOrThread, text: string, attachments: Attachment[]): Message {
  return {
    id: `msg_${randomId()}`,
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

/** Marks the uploaded attachments that are meant as being sent, and returns them. */
function takeReady(key: string, isMeant: (item: QueueItem) => boolean): Attachment[] {
  const taken: Attachment[] = [];
  const take = (item: QueueItem): QueueItem => {
    const { status, attachment } = item;
    if (status !== 'done' || !attachment || !isMeant(item)) return item;
    taken.push(attachment);
    return { ...item, status: 'sending' };
  };
  updateQueue(key, (list) => list.map(take));
  return taken;
}

/** Returns the texts and attachments of all unsent messages to the composer, in order. */
function returnToComposer(key: string, error: string | null): void {
  const { pending } = outboxes.get(key);
  setOutbox(key, { pending: [], isWaiting: false, error });
  updateQueue(key, (list) =>
    list.map((item) => ({
      ...item,
      status: item.status === 'sending' ? 'done' : item.status,
      isTaken: false,
    })),
  );
  prependToDraft(key, ...pending.map(({ message }) => message.text));
  for (const { message, resolve } of pending) {
    kept.drop(message.id);
    resolve(undefined);
  }
}

function setOutbox(key: string, change: Partial<Outbox>): void {
  const outbox = { ...outboxes.get(key), ...change };
  const isEmpty = outbox.pending.length === 0 && !outbox.error;
  outboxes.set(key, isEmpty ? EMPTY : outbox);
}
