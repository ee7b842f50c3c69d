/** Writes media into the agent's attachment folder and binds them to a message, each content once per task or chat. */

import { dirname, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { Attachment } from '@norv/shared/records/message';
import { ATTACHMENT_MAX } from '#base/files/stored-file.ts';
import { tryTo } from '#base/safe-fs/handles.ts';
import { removeInside } from '#base/safe-fs/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { attempt } from '#db/attempt.ts';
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
  /** The name before unsafe characters were replaced. */
  given: string;
  mime: string;
  size: number;
  path: string;
  /** The content's digest for the duplicate check; null if the medium is not checked. */
  digest: string | null;
}

/** A content that was shown, or that is about to be. */
interface ShownFile {
  name: string;
  digest: string;
}

/**
 * The SHA-256 digests of the contents that were shown, per task, or per chat outside tasks. In memory only.
 *
 * A person goes by the newest card with a file's name. So a content that was shown before counts as new again if that
 * card has another one.
 */
export class ShownContent {
  /** Per task or chat: the newest message of a person when the content was last shown, by digest. */
  readonly #shown = new Map<string, Map<string, string | null>>();
  /** Per chat: the digest on the newest card of each name. */
  readonly #newest = new Map<string, Map<string, string>>();

  /** Whether the person has the file before them. With `lastMessage`, only cards below that message count. */
  has({ taskId, chatId }: MediaLocation, { name, digest }: ShownFile, lastMessage?: string | null): boolean {
    const shownAfter = this.#shown.get(taskId ?? chatId)?.get(digest);
    if (shownAfter === undefined) return false;
    if (lastMessage !== undefined && lastMessage !== shownAfter) return false;
    return (this.#newest.get(chatId)?.get(name) ?? digest) === digest;
  }

  add({ taskId, chatId }: MediaLocation, { name, digest }: ShownFile, lastMessage: string | null): void {
    remember(this.#shown, taskId ?? chatId, digest, lastMessage);
    remember(this.#newest, chatId, name, digest);
  }
}

function remember<T>(memory: Map<string, Map<string, T>>, key: string, entry: string, value: T): void {
  memory.set(key, (memory.get(key) ?? new Map<string, T>()).set(entry, value));
  const [oldest] = memory.keys();
  if (oldest && memory.size > SHOWN_KEYS_MAX) memory.delete(oldest);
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
  /** The newest message of a person in the chat. */
  readonly #lastMessage: string | null;
  readonly #showsAgain: boolean;

  /** `showsAgain` also shows contents that were posted before the newest message of a person. */
  constructor(
    engine: MediaEngine,
    shown: ShownContent,
    location: MediaLocation,
    { showsAgain = false }: { showsAgain?: boolean } = {},
  ) {
    this.#engine = engine;
    this.#shown = shown;
    this.#location = location;
    this.#lastMessage = engine.store.newestHumanMessage(location.chatId, location.taskId);
    this.#showsAgain = showsAgain;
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
      this.#shown.has(this.#location, { name, digest }, this.#showsAgain ? this.#lastMessage : undefined) ||
      this.#placed.some((placed) => placed.digest === digest);
    if (isDuplicate) this.duplicate += 1;
    else this.#place(medium, digest);
  }

  /** Writes the medium without the duplicate test. Returns false if that failed. */
  attach(medium: Medium): boolean {
    return this.#place(medium, null);
  }

  /** Stores the records. The contents count as shown only once the surrounding transaction has committed. */
  bind(messageId: string): Attachment[] {
    const { store, memory } = this.#engine;
    const { chatId } = this.#location;
    return store.transaction(() => {
      // The archive gets the names of the files, because people search for them and the answer may not mention them.
      store.afterCommit(() => {
        const [chat, message] = [store.chat(chatId), store.message(messageId)];
        if (!chat || !message?.attachments?.length) return;
        attempt('Dateien ins Gedächtnis aufnehmen', () => memory.indexPass(chat, null, message));
      });
      return this.#placed.map(({ digest, given, ...file }) => {
        const record = store.addAttachment({
          ...file,
          chatId,
          kind: isPicture(file.mime) ? 'image' : 'file',
        });
        store.bindAttachment(record.id, messageId);
        if (digest) {
          const shown = { name: given, digest };
          store.afterCommit(() => this.#shown.add(this.#location, shown, this.#lastMessage));
        }
        return { ...record, messageId };
      });
    });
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
      this.#placed.push({ ...file, given: medium.name, path, digest });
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
