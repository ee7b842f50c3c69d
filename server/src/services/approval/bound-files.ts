/**
 * The attachments of mails that are bound to an approval. Their contents may be shown and sent only while they are the
 * ones that the card listed.
 */

import { dirname } from 'node:path';
import { readInside } from '#base/safe-fs/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { mailFiles, type PlannedFile } from './policy/planned-files.ts';

/** Reads the file. Null if it has changed since, or is no longer there. */
export function readBound({ path, anchor, size, sha256 }: PlannedFile): Buffer | null {
  const data = anchor === undefined ? null : readInside(path, dirname(path), anchor, size);
  return data && sha256Hex(data) === sha256 ? data : null;
}

/** Returns the first attachment that has changed since the card appeared. */
export function changedAttachment(files: readonly PlannedFile[]): PlannedFile | null {
  return mailFiles(files).find((file) => file.anchor !== undefined && !readBound(file)) ?? null;
}
