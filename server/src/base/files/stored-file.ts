import { closeSync, fstatSync, openSync } from 'node:fs';
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { openFileInside, readAll } from '#base/safe-fs/index.ts';

/** The place of an attachment. */
export interface StoredFile {
  path: string;
  /** The work folder above the file, which no container can replace. Null if no container can write there. */
  anchor: string | null;
}

/**
 * Opens an attachment for reading. Null if the file no longer exists or was replaced by something else. The caller
 * closes the descriptor.
 */
export function openStored({ path, anchor }: StoredFile): number | null {
  if (anchor !== null) return openFileInside(path, anchor, anchor);
  try {
    return openSync(path, 'r');
  } catch {
    return null;
  }
}

/** The file's current size. Null if it no longer exists. */
export function storedSize(file: StoredFile): number | null {
  return withStored(file, (fd) => fstatSync(fd).size);
}

/** Reads the first `max` bytes. Null if the file is unreadable or has become larger than any attachment may be. */
export function readStored(file: StoredFile, max = ATTACHMENT_MAX): Buffer | null {
  return withStored(file, (fd) => {
    const { size } = fstatSync(fd);
    return size <= ATTACHMENT_MAX ? readAll(fd, Math.min(size, max)) : null;
  });
}

function withStored<T>(file: StoredFile, work: (fd: number) => T): T | null {
  const fd = openStored(file);
  if (fd === null) return null;
  try {
    return work(fd);
  } catch {
    return null;
  } finally {
    closeSync(fd);
  }
}
