import type { AttachmentPreview } from '../records/files.ts';
import type { Attachment } from '../records/message.ts';
import type { Done } from './answers.ts';

/** The files that people attach to messages. */
export interface AttachmentRoutes {
  /** Receives the raw bytes of one file. Its name and the data of a voice memo are in the headers. */
  'POST /api/chats/:id/attachments': { answer: Attachment };
  'GET /api/attachments/:id/meta': { answer: Attachment };
  'GET /api/attachments/:id/preview': { answer: AttachmentPreview };
  /** Deletes an attachment whose message has not been sent yet. */
  'DELETE /api/attachments/:id': { answer: Done };
}
