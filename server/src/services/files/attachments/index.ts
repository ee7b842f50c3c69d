/**
 * Files, pictures and voice memos that people attach to messages.
 *
 * A file is uploaded as a draft, then checked and bound to a message when that is sent. Drafts are removed after a
 * day. An attachment belongs to at most one message. The files are in the agent's work folder, which the agent can
 * modify, so every access goes through `base/safe-fs`.
 */

import { rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { sizeText } from '@norv/shared/format';
import type { Chat } from '@norv/shared/records/chat';
import type { Attachment, Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import { removeInside } from '#base/safe-fs/index.ts';
import { openStored, storedSize } from '#base/stored-file.ts';
import { id as newId } from '#db/store/core.ts';
import type { Engine } from '#engine/index.ts';
import type { RunAttachment } from '#runtime/adapter.ts';
import { requireOpenChat } from '#services/open-chat.ts';
import { VOICE_MEMO_MAX } from '#services/voice/speech.ts';
import { ATTACHMENT_MAX, ATTACHMENTS_PER_MESSAGE } from './limits.ts';
import { essence, kindOf, safeName } from './names.ts';
import { directFiles, promptText, shortText } from './prompt.ts';
import { storedFile } from './read.ts';
import { copyToTask, inTask } from './task-copy.ts';
import { agentAttachmentsFolder, writeAttachment } from './write.ts';

export * from './limits.ts';
export { isText, kindOf, safeName } from './names.ts';
export { agentAttachmentsFolder, writeAttachment } from './write.ts';
export { sizeText };

/** A file as it came in. */
export interface Upload {
  name: string;
  mime: string;
  data: Uint8Array;
  /** Spoken into the chat itself. */
  voice: boolean;
  durationMs: number | null;
}

/**
 * Files, pictures and voice memos that people send along. Each is uploaded first, and belongs to a message once that
 * is sent. It lies in the work folder of the chat's agent, who has its own tools for it and may do there what it
 * likes: nothing below that folder is reached by its plain path.
 */
export class Attachments {
  readonly #engine: Engine;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** Stores a file that isn't sent yet, and writes down what a voice memo says. */
  async upload(chatId: string, { name, mime: sent, data, voice, durationMs }: Upload): Promise<Attachment> {
    const { store } = this.#engine;
    const chat = requireOpenChat(this.#engine, chatId);
    if (data.length === 0) throw new HttpError(400, 'Leere Datei');
    const mime = essence(sent) || 'application/octet-stream';
    const kind = kindOf(mime, voice);
    const max = kind === 'voice' ? VOICE_MEMO_MAX : ATTACHMENT_MAX;
    if (data.length > max) {
      throw new HttpError(413, `Zu groß (${sizeText(data.length)}, max. ${sizeText(max)}).`);
    }

    const id = newId('att');
    const file = safeName(name || (kind === 'voice' ? this.#memoName() : ''), mime);
    const path = join(this.folder(chat), id, file);
    const duration = durationMs !== null && durationMs > 0 && Number.isFinite(durationMs) ? durationMs : null;
    try {
      writeAttachment(this.#anchor(path), path, data);
      const attachment = store.addAttachment({
        id,
        chatId,
        name: file,
        mime,
        size: data.length,
        kind,
        path,
        durationMs: duration && Math.round(duration),
      });
      if (kind !== 'voice') return attachment;
    } catch (error) {
      this.#removeFile(id, path);
      throw error;
    }
    return this.#transcribe(id, file, mime, data);
  }

  /** Where new attachments of a chat go. */
  folder(chat: Pick<Chat, 'id' | 'agentId'>): string {
    const { cfg, config } = this.#engine;
    if (!chat.agentId) return join(cfg.dataDir, 'norv', 'attachments');
    return agentAttachmentsFolder(config.keyWorkDir(this.#engine.workKey(chat.agentId, chat.id)));
  }

  /** Where it lies. */
  path(attachmentId: string): { path: string; attachment: Attachment } {
    const attachment = this.#engine.store.attachment(attachmentId);
    const file = attachment && storedFile(this.#engine, attachmentId);
    if (!file || storedSize(file) === null) throw notFound();
    return { path: file.path, attachment };
  }

  /** For whoever serves it: read only through the descriptor, and close it. */
  openFile(attachmentId: string): { path: string; attachment: Attachment; fd: number } {
    const attachment = this.#engine.store.attachment(attachmentId);
    const file = attachment && storedFile(this.#engine, attachmentId);
    const fd = file && openStored(file);
    if (!file || fd === null) throw notFound();
    return { path: file.path, attachment, fd };
  }

  /**
   * Those that a message wants to take along, given as a client sent them. Nothing may wait between this and
   * `bind`, or two messages could take the same one.
   */
  check(chatId: string, ids: unknown): Attachment[] {
    if (ids === undefined || ids === null) return [];
    if (!Array.isArray(ids)) throw new HttpError(400, 'attachments muss eine Liste sein');
    if (ids.length > ATTACHMENTS_PER_MESSAGE) {
      throw new HttpError(400, `Höchstens ${ATTACHMENTS_PER_MESSAGE} Anhänge pro Nachricht.`);
    }
    return [...new Set<unknown>(ids)].map((attachmentId) => {
      const attachment =
        typeof attachmentId === 'string' ? this.#engine.store.attachment(attachmentId) : null;
      if (attachment?.chatId !== chatId) throw new HttpError(400, 'Unbekannter Anhang');
      if (attachment.messageId) throw new HttpError(409, `„${attachment.name}“ wurde schon verschickt`);
      return attachment;
    });
  }

  bind(attachments: readonly Attachment[], messageId: string): void {
    for (const attachment of attachments) this.#engine.store.bindAttachment(attachment.id, messageId);
  }

  /** Takes back one that was never sent, with its file. */
  removeDraft(attachmentId: string): void {
    const path = this.#engine.store.attachmentPath(attachmentId);
    if (path !== null) this.#remove(attachmentId, path);
  }

  /** Removes what was uploaded a day ago and never sent; returns how many. */
  cleanUp(now: Date = this.#engine.now()): number {
    const before = new Date(now.getTime() - DAY).toISOString();
    const loose = this.#engine.store.looseAttachments(before);
    for (const { id, path } of loose) this.#remove(id, path);
    return loose.length;
  }

  /** Those that the model can look at itself, if its harness lets it. */
  direct(attachments: readonly Attachment[]): RunAttachment[] {
    return directFiles(this.#engine, attachments);
  }

  /**
   * The block for the prompt, empty without attachments. `direct` are the ids of those that the model is given
   * itself; `tools` says that the run can open files.
   */
  promptText(
    attachments: readonly Attachment[],
    direct: readonly string[],
    options: { tools: boolean },
  ): string {
    return promptText(this.#engine, attachments, direct, options);
  }

  /** A message in words, with what was attached. */
  static shortText(message: Pick<Message, 'text' | 'attachments'>): string {
    return shortText(message);
  }

  /**
   * Copies what people sent lately into the folder of a new task; returns what its agent has to know of it. Counts
   * up to `fromMessage`, or to the newest.
   */
  inTask(chatId: string, fromMessage: string | null, taskFolder: string): string {
    return inTask(this.#engine, chatId, fromMessage, taskFolder);
  }

  /** Copies these into the folder of a task; returns where each copy lies. */
  copyToTask(taskFolder: string, attachments: readonly Attachment[]): Map<Attachment, string> {
    return copyToTask(this.#engine, taskFolder, attachments);
  }

  async #transcribe(id: string, name: string, mime: string, data: Uint8Array): Promise<Attachment> {
    const { store, speech } = this.#engine;
    const heard = await speech.transcript(data, name, mime);
    const [text, hint] = heard.status === 'ok' ? [heard.text, null] : [null, heard.hint];
    const attachment = store.attachmentTranscript(id, text, heard.status, hint);
    store.audit('human', 'speech.transcript', id, { status: heard.status, bytes: data.length });
    // The person has taken it back meanwhile.
    if (!attachment) throw notFound();
    return attachment;
  }

  #memoName(): string {
    return `sprachmemo-${this.#engine.now().toISOString().slice(0, 16).replace(/[T:]/g, '-')}`;
  }

  #anchor(path: string): string | null {
    return this.#engine.config.workAnchor(path)?.folder ?? null;
  }

  #remove(attachmentId: string, path: string): void {
    this.#removeFile(attachmentId, path);
    this.#engine.store.deleteAttachment(attachmentId);
  }

  /**
   * With the folder that each attachment has for itself. One of an old release may lie beside others: then only the
   * file goes. What can't be removed stays: nobody would find it again anyway.
   */
  #removeFile(attachmentId: string, path: string): void {
    const { store, config } = this.#engine;
    const folder = dirname(path);
    const place = basename(folder) === attachmentId ? folder : path;
    const anchor = this.#anchor(path);
    try {
      if (anchor === null) {
        rmSync(place, { recursive: true, force: true });
        return;
      }
      const result = removeInside(place, anchor, config.trashDir());
      if (result.status !== 'kept') return;
      store.audit('norv', 'attachment.cleanup_swapped', attachmentId, { path, kept: result.kept });
    } catch {
      // Its record goes all the same.
    }
  }
}

const DAY = 24 * 3_600_000;

function notFound(): HttpError {
  return new HttpError(404, 'Anhang nicht gefunden');
}
