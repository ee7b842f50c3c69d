/*
 * Runs each card condition against one small database, which the cases can share because they only
 * read. For each, it asks SQLite for the query plan first and then compares the ids that the query
 * returns.
 */
import { beforeAll, expect, test } from 'vitest';
import type { DB } from '../open.ts';
import { testDb } from '../testing.ts';
import { CARD_ARTIFACT, CARD_IS_OPEN, CARD_IS_SUMMARY, CARD_TASK } from './card-sql.ts';

let db: DB;
beforeAll(() => {
  db = testDb();
  // `msg_2` is older than `msg_1` although it is inserted later, so the open cards come out in the
  // right order only if they are sorted by `created`. The broken card of `msg_4` must yield NULL
  // instead of an error.
  db.exec(`
    INSERT INTO workspaces VALUES ('ws_1', 'Privat');
    INSERT INTO chats (id, workspace_id, type, title, created, updated) VALUES ('chat_1', 'ws_1', 'norv', '', '', '');
    INSERT INTO messages (id, chat_id, author, created, card) VALUES
      ('msg_1', 'chat_1', 'agent', '2', '{"type":"question","status":"open","taskId":"tsk_1"}'),
      ('msg_2', 'chat_1', 'agent', '1', '{"type":"artifact","status":"new","artifactId":"art_1"}'),
      ('msg_3', 'chat_1', 'agent', '3', '{"type":"group-summary"}'),
      ('msg_4', 'chat_1', 'agent', '4', '{broken'),
      ('msg_5', 'chat_1', 'human', '5', NULL);
  `);
});

test.each([
  ['messages_open', `${CARD_IS_OPEN} ORDER BY messages.created`, ['msg_2', 'msg_1']],
  ['messages_card_task', `${CARD_TASK} = 'tsk_1'`, ['msg_1']],
  ['messages_card_artifact', `${CARD_ARTIFACT} = 'art_1'`, ['msg_2']],
  ['messages_summary', `${CARD_IS_SUMMARY} AND chat_id = 'chat_1' ORDER BY messages.created`, ['msg_3']],
])('the query uses the index %s, and tolerates cards with invalid JSON', (index, where, ids) => {
  const sql = `SELECT messages.id FROM messages JOIN chats ON chats.id = chat_id WHERE ${where}`;
  const plan = db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${sql}`).all();
  expect(plan.map(({ detail }) => detail).join('\n')).toMatch(new RegExp(`messages USING INDEX ${index}\\b`));
  // SQLite reports a temporary B-tree when it has to sort rows itself. Its absence shows that the
  // index already delivers them by `created`.
  expect(plan.some(({ detail }) => detail.includes('TEMP B-TREE'))).toBe(false);
  expect(db.prepare(sql).pluck().all()).toEqual(ids);
});
