/**
 * Reads and writes `PROJECT.md`, `MEMORY.md` and `.gitignore`. Containers can replace these files and their folders
 * with links at any moment, so no link below the anchor is ever followed.
 */

import { isUtf8 } from 'node:buffer';
import { basename, dirname, join, relative } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { HttpError } from '#base/http-error.ts';
import { inParent } from '#base/safe-fs/entries.ts';
import { closing, folderAccess, Misplaced } from '#base/safe-fs/handles.ts';
import { mkdirInside, readAll, realPath, symlinkOnPath, writeInside } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import { toStorageError } from '#db/outage.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import { NOT_UTF8 } from '#db/text-files.ts';
import type { Projects } from './index.ts';
import { type MetaFileName, metaAnchor, metaFolder } from './paths.ts';
import { idIn, type ParsedProjectMd, parseProjectMd } from './project-file.ts';

/** The largest meta file that is read, in bytes. */
const META_FILE_MAX = 4 * 1024 * 1024;

/** The absolute path of a meta file, and the folder above it that no container can replace. */
export interface MetaFile {
  path: string;
  anchor: string;
}

/** A file that was read. Bytes that are not UTF-8 appear in `text` as replacement characters. */
export interface MetaText {
  state: 'read';
  text: string;
  isUtf8: boolean;
}

export type MetaContent =
  | MetaText
  /** `absent` also stands for a link, a file behind a link, and anything but a regular file. */
  | { state: 'absent' | 'too-large' }
  /** An error that may pass, such as too many open files. It says nothing about whether the file exists. */
  | { state: 'failed'; code: string };

export function metaFile(
  projects: Projects,
  place: ProjectPlace,
  name: MetaFileName | '.gitignore',
): MetaFile {
  return { path: join(metaFolder(projects, place), name), anchor: metaAnchor(projects, place) };
}

/** Reads a file, or says why there is no text. Never throws. */
export function readContent({ path, anchor }: MetaFile): MetaContent {
  try {
    const content = inParent(
      realPath(anchor),
      names(relative(anchor, path)),
      false,
      folderAccess,
      (folder, name) =>
        folder.entry(name, ({ status, open }): MetaContent => {
          if (!status.isFile()) return { state: 'absent' };
          if (status.size > META_FILE_MAX) return { state: 'too-large' };
          const bytes = closing(open(), (file) => readAll(file, Number(status.size)));
          return { state: 'read', text: bytes.toString(), isUtf8: isUtf8(bytes) };
        }),
    );
    return content ?? { state: 'absent' };
  } catch (error) {
    return isGoneError(error) ? { state: 'absent' } : { state: 'failed', code: errorCode(error) ?? 'Fehler' };
  }
}

export function readMeta(file: MetaFile): string | null {
  const content = readContent(file);
  return content.state === 'read' ? content.text : null;
}

/** Reads a file that is about to be rewritten. Throws `HttpError` 409 if rewriting it could destroy its text. */
export function readForRewrite(file: MetaFile): MetaContent {
  const content = readContent(file);
  const name = basename(file.path);
  if (content.state === 'failed')
    throw new HttpError(409, `${name} lässt sich nicht lesen (${content.code}).`);
  if (content.state === 'read' && !content.isUtf8) throw new HttpError(409, `${name}: ${NOT_UTF8}`);
  return content;
}

/** Parses a `PROJECT.md`. A file in another encoding than UTF-8 counts as broken. */
export function parseContent(content: MetaText): ParsedProjectMd {
  const file = parseProjectMd(content.text);
  return content.isUtf8 ? file : { ok: false, error: NOT_UTF8, id: idIn(file), raw: file.raw };
}

/** Writes a file. Throws `StorageError` when the disk is full or faulty, and `HttpError` 409 for any other failure. */
export function writeMeta({ path, anchor }: MetaFile, text: string): void {
  // A larger file could not be read again, and its project would be archived.
  if (Buffer.byteLength(text) > META_FILE_MAX) throw new HttpError(409, `${basename(path)} würde zu groß.`);
  mustSucceed(path, () => !symlinkOnPath(dirname(path), anchor) && writeInside(path, anchor, anchor, text));
}

/** Creates a folder with its missing parents. Throws like `writeMeta`. */
export function makeFolder({ path, anchor }: MetaFile): void {
  mustSucceed(path, () => mkdirInside(path, anchor));
}

function mustSucceed(path: string, write: () => boolean): void {
  let reason = 'Verknüpfung?';
  try {
    if (write()) return;
  } catch (error) {
    const failure = toStorageError(error);
    if (failure && failure.fault.kind !== 'read-only') {
      console.error(failure.line);
      throw failure;
    }
    // For example, a Mac only reads disks that were formatted by Windows.
    if (failure) reason = 'Norvd darf in diesem Ordner nur lesen';
  }
  console.warn(`[norvd] ${path} lässt sich nicht schreiben (${reason})`);
  throw new HttpError(409, `${basename(path)} lässt sich nicht schreiben (${reason}).`);
}

/** Like `writeMeta`, but returns false instead of throwing. */
export function tryWriteMeta(file: MetaFile, text: string): boolean {
  try {
    writeMeta(file, text);
    return true;
  } catch {
    return false;
  }
}

/** Whether an error means that an entry is missing or lies behind a link, as opposed to a failure that may pass. */
export function isGoneError(error: unknown): boolean {
  return error instanceof Misplaced || ['ENOENT', 'ENOTDIR', 'ELOOP'].includes(errorCode(error) ?? '');
}
