import { closeSync, fstatSync, openSync } from 'node:fs';
import { openFileInside, readAll } from '#base/safe-fs/index.ts';

/** The largest attachment, and the largest of all files that go into a chat or out of one. */
export const ATTACHMENT_MAX = 25 * 1024 * 1024;

/** Where an attachment lies. */
export interface StoredFile {
  path: string;
  /** The work folder above it, which no container can replace; null where no container writes. */
  anchor: string | null;
}

/** For reading; null when the file is gone, or something else lies there. The caller closes the descriptor. */
export function openStored({ path, anchor }: StoredFile): number | null {
  if (anchor !== null) return openFileInside(path, anchor, anchor);
  try {
    return openSync(path, 'r');
  } catch {
    return null;
  }
}

/** The size of the file as it is now; null when it is gone. */
export function storedSize(file: StoredFile): number | null {
  return withStored(file, (fd) => fstatSync(fd).size);
}

/** The first `max` bytes; null for a file that can't be read or has grown beyond any attachment. */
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
