/**
 * The contents of files that the daemon doesn't have yet, in the browser's database, so that a recording survives a dead
 * line and a reload. Without that storage, as in some private windows, a file lasts as long as the page.
 */

const DATABASE = 'norv-files';
const FILES = 'files';
/** Files of pages that were never opened again are deleted after this time. */
const MAX_AGE_MS = 7 * 24 * 3_600_000;

interface KeptFile {
  file: Blob;
  kept: number;
}

let opened: Promise<IDBDatabase> | undefined;

/** Resolves to whether the browser has stored the file. */
export async function keepFile(key: string, file: Blob): Promise<boolean> {
  const kept: KeptFile = { file, kept: Date.now() };
  return (await change((files) => files.put(kept, key))) !== null;
}

export async function keptFile(key: string): Promise<Blob | null> {
  const found = await change<KeptFile | undefined>((files) => files.get(key));
  return found?.file ?? null;
}

export function dropFile(key: string): void {
  void change((files) => files.delete(key));
}

/** Resolves to the result once it is stored, and to null if the browser can't store anything. */
async function change<T>(step: (files: IDBObjectStore) => IDBRequest<T>): Promise<T | null> {
  try {
    opened ??= open();
    const transaction = (await opened).transaction(FILES, 'readwrite');
    const request = step(transaction.objectStore(FILES));
    return await new Promise((resolve, reject) => {
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = transaction.onerror = () => reject(transaction.error);
    });
  } catch {
    return null;
  }
}

async function open(): Promise<IDBDatabase> {
  const request = indexedDB.open(DATABASE, 1);
  const database = await new Promise<IDBDatabase>((resolve, reject) => {
    request.onupgradeneeded = () => request.result.createObjectStore(FILES);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
  const files = database.transaction(FILES, 'readwrite').objectStore(FILES);
  const entries = files.openCursor();
  entries.onsuccess = () => {
    const entry = entries.result;
    if (!entry) return;
    if (Date.now() - (entry.value as KeptFile).kept > MAX_AGE_MS) entry.delete();
    entry.continue();
  };
  return database;
}
