/*
 * Defines the preview service and an empty implementation, whose `get` rejects for every id and
 * whose `stop` does nothing.
 */
import type { AttachmentPreview } from '@norv/shared/records/files';
import { missing } from './missing.ts';

/** Previews of office files and archives. */
export interface Previews {
  get(attachmentId: string): Promise<AttachmentPreview>;
  stop(): void;
}

export const noPreviews = (): Previews => ({
  get: async () => missing('Vorschauen'),
  stop: () => {},
});
