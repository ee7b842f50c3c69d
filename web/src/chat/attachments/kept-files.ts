/**
 * The contents of files that the daemon doesn't have yet, in the browser's database, so that a recording survives a
 * dead line and a reload. A running recording is stored in pieces, and becomes one file when it ends. Without that
 * storage, as in some private windows, a file lasts as long as the page.
 */

import { UNSENT_MAX_AGE_MS } from '@norv/shared/wishes';

const DATABASE = 'norv-files';
const FILES = 'files';

interface KeptFile {
  file: Blob;
  kept: number;
}

export interface KeptRecording {
  /** The key that its file has or will have. */
  key: string;
  /** The person and the composer to which it belongs. */
  owner: string;
  durationMs: number;
  file: Blob;
}

/** A piece has the length of the recording up to its own end. */
export interface KeptPiece extends KeptRecording, KeptFile {
  index: number;
}

let opened: Promise<IDBDatabase> | undefined;

/** Resolves to whether the browser has stored the file. It takes the place of the pieces of a recording. */
export async function keepFile(key: string, file: Blob): Promise<boolean> {
  const kept: KeptFile = { file, kept: Date.now() };
  const isKept = await change((files) => {
    files.delete(piecesOf(key));
    return files.put(kept, key);
  });
  return isKept !== null;
}

export async function keptFile(key: string): Promise<Blob | null> {
  const found = await change<KeptFile | undefined>((files) => files.get(key));
  return found?.file ?? (await keptRecording(key))?.file ?? null;
}

/** Joins the stored pieces of a recording. Resolves to undefined if there are none. */
export async function keptRecording(key: string): Promise<KeptRecording | undefined> {
  const stored = await change<KeptPiece[]>((files) => files.getAll(piecesOf(key)));
  // A recording can't be played beyond a missing piece.
  const pieces = (stored ?? []).filter(({ index }, place) => index === place);
  const last = pieces.at(-1);
  const parts = pieces.map(({ file }) => file);
  return last && { ...last, file: new Blob(parts, { type: last.file.type }) };
}

export function dropFile(key: string): void {
  void change((files) => {
    files.delete(piecesOf(key));
    return files.delete(key);
  });
}

/** Pieces have the key of their recording and their index as key, so that the browser returns them in order. */
function piecesOf(key: string): IDBKeyRange {
  return IDBKeyRange.bound([key], [key, Number.POSITIVE_INFINITY]);
}

/**
 * Resolves to the result once it is stored, and to null if the browser can't store anything. Phones may cut the
 * connection to the database while the page is in the background, so a failed step is tried again with a new one.
 */
export function change<T>(step: (files: IDBObjectStore) => IDBRequest<T>): Promise<T | null> {
  return tryChange(step)
    .catch(() => tryChange(step))
    .catch(() => null);
}

async function tryChange<T>(step: (files: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  opened ??= open();
  const connection = opened;
  try {
    const transaction = (await connection).transaction(FILES, 'readwrite');
    const request = step(transaction.objectStore(FILES));
    // Commit at once, because the browser undoes an uncommitted transaction when the page ends.
    transaction.commit();
    return await new Promise((resolve, reject) => {
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = transaction.onerror = () => reject(transaction.error);
    });
  } catch (error) {
    if (opened === connection) opened = undefined;
    throw error;
  }
}

async function open(): Promise<IDBDatabase> {
  const request = indexedDB.open(DATABASE, 1);
  const database = await new Promise<IDBDatabase>((resolve, reject) => {
    request.onupgradeneeded = () => request.result.createObjectStore(FILES);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
  // Pages that were never opened again leave their files behind.
  const files = database.transaction(FILES, 'readwrite').objectStore(FILES);
  const entries = files.openCursor();
  entries.onsuccess = () => {
    const entry = entries.result;
    if (!entry) return;
    if (Date.now() - (entry.value as KeptFile).kept > UNSENT_MAX_AGE_MS) entry.delete();
    entry.continue();
  };
  return database;
}
