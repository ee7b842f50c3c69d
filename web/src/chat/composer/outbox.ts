import type { Attachment, Message } from '@norv/shared/records/message';
import { useMemo, useSyncExternalStore } from 'react';
import { api } from '../../client/api/index.ts';
import { draftOf, queueKey, setDraft } from '../../client/draft.ts';
import { onServerEvent } from '../../client/events/dispatch.ts';
import { RequestError } from '../../client/http.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { getAppState } from '../../client/store.ts';
import { attachmentQueue, type QueueItem, updateQueue } from '../attachments/queue.ts';

/** A chat, or a thread in it. */
export interface Place {
  chatId: string;
  threadId?: string | undefined;
}

/** A message on its way to the daemon. */
interface Letter {
  place: Place;
  /** The message as the daemon will store it, shown in the list until the real one arrives. */
  message: Message;
  /** The daemon has stored the message. */
  stored: boolean;
  /** The daemon's event has put the message into the chat's list. */
  arrived: boolean;
  /** A voice memo that goes with it as soon as it is uploaded. */
  memo: Promise<Attachment | undefined> | undefined;
  settle: (message: Message | undefined) => void;
}

interface Outbox {
  letters: readonly Letter[];
  /** The reason why sending the last message failed. */
  error: string | null;
}

const EMPTY: Outbox = { letters: [], error: null };
const UNREACHABLE = 'Nicht gesendet — norvd war nicht erreichbar.';
/** How long a stored message is still shown from here while the event that adds it to the chat's list is missing. */
const ARRIVAL_MS = 3000;

// Outboxes live outside the composer: the person may be in another chat when the daemon answers.
const boxes = new Map<string, Outbox>();
const listeners = new Set<() => void>();
let posted = 0;

/**
 * Sends a text with all uploaded attachments, and with a memo that is still being uploaded. The messages of one chat
 * or thread are sent one after the other. When one is refused, it and those waiting behind it return to the composer,
 * before any text that is there by then. Resolves to the stored message, or to undefined.
 */
export function postMessage(
  place: Place,
  text: string,
  memo?: Promise<Attachment | undefined>,
): Promise<Message | undefined> {
  const key = queueKey(place.chatId, place.threadId);
  const attachments = takeReady(key);
  if (!text && !memo && attachments.length === 0) return Promise.resolve(undefined);
  return new Promise((settle) => {
    const message = previewOf(place, text, attachments);
    const letter: Letter = { place, message, stored: false, arrived: false, memo: undefined, settle };
    letter.memo = memo?.then((attachment) => {
      // Skip a letter that was returned to the composer meanwhile: its memo then stays in the attachment queue.
      if (attachment && boxOf(key).letters.includes(letter)) attachments.push(...takeReady(key, attachment));
      return attachment;
    });
    const { letters } = boxOf(key);
    setBox(key, { letters: [...letters, letter], error: null });
    if (letters.every(({ stored }) => stored)) void deliver(key);
  });
}

/** The unfinished messages of a chat or thread, and why the last one failed. */
export function useOutbox({ chatId, threadId }: Place): Outbox {
  const key = queueKey(chatId, threadId);
  const read = () => boxOf(key);
  return useSyncExternalStore(subscribe, read, read);
}

/** Messages that are being sent and are not in the chat's own list yet. */
export function useOutgoing(place: Place): readonly Message[] {
  const { letters } = useOutbox(place);
  return useMemo(() => {
    const missing = letters.filter(({ arrived }) => !arrived).map(({ message }) => message);
    return missing.filter(({ text, attachments }) => attachments?.length || (text && !isStopWord(text)));
  }, [letters]);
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
  for (let letter = nextOf(key); letter; letter = nextOf(key)) {
    const { place, message, settle } = letter;
    // The memo's chip already shows the error of its upload.
    if (letter.memo && !(await letter.memo)) return giveBack(key, null);
    const arrived = watchArrival(key, letter);
    const carried = (message.attachments ?? []).map(({ id }) => id);
    try {
      const ids = carried.length > 0 ? carried : undefined;
      const stored = await api.send(place.chatId, message.text, ids, place.threadId);
      letter.stored = true;
      setTimeout(arrived, letter.arrived ? 0 : ARRIVAL_MS);
      settle(stored);
    } catch (error) {
      arrived();
      return giveBack(key, error instanceof RequestError ? error.message : UNREACHABLE);
    }
    const { flush, listRef } = attachmentQueue(place.chatId, place.threadId);
    const items = listRef.current.filter(({ attachment }) => attachment && carried.includes(attachment.id));
    flush(items.map((item) => item.key));
  }
}

function nextOf(key: string): Letter | undefined {
  return boxOf(key).letters.find(({ stored }) => !stored);
}

/**
 * Stops showing a letter once the daemon's event has put the message into the chat's list. Returns a function that
 * does the same at once.
 */
function watchArrival(key: string, letter: Letter): () => void {
  const { chatId, threadId } = letter.place;
  const arrived = () => {
    unlisten();
    letter.arrived = true;
    const { letters, error } = boxOf(key);
    setBox(key, { letters: letters.filter((one) => !(one.stored && one.arrived)), error });
  };
  const unlisten = onServerEvent((event) => {
    if (event.type !== 'message.new' || event.message.chatId !== chatId) return;
    const { author, userId, threadId: thread } = event.message;
    const byOther = author === 'agent' || (userId && userId !== letter.message.userId);
    if (!byOther && thread === threadId) arrived();
  });
  return arrived;
}

/** Builds the message that is shown until the stored one arrives. */
function previewOf({ chatId, threadId }: Place, text: string, attachments: Attachment[]): Message {
  posted += 1;
  return {
    id: `${OUTGOING}${posted}`,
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
function giveBack(key: string, error: string | null): void {
  const { letters } = boxOf(key);
  const returned = letters.filter(({ stored }) => !stored);
  setBox(key, { letters: letters.filter(({ stored }) => stored), error });
  updateQueue(key, (list) =>
    list.map((item) => (item.status === 'sending' ? { ...item, status: 'done' } : item)),
  );
  setDraft(key, [...returned.map(({ message }) => message.text), draftOf(key)].filter(Boolean).join('\n'));
  for (const { settle } of returned) settle(undefined);
}

function boxOf(key: string): Outbox {
  return boxes.get(key) ?? EMPTY;
}

function setBox(key: string, box: Outbox): void {
  if (box.letters.length > 0 || box.error) boxes.set(key, box);
  else boxes.delete(key);
  for (const notify of [...listeners]) notify();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
