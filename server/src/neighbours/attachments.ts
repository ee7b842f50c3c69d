import type { Attachment, Message } from '@norv/shared/records/message';
import { HttpError } from '../http-error.ts';
import type { RunAttachment } from '../runtime/adapter.ts';
import { missing, notFound } from './missing.ts';

/** Files, pictures and voice memos in chats. */
export interface Attachments {
  upload(
    chatId: string,
    file: { name: string; mime: string; data: Uint8Array; voice: boolean; durationMs: number | null },
  ): Promise<Attachment>;
  /** Those that a message wants to take along; refused unless each is there and still unsent. */
  check(chatId: string, ids: unknown): Attachment[];
  bind(attachments: Attachment[], messageId: string): void;
  /** Takes back one that was never sent, with its file. */
  removeDraft(attachmentId: string): void;
  /** Removes what was uploaded a day ago and never sent; returns how many. */
  cleanUp(now?: Date): number;

  path(attachmentId: string): { path: string; attachment: Attachment };
  /** The caller closes the descriptor. */
  openFile(attachmentId: string): { path: string; attachment: Attachment; fd: number };

  /** Those that the model can look at itself. */
  direct(attachments: Attachment[]): RunAttachment[];
  /** The block `<attachments>` for the prompt. `tools`: the run can open files. */
  promptText(attachments: Attachment[], direct: readonly string[], options: { tools: boolean }): string;
  /** The message in words, with what was attached. */
  shortText(message: Message): string;
}

/** The largest attachment: 25 MiB. */
export const ATTACHMENT_MAX = 26_214_400;

export const ATTACHMENTS_PER_MESSAGE = 10;

export const noAttachments = (): Attachments => ({
  upload: async () => missing('Anhänge'),
  check: (_chatId, ids) => {
    if (ids === undefined || ids === null || (Array.isArray(ids) && ids.length === 0)) return [];
    throw new HttpError(400, 'Unbekannter Anhang');
  },
  bind: () => {},
  removeDraft: () => notFound(NO_ATTACHMENT),
  cleanUp: () => 0,

  path: () => notFound(NO_ATTACHMENT),
  openFile: () => notFound(NO_ATTACHMENT),

  direct: () => [],
  promptText: () => '',
  shortText: (message) => message.text,
});

const NO_ATTACHMENT = 'Anhang nicht gefunden';
