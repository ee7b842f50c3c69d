/*
 * Moves the tables of the synchronisation journal to English names, both in their structure and in
 * the table and field names stored in their rows. Each table is checked on its own, and one that
 * is absent or already converted is left alone. The rows of an old table are copied with
 * translated names before it is dropped, so the order of the steps matters.
 */
import type { DB } from '../../open.ts';
import { changeJson, listed, rename } from './rewrite.ts';
import { columnNames, tableNames } from './tables.ts';

/**
 * Migrates the journal of changes, through which devices synchronise. The synchronisation creates its tables at its
 * first use, so a database may have none, some or all of them.
 */
export function migrateJournal(db: DB): void {
  if (isGerman(db, 'journal')) {
    // Old and new table share the name `journal`, so the new one is filled under a temporary name.
    db.exec(`CREATE TABLE __new_journal (
      id TEXT PRIMARY KEY,
      hlc TEXT NOT NULL,
      device TEXT NOT NULL,
      table_name TEXT NOT NULL,
      row_id TEXT NOT NULL,
      op TEXT NOT NULL,
      fields TEXT NOT NULL,
      epoch INTEGER NOT NULL DEFAULT 0
    )`);
    copyRows(
      db,
      'SELECT rowid, id, hlc, geraet, tabelle, zeile, op, felder, epoche FROM journal',
      `INSERT INTO __new_journal (rowid, id, hlc, device, table_name, row_id, op, fields, epoch)
       VALUES (@rowid, @id, @hlc, @geraet, @tabelle, @zeile, @op, @felder, @epoche)`,
    );
    // Dropping the old table also drops its indexes, which frees the name `journal_hlc`.
    db.exec(`DROP TABLE journal;
      ALTER TABLE __new_journal RENAME TO journal;
      CREATE INDEX IF NOT EXISTS journal_hlc ON journal (hlc);`);
  }

  if (isGerman(db, 'journal_feld')) {
    db.exec(`CREATE TABLE IF NOT EXISTS journal_field (
      table_name TEXT NOT NULL,
      row_id TEXT NOT NULL,
      field TEXT NOT NULL,
      hlc TEXT NOT NULL,
      PRIMARY KEY (table_name, row_id, field)
    )`);
    // The target may already hold rows, so a copied row replaces one with the same key instead of
    // violating the primary key.
    copyRows(
      db,
      'SELECT tabelle, zeile, feld, hlc FROM journal_feld',
      `INSERT OR REPLACE INTO journal_field (table_name, row_id, field, hlc)
       VALUES (@tabelle, @zeile, @feld, @hlc)`,
    );
    db.exec('DROP TABLE journal_feld');
  }

  if (isGerman(db, 'journal_grab')) {
    db.exec(`CREATE TABLE IF NOT EXISTS journal_tombstone (
      table_name TEXT NOT NULL,
      row_id TEXT NOT NULL,
      hlc TEXT NOT NULL,
      PRIMARY KEY (table_name, row_id)
    )`);
    copyRows(
      db,
      'SELECT tabelle, zeile, hlc FROM journal_grab',
      'INSERT OR REPLACE INTO journal_tombstone (table_name, row_id, hlc) VALUES (@tabelle, @zeile, @hlc)',
    );
    db.exec('DROP TABLE journal_grab');
  }
}

function isGerman(db: DB, table: string): boolean {
  // An absent table yields no rows here and therefore counts as not German.
  return db.prepare("SELECT 1 FROM pragma_table_info(?) WHERE name = 'tabelle'").get(table) !== undefined;
}

/** Copies rows, and replaces the names of tables and columns inside them by the English ones. */
function copyRows(db: DB, select: string, insert: string): void {
  type Row = { tabelle: string; feld?: string; felder?: string };
  const write = db.prepare(insert);
  const columnsOf = new Map([...columnNames()].map(([table, names]) => [table, Object.fromEntries(names)]));
  for (const row of db.prepare(select).all() as Row[]) {
    const { tabelle, feld, felder } = row;
    const columns = columnsOf.get(tabelle) ?? {};
    // The keys stay German because the `@` parameters use them; only the values are translated.
    // Names without a translation are kept, and so is `felder` if it is not valid JSON.
    write.run({
      ...row,
      tabelle: tableNames().get(tabelle) ?? tabelle,
      feld: feld && (listed(columns, feld) ?? feld),
      felder: felder && changeJson(felder, (fields) => rename(fields, columns)),
    });
  }
}
