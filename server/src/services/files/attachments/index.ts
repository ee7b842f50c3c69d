/**
 * Files, pictures and voice memos that people attach to messages.
 *
 * A file is uploaded as a draft, then checked and bound to a message when that is sent. Drafts are removed after
 * `UNSENT_MAX_AGE_MS`, like the texts beside them. An attachment belongs to at most one message. The files are in the
 * agent's work folder, which the agent can modify, so every access goes through `base/safe-fs`.
 */

import { rmSync } from 'node:fs';
import { basename, dirname, join, sep } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { sizeText } from '@norv/shared/format';
import type { Chat } from '@norv/shared/records/chat';
import type { Attachment, Message } from '@norv/shared/records/message';
import { UNSENT_MAX_AGE_MS } from '@norv/shared/wishes';
import { openStored, readStored, storedSize } from '#base/files/stored-file.ts';
import { HttpError } from '#base/http-error.ts';
import { removeInside } from '#base/safe-fs/index.ts';
import { id as newId } from '#db/store/core.ts';
import type { Engine } from '#engine/index.ts';
import type { RunAttachment } from '#runtime/adapter.ts';
import { personRoot } from '#services/config/layout.ts';
import { requireOpenChat } from '#services/open-chat.ts';
import { VOICE_MEMO_MAX } from '#services/voice/speech.ts';
import { mimeFromName } from '../media/types.ts';
import { keepRoundFiles } from './handover.ts';
import { ATTACHMENT_MAX, ATTACHMENTS_PER_MESSAGE } from './limits.ts';
import { filesForTask } from './meant-files.ts';
import { essence, kindOf, safeName } from './names.ts';
import { directFiles, listText, type PromptOptions, promptText, shortText } from './prompt.ts';
import { storedFile } from './read.ts';
import { copyForAgent } from './task-copy.ts';
import { agentAttachmentsFolder, writeAttachment } from './write.ts';

type AttachmentsEngine = Pick<
  Engine,
  'daemonOptions' | 'config' | 'now' | 'projects' | 'speech' | 'store' | 'tasks' | 'workKey'
>;

export * from './limits.ts';
export { agentAttachmentsFolder, writeAttachment } from './write.ts';

/** An uploaded file with what the client says about it. */
export interface Upload {
  name: string;
  mime: string;
  data: Uint8Array;
  /** Whether the person recorded the file in the chat as a voice memo. */
  voice: boolean;
  durationMs: number | null;
}

/**
 * Stores attachments and gives agents access to them. Agents may change or replace anything in their work folder, so
 * never open an attachment by its plain path.
 */
export class Attachments {
  readonly #engine: AttachmentsEngine;

  constructor(engine: AttachmentsEngine) {
    this.#engine = engine;
  }

  /**
   * Stores a file as a draft. Transcribes a voice memo before returning. Agents can't listen, so a memo that is only
   * for them is refused while the service is unavailable: its person keeps the recording, and uploads it again.
   */
  async upload(chatId: string, { name, mime: sent, data, voice, durationMs }: Upload): Promise<Attachment> {
    const { store } = this.#engine;
    const chat = requireOpenChat(this.#engine, chatId);
    if (data.length === 0) throw new HttpError(400, 'Leere Datei');
    // Some phones and programs pass a file on without its type.
    const type = essence(sent) || 'application/octet-stream';
    const mime = type === 'application/octet-stream' && !voice ? mimeFromName(name) : type;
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
    const needsWords = voice && !store.sharedRound(chatId);
    return this.#transcribe(id, { name: file, mime, data, needsWords });
  }

  /** The folder for new attachments of a chat. */
  folder(chat: Pick<Chat, 'id' | 'agentId'>): string {
    const { config } = this.#engine;
    if (!chat.agentId) return this.#sharedFolder();
    return agentAttachmentsFolder(config.keyWorkDir(this.#engine.workKey(chat.agentId, chat.id)));
  }

  /** The path of an attachment. Throws 404 if the file is missing. */
  path(attachmentId: string): { path: string; attachment: Attachment } {
    const attachment = this.#engine.store.attachment(attachmentId);
    const file = attachment && storedFile(this.#engine, attachmentId);
    if (!file || storedSize(file) === null) throw notFound();
    return { path: file.path, attachment };
  }

  /**
   * Opens an attachment so that it can be sent to a client. The caller reads only through the descriptor, and closes
   * it.
   */
  openFile(attachmentId: string): { path: string; attachment: Attachment; fd: number } {
    const attachment = this.#engine.store.attachment(attachmentId);
    const file = attachment && storedFile(this.#engine, attachmentId);
    const fd = file && openStored(file);
    if (!file || fd === null) throw notFound();
    return { path: file.path, attachment, fd };
  }

  /**
   * Returns the attachments for a new message. `ids` is the unchecked value from the client. There must be no `await`
   * between this call and `bind`, or two messages could take the same attachment.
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

  /**
   * Copies attachments into another chat, whose agent can't read the originals. The copies are drafts until they are
   * bound. Leaves out files that can't be copied.
   */
  copyToChat(chat: Chat, attachments: readonly Attachment[]): Attachment[] {
    return attachments.flatMap((original) => {
      const file = storedFile(this.#engine, original.id);
      const data = file && readStored(file);
      if (!data) return [];
      const id = newId('att');
      const path = join(this.folder(chat), id, original.name);
      try {
        writeAttachment(this.#anchor(path), path, data);
        return [this.#addCopy(original, { id, chatId: chat.id, path })];
      } catch (error) {
        console.warn(`[norvd] Anhang ${original.name} nicht in den anderen Chat kopiert`, errorText(error));
        this.#removeFile(id, path);
        return [];
      }
    });
  }

  /** Removes an attachment that was never sent, with its file. */
  removeDraft(attachmentId: string): void {
    const path = this.#engine.store.attachmentPath(attachmentId);
    if (path !== null) this.#remove(attachmentId, path);
  }

  /** Removes the drafts that were not sent in `UNSENT_MAX_AGE_MS`, and returns their number. */
  cleanUp(now: Date = this.#engine.now()): number {
    const before = new Date(now.getTime() - UNSENT_MAX_AGE_MS).toISOString();
    const loose = this.#engine.store.looseAttachments(before);
    for (const { id, path } of loose) this.#remove(id, path);
    return loose.length;
  }

  /** The attachments that are passed to the model as files, if its harness supports that. */
  direct(attachments: readonly Attachment[]): RunAttachment[] {
    return directFiles(this.#engine, attachments);
  }

  /**
   * Returns the prompt text for attachments, or an empty text if there are none. `direct` has the ids of those that
   * the model gets as files.
   */
  promptText(attachments: readonly Attachment[], direct: readonly string[], options: PromptOptions): string {
    return promptText(this.#engine, attachments, direct, options);
  }

  /** Lists files by name and path, for agents that can open them. Empty if there are none. */
  listText(attachments: readonly Attachment[]): string {
    return listText(this.#engine, attachments);
  }

  /** Returns a message as plain text, including the names of its attachments. */
  static shortText(message: Pick<Message, 'text' | 'attachments'>): string {
    return shortText(message);
  }

  /**
   * Copies recently sent files into the folder of a new task, and returns the text that tells its agent about them,
   * which is empty if there are none. Searches the messages up to `fromMessage`, or up to the newest if that is null,
   * and those up to `planMessage`. Older files are copied if the `brief` names them.
   */
  inTask(
    chatId: string,
    fromMessage: string | null,
    taskFolder: string,
    planMessage: string | null = null,
    brief = '',
  ): string {
    const files = filesForTask(this.#engine, chatId, fromMessage, planMessage, brief);
    return copyForAgent(this.#engine, taskFolder, files);
  }

  /** Copies attachments into a task's folder. Returns the note for its agent, which is empty without attachments. */
  copyForAgent(taskFolder: string, attachments: readonly Attachment[]): string {
    return copyForAgent(this.#engine, taskFolder, attachments);
  }

  /** Keeps what an agent has shown in rounds, before its work folders are archived. Never rejects. */
  keepRoundFiles(agentId: string): Promise<void> {
    const { config } = this.#engine;
    const isOfAgent = (path: string) => config.workAnchor(path)?.agentId === agentId;
    return keepRoundFiles(this.#engine, isOfAgent, this.#sharedFolder());
  }

  /** Keeps what agents have shown in rounds from a person's area, before that is deleted. Never rejects. */
  keepRoundFilesOf(userId: string): Promise<void> {
    const area = personRoot(this.#engine.config.root, userId) + sep;
    return keepRoundFiles(this.#engine, (path) => path.startsWith(area), this.#sharedFolder());
  }

  #addCopy(
    { name, mime, size, kind, durationMs, transcript, transcriptStatus, transcriptHint }: Attachment,
    place: { id: string; chatId: string; path: string },
  ): Attachment {
    const { store } = this.#engine;
    const copy = store.addAttachment({ ...place, name, mime, size, kind, durationMs });
    if (!transcriptStatus) return copy;
    return store.attachmentTranscript(place.id, transcript, transcriptStatus, transcriptHint) ?? copy;
  }

  async #transcribe(
    id: string,
    { name, mime, data, needsWords }: Pick<Upload, 'name' | 'mime' | 'data'> & { needsWords: boolean },
  ): Promise<Attachment> {
    const { store, speech } = this.#engine;
    const heard = await speech.transcript(data, name, mime);
    if (needsWords && heard.status === 'error' && heard.isUnavailable) {
      this.removeDraft(id);
      // The page would repeat the upload endlessly after one of the statuses for a missing answer.
      throw new HttpError(424, `Die Abschrift geht gerade nicht: ${heard.hint}`);
    }
    const [text, hint] = heard.status === 'ok' ? [heard.text, null] : [null, heard.hint];
    const attachment = store.attachmentTranscript(id, text, heard.status, hint);
    store.audit('human', 'speech.transcript', id, { status: heard.status, bytes: data.length });
    // The person discarded the draft during the transcription.
    if (!attachment) throw notFound();
    return attachment;
  }

  /** The folder for attachments of chats without an agent of their own. */
  #sharedFolder(): string {
    return join(this.#engine.daemonOptions.dataDir, 'norv', 'attachments');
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
   * Removes the file with the folder that belongs to this attachment alone. Old releases stored several files in one
   * folder; then only the file is removed. A file that cannot be removed is left behind.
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
      // Continue: the caller deletes the record in any case.
    }
  }
}

function notFound(): HttpError {
  return new HttpError(404, 'Anhang nicht gefunden');
}
