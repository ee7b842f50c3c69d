/**
 * Renames folders and files of earlier releases to their current names. Runs at every start, after an import and
 * before anything opens the data folder. Each step acts only if the old name exists and the new one does not. So the
 * next start completes an interrupted one, and does nothing in a converted folder.
 *
 * Agents' containers can write in work and project folders, and may still be running. There, links and special files
 * are skipped, and all access goes through `safe-fs`.
 */
import { isUtf8 } from 'node:buffer';
import {
  type Dirent,
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { join, relative } from 'node:path';
import { errorCode, errorText } from '@norv/shared/errors';
import { isRecord, parseJson } from '@norv/shared/json';
import { replaceFile } from '#base/files/durable-file.ts';
import { moveInside, readInside, statusOf, TRASH, writeInside } from '#base/safe-fs/index.ts';
import { migrateAgentMd, migrateDepartmentsYaml, migrateProjectMd } from './headers.ts';
import { migrateFactLine, migrateObject, migratePrices, migrateQuestions } from './json.ts';
import { exists, moveLegacy } from './move.ts';
import { type Names, PROJECT_FOLDERS, SETUP_CODE_KEYS, UPDATE_KEYS, WORK_FOLDERS } from './names.ts';
import { findProjectFolders, readDatabaseFacts } from './project-folders.ts';

/** The largest project file and `.gitignore` that is read. */
const META_FILE_MAX = 4 * 1024 * 1024;

const OLD_PROJECT_FILE = 'PROJEKT.md';

/** Returns what was changed. Throws when the file system refuses a change outside the project folders. */
export function migrateDataDir(
  dataDir: string,
  log: (line: string) => void = (line) => console.log(`[norvd] ${line}`),
): string[] {
  if (!statSync(dataDir, { throwIfNoEntry: false })?.isDirectory()) return [];
  const migration = new Migration(dataDir, log);
  migration.run();
  const { length } = migration.done;
  if (length > 0) log(`Datenordner auf englische Namen umgestellt (${length} Schritte)`);
  return migration.done;
}

class Migration {
  readonly done: string[] = [];
  readonly #dataDir: string;
  readonly #log: (line: string) => void;

  constructor(dataDir: string, log: (line: string) => void) {
    this.#dataDir = dataDir;
    this.#log = log;
  }

  run(): void {
    const { isConverted, externalFolders } = readDatabaseFacts(this.#dataDir);
    this.#move('arbeit', 'work');
    if (!isConverted) {
      for (const agent of foldersIn(this.#path('work'))) {
        this.#moveSafely(this.#path('work', agent), this.#dataDir, WORK_FOLDERS, 'dir');
      }
    }
    this.#move('norv/anhaenge', 'norv/attachments');
    this.#move('projekte', 'projects');
    this.#migrateProjects(isConverted, externalFolders);
    this.#move('abteilungen.yaml', 'departments.yaml');
    this.#rewrite('departments.yaml', migrateDepartmentsYaml, 'departments.yaml: parent');
    this.#move('gedaechtnis', 'memory');
    this.#migrateFacts();
    this.#rewriteJson('memory/goldset.json', migrateQuestions);
    this.#move('archiv', 'archive');
    this.#move('archive/projekte', 'archive/projects');
    this.#moveObject('einrichtung.json', 'setup-code.json', SETUP_CODE_KEYS);
    this.#moveObject('update-verfuegbar.json', 'update-available.json', UPDATE_KEYS);
    this.#move('preise.json', 'prices.json');
    this.#rewriteJson('prices.json', migratePrices);
    this.#move('.master-key-gesichert', '.master-key-backed-up');
    for (const agent of foldersIn(this.#path('agents'))) {
      const file = `agents/${agent}/AGENT.md`;
      this.#rewrite(file, migrateAgentMd, `${file}: Kopf englisch`);
    }
  }

  #migrateProjects(isConverted: boolean, externalFolders: readonly string[]): void {
    // The project file is renamed last. So in a data folder that an earlier start has converted, its old name marks the
    // projects that are still to be done, and a start need not read the files of all others.
    const isDone = (meta: string) => isConverted && !existsSync(join(meta, OLD_PROJECT_FILE));
    for (const folder of findProjectFolders(this.#path('projects'), !isConverted)) {
      if (!isDone(folder)) this.#migrateProjectDir(folder, folder, this.#dataDir);
    }
    for (const folder of externalFolders) {
      const meta = join(folder, '.norv');
      this.#attempt(folder, () => {
        if (!isDone(meta) && statusOf(meta)?.isDirectory()) this.#migrateProjectDir(folder, meta, folder);
      });
    }
  }

  /**
   * Converts one project folder. Errors are only logged: a disk that is read-only or missing must not prevent the
   * daemon's start.
   */
  #migrateProjectDir(folder: string, meta: string, anchor: string): void {
    this.#attempt(folder, () => {
      const projectFile = join(meta, 'PROJECT.md');
      const present = statusOf(projectFile) ? projectFile : join(meta, OLD_PROJECT_FILE);
      if (this.#rewriteSafely(present, folder, anchor, migrateProjectMd)) {
        this.done.push(`${this.#shown(projectFile)}: Kopf englisch`);
      }
      this.#moveSafely(join(folder, '.norv'), anchor, { auftraege: 'tasks' }, 'dir');
      this.#rewriteSafely(join(folder, '.norv/.gitignore'), folder, anchor, (text) =>
        text
          .replace(/^auftraege\/$/m, 'tasks/')
          .replace(
            '(PROJEKT.md/MEMORY.md darfst du committen)',
            '(PROJECT.md/MEMORY.md darfst du committen)',
          ),
      );
      if (folder === meta) this.#moveSafely(folder, anchor, PROJECT_FOLDERS, 'dir');
      this.#moveSafely(meta, anchor, { [OLD_PROJECT_FILE]: 'PROJECT.md' }, 'file');
    });
  }

  #attempt(folder: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      this.#log(`Migration: ${this.#shown(folder)} bleibt, wie es ist (${errorText(error)})`);
    }
  }

  /** Renames entries of a folder in which containers write. */
  #moveSafely(folder: string, anchor: string, names: Names, kind: 'file' | 'dir'): void {
    for (const [old, now] of Object.entries(names)) {
      const [from, to] = [join(folder, old), join(folder, now)];
      const status = existsSync(from) && statusOf(from);
      if (!status || !(kind === 'dir' ? status.isDirectory() : status.isFile())) continue;
      if (statusOf(to)) {
        this.#warnOfBoth(from, to);
      } else if (moveInside(from, to, anchor, anchor, join(anchor, TRASH)).status === 'moved') {
        this.#recordMove(from, to);
      }
    }
  }

  /** Returns whether the file was changed. */
  #rewriteSafely(
    file: string,
    root: string,
    anchor: string,
    convert: (text: string) => string | null,
  ): boolean {
    const status = statusOf(file);
    if (!status?.isFile()) return false;
    const content = readInside(file, root, anchor, META_FILE_MAX);
    const text = content && isUtf8(content) ? content.toString() : null;
    const converted = text === null ? null : convert(text);
    if (converted === null || converted === text) return false;
    return writeInside(file, root, anchor, converted, Number(status.mode) & 0o777);
  }

  /**
   * Renames an entry. Both paths are relative to the data folder, and outside the folders in which containers write.
   */
  #move(old: string, now: string): void {
    const [from, to] = [this.#path(old), this.#path(now)];
    const result = moveLegacy(from, to);
    if (result === 'both') this.#warnOfBoth(from, to);
    else if (result === 'moved') this.#recordMove(from, to);
  }

  #rewrite(name: string, convert: (text: string) => string | null, record: string): void {
    const file = this.#path(name);
    const text = readIfThere(file);
    const converted = text === null ? null : convert(text);
    // Rewriting text in another encoding would destroy its umlauts.
    if (converted === null || converted.includes('\ufffd')) return;
    replaceText(file, converted);
    this.done.push(record);
  }

  #rewriteJson(name: string, convert: (value: unknown) => unknown): void {
    const file = this.#path(name);
    if (!isFile(file)) return;
    const value = parseJson(readFileSync(file, 'utf8'));
    if (value === undefined) {
      this.#log(`Migration: ${name} ist kein gültiges JSON — bleibt, wie es ist`);
      return;
    }
    const converted = convert(value);
    if (converted === undefined) return;
    replaceText(file, `${JSON.stringify(converted, null, 2)}\n`);
    this.done.push(`${name}: Felder englisch`);
  }

  #migrateFacts(): void {
    const [from, to] = [this.#path('memory/fakten.jsonl'), this.#path('memory/facts.jsonl')];
    if (!isFile(from) || exists(to)) return;
    const lines = readFileSync(from, 'utf8').split('\n');
    const converted = lines.map((line) => (line.trim() ? migrateFactLine(line) : line)).join('\n');
    replaceFile(to, `${to}.new`, converted, { mode: modeOf(from) });
    renameSync(from, this.#path('memory/.fakten.jsonl.migrated'));
    this.#recordMove(from, to);
  }

  /** Renames a file with a JSON object and its fields. A file that holds something else is only renamed. */
  #moveObject(old: string, now: string, keys: Names): void {
    const [from, to] = [this.#path(old), this.#path(now)];
    if (!isFile(from)) return;
    const text = readFileSync(from, 'utf8');
    const converted = isRecord(parseJson(text)) ? migrateObject(text, keys) : text;
    if (exists(to)) {
      // An earlier start was interrupted before it removed the old file.
      if (isFile(to) && readFileSync(to, 'utf8') === converted) rmSync(from);
      else this.#warnOfBoth(from, to);
      return;
    }
    replaceFile(to, `${to}.new`, converted, { mode: modeOf(from) });
    rmSync(from);
    this.#recordMove(from, to);
  }

  #warnOfBoth(from: string, to: string): void {
    const old = this.#shown(from);
    this.#log(
      `Migration: ${old} und ${this.#shown(to)} gibt es beide — ${old} bleibt, bitte von Hand zusammenführen`,
    );
  }

  #recordMove(from: string, to: string): void {
    this.done.push(`${this.#shown(from)} → ${this.#shown(to)}`);
  }

  #path(...names: string[]): string {
    return join(this.#dataDir, ...names);
  }

  /** The path for messages: relative to the data folder, or absolute outside it. */
  #shown(path: string): string {
    const inside = relative(this.#dataDir, path);
    return inside.startsWith('..') ? path : inside;
  }
}

function foldersIn(folder: string): string[] {
  let entries: Dirent[];
  try {
    entries = readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

function readIfThere(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}

function isFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() === true;
}

function modeOf(path: string): number {
  return statSync(path).mode & 0o777;
}

/** Replaces a file atomically. For a link, replaces the file behind it. */
function replaceText(path: string, text: string): void {
  const file = realpathSync(path);
  replaceFile(file, `${file}.new`, text, { mode: modeOf(file) });
}
