import type { Attachment, Message } from '@norv/shared/records/message';
import { useMemo, useSyncExternalStore } from 'react';
import { api } from '../../client/api/index.ts';
import { onServerEvent } from '../../client/events/dispatch.ts';
import { RequestError } from '../../client/http.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { getAppState } from '../../client/store.ts';
import { attachmentQueue, type QueueItem, queueKey, updateQueue } from '../attachments/queue.ts';
import { draftOf, setDraft } from './draft.ts';

/** A chat, or a thread in it. */
export interface Place {
  chatId: string;
  threadId?: string | undefined;
}

/** A message on its way to the daemon. */
interface Letter {
  place: Place;
  /** As it will look, for the list in which it belongs. */
  message: Message;
  /** The daemon has it. */
  stored: boolean;
  /** Its list has it. */
  arrived: boolean;
  /** A voice memo that goes with it as soon as it is uploaded. */
  memo: Promise<Attachment | undefined> | undefined;
  settle: (message: Message | undefined) => void;
}

interface Outbox {
  letters: readonly Letter[];
  /** Why the last message didn't go out. */
  error: string | null;
}

const EMPTY: Outbox = { letters: [], error: null };
const UNREACHABLE = 'Nicht gesendet — norvd war nicht erreichbar.';
/** So long a stored message is shown from here while the event is missing that puts it into its list. */
const ARRIVAL_MS = 3000;

// As drafts and queues, it outlives the composer: the person may be in another chat when an answer comes.
const boxes = new Map<string, Outbox>();
const listeners = new Set<() => void>();
let posted = 0;

/**
 * Sends a text with all attachments that are ready, and a memo that is still being uploaded. Messages of one place go
 * out one after the other, so that none overtakes another. When one is refused, it and those behind it return to the
 * composer, in front of what stands there by now. Resolves to the stored message, or to nothing.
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
      // Not if it was given back meanwhile: then the memo waits in the queue as well.
      if (attachment && boxOf(key).letters.includes(letter)) attachments.push(...takeReady(key, attachment));
      return attachment;
    });
    const { letters } = boxOf(key);
    setBox(key, { letters: [...letters, letter], error: null });
    if (letters.every(({ stored }) => stored)) void deliver(key);
  });
}

/** What is on its way from a place, and why the last message isn't. */
export function useOutbox({ chatId, threadId }: Place): Outbox {
  const key = queueKey(chatId, threadId);
  const read = () => boxOf(key);
  return useSyncExternalStore(subscribe, read, read);
}

/** The messages of a place that its list doesn't have yet. */
export function useOutgoing(place: Place): readonly Message[] {
  const { letters } = useOutbox(place);
  return useMemo(() => {
    const missing = letters.filter(({ arrived }) => !arrived).map(({ message }) => message);
    return missing.filter(({ text, attachments }) => attachments?.length || (text && !isStopWord(text)));
  }, [letters]);
}

/** Alone, the daemon acts on it and answers; the word itself stands nowhere. */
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
    // What went wrong with a memo stands on its chip.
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

/** Stops showing a letter as soon as an event puts the message into its list. Answers what does the same at once. */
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

/** A message as it will look once the daemon has it. */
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

/** Marks the attachments that are ready, or only one of them, as on their way. */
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

/** Returns what isn't stored to the composer, in order. */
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
