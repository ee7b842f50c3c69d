import { type Dirent, existsSync, readdirSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import Database from 'better-sqlite3';
import { FOLDER_KEY } from '../import/stored-paths.ts';

const PROJECT_FILES = ['PROJEKT.md', 'PROJECT.md'];
const DEPTH_MAX = 6;
/** Folders with a project's files. There are never other projects in them. */
const SKIPPED_FOLDERS: ReadonlySet<string> = new Set([
  'files',
  'results',
  'dateien',
  'ergebnisse',
  'node_modules',
]);

export interface DatabaseFacts {
  /** An earlier start has converted this very folder. */
  isConverted: boolean;
  /** The folders outside the data folder that are projects. Their paths stand only in the database. */
  externalFolders: string[];
}

/** Never fails. Without a readable database nothing is known. */
export function askDatabase(dataDir: string): DatabaseFacts {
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
 * The project folders in the data folder. Today every project above a project is one itself. Folders of earlier releases
 * are searched in full, which takes long with large projects.
 */
export function findProjectFolders(root: string, isComplete: boolean): string[] {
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
    if (depth === DEPTH_MAX || (depth > 0 && !isProject && !isComplete)) return;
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
