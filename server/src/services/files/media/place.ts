/** Writes media into the agent's attachment folder and binds them to a message, each content once per task or chat. */

import { dirname, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { Attachment } from '@norv/shared/records/message';
import { ATTACHMENT_MAX } from '#base/files/stored-file.ts';
import { tryTo } from '#base/safe-fs/handles.ts';
import { removeInside } from '#base/safe-fs/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { id as newId } from '#db/store/core.ts';
import { essence, safeName } from '../attachments/names.ts';
import { agentAttachmentsFolder, writeAttachment } from '../attachments/write.ts';
import { isPicture, type MediaEngine, type MediaLocation, type Medium } from './types.ts';

const SHOWN_KEYS_MAX = 500;

export interface DroppedMedium {
  name: string;
  size: number;
  reason: 'too-large' | 'not-filed';
}

/** A medium that is on disk and has no record yet. */
interface PlacedMedium {
  id: string;
  name: string;
  mime: string;
  size: number;
  path: string;
  /** The content's digest for the duplicate check; null if the medium is not checked. */
  digest: string | null;
}

/** The SHA-256 digests of the contents that were shown, per task, or per chat outside tasks. In memory only. */
export class ShownContent {
  readonly #digestsByKey = new Map<string, Set<string>>();

  has({ taskId, chatId }: MediaLocation, digest: string): boolean {
    return this.#digestsByKey.get(taskId ?? chatId)?.has(digest) ?? false;
  }

  add({ taskId, chatId }: MediaLocation, digest: string): void {
    const key = taskId ?? chatId;
    this.#digestsByKey.set(key, (this.#digestsByKey.get(key) ?? new Set<string>()).add(digest));
    const [oldest] = this.#digestsByKey.keys();
    if (oldest && this.#digestsByKey.size > SHOWN_KEYS_MAX) this.#digestsByKey.delete(oldest);
  }
}

/**
 * The media of one message. Add them one by one, and then call either `bind` or `discard`. A batch keeps no bytes, so
 * only one file has to be in memory at a time.
 */
export class MediaBatch {
  /** The number of media that were left out because their content was shown before. */
  duplicate = 0;
  readonly dropped: DroppedMedium[] = [];
  readonly #placed: PlacedMedium[] = [];
  readonly #engine: MediaEngine;
  readonly #shown: ShownContent;
  readonly #location: MediaLocation;

  constructor(engine: MediaEngine, shown: ShownContent, location: MediaLocation) {
    this.#engine = engine;
    this.#shown = shown;
    this.#location = location;
  }

  get isEmpty(): boolean {
    return this.#placed.length === 0;
  }

  /** Writes the medium, unless it is empty, too large or a duplicate. */
  add(medium: Medium): void {
    const { name, data } = medium;
    if (data.length === 0) return;
    if (data.length > ATTACHMENT_MAX) {
      this.dropped.push({ name, size: data.length, reason: 'too-large' });
      return;
    }
    const digest = sha256Hex(data);
    const isDuplicate =
      this.#shown.has(this.#location, digest) || this.#placed.some((placed) => placed.digest === digest);
    if (isDuplicate) this.duplicate += 1;
    else this.#place(medium, digest);
  }

  /** Writes the medium without the duplicate test. Returns false if that failed. */
  attach(medium: Medium): boolean {
    return this.#place(medium, null);
  }

  /** Stores the records. The contents count as shown only once the surrounding transaction has committed. */
  bind(messageId: string): Attachment[] {
    const { store } = this.#engine;
    const { chatId } = this.#location;
    return store.transaction(() =>
      this.#placed.map(({ digest, ...file }) => {
        const record = store.addAttachment({
          ...file,
          chatId,
          kind: isPicture(file.mime) ? 'image' : 'file',
        });
        store.bindAttachment(record.id, messageId);
        if (digest) store.afterCommit(() => this.#shown.add(this.#location, digest));
        return { ...record, messageId };
      }),
    );
  }

  /** Removes the written files, which then count as dropped. */
  discard(): void {
    for (const { name, size, path } of this.#placed.splice(0)) {
      this.#removeFolderOf(path);
      this.dropped.push({ name, size, reason: 'not-filed' });
    }
  }

  #place(medium: Medium, digest: string | null): boolean {
    const { config } = this.#engine;
    const { agentId, chatId, taskId } = this.#location;
    const mime = essence(medium.mime) || 'application/octet-stream';
    const file = { id: newId('att'), name: safeName(medium.name, mime), mime, size: medium.data.length };
    let path: string | null = null;
    try {
      const workDir = config.keyWorkDir(this.#engine.workKey(agentId, chatId, taskId));
      path = join(agentAttachmentsFolder(workDir), file.id, file.name);
      writeAttachment(config.workAnchor(path)?.folder ?? null, path, medium.data);
      this.#placed.push({ ...file, path, digest });
      return true;
    } catch (error) {
      console.warn(`[norvd] ${file.name} nicht abgelegt`, errorText(error));
      if (path) this.#removeFolderOf(path);
      this.dropped.push({ name: file.name, size: file.size, reason: 'not-filed' });
      return false;
    }
  }

  #removeFolderOf(path: string): void {
    const { config } = this.#engine;
    const anchor = config.workAnchor(path)?.folder;
    if (anchor) tryTo(() => removeInside(dirname(path), anchor, config.trashDir()));
  }
}

/** Whether messages can still be posted to the chat. `store.chat` also returns deleted chats. */
export function isChatAlive({ store }: Pick<MediaEngine, 'store'>, chatId: string): boolean {
  return store.chatOwner(chatId) !== null && !store.chatDeleted(chatId);
}
