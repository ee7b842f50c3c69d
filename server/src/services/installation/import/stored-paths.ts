import { existsSync } from 'node:fs';
import { migratePath } from '#db/migrations/english/names.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { tx } from '#db/tx.ts';

/** The tables with absolute paths of files in the data folder. */
const TABLES = ['attachments', 'artifact_versions', 'screens'] as const;
/**
 * The key under which the database stores the path of its data folder. It is written once all files there have their
 * current names.
 */
export const FOLDER_KEY = 'data-folder';

/**
 * Updates the stored paths after the data folder has got another path, by an import from another machine or because
 * somebody moved the folder. Call this at every start, before anything reads a stored path.
 */
export function relocateStoredPaths(store: Store, dataDir: string): void {
  const known = store.readSetting(FOLDER_KEY)?.value;
  if (known === dataDir) return;
  const former = known ?? formerFolder(store, dataDir);
  tx(store.db, () => {
    if (former !== null && former !== dataDir) {
      for (const table of TABLES) relocate(store, table, former, dataDir);
    }
    store.writeSetting(FOLDER_KEY, dataDir);
  });
}

function relocate({ db }: Store, table: string, former: string, dataDir: string): void {
  const rows = statement<{ id: number; path: string }>(
    db,
    `SELECT rowid AS id, path FROM ${table} WHERE substr(path, 1, length(@prefix)) = @prefix`,
  ).all({ prefix: `${former}/` });
  const update = statement(db, `UPDATE ${table} SET path = ? WHERE rowid = ?`);
  for (const { id, path } of rows) update.run(migratePath(dataDir + path.slice(former.length), dataDir), id);
}

/**
 * Finds the former path of the data folder for databases of earlier releases, which do not store it: the end of a
 * stored path must lead to an existing file in the current folder. Null if there is no such path.
 */
function formerFolder({ db }: Store, dataDir: string): string | null {
  for (const table of TABLES) {
    const paths = valueStatement<string>(
      db,
      `SELECT path FROM ${table} WHERE substr(path, 1, length(@prefix)) <> @prefix ORDER BY rowid DESC LIMIT 1000`,
    ).all({ prefix: `${dataDir}/` });
    for (const path of paths) {
      const former = foldersAbove(path).find((folder) =>
        existsSync(migratePath(dataDir + path.slice(folder.length), dataDir)),
      );
      if (former !== undefined) return former;
    }
  }
  return null;
}

/** All folders above a path, from the top down, so that the longest end of the path is tried first. */
function foldersAbove(path: string): string[] {
  return Array.from(path.matchAll(/\//g), ({ index }) => path.slice(0, index)).filter(Boolean);
}
