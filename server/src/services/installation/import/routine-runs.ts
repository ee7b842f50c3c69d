/**
 * Keeps what routines, the schedules of live artifacts and agents' check-ins have done since the package was written.
 * They would otherwise run again, or count as missed, and somebody would send their reports a second time.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { readFormerDatabase, replacedStates } from './former-database.ts';

/**
 * The key under which the database stores until when nobody knows which routines have run, because the replaced data
 * did not have them all.
 */
export const UNKNOWN_ROUTINES_KEY = 'routines-unknown';

/** The keys under which each schedule stores up to which time it has been served. */
const ANCHORS = ['routine:*', 'trigger:*', 'agent:*'];

type Row = Record<string, unknown>;

/**
 * Adds the routines' latest runs from the replaced data to the new ones. Routines that these don't have are left out.
 */
export function keepRoutineRuns(dataDir: string, archive: string, now: Date): void {
  const db = new Database(join(dataDir, 'norv.db'));
  try {
    const columns = new Set(db.prepare("SELECT name FROM pragma_table_info('routine_runs')").pluck().all());
    // A package of a much earlier release has other tables.
    if (columns.size === 0) return;
    const ids = db.prepare("SELECT id FROM routines WHERE status <> 'ended'").pluck().all();
    const newest = db.prepare('SELECT id FROM audit ORDER BY rowid DESC LIMIT 1').pluck().get();
    const former = replacedStates(archive).flatMap(
      (state) => readFormerDatabase(state, (replaced) => runsOf(replaced, newest)) ?? [],
    );
    const known = new Set(former.flatMap(({ routines }) => routines));
    db.transaction(() => {
      for (const anchor of former.flatMap(({ anchors }) => anchors)) {
        db.prepare('UPDATE heartbeat SET value = @value, time = @time WHERE key = @key AND time < @time').run(
          anchor,
        );
      }
      for (const run of former.flatMap(({ runs }) => runs)) {
        const names = Object.keys(run).filter((name) => columns.has(name));
        const values = names.map((name) => `@${name}`);
        // Data that were replaced while the run was going on don't know its end, and must not undo it.
        db.prepare(
          `INSERT OR REPLACE INTO routine_runs (${names.join()})
           SELECT ${values.join()} WHERE EXISTS (SELECT 1 FROM routines WHERE id = @routine_id)
             AND (@ended IS NOT NULL OR NOT EXISTS (
               SELECT 1 FROM routine_runs WHERE routine_id = @routine_id AND slot = @slot AND ended IS NOT NULL))`,
        ).run(run);
      }
      if (ids.every((id) => known.has(id))) return;
      db.prepare('INSERT OR REPLACE INTO heartbeat (key, time) VALUES (?, ?)').run(
        UNKNOWN_ROUTINES_KEY,
        now.toISOString(),
      );
    })();
  } finally {
    db.close();
  }
}

/**
 * Returns the runs in the replaced data, and the routines of which these have every run. `newest` is the package's newest
 * entry in the audit log. Data that don't have it are older than the package, as on a server that a move has left behind.
 */
function runsOf(
  db: Database.Database,
  newest: unknown,
): { routines: unknown[]; runs: Row[]; anchors: Row[] } {
  const isOlder = newest !== undefined && !db.prepare('SELECT 1 FROM audit WHERE id = ?').get(newest);
  return {
    routines: isOlder ? [] : db.prepare('SELECT id FROM routines').pluck().all(),
    runs: db.prepare<[], Row>('SELECT * FROM routine_runs').all(),
    anchors: ANCHORS.flatMap((keys) =>
      db.prepare<[string], Row>('SELECT * FROM heartbeat WHERE key GLOB ?').all(keys),
    ),
  };
}
