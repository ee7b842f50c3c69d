import type { DB } from '../open.ts';

/** A turn that was queued later than this after a message does not answer it, but tells of a card's decision. */
const QUEUED_WITHIN_MS = 1000;

/** A turn that was running when the daemon stopped. */
interface Turn {
  chatId: string;
  /** The answer so far. Wake-ups and calls have none, because they write to the chat only at their end. */
  answerId: string | null;
  text: string;
  /** When the turn was queued: in epoch milliseconds, or as a timestamp. */
  queued: number | string;
}

interface Asked {
  id: string;
  created: string;
}

/**
 * Version 0.39 kept its queue only in memory. A restart, such as the one for this update, forgot the messages behind the
 * running turn, and the turn's own message if the agent had not begun to answer. Queue them again, except in rounds.
 */
export function queueForgotten(db: DB): void {
  const turns = db.prepare<[], Turn>(
    `WITH turns AS (
       SELECT a.chat_id AS chatId, a.id AS answerId, a.text, coalesce(r.queued_ms, a.created) AS queued
       FROM messages a LEFT JOIN runs r ON r.id = a.run_id WHERE a.status = 'streaming'
       UNION ALL
       SELECT chat_id, NULL, '', coalesce(queued_ms, start) FROM runs WHERE status = 'running' AND kind = 'short'
     )
     SELECT turns.* FROM turns JOIN chats ON chats.id = chatId WHERE chats.type <> 'group'`,
  );
  const add = db.prepare('INSERT OR IGNORE INTO heartbeat (key, value, time) VALUES (?, ?, ?)');
  const messages = "FROM messages WHERE chat_id = ? AND author = 'human' AND task_id IS NULL";
  const behind = db.prepare<string[], Asked>(`SELECT id, created ${messages} AND created > ?`);
  const newestUntil = db.prepare<string[], Asked>(
    `SELECT id, created ${messages} AND created <= ? ORDER BY created DESC LIMIT 1`,
  );
  const hasRead = db.prepare("SELECT 1 FROM heartbeat WHERE key = 'answered:' || ? AND value = ?");

  for (const { chatId, answerId, text, queued } of turns.all()) {
    const queuedAt = new Date(queued);
    const until = queuedAt.toISOString();
    for (const { id, created } of behind.all(chatId, until)) add.run(`chat:order:${id}`, '{}', created);
    if (!answerId || text) continue;
    const own = newestUntil.get(chatId, until);
    if (!own || queuedAt.getTime() - Date.parse(own.created) > QUEUED_WITHIN_MS) continue;
    if (hasRead.get(chatId, own.id)) continue;
    add.run(`chat:order:${own.id}`, JSON.stringify({ responseId: answerId }), own.created);
  }
}
