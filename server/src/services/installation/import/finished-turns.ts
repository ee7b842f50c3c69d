import { join } from 'node:path';
import Database from 'better-sqlite3';
import { readFormerDatabase } from './former-database.ts';

/** The tables whose records make agents work. Their ids are unique. */
const CAUSES = ['messages', 'commitments', 'artifacts'];

/**
 * Removes what waited for an agent when the package was written and has been done since. An approved mail would otherwise
 * go out a second time. Entries of another installation stay, because the replaced data don't know their causes.
 */
export function dropFinishedTurns(dataDir: string, archive: string): void {
  const db = new Database(join(dataDir, 'norv.db'));
  try {
    // A package of an earlier release has no such table.
    if (db.prepare("SELECT 1 FROM pragma_table_info('waiting_turns')").get() === undefined) return;
    const waiting = db.prepare<[], { nr: number; ref: string }>('SELECT nr, ref FROM waiting_turns').all();
    const finished = readFormerDatabase(archive, (former) => {
      const waits = former.prepare('SELECT 1 FROM waiting_turns WHERE nr = ? AND ref = ?');
      const known = CAUSES.map((table) => former.prepare(`SELECT 1 FROM ${table} WHERE id = ?`));
      return waiting.filter(({ nr, ref }) => !waits.get(nr, ref) && known.some((cause) => cause.get(ref)));
    });
    const remove = db.prepare('DELETE FROM waiting_turns WHERE nr = ?');
    db.transaction(() => {
      for (const { nr } of finished ?? []) remove.run(nr);
    })();
  } finally {
    db.close();
  }
}
