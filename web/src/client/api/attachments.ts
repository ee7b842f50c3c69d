import type { Answer } from '@norv/shared/api/index';
import { buildPath } from '@norv/shared/api/path';
import { type UploadOptions, upload } from '../http.ts';
import { fileAddress, get, remove } from './requests.ts';

export const attachments = {
  /** Uploads an attachment for a message that has not been sent yet. */
  uploadAttachment: (id: string, file: Blob, options: UploadOptions) =>
    upload<Answer<'POST /api/chats/:id/attachments'>>(
      buildPath('/api/chats/:id/attachments', { id }),
      file,
      options,
    ),
  removeAttachment: (id: string) => remove('/api/attachments/:id', { id }),
  /** Whether the daemon still has the file. It deletes attachments that were not sent within a day. */
  async hasAttachment(id: string): Promise<boolean> {
    const aborting = new AbortController();
    const { status } = await fetch(fileAddress('/api/attachments/:id', { id }), { signal: aborting.signal });
    aborting.abort();
    return status !== 404;
  },
  attachmentPreview: (id: string) => get('/api/attachments/:id/preview', { id }),
  attachmentUrl: (id: string, download = false) => fileAddress('/api/attachments/:id', { id, download }),
};
