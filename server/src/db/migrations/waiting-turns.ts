/*
 * Gathers what waits for an agent into one table, `waiting_turns`. Most of it comes from
 * `heartbeat`, where a key is a prefix followed by the id of a message or a commitment: the rows
 * are read, inserted under a `cause`, and deleted. Recent approvals come last, because their query
 * skips messages that already have an entry. `nr` grows with each insert, so the order of these
 * steps becomes the order of the entries.
 */
import type { DB } from '../open.ts';

const HOUR_MS = 60 * 60_000;

interface Stored {
  ref: string;
  agentId: string | null;
  chatId: string;
  value: string | null;
  time: string;
  /** The type of the message's card. */
  card: string | null;
}

/**
 * Creates the table of everything that waits for an agent, and moves there what version 0.40 kept under three kinds of
 * keys, with the wake-ups that had begun. An approval that an agent knew was valid for an hour, so it gets an entry, too.
 */
export function createWaitingTurns(db: DB): void {
  db.exec(`
    CREATE TABLE waiting_turns (
      nr INTEGER PRIMARY KEY AUTOINCREMENT,
      cause TEXT NOT NULL,
      ref TEXT NOT NULL,
      agent_id TEXT,
      chat_id TEXT NOT NULL,
      text TEXT,
      chain TEXT,
      created TEXT NOT NULL,
      answer_id TEXT,
      starts INTEGER NOT NULL DEFAULT 0,
      begun TEXT,
      told TEXT,
      reason TEXT
    );
    CREATE INDEX waiting_turns_chat ON waiting_turns (chat_id);
    ALTER TABLE artifact_triggers ADD COLUMN pending TEXT;`);

  const insert = db.prepare(
    `INSERT INTO waiting_turns (cause, ref, agent_id, chat_id, text, chain, created, answer_id, starts, begun, told)
     VALUES (@cause, @ref, @agentId, @chatId, @text, @chain, @created, @answerId, @starts, @begun, @told)`,
  );
  // `values` is spread last, so it can replace `created` as well as the defaults. The nulls are
  // needed because better-sqlite3 throws when a named parameter has no value.
  const add = (cause: string, { ref, agentId, chatId, time }: Stored, values: object = {}) =>
    insert.run({
      ...{ cause, ref, agentId, chatId, created: time },
      ...{ text: null, chain: null, answerId: null, starts: 0, begun: null, told: null },
      ...values,
    });
  // Reads the entries of a key range and deletes them. Only `prefix` is cut off to get the message
  // id, so 'wake:begun:' with 'msg_' still looks up an id that starts with 'msg_'. The join leaves
  // out entries whose message is gone, but the deletion takes those, too.
  const take = (prefix: string, idPrefix = '') => {
    const from = prefix + idPrefix;
    const rows = db
      .prepare<{ prefix: string; from: string }, Stored>(
        `SELECT m.id AS ref, coalesce(m.agent_id, c.agent_id) AS agentId, m.chat_id AS chatId, h.value, h.time,
           CASE WHEN json_valid(m.card) THEN json_extract(m.card, '$.type') END AS card
         FROM heartbeat h JOIN messages m ON m.id = substr(h.key, length(@prefix) + 1)
           JOIN chats c ON c.id = m.chat_id
         WHERE h.key >= @from AND h.key < @from || char(0x10FFFF)
         ORDER BY m.created, m.rowid`,
      )
      .all({ prefix, from });
    db.prepare('DELETE FROM heartbeat WHERE key >= @from AND key < @from || char(0x10FFFF)').run({ from });
    return rows;
  };

  const sent = db.prepare<string, string>('SELECT created FROM messages WHERE id = ?').pluck();
  for (const row of take('chat:order:')) {
    const { artifactId, handOff, chain, starts, responseId } = JSON.parse(row.value ?? '{}');
    // `JSON.stringify` drops undefined fields, so an order that has only an artifact is stored as
    // '{"artifactId":"art_1"}'.
    add('message', row, {
      created: sent.get(row.ref) ?? row.time,
      text: artifactId || handOff ? JSON.stringify({ artifactId, handOff }) : null,
      chain: chain ? JSON.stringify(chain) : null,
      answerId: responseId ?? null,
      starts: starts ?? 0,
    });
  }
  for (const row of take('chat:card-prompt:')) {
    add(row.card === 'app-request' ? 'app' : 'card', row, { text: row.value });
  }
  for (const row of take('app-request:wake:')) add('app', { ...row, agentId: row.value });
  for (const row of take('wake:begun:', 'msg_')) add('app', row, { begun: row.time });

  // A commitment that is no longer open gets no entry, yet its key is deleted below with the
  // others.
  const promises = db
    .prepare<[], Stored>(
      `SELECT c.id AS ref, c.agent_id AS agentId, c.chat_id AS chatId, h.value, h.time, NULL AS card
       FROM heartbeat h JOIN commitments c ON c.id = substr(h.key, length('wake:begun:') + 1)
       WHERE h.key >= 'wake:begun:cmt_' AND h.key < 'wake:begun:cmt' || char(0x10FFFF) AND c.status = 'open'`,
    )
    .all();
  for (const row of promises) add('commitment', row, { begun: row.time });
  db.exec(
    "DELETE FROM heartbeat WHERE key >= 'wake:begun:cmt_' AND key < 'wake:begun:cmt' || char(0x10FFFF)",
  );

  // `decided` is compared as text, which works because ISO times in UTC sort by time. An approval
  // whose card was already queued above is skipped, so the agent gets one entry for it, not two.
  const unused = db
    .prepare<string, Stored>(
      `SELECT m.id AS ref, m.agent_id AS agentId, m.chat_id AS chatId, NULL AS value, a.decided AS time, NULL AS card
       FROM approvals a JOIN messages m ON m.id = a.message_id
       WHERE a.task_id IS NULL AND a.status = 'approved' AND a.consumed = 0 AND a.decided > ?
         AND NOT EXISTS (SELECT 1 FROM waiting_turns w WHERE w.ref = m.id)
       ORDER BY a.decided, a.rowid`,
    )
    .all(new Date(Date.now() - HOUR_MS).toISOString());
  for (const row of unused) add('card', row, { told: row.time });
}
