import { decode } from '#base/decode-text.ts';
import { readStored, type StoredFile } from '#base/files/stored-file.ts';
import { symlinkOnPath } from '#base/safe-fs/index.ts';
import type { Engine } from '#engine/index.ts';

/**
 * Finds an attachment's file. Null if the attachment is unknown or its path leads through a link. The file itself may
 * be missing.
 */
export function storedFile(
  { store, config }: Pick<Engine, 'store' | 'config'>,
  attachmentId: string,
): StoredFile | null {
  const path = store.attachmentPath(attachmentId);
  if (path === null) return null;
  const anchor = config.workAnchor(path)?.folder ?? null;
  return anchor !== null && symlinkOnPath(path, anchor) ? null : { path, anchor };
}

/** Reads the beginning of a text file. Null if it cannot be read or is not text. */
export function readText(
  file: StoredFile,
  max: number,
): { text: string; bytes: number; complete: boolean; isUtf8: boolean } | null {
  // Read one byte more to see whether the text is complete.
  const read = readStored(file, max + 1);
  if (!read) return null;
  const bytes = read.subarray(0, max);
  const complete = read.length <= max;
  // Excel writes its format "Unicode text" as UTF-16, which begins with these two bytes.
  const isUtf16 = bytes[0] === 0xff && bytes[1] === 0xfe;
  if (!isUtf16 && bytes.includes(0)) return null;
  const { text, charset } = isUtf16
    ? { text: new TextDecoder('utf-16le').decode(bytes, { stream: !complete }), charset: 'utf-16le' }
    : decode(bytes, !complete);
  return { text, bytes: bytes.length, complete, isUtf8: charset === 'utf-8' };
}
