import type { AttachmentPreview } from '@norv/shared/records/files';
import type { Attachment } from '@norv/shared/records/message';
import { type UploadOptions, upload } from '../http.ts';
import { fileAddress } from './requests.ts';
import { type Done, get, remove } from './untyped-requests.ts';

export const attachments = {
  /** Uploads an attachment for a message that has not been sent yet. */
  uploadAttachment: (chatId: string, file: Blob, options: UploadOptions) =>
    upload<Attachment>(`/api/chats/${chatId}/attachments`, file, options),
  removeAttachment: (attachmentId: string) => remove<Done>(`/api/attachments/${attachmentId}`),
  attachmentPreview: (attachmentId: string) =>
    get<AttachmentPreview>(`/api/attachments/${attachmentId}/preview`),
  attachmentUrl: (id: string, download = false) => fileAddress('/api/attachments/:id', { id, download }),
};
