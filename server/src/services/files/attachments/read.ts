import { symlinkOnPath } from '#base/safe-fs/index.ts';
import type { StoredFile } from '#base/stored-file.ts';
import type { Engine } from '#engine/index.ts';

/** Null for an attachment that isn't known, or whose path leads through a link. The file itself may be gone. */
export function storedFile(
  { store, config }: Pick<Engine, 'store' | 'config'>,
  attachmentId: string,
): StoredFile | null {
  const path = store.attachmentPath(attachmentId);
  if (path === null) return null;
  const anchor = config.workAnchor(path)?.folder ?? null;
  return anchor !== null && symlinkOnPath(path, anchor) ? null : { path, anchor };
}
