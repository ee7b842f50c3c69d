/**
 * Writes packages: nightly backups, exports, and the package for moving to another machine. A package is written under
 * a temporary name and renamed when it is complete. A full disk therefore leaves no incomplete backup, and deletes no
 * old one.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { fileStamp } from '@norv/shared/installation/package-check';
import { VERSION } from '@norv/shared/version';
import Database from 'better-sqlite3';
import { flushFile, flushFolder } from '#base/files/durable-file.ts';
import { systemTarVariant, tarCreateFlags } from '#base/files/system-tar.ts';
import { childEnv } from '#base/processes/child-env.ts';
import { isPackedArchive, topEntry } from '#services/config/top-entries.ts';
import {
  backupsDir,
  describeHiddenBackups,
  forgetFailure,
  rememberFailure,
  unfinishedDir,
} from '#services/installation/backups.ts';
import { importState, isRestoring, isRollbackFailed } from '#services/installation/import/index.ts';
import { inspectPackage, LOCAL_FILE_LIMITS } from '#services/installation/package/index.ts';
import type { Installation } from '#services/installation/record.ts';
import { withoutSecrets } from '../doctor/secrets.ts';
import { catchInterruption } from '../interruption.ts';
import { CliError, ok, safeLine, warn } from '../output.ts';
import { assertImportEnded, otherFolderWarning } from '../service.ts';
import { runWhileGrowing } from './growth.ts';
import { daemonKey } from './master-key-check.ts';
import {
  entriesToPack,
  exclusionPattern,
  findRefusedEntries,
  isRepository,
  NOT_IMPORTABLE,
} from './refused-entries.ts';
import { cleanUp } from './retention.ts';
import { isDiskFull, limitOf, NoRoom, roomIn } from './room.ts';

export interface BackupOptions {
  /**
   * The path of the package. If it is missing, the package is a backup in the data folder, and old backups are deleted.
   */
  target?: string;
  /** Includes the vault's master key. */
  withKey?: boolean;
  /** Prints nothing but warnings. */
  silent?: boolean;
  /** Throws if an import would refuse the package. Otherwise, an export only prints a warning. */
  mustBeImportable?: boolean;
  /**
   * Whether this is the backup of the night. Any other is often made right after a loss, so it deletes no backup that the
   * last night has left.
   */
  nightly?: boolean;
}

/** The archiver is ended when the package has not grown for this long. Large data may take hours. */
const STALL_MINUTES = 10;
const DAY_MS = 24 * 3_600_000;
const BUSY_MS = 10_000;
/**
 * The number of attempts. While a backup is written, agents may create a file that a package must not contain, or replace
 * one that it needs.
 */
const ATTEMPTS = 2;
const NAMES_SHOWN = 20;
/** How much the archiver may write between two looks at the free space, and after the one that ends it. */
const LOOK_BYTES = 10_000_000;
const FAILURE = 'backup-failure.json';
const LEFT_OUT = 'left-out.json';
const MASTER_KEY = 'master.key';

const DEVICE_PROJECTS = 'device-projects';
const MIRROR_STATE = 'mirror.json';
/** The folders with projects, each with the name that a project's repository has there. */
const REPOSITORIES = [
  ['projects', '.git'],
  [DEVICE_PROJECTS, 'git'],
] as const;
/** Entries that name commits and files. Branches come before `packed-refs`, because git may move them there. */
const REFERENCES = ['logs', 'HEAD', 'refs', 'packed-refs', 'index'];
/** Messages of the archivers that report no error: files that changed while they were read, and final summaries. */
const HARMLESS = new RegExp(
  [
    'changed as we read it|removed before we read it|Cannot stat: No such file',
    'Exiting with failure|Error exit delayed|is not recoverable',
  ].join('|'),
);

/**
 * An agent's git has put these objects into a new pack, which may not have been listed. With GNU tar this concerns only
 * earlier packs, because it lists the packs after it has read the single objects.
 */
const REPLACED_OBJECTS = new RegExp(
  [
    String.raw`/objects/pack/pack-[0-9a-f]+\.pack: (?:File removed before we read it|Cannot stat: No such file)`,
    '/objects/[0-9a-f]{2}/[0-9a-f]{38,62}: Cannot stat: No such file',
  ].join('|'),
);

/**
 * GNU tar's complaints about entries that it may not read, or that it can't read to their end. On a broken part of the
 * disk, a file seems to have shrunk.
 */
const UNREAD =
  /^tar: (?:\.\/)?(.+?): (?:File shrank by .*|[^:]+: (?:Permission denied|Input\/output error))$/gm;

/** Writes a package and returns its path. If the package would be incomplete, throws and deletes no old backup. */
export async function backup(installation: Installation, options: BackupOptions = {}): Promise<string> {
  const { dataDir } = installation;
  const { withKey = false, silent = false, mustBeImportable = false, nightly = false } = options;
  const database = join(dataDir, 'norv.db');
  const importBefore = importState(dataDir);
  refuseDuringRestore(dataDir);
  assertImportEnded(dataDir);
  if (isRollbackFailed(dataDir)) {
    throw new CliError('Der Datenordner ist seit einem gescheiterten Einspielen unvollständig.', 'D602');
  }
  const otherFolder = await otherFolderWarning(installation);
  if (otherFolder) warn(otherFolder);
  if (!existsSync(database)) throw new CliError(`Keine Norvd-Datenbank unter ${database}`);
  // A package that was written during an import would mix the old data with the new.
  const assertUnchanged = () => {
    if (importState(dataDir) === importBefore) return;
    throw new CliError('Währenddessen wurde ein Paket eingespielt. Bitte noch einmal versuchen.');
  };
  const folder = backupsDir(dataDir);
  const hidden = describeHiddenBackups(dataDir);
  if (hidden) throw new CliError(hidden);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  removeOldTemporaryFolders(folder);

  const stamp = fileStamp();
  // The process id is needed because the update and the nightly timer may start a backup in the same second.
  const temporary = unfinishedDir(dataDir, `${stamp}-${process.pid}`);
  const file = options.target ? resolve(options.target) : join(folder, `norv-${stamp}.tar.gz`);
  const unfinished = options.target
    ? join(dirname(file), `.tmp-${process.pid}-${basename(file)}`)
    : join(temporary, 'package.tar.gz');
  let bytes: number;
  let leftOut: string[] = [];
  let failure: CliError | null = null;
  let key: Buffer | null = null;
  // Without this, the archiver would continue after an interruption, and an incomplete package with all data would
  // remain.
  const interruption = catchInterruption();
  try {
    mkdirSync(temporary, { mode: 0o700 });
    writeSnapshot(database, join(temporary, 'norv.db'), dataDir);
    // The key may lie outside the data folder. Without it, the stored logins would be lost with this machine.
    if (withKey) key = daemonKey(installation).key;
    if (key) writeFileSync(join(temporary, MASTER_KEY), `${key.toString('base64')}\n`, { mode: 0o600 });
    const metadata = { version: VERSION, stamp: new Date().toISOString(), withKey: key !== null };
    writeFileSync(join(temporary, 'BACKUP.json'), JSON.stringify(metadata, null, 2));
    const added = ['norv.db', 'BACKUP.json', ...(key ? [MASTER_KEY] : [])];
    const archive: Archive = { dataDir, temporary, added, unfinished, signal: interruption.signal };
    if (options.target) await writeExport(archive, mustBeImportable);
    else leftOut = await writeBackup(archive);
    flushFile(unfinished);
    bytes = statSync(unfinished).size;
    assertUnchanged();
    renameSync(unfinished, file);
    flushFolder(dirname(file));
    if (!options.target) forgetFailure(dataDir, FAILURE);
  } catch (error) {
    if (!interruption.signal.aborted) assertUnchanged();
    // The package is the last file that is begun, and may be on another disk.
    failure = explained(error, existsSync(unfinished) ? dirname(unfinished) : folder, dataDir);
    throw failure;
  } finally {
    rmSync(unfinished, { force: true });
    rmSync(temporary, { recursive: true, force: true });
    // On a full disk, there is room for this only now.
    if (failure && !options.target && !interruption.signal.aborted) {
      remember(installation, FAILURE, failure.message, failure instanceof NoRoom);
    }
    interruption.release();
  }
  if (leftOut.length > 0) remember(installation, LEFT_OUT, listed(leftOut));
  else if (!options.target) forgetFailure(dataDir, LEFT_OUT);
  // A restore that has begun meanwhile may be reading one of the older backups.
  if (!options.target && !isRestoring(dataDir)) cleanUp(folder, { sparedMs: nightly ? 0 : DAY_MS });
  if (!silent) {
    const size = (bytes / 1e6).toFixed(1);
    ok(`Backup: ${file} (${size} MB${key ? ', mit Master-Key' : ''})`);
  }
  if (!silent && withKey) {
    warn(
      key
        ? 'Das Paket enthält den Master-Key — wie ein Passwort behandeln.'
        : 'Das Paket enthält keinen Master-Key, weil es hier keinen gültigen gibt. Ohne ihn bleiben die gespeicherten Zugänge verschlossen.',
    );
  }
  return file;
}

/** `folder` is the one in which the last file was written. */
function explained(error: unknown, folder: string, dataDir: string): CliError {
  if (error instanceof CliError) return error;
  return isDiskFull(error)
    ? new NoRoom(folder, dataDir)
    : new CliError(`Kein Backup geschrieben: ${errorText(error)}`);
}

/** Remembers why there is no new backup, or what the newest one lacks, until a whole one succeeds. */
function remember(
  { dataDir, env }: Installation,
  what: typeof FAILURE | typeof LEFT_OUT,
  text: string,
  noRoom = false,
): void {
  try {
    rememberFailure(dataDir, what, { reason: safeLine(withoutSecrets(text, env)), noRoom });
  } catch (error) {
    warn(errorText(error));
  }
}

/** Throws while another command restores a package. */
export function refuseDuringRestore(dataDir: string): void {
  if (!isRestoring(dataDir)) return;
  throw new CliError('Gerade wird ein Paket eingespielt. Danach noch einmal versuchen.');
}

interface Archive {
  dataDir: string;
  /** The folder that contains the snapshot and the metadata. */
  temporary: string;
  /** The names of the files in that folder that the package contains. */
  added: readonly string[];
  /** The path under which the package is written until it is complete. */
  unfinished: string;
  /** Aborted when the command is to end. */
  signal: AbortSignal;
}

/** Copies the database consistently, even while the daemon writes to it. Throws before that if the copy would not fit. */
function writeSnapshot(database: string, copy: string, dataDir: string): void {
  const db = new Database(database, { fileMustExist: true, timeout: BUSY_MS });
  try {
    const [pages, unused, bytes] = ['page_count', 'freelist_count', 'page_size'].map((name) =>
      Number(db.pragma(name, { simple: true })),
    ) as [number, number, number];
    const folder = dirname(copy);
    if ((pages - unused) * bytes > roomIn(folder, dataDir)) throw new NoRoom(folder, dataDir);
    db.prepare('VACUUM INTO ?').run(copy);
  } finally {
    db.close();
  }
}

/**
 * Writes a backup without the entries that could not be imported or read, and returns their paths. The package is valid
 * only if the importer can read all of it.
 */
async function writeBackup(archive: Archive): Promise<string[]> {
  for (let attempt = 1; ; attempt++) {
    const { leftOut, code, err } = await writeArchive(archive, true);
    if (attempt < ATTEMPTS && REPLACED_OBJECTS.test(err)) continue;
    try {
      await inspectPackage(archive.unfinished, LOCAL_FILE_LIMITS);
    } catch (error) {
      // A higher exit code means that the archiver could not write, so another attempt would fail, too.
      if (attempt < ATTEMPTS && code <= 1) continue;
      throw (
        limitOf(archive.unfinished, archive.dataDir, err) ??
        new CliError(`Das Backup wäre nicht lesbar und wurde verworfen. ${said(err) || errorText(error)}`)
      );
    }
    if (leftOut.length > 0) {
      warn(`Nicht im Backup, weil es sich so nicht einspielen ließe: ${listed(leftOut)}`);
    }
    const complaints = said(err);
    if (code !== 0 && complaints) warn(`Nicht alles ließ sich lesen: ${complaints}`);
    return [...leftOut, ...Array.from(err.matchAll(UNREAD), ([, path = '']) => path)];
  }
}

/** Writes an export, which must contain everything: people delete data that they believe to be in an export. */
async function writeExport(archive: Archive, mustBeImportable: boolean): Promise<void> {
  const { leftOut, code, err } = await writeArchive(archive, false);
  if (code !== 0) {
    throw (
      limitOf(archive.unfinished, archive.dataDir, err) ??
      new CliError(`tar (Exit ${code}): ${said(err) || err.trim()}`)
    );
  }
  if (leftOut.length === 0) return;
  const again = mustBeImportable ? 'es noch einmal versuchen' : 'neu exportieren';
  const problem = `${NOT_IMPORTABLE} Diese Einträge umbenennen oder löschen und ${again}: ${listed(leftOut)}`;
  if (mustBeImportable) throw new CliError(problem);
  warn(problem);
}

async function writeArchive(archive: Archive, leavesOut: boolean) {
  const { dataDir, temporary, added, unfinished, signal } = archive;
  const allNames = packedNames(dataDir);
  const readable = allNames.filter((name) => !isUnreadableName(name));
  const unreadable = allNames.filter(isUnreadableName);
  if (unreadable.length > 0 && !leavesOut) {
    throw new CliError(
      `Namen im Datenordner sind kein gültiger Text. Bitte umbenennen: ${listed(unreadable)}`,
    );
  }
  const refused = findRefusedEntries(dataDir, readable);
  const hollow = refused.filter(({ reason }) => reason === 'hollow').map(({ path }) => path.toString());
  if (hollow.length > 0 && !leavesOut) {
    throw new CliError(
      `Fast leer und zu groß zum Einpacken: ${listed(hollow)}. Lösch die Datei oder leg sie woanders hin.`,
    );
  }
  const omitted = refused.filter(({ reason }) => reason === 'socket' || leavesOut).map(({ path }) => path);
  const names = readable.filter((name) => !omitted.some((path) => path.equals(Buffer.from(name))));
  omitted.push(Buffer.from('relay/.secret'), ...insideOf(dataDir, unfinished));
  const references = repositoryReferences(dataDir, names);
  const others = names.flatMap((name) => inReadingOrder(dataDir, name));
  const variant = await systemTarVariant();
  const isGnu = variant === 'gnu';
  const selection = isGnu
    ? gnuSelection(archive, references, others, omitted)
    : ['--null', '--no-recursion', '-C', dataDir, '-T', '-', '--'];
  // The archiver keeps the mode of an existing file, so other users can never read the package.
  rmSync(unfinished, { force: true });
  writeFileSync(unfinished, '', { mode: 0o600, flag: 'wx' });
  const args = ['-czf', unfinished, ...(await tarCreateFlags()), ...selection, '-C', temporary, ...added];
  // With the locale C, GNU tar treats names as bytes. bsdtar has to know that they are UTF-8.
  const locale = isGnu ? 'C' : process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8';
  const env = { ...childEnv(), COPYFILE_DISABLE: '1', LC_ALL: locale };
  const limitMs = STALL_MINUTES * 60_000;
  const { code, err, ended } = await runWhileGrowing('tar', args, {
    env,
    // When bsdtar looks for the entries itself, it ends at the first folder that has vanished since it was listed, and
    // leaves out all that would have come after it.
    ...(!isGnu && { input: entriesToPack(dataDir, [...references, ...others], omitted) }),
    signal,
    file: unfinished,
    limitMs,
    hasRoom: () => roomIn(dirname(unfinished), dataDir) > LOOK_BYTES,
  });
  signal.throwIfAborted();
  if (ended === 'full') throw new NoRoom(dirname(unfinished), dataDir);
  if (ended === 'stalled') {
    throw new CliError(
      `Das Einpacken kam ${STALL_MINUTES} Minuten lang nicht voran und wurde beendet. Vielleicht antwortet ein Laufwerk nicht.`,
    );
  }
  const leftOut = refused.filter(({ reason }) => reason !== 'socket').map(({ path }) => path.toString());
  // For bsdtar, it is an error that an entry has vanished since it was named.
  const hasOnlyVanished =
    !isGnu && /Error exit delayed/.test(err) && !said(err) && !REPLACED_OBJECTS.test(err);
  return { leftOut: [...unreadable, ...leftOut], code: hasOnlyVanished ? 0 : code, err };
}

/** The arguments with which GNU tar packs the references before all other entries. */
function gnuSelection(
  { dataDir, temporary }: Archive,
  references: readonly string[],
  others: readonly string[],
  omitted: readonly Buffer[],
): string[] {
  const [exclude, readBefore] = [join(temporary, 'exclude'), join(temporary, 'read-before')];
  writeFileSync(exclude, Buffer.concat(omitted.map(exclusionPattern)));
  writeFileSync(readBefore, Buffer.concat(references.map((path) => exclusionPattern(Buffer.from(path)))));
  const named = (paths: readonly string[]) => paths.map((path) => `./${path}`);
  return [
    // In a git repository, the single objects are then read before the packs. Git may pack them at any moment.
    '--sort=name',
    // Name umlauts in complaints as they are.
    '--quoting-style=literal',
    '-X',
    exclude,
    '-C',
    dataDir,
    ...named(references),
    ...(references.length > 0 ? ['-X', readBefore] : []),
    ...named(others),
  ];
}

/**
 * The top-level entries that are included in a package, and the paths of the archive's included folders. A git
 * repository comes last: an import ignores it, so no other file may be stored as a hard link to one of its files.
 *
 * People move a large folder to another disk and leave a link in its place. The archiver would store only the link, so
 * the folder's entries are named instead of it.
 */
function packedNames(dataDir: string): string[] {
  return readdirSync(dataDir, { withFileTypes: true })
    .flatMap((file) => {
      const { name } = file;
      const entry = topEntry(name);
      const packed = entry?.packed ?? true;
      if (packed === 'work') return archivedWork(dataDir, name);
      if (!packed) return [];
      // Throws if the other disk is missing, because a backup without the folder would replace a good one.
      const isMoved = entry && file.isSymbolicLink() && statSync(join(dataDir, name)).isDirectory();
      return isMoved ? readdirSync(join(dataDir, name)).map((child) => join(name, child)) : name;
    })
    .sort((a, b) => Number(isRepository(a)) - Number(isRepository(b)) || (a < b ? -1 : 1));
}

function archivedWork(dataDir: string, archive: string): string[] {
  return readdirSync(join(dataDir, archive), { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() && isPackedArchive(entry.name) ? join(archive, entry.name) : [],
  );
}

/**
 * Returns the entries that the archiver reads instead of `path`, one after the other. The state of a device project's
 * mirror is read before the mirror. After a restore, a file that is older than this state would look changed by an
 * agent, and replace the person's newer version on their computer.
 */
function inReadingOrder(dataDir: string, path: string): string[] {
  if (path === DEVICE_PROJECTS) {
    return readdirSync(join(dataDir, path)).flatMap((name) => inReadingOrder(dataDir, join(path, name)));
  }
  const state = join(path, MIRROR_STATE);
  if (dirname(path) !== DEVICE_PROJECTS || !isFolder(join(dataDir, path))) return [path];
  if (!existsSync(join(dataDir, state))) return [path];
  // Names that begin with a dot or end with ".part" belong to unfinished work, and may disappear at any moment.
  const others = readdirSync(join(dataDir, path)).filter((name) => !/^\.|\.part$/.test(name));
  return [state, ...others.filter((name) => name !== MIRROR_STATE).map((name) => join(path, name))];
}

/**
 * The files that name the newest commits of the projects that are packed. They are read before all others, because
 * agents go on working: a branch must not name a commit that came after its folder was read.
 */
function repositoryReferences(dataDir: string, packed: readonly string[]): string[] {
  const isPacked = (top: string) => packed.some((path) => path === top || dirname(path) === top);
  return REPOSITORIES.filter(([top]) => isPacked(top)).flatMap(([top, repository]) =>
    readdirSync(join(dataDir, top)).flatMap((project) => {
      const path = join(top, project, repository);
      if (isUnreadableName(project) || ![dirname(path), path].every((part) => isFolder(join(dataDir, part))))
        return [];
      return REFERENCES.map((name) => join(path, name)).filter((file) => existsSync(join(dataDir, file)));
    }),
  );
}

/** Whether this is a folder and no link to one, which an agent may have put there. */
function isFolder(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
}

/** Whether a name is invalid UTF-8. Such a name can't be passed to another program. */
function isUnreadableName(name: string): boolean {
  return name.includes('\ufffd');
}

/** The path relative to the data folder if it is inside. Used to exclude the package itself. */
function insideOf(dataDir: string, path: string): Buffer[] {
  const inside = relative(dataDir, path);
  return inside.startsWith('..') ? [] : [Buffer.from(inside)];
}

/**
 * Deletes the temporary folders of killed backups. A folder that is less than a day old may belong to a running one.
 */
function removeOldTemporaryFolders(folder: string): void {
  for (const name of readdirSync(folder)) {
    if (!name.startsWith('.tmp-')) continue;
    const path = join(folder, name);
    const status = lstatSync(path, { throwIfNoEntry: false });
    if (status && Date.now() - status.mtimeMs > DAY_MS) rmSync(path, { recursive: true, force: true });
  }
}

function said(err: string): string {
  const lines = err.split('\n').filter((line) => line.trim() && !HARMLESS.test(line));
  return listed(lines);
}

function listed(names: readonly string[]): string {
  const more = names.length > NAMES_SHOWN ? ` … und ${names.length - NAMES_SHOWN} weitere` : '';
  return names.slice(0, NAMES_SHOWN).map(safeLine).join(', ') + more;
}
