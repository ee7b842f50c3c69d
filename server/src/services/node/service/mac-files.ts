import { lstat, open, readdir, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, relative, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { MAC_FOLDERS, type MacFolderDef, type MacFolderId } from '#services/computers/mac-folders.ts';
import type { MacFilesAnswer } from '../hub/answers.ts';

const LIST_MAX = 200;
const MB = 1024 * 1024;
const FETCH_MAX_BYTES = 25 * MB;
const WAIT_MS = 8_000;
/** How long a request waits for another one's first read of the folder. */
const SECOND_WAIT_MS = 1_000;
const PARALLEL = 64;

const HIDDEN = 'Versteckte Dateien und Ordner sind nicht freigegeben.';

type List = Extract<MacFilesAnswer, { state: 'list' }>;
type Entry = List['entries'][number];

/** A refusal with a text for the agent. */
class MacFilesError extends Error {}

/** macOS does not let this process read the folder. */
class FolderDenied extends Error {}

/**
 * Reads the Downloads, Documents and Desktop folders of a Mac for agents: no other folder, nothing hidden, and nothing
 * behind a link that leads out.
 *
 * At the first read of each folder macOS asks the person, and the read hangs until they answer. Such a read occupies a
 * thread, so each folder has at most one, and the agent gets the answer "waiting" meanwhile.
 */
export class MacFiles {
  readonly #home: string;
  readonly #waitMs: number;
  readonly #readFolder: (folder: string) => Promise<unknown>;
  /** The folders that could be read before. Their reads run side by side. */
  readonly #readable = new Set<MacFolderId>();
  readonly #firstReads = new Map<MacFolderId, Promise<unknown>>();

  /** `readFolder` is the read at which macOS asks. */
  constructor(
    home: string = homedir(),
    waitMs: number = WAIT_MS,
    readFolder: (folder: string) => Promise<unknown> = readdir,
  ) {
    this.#home = home;
    this.#waitMs = waitMs;
    this.#readFolder = readFolder;
  }

  /** The fields are as the hub sent them. Rejects with a German text for the agent. */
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

    const waitEnd = performance.now() + Math.min(SECOND_WAIT_MS, this.#waitMs);
    for (let read = this.#firstRead(folder.id); read; read = this.#firstRead(folder.id)) {
      if (!(await within(read, waitEnd - performance.now()))) return { state: 'waiting' };
    }
    // Without an `await` since the last look, so that no second read of the folder begins.
    try {
      return (await within(this.#access(folder, op, names), this.#waitMs)) ?? { state: 'waiting' };
    } catch (error) {
      if (error instanceof FolderDenied) return { state: 'denied' };
      throw explained(error, names.join('/') || folder.label);
    }
  }

  /** Another request's first read of the folder, which may hang. */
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

/** The names below the folder; none for the folder itself. */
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
  const entries: Entry[] = [];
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
    entries: entries.slice(0, LIST_MAX),
    more: Math.max(0, entries.length - LIST_MAX),
  };
}

/** Null for an entry that has vanished. */
async function describe(folder: string, name: string): Promise<Entry | null> {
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
  if (status.size > FETCH_MAX_BYTES) throw new MacFilesError(tooLarge(path, status.size));
  const handle = await open(file);
  try {
    const content = await handle.readFile();
    // A download may have grown meanwhile.
    if (content.length > FETCH_MAX_BYTES) throw new MacFilesError(tooLarge(path, content.length));
    return { state: 'file', path, size: content.length, modified: status.mtime.toISOString(), content };
  } finally {
    await handle.close();
  }
}

function tooLarge(path: string, bytes: number): string {
  const size = Math.round(bytes / MB);
  return `„${path}“ ist ${size} MB groß — mehr als ${FETCH_MAX_BYTES / MB} MB holt Norvd nicht.`;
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

/** The result, or null if it takes longer. The timer keeps the process alive. */
async function within<T>(work: Promise<T>, ms: number): Promise<T | null> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), ms);
  });
  try {
    return await Promise.race([work, timeout]);
  } finally {
    clearTimeout(timer);
  }
}
