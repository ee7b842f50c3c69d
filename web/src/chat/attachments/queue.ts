import { errorText } from '@norv/shared/errors';
import type { Attachment } from '@norv/shared/records/message';
import { useMemo, useSyncExternalStore } from 'react';
import { api } from '../../client/api/index.ts';
import { emptyList } from '../../client/store.ts';

/** A file of a message that is still being written. */
export interface QueueItem {
  key: string;
  name: string;
  mime: string;
  size: number;
  voice: boolean;
  /** The picture itself, at an address of this page. */
  preview: string | null;
  /** "sending": its message is on the way, so it belongs to no other one. */
  status: 'loading' | 'done' | 'error' | 'sending';
  /** Once it is uploaded. */
  attachment: Attachment | null;
  error: string | null;
}

export interface QueueFile {
  name: string;
  voice?: boolean;
  durationMs?: number;
}

export interface AttachmentQueue {
  list: readonly QueueItem[];
  /** Uploads a file at once. Resolves to nothing when that fails or the person takes it out meanwhile. */
  add: (file: Blob, options: QueueFile) => Promise<Attachment | undefined>;
  remove: (itemKey: string) => void;
  /** Takes out what a message carries now. */
  flush: (itemKeys: readonly string[]) => void;
  /** The list at the moment of reading, for code that has waited. */
  listRef: { readonly current: readonly QueueItem[] };
}

/** Under what a chat or thread keeps its unsent text and files. */
export function queueKey(chatId: string, threadId?: string): string {
  return threadId ? `${chatId}#${threadId}` : chatId;
}

// Files go on uploading while the person is in another chat, so nothing here belongs to a view.
const queues = new Map<string, readonly QueueItem[]>();
const uploads = new Map<string, AbortController>();
const listeners = new Set<() => void>();

/** The only writer: puts what `change` makes of a queue in its place. */
export function updateQueue(key: string, change: (list: readonly QueueItem[]) => readonly QueueItem[]): void {
  const list = change(queues.get(key) ?? emptyList);
  if (list.length > 0) queues.set(key, list);
  else queues.delete(key);
  for (const notify of [...listeners]) notify();
}

export function subscribeQueues(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The queue of a chat or thread, for code outside views. */
export function attachmentQueue(chatId: string, threadId?: string): Omit<AttachmentQueue, 'list'> {
  const key = queueKey(chatId, threadId);
  const listRef = {
    get current() {
      return queues.get(key) ?? emptyList;
    },
  };
  const takeOut = (itemKeys: readonly string[]) => {
    const gone = listRef.current.filter((item) => itemKeys.includes(item.key));
    for (const { preview } of gone) if (preview) URL.revokeObjectURL(preview);
    updateQueue(key, (list) => list.filter((item) => !gone.includes(item)));
    return gone;
  };
  return {
    listRef,
    add: (file, options) => upload(key, chatId, file, options),
    remove(itemKey) {
      uploads.get(itemKey)?.abort();
      for (const { attachment } of takeOut([itemKey])) {
        // The daemon keeps what a message carries, and forgets the rest by itself after a day.
        if (attachment) api.removeAttachment(attachment.id).catch(() => {});
      }
    },
    flush: takeOut,
  };
}

/** The same for a view, which is drawn again when the queue changes. */
export function useAttachmentQueue(chatId: string, threadId?: string): AttachmentQueue {
  const queue = useMemo(() => attachmentQueue(chatId, threadId), [chatId, threadId]);
  const read = () => queue.listRef.current;
  const list = useSyncExternalStore(subscribeQueues, read, read);
  return useMemo(() => ({ ...queue, list }), [queue, list]);
}

/** An SVG can hold anything, so it isn't shown from here. */
const PREVIEWED = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);

async function upload(
  queue: string,
  chatId: string,
  file: Blob,
  options: QueueFile,
): Promise<Attachment | undefined> {
  const { name, voice = false } = options;
  const item: QueueItem = {
    key: Math.random().toString(36).slice(2),
    name,
    mime: file.type,
    size: file.size,
    voice,
    preview: PREVIEWED.has(file.type) ? URL.createObjectURL(file) : null,
    status: 'loading',
    attachment: null,
    error: null,
  };
  const settle = (outcome: Partial<QueueItem>) =>
    updateQueue(queue, (list) => list.map((one) => (one.key === item.key ? { ...one, ...outcome } : one)));
  const aborting = new AbortController();
  uploads.set(item.key, aborting);
  updateQueue(queue, (list) => [...list, item]);
  try {
    const attachment = await api.uploadAttachment(chatId, file, { ...options, signal: aborting.signal });
    if (aborting.signal.aborted) return undefined;
    settle({ status: 'done', attachment });
    return attachment;
  } catch (error) {
    settle({ status: 'error', error: errorText(error) });
    return undefined;
  } finally {
    uploads.delete(item.key);
  }
}
