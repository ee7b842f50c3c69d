import { lstat, open, readdir, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, relative, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { withTimeout } from '#base/async/with-timeout.ts';
import { MAC_FOLDERS, type MacFolderDef, type MacFolderId } from '#services/computers/mac-folders.ts';
import type { MacFilesAnswer } from '../hub/answers.ts';

const MAC_FILES_LIST_MAX = 200;
const MB = 1024 * 1024;
const MAC_FILES_FETCH_MAX = 25 * MB;
const MAC_FILES_WAIT_MS = 8_000;
/** How long a request waits if another request is already reading the folder for the first time. */
const MAC_FILES_SECOND_WAIT_MS = 1_000;
const PARALLEL = 64;

const HIDDEN = 'Versteckte Dateien und Ordner sind nicht freigegeben.';

type List = Extract<MacFilesAnswer, { state: 'list' }>;
type MacFileEntry = List['entries'][number];

/** A refusal whose message is meant for the agent. */
class MacFilesError extends Error {}

/** Thrown if macOS does not allow this process to read the folder. */
class FolderDenied extends Error {}

/**
 * Reads files from the Downloads, Documents and Desktop folders of a Mac for agents. Does not read other folders,
 * hidden files, or links that lead outside.
 *
 * When a folder is read for the first time, macOS asks the person, and the read blocks until they answer. It blocks a
 * thread as well, so there is only one such read per folder, and the agent gets the answer "waiting" meanwhile.
 */
export class MacFiles {
  readonly #home: string;
  readonly #waitMs: number;
  readonly #readFolder: (folder: string) => Promise<unknown>;
  /** The folders that were read successfully before, so that reading them does not block. */
  readonly #readable = new Set<MacFolderId>();
  readonly #firstReads = new Map<MacFolderId, Promise<unknown>>();

  /** `readFolder` is the first read, at which macOS asks the person. */
  constructor(
    home: string = homedir(),
    waitMs: number = MAC_FILES_WAIT_MS,
    readFolder: (folder: string) => Promise<unknown> = readdir,
  ) {
    this.#home = home;
    this.#waitMs = waitMs;
    this.#readFolder = readFolder;
  }

  /** Answers a request whose fields are not checked yet. Rejects with a German text for the agent. */
  async handle(request: { op: unknown; folder: unknown; path?: unknown }): Promise<MacFilesAnswer> {
    const { op } = request;
    const folder = MAC_FOLDERS.find(({ id }) => id === request.folder);
    if (!folder) {
      const ids = MAC_FOLDERS.map(({ id }) => id).join(', ');
      throw new MacFilesError(`Unbekannter Ordner — erlaubt: ${ids}.`);
    }
    if (op !== 'list' && op !== 'fetch') throw new MacFilesError('op ist list oder fetch.');
    const names = pathNames(request.path);
    if (op === 'fetch' && names.length === 0) throw new MacFilesError('Für fetch den Dateinamen angeben.');

    const waitEnd = performance.now() + Math.min(MAC_FILES_SECOND_WAIT_MS, this.#waitMs);
    for (let read = this.#firstRead(folder.id); read; read = this.#firstRead(folder.id)) {
      if (!(await withTimeout(waitEnd - performance.now(), read))) return { state: 'waiting' };
    }
    // Do not await anything after the loop above, so that only one first read begins.
    try {
      return (await withTimeout(this.#waitMs, this.#access(folder, op, names))) ?? { state: 'waiting' };
    } catch (error) {
      if (error instanceof FolderDenied) return { state: 'denied' };
      throw explained(error, names.join('/') || folder.label);
    }
  }

  /** Returns a promise for the end of another request's first read of the folder, or null if there is none. */
  #firstRead(id: MacFolderId): Promise<true> | null {
    const read = this.#readable.has(id) ? undefined : this.#firstReads.get(id);
    return read
      ? read.then(
          () => true,
          () => true,
        )
      : null;
  }

  #access(folder: MacFolderDef, op: 'list' | 'fetch', names: string[]): Promise<MacFilesAnswer> {
    const { id, sub } = folder;
    const access = read(join(this.#home, sub), op, names, this.#readFolder);
    if (this.#readable.has(id)) return access;
    this.#firstReads.set(id, access);
    const ended = () => {
      if (this.#firstReads.get(id) === access) this.#firstReads.delete(id);
    };
    access.then(() => {
      this.#readable.add(id);
      ended();
    }, ended);
    return access;
  }
}

/** Returns the names of a path below the folder. Empty for the folder itself. */
function pathNames(path: unknown): string[] {
  const text = typeof path === 'string' ? path.trim() : '';
  if (text === '' || text === '/') return [];
  if (text.startsWith('/') || text.startsWith('~')) {
    throw new MacFilesError('Pfad relativ zum Ordner angeben (z. B. „Rechnungen/2026.pdf“).');
  }
  const names = text.split(/[/\\]/).filter((name) => name !== '' && name !== '.');
  if (names.includes('..')) throw new MacFilesError('Pfad darf den Ordner nicht verlassen.');
  if (names.some(isHidden)) throw new MacFilesError(HIDDEN);
  return names;
}

async function read(
  folder: string,
  op: 'list' | 'fetch',
  names: string[],
  readFolder: (folder: string) => Promise<unknown>,
): Promise<MacFilesAnswer> {
  try {
    await readFolder(folder);
  } catch (error) {
    throw isForbidden(error) ? new FolderDenied() : error;
  }
  const root = await realpath(folder);
  const target = await realpath(join(folder, ...names));
  const inner = relative(root, target).split(sep);
  if (inner[0] === '..') {
    throw new MacFilesError('Diese Verknüpfung zeigt aus dem Ordner hinaus — nicht freigegeben.');
  }
  if (inner.some(isHidden)) throw new MacFilesError(HIDDEN);
  const path = names.join('/');
  return op === 'list' ? await listFolder(target, path) : await fetchFile(target, path);
}

async function listFolder(folder: string, path: string): Promise<List> {
  if (!(await stat(folder)).isDirectory()) {
    throw new MacFilesError(`„${path}“ ist eine Datei — mit fetch holen.`);
  }
  const names = (await readdir(folder)).filter((name) => !isHidden(name));
  const entries: MacFileEntry[] = [];
  for (let from = 0; from < names.length; from += PARALLEL) {
    const described = names.slice(from, from + PARALLEL).map((name) => describe(folder, name));
    entries.push(...(await Promise.all(described)).filter((entry) => entry !== null));
  }
  entries.sort((a, b) =>
    a.modified === b.modified ? a.name.localeCompare(b.name) : a.modified < b.modified ? 1 : -1,
  );
  return {
    state: 'list',
    path,
    entries: entries.slice(0, MAC_FILES_LIST_MAX),
    more: Math.max(0, entries.length - MAC_FILES_LIST_MAX),
  };
}

/** Describes a folder's entry. Returns null if it no longer exists. */
async function describe(folder: string, name: string): Promise<MacFileEntry | null> {
  const path = join(folder, name);
  const status = await lstat(path).catch(() => null);
  if (!status) return null;
  const link = status.isSymbolicLink();
  const dir = link
    ? await stat(path).then(
        (target) => target.isDirectory(),
        () => false,
      )
    : status.isDirectory();
  const size = dir ? 0 : status.size;
  return { name, dir, ...(link && { link }), size, modified: status.mtime.toISOString() };
}

async function fetchFile(file: string, path: string): Promise<MacFilesAnswer> {
  const status = await stat(file);
  if (status.isDirectory()) throw new MacFilesError(`„${path}“ ist ein Ordner — mit list hineinsehen.`);
  if (!status.isFile()) throw new MacFilesError(`„${path}“ ist keine normale Datei.`);
  if (status.size > MAC_FILES_FETCH_MAX) throw new MacFilesError(tooLarge(path, status.size));
  const handle = await open(file);
  try {
    const content = await handle.readFile();
    // A download may have grown since its size was checked.
    if (content.length > MAC_FILES_FETCH_MAX) throw new MacFilesError(tooLarge(path, content.length));
    return { state: 'file', path, size: content.length, modified: status.mtime.toISOString(), content };
  } finally {
    await handle.close();
  }
}

function tooLarge(path: string, bytes: number): string {
  const size = Math.round(bytes / MB);
  return `„${path}“ ist ${size} MB groß — mehr als ${MAC_FILES_FETCH_MAX / MB} MB holt Norvd nicht.`;
}

function isHidden(name: string): boolean {
  return name.startsWith('.');
}

function isForbidden(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'EPERM' || code === 'EACCES';
}

function explained(error: unknown, path: string): unknown {
  const code = errorCode(error);
  if (code === 'ENOENT' || code === 'ENOTDIR') return new MacFilesError(`Nicht gefunden: ${path}.`);
  if (!isForbidden(error)) return error;
  return new MacFilesError(`Keine Leseberechtigung für „${path}“ (Dateirechte am Mac).`);
}
