import { thousands } from '@norv/shared/format';
import type { AttachmentPreview } from '@norv/shared/records/files';
import { api } from '../../client/api/index.ts';
import { RequestError } from '../../client/http.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';

/** The preview of a Word file contains its pictures, so only the most recent previews are cached. */
const MAX_CACHED = 20;

const cache = new Map<string, Promise<AttachmentPreview>>();

/**
 * Loads the daemon's preview of an attachment that browsers can't display. Previews and refusals are cached; after
 * other errors the next call asks again.
 */
export function fetchAttachmentPreview(attachmentId: string): Promise<AttachmentPreview> {
  const preview = cache.get(attachmentId) ?? api.attachmentPreview(attachmentId);
  if (!cache.has(attachmentId)) {
    preview.catch((error: unknown) => {
      const isFinal = error instanceof RequestError && error.status !== undefined && error.status < 500;
      if (!isFinal) cache.delete(attachmentId);
    });
  }
  cache.delete(attachmentId);
  cache.set(attachmentId, preview);
  const [oldest] = cache.keys();
  if (cache.size > MAX_CACHED && oldest) cache.delete(oldest);
  return preview;
}

export interface LoadedPreview {
  /** Null while loading, and without an attachment. */
  preview: AttachmentPreview | null;
  error: string | null;
}

export function useAttachmentPreview(attachmentId: string | undefined): LoadedPreview {
  const { data, error } = useLoaded(attachmentId ?? null, () => fetchAttachmentPreview(attachmentId ?? ''));
  return { preview: data ?? null, error: data ? null : error };
}

/** "3 Blätter", "1 Folie", "1.234 Dateien"; undefined for previews that count nothing. */
export function previewCountText(preview: AttachmentPreview | null | undefined): string | undefined {
  switch (preview?.kind) {
    case 'xlsx':
      return preview.sheets.length === 1 ? '1 Blatt' : `${preview.sheets.length} Blätter`;
    case 'pptx':
      return preview.slides.length === 1 ? '1 Folie' : `${thousands(preview.slides.length)} Folien`;
    case 'zip':
      return preview.count === 1 ? '1 Datei' : `${thousands(preview.count)} Dateien`;
    default:
      return undefined;
  }
}
