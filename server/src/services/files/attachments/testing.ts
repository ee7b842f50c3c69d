import type { Attachment } from '@norv/shared/records/message';
import type { Engine } from '#engine/index.ts';
import type { Upload } from './index.ts';

/** Uploads a file into a chat; of a type that says nothing, unless the test names one. */
export function upload(
  engine: Engine,
  chatId: string,
  name: string,
  data: string | Uint8Array,
  more: Partial<Upload> = {},
): Promise<Attachment> {
  return engine.attachments.upload(chatId, {
    name,
    mime: 'application/octet-stream',
    data: Buffer.from(data),
    voice: false,
    durationMs: null,
    ...more,
  });
}
