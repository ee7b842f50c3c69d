import { mkdirSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { HttpError } from '#base/http-error.ts';
import {
  mkdirInside,
  realPath,
  statusOf,
  symlinkOnPath,
  unlinkSafely,
  writeInside,
} from '#base/safe-fs/index.ts';
import { toStorageError } from '#db/outage.ts';

/** The name of the folder for attachments, in work folders and in task folders. */
export const ATTACHMENTS = 'attachments';

/** Returns the folder for attachments in a work folder. Removes a link that the agent may have put in its place. */
export function agentAttachmentsFolder(workDir: string): string {
  const folder = join(workDir, ATTACHMENTS);
  if (statusOf(folder)?.isSymbolicLink()) unlinkSafely(realPath(workDir), [ATTACHMENTS]);
  return folder;
}

/**
 * Writes a file and creates the folders above it. Follows no link below the anchor. With `exclusive`, refuses to
 * replace an existing file.
 */
export function writeAttachment(
  anchor: string | null,
  path: string,
  data: string | Uint8Array,
  { exclusive = false }: { exclusive?: boolean } = {},
): void {
  const name = basename(path);
  if (exclusive && statusOf(path)) throw new HttpError(409, `${name} gibt es schon.`);
  let cause: unknown = 'An der Stelle eines Ordners liegt eine Datei.';
  try {
    if (write(anchor, path, data, exclusive)) return;
  } catch (error) {
    cause = error;
  }
  if (anchor !== null && symlinkOnPath(path, anchor)) {
    throw new HttpError(409, 'Der Ordner für Anhänge ist eine Verknüpfung — nichts geschrieben.');
  }
  console.warn(`[norvd] ${path} nicht geschrieben`, cause);
  const failure = toStorageError(cause);
  if (failure?.fault.kind === 'read-only') throw failure;
  throw new HttpError(507, `„${name}“ ließ sich nicht speichern — ist die Platte voll?`);
}

function write(anchor: string | null, path: string, data: string | Uint8Array, exclusive: boolean): boolean {
  if (anchor !== null) return mkdirInside(dirname(path), anchor) && writeInside(path, anchor, anchor, data);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, data, { flag: exclusive ? 'wx' : 'w' });
  return true;
}
