/** The job and answer of a preview child, and the kinds of files that have a preview. */
import type { AttachmentPreview } from '@norv/shared/records/files';
import type { StoredFile } from '#base/files/stored-file.ts';
import type { ZipErrorCode } from './zip.ts';

/** The input of a child. */
export interface PreviewJob {
  /** The name of the file, whose extension decides how it is read. */
  name: string;
  /** An attachment, which the child reads itself, or the content of another file. */
  source: StoredFile | Uint8Array;
}

/**
 * The answer of a child. `unavailable` means that the file could not be opened or read, so this is not remembered as
 * a fault of the file.
 */
export type PreviewAnswer =
  { preview: AttachmentPreview | undefined } | { error: string; code: ZipErrorCode | 'unavailable' };

/** The time to read a file for an agent. Longer than for a preview, because the agent can't do its work without it. */
export const TEXT_TIMEOUT_MS = 60_000;

/** The largest number of nested levels in a preview: preview, sheets, sheet, rows, row. */
export const PREVIEW_DEPTH = 5;

export type PreviewKind = AttachmentPreview['kind'];

const KINDS = new Map<string, PreviewKind>([
  ['zip', 'zip'],
  ['docx', 'docx'],
  ['docm', 'docx'],
  ['xlsx', 'xlsx'],
  ['xlsm', 'xlsx'],
  ['pptx', 'pptx'],
  ['pptm', 'pptx'],
  ['eml', 'mail'],
]);

export const PREVIEW_KINDS: ReadonlySet<unknown> = new Set(KINDS.values());

/** The kind of preview that a file with this name gets, or undefined if there is none. */
export function previewKind(name: string): PreviewKind | undefined {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? KINDS.get(name.slice(dot + 1).toLowerCase()) : undefined;
}
