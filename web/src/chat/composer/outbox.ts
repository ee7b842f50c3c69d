import type { Attachment, Message } from '@norv/shared/records/message';
import { useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { draftOf, queueKey, setDraft } from '../../client/draft.ts';
import { onServerEvent } from '../../client/events/dispatch.ts';
import { RequestError } from '../../client/http.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { sharedMap, useSharedEntry } from '../../client/shared-value.ts';
import { getAppState } from '../../client/store.ts';
import { attachmentQueue, type QueueItem, updateQueue } from '../attachments/queue.ts';

/** A chat, or a thread in it. */
export interface ChatOrThread {
  chatId: string;
  threadId?: string | undefined;
}

/** A message on its way to the daemon. */
interface PendingMessage {
  place: ChatOrThread;
  /** The message as the daemon will store it, shown in the list until the real one arrives. */
  message: Message;
  /** The daemon has stored the message. */
  stored: boolean;
  /** The daemon's event has put the message into the chat's list. */
  arrived: boolean;
  /** A voice memo that is still being uploaded and belongs to the message. */
  memo: Promise<Attachment | undefined> | undefined;
  resolve: (message: Message | undefined) => void;
}

interface Outbox {
  pending: readonly PendingMessage[];
  /** The reason why sending the last message failed. */
  error: string | null;
}

const EMPTY: Outbox = { pending: [], error: null };
const UNREACHABLE = 'Nicht gesendet — norvd war nicht erreichbar.';
/** How long a stored message is still shown from here while the event that adds it to the chat's list is missing. */
const ARRIVAL_MS = 3000;

// Outboxes live outside the composer: the person may be in another chat when the daemon answers.
const outboxes = sharedMap(EMPTY);
let previewCount = 0;

/**
 * Sends a text with all uploaded attachments, and with a memo that is still being uploaded. The messages of one chat
 * or thread are sent one after the other. When one is refused, it and those waiting behind it return to the composer,
 * before any text that is there by then. Resolves to the stored message, or to undefined.
 */
export function postMessage(
  place: ChatOrThread,
  text: string,
  memo?: Promise<Attachment | undefined>,
): Promise<Message | undefined> {
  const key = queueKey(place.chatId, place.threadId);
  const attachments = takeReady(key);
  if (!text && !memo && attachments.length === 0) return Promise.resolve(undefined);
  return new Promise((resolve) => {
    const message = previewOf(place, text, attachments);
    const entry: PendingMessage = { place, message, stored: false, arrived: false, memo: undefined, resolve };
    entry.memo = memo?.then((attachment) => {
      // Skip an entry that was returned to the composer meanwhile: its memo then stays in the attachment queue.
      if (attachment && outboxes.get(key).pending.includes(entry))
        attachments.push(...takeReady(key, attachment));
      return attachment;
    });
    const { pending } = outboxes.get(key);
    setOutbox(key, { pending: [...pending, entry], error: null });
    if (pending.every(({ stored }) => stored)) void deliver(key);
  });
}

/** The unfinished messages of a chat or thread, and why the last one failed. */
export function useOutbox({ chatId, threadId }: ChatOrThread): Outbox {
  return useSharedEntry(outboxes, queueKey(chatId, threadId));
}

/** Messages that are being sent and are not in the chat's own list yet. */
export function useOutgoing(place: ChatOrThread): readonly Message[] {
  const { pending } = useOutbox(place);
  return useMemo(() => {
    const missing = pending.filter(({ arrived }) => !arrived).map(({ message }) => message);
    return missing.filter(({ text, attachments }) => attachments?.length || (text && !isStopWord(text)));
  }, [pending]);
}

/** Whether the daemon treats the text as the stop command, which it executes without storing a message. */
function isStopWord(text: string): boolean {
  return /^\/stopp?\b/i.test(text);
}

const OUTGOING = 'outgoing-';

export function isOutgoing({ id }: Message): boolean {
  return id.startsWith(OUTGOING);
}

async function deliver(key: string): Promise<void> {
  for (let entry = nextOf(key); entry; entry = nextOf(key)) {
    const { place, message, resolve } = entry;
    // The memo's chip already shows the error of its upload.
    if (entry.memo && !(await entry.memo)) return returnToComposer(key, null);
    const arrived = watchArrival(key, entry);
    const attachmentIds = (message.attachments ?? []).map(({ id }) => id);
    try {
      const ids = attachmentIds.length > 0 ? attachmentIds : undefined;
      const stored = await api.send(place.chatId, message.text, ids, place.threadId);
      entry.stored = true;
      setTimeout(arrived, entry.arrived ? 0 : ARRIVAL_MS);
      resolve(stored);
    } catch (error) {
      arrived();
      return returnToComposer(key, error instanceof RequestError ? error.message : UNREACHABLE);
    }
    const { flush, listRef } = attachmentQueue(place.chatId, place.threadId);
    const items = listRef.current.filter(
      ({ attachment }) => attachment && attachmentIds.includes(attachment.id),
    );
    flush(items.map((item) => item.key));
  }
}

function nextOf(key: string): PendingMessage | undefined {
  return outboxes.get(key).pending.find(({ stored }) => !stored);
}

/**
 * Stops showing a message once the daemon's event has put it into the chat's list. Returns a function that
 * does the same at once.
 */
function watchArrival(key: string, entry: PendingMessage): () => void {
  const { chatId, threadId } = entry.place;
  const arrived = () => {
    unlisten();
    entry.arrived = true;
    const { pending, error } = outboxes.get(key);
    setOutbox(key, { pending: pending.filter((one) => !(one.stored && one.arrived)), error });
  };
  const unlisten = onServerEvent((event) => {
    if (event.type !== 'message.new' || event.message.chatId !== chatId) return;
    const { author, userId, threadId: thread } = event.message;
    const byOther = author === 'agent' || (userId && userId !== entry.message.userId);
    if (!byOther && thread === threadId) arrived();
  });
  return arrived;
}

/** Builds the message that is shown until the stored one arrives. */
function previewOf({ chatId, threadId }: ChatOrThread, text: string, attachments: Attachment[]): Message {
  previewCount += 1;
  return {
    id: `${OUTGOING}${previewCount}`,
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

/** Marks all uploaded attachments, or only the given one, as being sent, and returns them. */
function takeReady(key: string, only?: Attachment): Attachment[] {
  const taken: Attachment[] = [];
  const take = (item: QueueItem): QueueItem => {
    const { status, attachment } = item;
    if (status !== 'done' || !attachment || (only && attachment.id !== only.id)) return item;
    taken.push(attachment);
    return { ...item, status: 'sending' };
  };
  updateQueue(key, (list) => list.map(take));
  return taken;
}

/** Returns the texts and attachments of all unsent messages to the composer, in order. */
function returnToComposer(key: string, error: string | null): void {
  const { pending } = outboxes.get(key);
  const returned = pending.filter(({ stored }) => !stored);
  setOutbox(key, { pending: pending.filter(({ stored }) => stored), error });
  updateQueue(key, (list) =>
    list.map((item) => (item.status === 'sending' ? { ...item, status: 'done' } : item)),
  );
  setDraft(key, [...returned.map(({ message }) => message.text), draftOf(key)].filter(Boolean).join('\n'));
  for (const { resolve } of returned) resolve(undefined);
}

function setOutbox(key: string, outbox: Outbox): void {
  outboxes.set(key, outbox.pending.length > 0 || outbox.error ? outbox : EMPTY);
}
