import type { DB } from '../open.ts';

/**
 * Moves the webhook calls that wait for their agent to the table of everything that waits for one. Version 0.40 had
 * marked the calls, kept the reason in the routine's hint, and counted the calls that an agent was working on.
 */
export function queueWebhookCalls(db: DB): void {
  db.exec(`
    INSERT INTO waiting_turns (cause, ref, agent_id, chat_id, text, created, reason)
      SELECT 'webhook', r.id, r.agent_id, r.chat_id, e.id, e.received,
        CASE WHEN r.hint LIKE 'Ereignisse warten: %' AND r.hint NOT LIKE '%andere Läufe von außen reserviert%'
          THEN substr(r.hint, length('Ereignisse warten: ') + 1) END
      FROM routine_events e JOIN routines r ON r.id = e.routine_id
      WHERE e.status = 'new' AND r.status <> 'ended'
      ORDER BY e.received, e.rowid;
    UPDATE routine_events SET status = 'processed' WHERE status = 'new';
    UPDATE routines SET hint = NULL WHERE hint LIKE 'Ereignisse warten: %';`);

  const begun = db
    .prepare<[], { id: string; count: number; time: string }>(
      `SELECT r.id, CAST(h.value AS INTEGER) AS count, h.time
       FROM heartbeat h JOIN routines r ON r.id = substr(h.key, length('wake:begun:') + 1)
       WHERE h.key >= 'wake:begun:rou_' AND h.key < 'wake:begun:rou' || char(0x10FFFF)`,
    )
    .all();
  // The agent had read the newest of the calls that do not wait.
  const queue = db.prepare(
    `INSERT INTO waiting_turns (cause, ref, agent_id, chat_id, text, created, begun)
     SELECT 'webhook', r.id, r.agent_id, r.chat_id, e.id, e.received, @time
     FROM (
       SELECT rowid AS place, id, received FROM routine_events
       WHERE routine_id = @id AND id NOT IN (SELECT text FROM waiting_turns WHERE cause = 'webhook')
       ORDER BY received DESC, rowid DESC LIMIT @count
     ) e JOIN routines r ON r.id = @id
     ORDER BY e.received, e.place`,
  );
  for (const row of begun) queue.run(row);
  db.exec(
    "DELETE FROM heartbeat WHERE key >= 'wake:begun:rou_' AND key < 'wake:begun:rou' || char(0x10FFFF)",
  );
}
