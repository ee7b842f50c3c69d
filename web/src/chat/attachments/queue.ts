import { errorText } from '@norv/shared/errors';
import type { Attachment } from '@norv/shared/records/message';
import { useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { queueKey } from '../../client/draft.ts';
import { sharedMap, useSharedEntry } from '../../client/shared-value.ts';
import { emptyList } from '../../client/store.ts';

/** A file of a message that is still being written. */
export interface QueueItem {
  key: string;
  name: string;
  mime: string;
  size: number;
  voice: boolean;
  /** An object URL of the picture, for its thumbnail. Null for other files. */
  preview: string | null;
  /** "sending": the file belongs to a message that is being sent, so no other message may take it. */
  status: 'loading' | 'done' | 'error' | 'sending';
  /** Null until the upload has finished. */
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
  /**
   * Starts the upload of a file. Resolves to undefined when the upload fails or the person removes the file
   * meanwhile.
   */
  add: (file: Blob, options: QueueFile) => Promise<Attachment | undefined>;
  remove: (itemKey: string) => void;
  /** Removes files that were sent with a message, without deleting them on the daemon. */
  flush: (itemKeys: readonly string[]) => void;
  /** The current list. Asynchronous code reads it here, because `list` may be outdated after waiting. */
  listRef: { readonly current: readonly QueueItem[] };
}

// The queues live outside the views because uploads continue while the person is in another chat.
const queues = sharedMap<readonly QueueItem[]>(emptyList);
const uploads = new Map<string, AbortController>();

/** Replaces a queue with the result of `change`, and notifies its views. All changes go through this function. */
export function updateQueue(key: string, change: (list: readonly QueueItem[]) => readonly QueueItem[]): void {
  const list = change(queues.get(key));
  queues.set(key, list.length > 0 ? list : emptyList);
}

/** The queue of a chat or thread, for code outside views. */
export function attachmentQueue(chatId: string, threadId?: string): Omit<AttachmentQueue, 'list'> {
  const key = queueKey(chatId, threadId);
  const listRef = {
    get current() {
      return queues.get(key);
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
        // The daemon deletes unsent attachments after a day anyway, so a failed request is ignored.
        if (attachment) api.removeAttachment(attachment.id).catch(() => {});
      }
    },
    flush: takeOut,
  };
}

/** The queue of a chat or thread as a hook: the view renders again when the queue changes. */
export function useAttachmentQueue(chatId: string, threadId?: string): AttachmentQueue {
  const queue = useMemo(() => attachmentQueue(chatId, threadId), [chatId, threadId]);
  const list = useSharedEntry(queues, queueKey(chatId, threadId));
  return useMemo(() => ({ ...queue, list }), [queue, list]);
}

/** Image types that get a thumbnail. SVG is left out because it can contain scripts. */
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
