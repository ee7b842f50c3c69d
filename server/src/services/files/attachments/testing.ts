import type { Attachment } from '@norv/shared/records/message';
import type { Engine } from '#engine/index.ts';
import type { Upload } from './index.ts';

/** Uploads a file into a chat. Without a given type, its name decides. */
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
