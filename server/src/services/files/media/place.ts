/** Writes media into the agent's attachment folder and binds them to a message, each file once per task or chat. */

import { dirname, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import type { Attachment } from '@norv/shared/records/message';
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

/** A file that was shown, or that is about to be. */
interface ShownFile {
  name: string;
  digest: string;
}

/** A file's newest card. */
interface ShownCard {
  attachment: Attachment;
  /** The newest message of a person when the card was posted. */
  lastMessage: string | null;
}

/**
 * The files that were shown, per task, or per chat outside tasks, by their names and the SHA-256 digests of their
 * contents. In memory only.
 *
 * A person goes by the newest card with a file's name. So a content that was shown before counts as new again if that
 * card has another one. The names of an app's media were mostly made up for the card, so their contents are known under
 * every name.
 */
export class ShownContent {
  readonly #shown = new Map<string, Map<string, ShownCard>>();
  /** Per chat: the digest on the newest card of each name. */
  readonly #newest = new Map<string, Map<string, string>>();

  /** The card with which the person has the file before them. With `lastMessage`, only cards below it count. */
  card(
    { taskId, chatId }: MediaLocation,
    { name, digest }: ShownFile,
    lastMessage?: string | null,
  ): Attachment | null {
    const shown = this.#shown.get(taskId ?? chatId);
    const card = shown?.get(keyOf(digest, name)) ?? shown?.get(digest);
    if (!card || (lastMessage !== undefined && lastMessage !== card.lastMessage)) return null;
    return (this.#newest.get(chatId)?.get(name) ?? digest) === digest ? card.attachment : null;
  }

  add(
    { taskId, chatId }: MediaLocation,
    { name, digest }: ShownFile,
    card: ShownCard,
    isFromApp: boolean,
  ): void {
    remember(this.#shown, taskId ?? chatId, keyOf(digest, name), card);
    if (isFromApp) remember(this.#shown, taskId ?? chatId, digest, card);
    remember(this.#newest, chatId, name, digest);
  }
}

function keyOf(digest: string, name: string): string {
  return `${digest} ${name}`;
}

function remember<T>(memory: Map<string, Map<string, T>>, key: string, entry: string, value: T): void {
  memory.set(key, (memory.get(key) ?? new Map<string, T>()).set(entry, value));
  const [oldest] = memory.keys();
  if (oldest && memory.size > SHOWN_KEYS_MAX) memory.delete(oldest);
}

export interface BatchOptions {
  /** Also shows files again that were posted before the newest message of a person. */
  showsAgain?: boolean;
  /** The media come from an app's result. */
  isFromApp?: boolean;
}

/**
 * The media of one message. Add them one by one, and then call either `bind` or `discard`. A batch keeps no bytes, so
 * only one file has to be in memory at a time.
 */
export class MediaBatch {
  /** The earlier cards of the media that were left out because the person has them before them. */
  readonly seen: Attachment[] = [];
  readonly dropped: DroppedMedium[] = [];
  readonly #placed: PlacedMedium[] = [];
  readonly #engine: MediaEngine;
  readonly #shown: ShownContent;
  readonly #location: MediaLocation;
  /** The newest message of a person in the chat. */
  readonly #lastMessage: string | null;
  readonly #showsAgain: boolean;
  readonly #isFromApp: boolean;

  constructor(
    engine: MediaEngine,
    shown: ShownContent,
    location: MediaLocation,
    { showsAgain = false, isFromApp = false }: BatchOptions = {},
  ) {
    this.#engine = engine;
    this.#shown = shown;
    this.#location = location;
    this.#lastMessage = engine.store.newestHumanMessage(location.chatId, location.taskId);
    this.#showsAgain = showsAgain;
    this.#isFromApp = isFromApp;
  }

  get isEmpty(): boolean {
    return this.#placed.length === 0;
  }

  /** Writes the medium, unless it is empty or too large, or the person has it before them. */
  add(medium: Medium): void {
    const { name, data } = medium;
    if (data.length === 0) return;
    if (data.length > ATTACHMENT_MAX) {
      this.dropped.push({ name, size: data.length, reason: 'too-large' });
      return;
    }
    const digest = sha256Hex(data);
    const isHere = this.#placed.some(
      (placed) => placed.digest === digest && (this.#isFromApp || placed.given === name),
    );
    if (isHere) return;
    const lastMessage = this.#showsAgain ? this.#lastMessage : undefined;
    const card = this.#shown.card(this.#location, { name, digest }, lastMessage);
    if (!card) this.#place(medium, digest);
    else if (!this.seen.includes(card)) this.seen.push(card);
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
        const attachment = { ...record, messageId };
        if (digest) {
          const card = { attachment, lastMessage: this.#lastMessage };
          store.afterCommit(() =>
            this.#shown.add(this.#location, { name: given, digest }, card, this.#isFromApp),
          );
        }
        return attachment;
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
