import type { StoredFile } from '#base/files/stored-file.ts';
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
