/*
 * Builds two real SQLite files, a replaced state and a backup taken from it, and runs
 * dropFinishedTurns on them. A turn may go only if the replaced state knows its cause but no
 * longer lists it as waiting.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDb } from '#db/open.ts';
import { Store } from '#db/store/index.ts';
import { putMessage, testAgent } from '#db/store/testing.ts';
import { dropFinishedTurns } from './finished-turns.ts';

test('a restore repeats nothing that was done since the backup, and keeps what still waits', () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-turns-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [data, archive] = [join(folder, 'data'), join(folder, 'archive')];
  for (const path of [data, archive]) mkdirSync(path);
  const open = (path: string) => new Store(openDb(join(path, 'norv.db')));

  const store = open(archive);
  store.bootstrap();
  const { agent, chat } = testAgent(store);
  const wait = (of: Store, ref: string) =>
    of.addWaitingTurn({ cause: 'card', ref, agentId: agent.id, chatId: chat.id, created: '' }).nr;
  const [done, waits] = [putMessage(store, chat.id), putMessage(store, chat.id)];
  const sent = wait(store, done);
  wait(store, waits);
  // The copy is taken while both turns wait, so the backup holds them under the same numbers.
  // Deleting `sent` afterwards changes only the replaced state.
  store.db.prepare('VACUUM INTO ?').run(join(data, 'norv.db'));
  store.removeWaitingTurn(sent);
  store.db.close();
  const backup = open(data);
  // No table of the replaced state has this id, so nothing proves the turn done.
  wait(backup, 'msg_elsewhere');
  backup.db.close();

  dropFinishedTurns(data, archive);
  const restored = open(data);
  expect(restored.waitingTurns().map(({ ref }) => ref)).toEqual([waits, 'msg_elsewhere']);
  restored.db.close();
});
