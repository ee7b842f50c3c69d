/**
 * Keeps what has been decided and done since the package was written. Agents would otherwise keep their promises twice,
 * repeat tasks, send approved mails again, and ask again for payments that were made.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { CARD_IS_OPEN, cardField } from '#db/store/card-sql.ts';
import { restartKeys } from '#services/tasks/prompts.ts';
import { readFormerDatabase, replacedStates } from './former-database.ts';

type Row = Record<string, unknown>;

/** The condition for missions that are not over. */
const MISSION_IS_OPEN = "status IN ('proposed', 'running', 'waiting')";

/**
 * The tables whose records are settled once. Beside each stand the columns that say how, the condition for records that
 * are still open in the package, and the one for those that are settled in the replaced data. An approval allows one
 * call, so it must not be used again. Each record has a card in a chat. What ended together with a chat or an agent is
 * open again, because people restore a backup when they have deleted one by mistake. Such a promise has a hint, and one
 * that a person has cancelled has none.
 */
const SETTLED = [
  [
    'approvals',
    ['status', 'rationale', 'input_changed', 'consumed', 'decided', 'decided_by', 'scope'],
    "status = 'open' OR (status = 'approved' AND consumed = 0)",
    "t.status IN ('approved', 'rejected')",
  ],
  [
    'commitments',
    ['status', 'hint', 'completed'],
    "status = 'open'",
    "t.status = 'fulfilled' OR (t.status = 'cancelled' AND t.hint IS NULL)",
  ],
  ['missions', ['status', 'finished'], MISSION_IS_OPEN, "t.status IN ('rejected', 'done')"],
] as const;

/** The tables with the records that cause waiting turns. The ids of these records are unique across installations. */
const CAUSES = ['messages', 'commitments', 'artifacts', 'routines'];

const COST_COLUMNS = [
  ...['id', 'run_id', 'agent_id', 'model', 'tokens_in', 'tokens_out', 'usd', 'eur', 'created'],
  ...['project_id', 'cache_read', 'cache_write', 'session_ref', 'usd_raw'],
];

const PAUSED =
  'Nach dem Backup ist hier noch etwas geschehen. Sieh nach, was getan ist, bevor du „Fortsetzen“ drückst.';
const STEP_HAD_BEGUN =
  'Der Schritt hatte nach dem Backup schon begonnen. Sieh nach, was getan ist, bevor du ihn wiederholst.';

/**
 * Takes over from the replaced data what was still open in the package, and pauses the tasks that have gone on since.
 * Running missions ask before they repeat a step. What the replaced data don't know stays as it is.
 */
export function keepSettledWork(dataDir: string, archive: string): void {
  const db = new Database(join(dataDir, 'norv.db'));
  try {
    const columnsOf = (table: string) =>
      db.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table);
    // A package of a much earlier release has other tables.
    if (!columnsOf('tasks').includes('waits_for')) return;
    // Either side may be of version 0.40, which has no waiting turns, but settled records.
    const hasTurns = columnsOf('waiting_turns').length > 0;
    const turns = replacedStates(archive).flatMap(
      (state) => (hasTurns && readFormerDatabase(state, (former) => knownTurns(db, former))) || [],
    );
    const settled = replacedStates(archive).flatMap(
      (state) =>
        readFormerDatabase(state, (former) => ({
          costs: laterCosts(db, former),
          records: settledRecords(db, former),
          tasks: changedTasks(db, former),
          steps: begunSteps(db, former),
        })) ?? [],
    );
    db.transaction(() => {
      // The newest replaced state that knows a turn's cause decides, because its entry replaces the earlier ones.
      for (const [nr, waits] of new Map(turns)) {
        if (!waits) db.prepare('DELETE FROM waiting_turns WHERE nr = ?').run(nr);
      }
      for (const row of settled.flatMap(({ costs }) => costs)) {
        // Each booking needs its run. Chats and tasks ignore the run, because it is a helper's and has no task.
        db.prepare(
          `INSERT OR IGNORE INTO runs (id, agent_id, chat_id, kind, runtime, status, start)
           VALUES (@run_id, @agent_id, (SELECT id FROM chats WHERE id = @chat_id), 'norv', @runtime, 'done', @start)`,
        ).run(row);
        const values = COST_COLUMNS.map((name) => `@${name}`).join();
        db.prepare(`INSERT OR IGNORE INTO costs (${COST_COLUMNS.join()}) VALUES (${values})`).run(row);
      }
      for (const { table, columns, row } of settled.flatMap(({ records }) => records)) {
        const values = columns.map((name) => `${name} = @${name}`).join();
        db.prepare(`UPDATE ${table} SET ${values} WHERE id = @id`).run(row);
        db.prepare('UPDATE messages SET card = @card WHERE id = @messageId').run(row);
      }
      // A finished mission asks nothing more.
      db.prepare(
        `UPDATE messages SET card = json_set(card, '$.status', 'outdated')
         WHERE ${CARD_IS_OPEN} AND ${cardField('type')} = 'mission-check'
           AND ${cardField('missionId')} IN (SELECT id FROM missions WHERE status = 'done')`,
      ).run();
      // A mission goes on without a failed step as far as it can, and then asks the person. From the second failure on,
      // it also asks before it replaces the step by a new one.
      for (const id of new Set(settled.flatMap(({ steps }) => steps))) {
        const missionId = db
          .prepare(
            `UPDATE mission_steps SET status = 'failed', hint = ?
             WHERE id = ? AND mission_id IN (SELECT id FROM missions WHERE ${MISSION_IS_OPEN})
             RETURNING mission_id`,
          )
          .pluck()
          .get(STEP_HAD_BEGUN, id);
        db.prepare('UPDATE missions SET failures = failures + 1 WHERE id = ?').run(missionId ?? null);
      }
      for (const id of new Set(settled.flatMap(({ tasks }) => tasks))) {
        db.prepare(
          "UPDATE tasks SET status = 'paused', hint = ?, step = NULL, waits_for = NULL, obstacle = NULL WHERE id = ?",
        ).run(PAUSED, id);
        for (const key of restartKeys(id)) db.prepare('DELETE FROM heartbeat WHERE key = ?').run(key);
      }
    })();
  } finally {
    db.close();
  }
}

/**
 * The numbers of the waiting turns whose causes the replaced data know, each with whether it still waited there. Turns
 * from another installation are not among them.
 */
function knownTurns(db: Database.Database, former: Database.Database): [nr: number, waits: boolean][] {
  const waits = former.prepare('SELECT 1 FROM waiting_turns WHERE nr = ? AND ref = ?');
  const known = CAUSES.map((table) => former.prepare(`SELECT 1 FROM ${table} WHERE id = ?`));
  return db
    .prepare<[], { nr: number; ref: string }>('SELECT nr, ref FROM waiting_turns')
    .all()
    .filter(({ ref }) => known.some((cause) => cause.get(ref)))
    .map(({ nr, ref }) => [nr, waits.get(nr, ref) !== undefined]);
}

/**
 * The costs that were booked since the package was written, each with some fields of its run. The money is spent, so it
 * counts towards the month's limit. Empty if the package is from another installation: the replaced data then don't know
 * its newest booking.
 */
function laterCosts(db: Database.Database, former: Database.Database): Row[] {
  const newest = db.prepare('SELECT id FROM costs ORDER BY rowid DESC LIMIT 1').pluck().get();
  return former
    .prepare<unknown[], Row>(
      `SELECT ${COST_COLUMNS.map((name) => `c.${name}`).join()}, r.chat_id, r.runtime, r.start
       FROM costs c JOIN runs r ON r.id = c.run_id
       WHERE c.rowid > (SELECT rowid FROM costs WHERE id = ?) ORDER BY c.rowid`,
    )
    .all(newest);
}

function settledRecords(db: Database.Database, former: Database.Database) {
  return SETTLED.flatMap(([table, columns, isOpen, isSettled]) => {
    const find = former.prepare<unknown[], Row>(
      `SELECT t.id, ${columns.map((name) => `t.${name}`).join()}, m.id AS messageId, m.card
       FROM ${table} t LEFT JOIN messages m ON m.id = t.message_id
       WHERE t.id = ? AND (${isSettled})`,
    );
    const open = db.prepare(`SELECT id FROM ${table} WHERE ${isOpen}`).pluck().all();
    return open.flatMap((id) => find.all(id)).map((row) => ({ table, columns, row }));
  });
}

/** The ids of the unfinished tasks that have gone on since the package was written. */
function changedTasks(db: Database.Database, former: Database.Database): string[] {
  const isChanged = former.prepare('SELECT 1 FROM tasks WHERE id = @id AND updated > @updated');
  return db
    .prepare<[], { id: string; updated: string }>(
      `SELECT id, updated FROM tasks
       WHERE status IN ('new', 'running', 'waiting') AND waits_for IS NOT 'mission'`,
    )
    .all()
    .filter((task) => isChanged.get(task))
    .map(({ id }) => id);
}

/** The ids of the steps that waited in the package, but have begun or were replaced by others since. */
function begunSteps(db: Database.Database, former: Database.Database): string[] {
  const hasBegun = former.prepare("SELECT 1 FROM mission_steps WHERE id = ? AND status <> 'pending'");
  return db
    .prepare<[], string>("SELECT id FROM mission_steps WHERE status = 'pending'")
    .pluck()
    .all()
    .filter((id) => hasBegun.get(id));
}
