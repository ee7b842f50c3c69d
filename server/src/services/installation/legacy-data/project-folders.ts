import { type Dirent, existsSync, readdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import Database from 'better-sqlite3';
import { FOLDER_KEY } from '../import/stored-paths.ts';

const PROJECT_FILES = ['PROJEKT.md', 'PROJECT.md'];
const DEPTH_MAX = 6;
/** Folders inside a project that never contain other projects. */
const SKIPPED_FOLDERS: ReadonlySet<string> = new Set([
  'files',
  'results',
  'dateien',
  'ergebnisse',
  'node_modules',
]);

export interface DatabaseFacts {
  /** Whether an earlier start has already converted this folder. */
  isConverted: boolean;
  /** The project folders outside the data folder, whose paths are only in the database. */
  externalFolders: string[];
}

/** Reads the facts from the database. Never throws: without a readable database, returns empty ones. */
export function readDatabaseFacts(dataDir: string): DatabaseFacts {
  const file = join(dataDir, 'norv.db');
  const unknown = { isConverted: false, externalFolders: [] };
  if (!existsSync(file)) return unknown;
  try {
    const db = new Database(file, { readonly: true });
    try {
      const hasTable = (name: string) =>
        db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined;
      const list = (query: string): unknown[] => db.prepare(query).pluck().all();
      if (!hasTable('projects')) {
        if (!hasTable('projekte')) return unknown;
        const paths = list("SELECT pfad FROM projekte WHERE ort = 'extern'");
        return { isConverted: false, externalFolders: paths.filter(isAbsolutePath) };
      }
      const paths = list("SELECT path FROM projects WHERE location = 'external'");
      const [folder] = list(`SELECT value FROM heartbeat WHERE key = '${FOLDER_KEY}'`);
      return { isConverted: folder === dataDir, externalFolders: paths.filter(isAbsolutePath) };
    } finally {
      db.close();
    }
  } catch {
    return unknown;
  }
}

/**
 * Finds the project folders in the data folder. In converted folders, the parent of a project is always a project, so
 * the search stops at other folders. With `searchAllFolders`, it enters all folders, as data of earlier releases need.
 * That takes long with large projects.
 */
export function findProjectFolders(root: string, searchAllFolders: boolean): string[] {
  const found: string[] = [];
  const visit = (folder: string, depth: number) => {
    let entries: Dirent[];
    try {
      entries = readdirSync(folder, { withFileTypes: true });
    } catch {
      return;
    }
    const isProject = depth > 0 && entries.some(({ name }) => PROJECT_FILES.includes(name));
    if (isProject) found.push(folder);
    if (depth === DEPTH_MAX || (depth > 0 && !isProject && !searchAllFolders)) return;
    for (const entry of entries) {
      if (entry.isDirectory() && !entry.name.startsWith('.') && !SKIPPED_FOLDERS.has(entry.name)) {
        visit(join(folder, entry.name), depth + 1);
      }
    }
  };
  visit(root, 0);
  return found;
}

function isAbsolutePath(path: unknown): path is string {
  return typeof path === 'string' && isAbsolute(path);
}
