import type { Attachment, Message } from '@norv/shared/records/message';
import { useSyncExternalStore } from 'react';
import { api } from '../../client/api/index.ts';
import { RequestError } from '../../client/http.ts';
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
  text: string;
  /** The attachments that it takes along. */
  attachmentIds: string[];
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
// As drafts and queues, it outlives the composer: the person may be in another chat when an answer comes.
const boxes = new Map<string, Outbox>();
const listeners = new Set<() => void>();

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
  const attachmentIds = takeReady(key);
  if (!text && !memo && attachmentIds.length === 0) return Promise.resolve(undefined);
  return new Promise((settle) => {
    const letter: Letter = { place, text, attachmentIds, memo: undefined, settle };
    letter.memo = memo?.then((attachment) => {
      // Not if it was given back meanwhile: then the memo waits in the queue as well.
      if (attachment && boxOf(key).letters.includes(letter))
        letter.attachmentIds.push(...takeReady(key, attachment));
      return attachment;
    });
    const { letters } = boxOf(key);
    setBox(key, { letters: [...letters, letter], error: null });
    if (letters.length === 0) void deliver(key);
  });
}

/** What is on its way from a place, and why the last message isn't. */
export function useOutbox({ chatId, threadId }: Place): Outbox {
  const key = queueKey(chatId, threadId);
  const read = () => boxOf(key);
  return useSyncExternalStore(subscribe, read, read);
}

async function deliver(key: string): Promise<void> {
  for (let [letter] = boxOf(key).letters; letter; [letter] = boxOf(key).letters) {
    const { place, text, settle } = letter;
    try {
      // What went wrong with a memo stands on its chip.
      if (letter.memo && !(await letter.memo)) return giveBack(key, null);
      const { attachmentIds } = letter;
      const ids = attachmentIds.length > 0 ? attachmentIds : undefined;
      const message = await api.send(place.chatId, text, ids, place.threadId);
      const { flush, listRef } = attachmentQueue(place.chatId, place.threadId);
      const carried = listRef.current.filter(({ attachment }) =>
        attachmentIds.includes(attachment?.id ?? ''),
      );
      flush(carried.map((item) => item.key));
      setBox(key, { ...boxOf(key), letters: boxOf(key).letters.slice(1) });
      settle(message);
    } catch (error) {
      return giveBack(key, error instanceof RequestError ? error.message : UNREACHABLE);
    }
  }
}

const UNREACHABLE = 'Nicht gesendet — norvd ist gerade nicht erreichbar.';

/** Marks the attachments that are ready, or only one of them, as on their way, and answers their ids. */
function takeReady(key: string, only?: Attachment): string[] {
  const taken: string[] = [];
  const take = (item: QueueItem): QueueItem => {
    const { status, attachment } = item;
    if (status !== 'done' || !attachment || (only && attachment.id !== only.id)) return item;
    taken.push(attachment.id);
    return { ...item, status: 'sending' };
  };
  updateQueue(key, (list) => list.map(take));
  return taken;
}

function giveBack(key: string, error: string | null): void {
  const { letters } = boxOf(key);
  setBox(key, { letters: [], error });
  updateQueue(key, (list) =>
    list.map((item) => (item.status === 'sending' ? { ...item, status: 'done' } : item)),
  );
  setDraft(key, [...letters.map(({ text }) => text), draftOf(key)].filter(Boolean).join('\n'));
  for (const { settle } of letters) settle(undefined);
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
