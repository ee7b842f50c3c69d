import { errorText } from '@norv/shared/errors';
import { sizeText } from '@norv/shared/format';
import { isRecord, parseJson } from '@norv/shared/json';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import type { Attachment } from '@norv/shared/records/message';
import { useEffect, useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { queueKey } from '../../client/draft.ts';
import { RequestError } from '../../client/http.ts';
import { sharedMap, useSharedEntry } from '../../client/shared-value.ts';
import { emptyList } from '../../client/store.ts';
import { randomId } from '../../client/wishes/kept.ts';
import { untilUploaded } from '../../client/wishes/repeat.ts';
import { onFocus, unsentValues } from '../../client/wishes/unsent.ts';
import { dropFile, keepFile, keptFile } from './kept-files.ts';

/** A file of a message that is still being written. */
export interface QueueItem {
  key: string;
  name: string;
  mime: string;
  size: number;
  voice: boolean;
  /** The length of a voice memo. */
  durationMs?: number | undefined;
  /** The address of the picture, for its thumbnail. Null for other files. */
  preview: string | null;
  /**
   * - `waiting`: the upload waits for a connection.
   * - `sending`: the file belongs to a message that is being sent, so no other message may take it.
   */
  status: 'loading' | 'waiting' | 'done' | 'error' | 'sending';
  /** Null until the upload has finished. */
  attachment: Attachment | null;
  /** Why the upload has failed. Empty if the browser can't read the file. */
  error: string | null;
  /** The browser has stored the file until it is uploaded. */
  isKept?: boolean;
  /** The upload can be tried again. */
  canRetry?: boolean;
  /** The file is uploading for a message that is being sent. The next message leaves it alone. */
  isTaken?: boolean;
}

export interface QueueFile {
  name: string;
  voice?: boolean;
  durationMs?: number;
  /** The key of the new item. */
  key?: string;
}

export interface AttachmentQueue {
  list: readonly QueueItem[];
  /**
   * Starts the upload of a file, which is repeated until the daemon answers. Resolves to undefined when the daemon
   * refuses the file or the person removes it meanwhile.
   */
  add: (file: Blob, options: QueueFile) => Promise<Attachment | undefined>;
  /** Uploads a refused file again. */
  retry: (itemKey: string) => void;
  remove: (itemKey: string) => void;
  /** Removes files that were sent with a message, without deleting them on the daemon. */
  flush: (itemKeys: readonly string[]) => void;
  /** The current list. Asynchronous code reads it here, because `list` may be outdated after waiting. */
  listRef: { readonly current: readonly QueueItem[] };
}

// The queues live outside the views because uploads continue while the person is in another chat. They are stored like
// the unsent texts.
const queues = sharedMap<readonly QueueItem[]>(emptyList);
const stored = unsentValues('files');

interface Upload {
  stop: AbortController;
  end: Promise<Attachment | undefined>;
}
/** By the key of the item. */
const uploads = new Map<string, Upload>();
/** The files that the daemon doesn't have yet, by the key of the item. After a reload, `kept-files.ts` has them. */
const contents = new Map<string, Blob>();

/** Replaces a queue with the result of `change`, and notifies its views. All changes go through this function. */
export function updateQueue(key: string, change: (list: readonly QueueItem[]) => readonly QueueItem[]): void {
  const list = change(queues.get(key));
  queues.set(key, list.length > 0 ? list : emptyList);
  // Files that are being sent are stored with their message, which another window may take over.
  const unsent = list.filter(({ status, isTaken }) => status !== 'sending' && !isTaken);
  stored.keep(key, unsent.length > 0 ? JSON.stringify(unsent) : '');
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
    async add(file, { key: itemKey = randomId(), name, voice = false, durationMs }) {
      // The daemon refuses such a file only after the whole upload, and the text beside it would wait until then.
      const isTooLarge = file.size > ATTACHMENT_MAX;
      const item: QueueItem = {
        key: itemKey,
        name,
        mime: file.type,
        size: file.size,
        voice,
        durationMs,
        preview: null,
        status: isTooLarge ? 'error' : 'loading',
        attachment: null,
        error: isTooLarge ? `Zu groß (max. ${sizeText(ATTACHMENT_MAX)})` : null,
      };
      updateQueue(key, (list) => [...list, item]);
      if (isTooLarge) return undefined;
      contents.set(itemKey, file);
      void keepFile(itemKey, file).then((isKept) => changeItem(key, itemKey, { isKept }));
      return upload(key, item);
    },
    retry(itemKey) {
      const item = listRef.current.find((one) => one.key === itemKey);
      if (item) void upload(key, item);
    },
    remove(itemKey) {
      uploads.get(itemKey)?.stop.abort();
      forget(itemKey);
      for (const { attachment } of takeOut([itemKey])) {
        // The daemon deletes unsent attachments after a while anyway, so a failed request is ignored.
        if (attachment) api.removeAttachment(attachment.id).catch(() => {});
      }
    },
    flush: takeOut,
  };
}

/** The queue of a chat or thread as a hook: the view renders again when the queue changes. */
export function useAttachmentQueue(chatId: string, threadId?: string): AttachmentQueue {
  const queue = useMemo(() => attachmentQueue(chatId, threadId), [chatId, threadId]);
  const key = queueKey(chatId, threadId);
  const list = useSharedEntry(queues, key);
  useEffect(() => {
    takeLeftFiles(key);
    return onFocus(() => takeLeftFiles(key));
  }, [key]);
  return useMemo(() => ({ ...queue, list }), [queue, list]);
}

export function isUploading({ status }: QueueItem): boolean {
  return status === 'loading' || status === 'waiting';
}

/** Resolves to the file once it is uploaded, and to undefined if it was refused or removed. */
export async function uploaded(key: string, itemKey: string): Promise<Attachment | undefined> {
  const attachment = await uploads.get(itemKey)?.end;
  return attachment ?? queues.get(key).find((item) => item.key === itemKey)?.attachment ?? undefined;
}

/** Whether a chat or its agent was deleted meanwhile, or the person was taken out of the round. Its field goes with it. */
export function isChatGone(error: unknown): boolean {
  return error instanceof RequestError && [404, 410].includes(error.status ?? 0);
}

/** Saves a voice memo that can't be sent among the person's downloads, because it exists nowhere else. */
export async function saveMemo(itemKey: string): Promise<void> {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(await readableFile(itemKey));
  link.download = 'Sprachmemo';
  link.click();
}

/** Puts files of an earlier page into the queue again, and goes on with their uploads. */
export function restoreFiles(key: string, items: readonly QueueItem[]): void {
  const known = queues.get(key);
  const missing = items.filter((item) => !known.some((one) => one.key === item.key)).map(restored);
  if (missing.length > 0) updateQueue(key, (list) => [...list, ...missing]);
  for (const item of missing) {
    // The earlier page may have ended between the upload and the deletion.
    if (item.attachment) dropFile(item.key);
    else if (item.status !== 'error') void upload(key, item);
  }
}

/** Image types that get a thumbnail. SVG is left out because it can contain scripts. */
const PREVIEWED = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);

function changeItem(key: string, itemKey: string, change: Partial<QueueItem>): void {
  updateQueue(key, (list) => list.map((item) => (item.key === itemKey ? { ...item, ...change } : item)));
}

function forget(itemKey: string): void {
  contents.delete(itemKey);
  dropFile(itemKey);
}

function upload(key: string, item: QueueItem): Promise<Attachment | undefined> {
  const stop = new AbortController();
  const own: Upload = { stop, end: uploadUntilAnswered(key, item, stop.signal) };
  uploads.set(item.key, own);
  return own.end.finally(() => {
    if (uploads.get(item.key) === own) uploads.delete(item.key);
  });
}

async function uploadUntilAnswered(
  key: string,
  { key: itemKey, name, voice, durationMs }: QueueItem,
  signal: AbortSignal,
): Promise<Attachment | undefined> {
  const [chatId = ''] = key.split('#');
  const change = (outcome: Partial<QueueItem>) => changeItem(key, itemKey, outcome);
  try {
    const file = await readableFile(itemKey);
    const preview = PREVIEWED.has(file.type) ? URL.createObjectURL(file) : null;
    change({ status: 'loading', error: null, preview });
    const options = { name, voice, ...(durationMs && { durationMs }) };
    const attachment = await untilUploaded(
      signal,
      (isWaiting) => change({ status: isWaiting ? 'waiting' : 'loading' }),
      async (attempt) =>
        api.uploadAttachment(chatId, await readableFile(itemKey), { ...options, signal: attempt }),
    );
    if (signal.aborted) return undefined;
    change({ status: 'done', attachment });
    forget(itemKey);
    return attachment;
  } catch (error) {
    if (!signal.aborted) change({ status: 'error', error: errorText(error), canRetry: !isChatGone(error) });
    return undefined;
  }
}

/**
 * Returns the content of a file. Browsers can't read folders, nor files that were saved again or deleted since, and an
 * upload would fail as if the connection were missing. The stored copy takes the place of such a file. Rejects with an
 * empty error if there is none.
 */
async function readableFile(itemKey: string): Promise<Blob> {
  for (const find of [() => contents.get(itemKey), () => keptFile(itemKey)]) {
    const file = await find();
    const start = await file
      ?.slice(0, 1)
      .arrayBuffer()
      .catch(() => null);
    if (!file || !start) continue;
    // Phones may cut the connection to the browser's storage before the next attempt.
    contents.set(itemKey, file);
    return file;
  }
  throw new Error('');
}

for (const [key, text] of stored.restored()) restoreFiles(key, itemsOf(text));

/** Takes over the files that a closed window has left in the same composer. */
function takeLeftFiles(key: string): void {
  const text = stored.takeLeft(key, queues.get(key).length > 0);
  if (text) restoreFiles(key, itemsOf(text));
}

function itemsOf(text: string): QueueItem[] {
  const items = parseJson(text);
  return Array.isArray(items) ? items.filter(isItem) : [];
}

function isItem(stored: unknown): stored is QueueItem {
  return isRecord(stored);
}

/**
 * The address of a thumbnail ends with its page. The daemon has the pictures that were uploaded, and the browser has
 * stored the other files.
 */
function restored(item: QueueItem): QueueItem {
  const preview = item.preview && item.attachment ? api.attachmentUrl(item.attachment.id) : null;
  return { ...item, preview, isKept: true };
}
