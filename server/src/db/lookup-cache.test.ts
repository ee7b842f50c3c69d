/*
 * Runs `Store` lookups against real SQLite databases to check that repeated reads follow the
 * stored rows. The first test applies a list of writes to one store, each first rolled back and
 * then for good, so later entries build on earlier ones. The second opens two connections to one
 * file, because the triggers of one don't notice what the other writes.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextStep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openDb } from './open.ts';
import { statement } from './statements.ts';
import { Store } from './store/index.ts';
import { testAgent, testStore } from './store/testing.ts';

test('cached lookups reflect every write, and its rollback', () => {
  const store = testStore();
  const { agent, chat } = testAgent(store);
  const mia = store.addUser('Mia');
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  const booking = { runId, agentId: agent.id, model: null, tokensIn: 1, tokensOut: 1, usd: 1, eur: 1 };
  const read = () => ({
    setting: store.readSetting('key')?.value,
    status: store.agent(agent.id)?.status,
    archived: store.archived(agent.id) !== null,
    level: store.computerUseFor(agent, mia).level,
    person: store.user(mia)?.name,
    deleted: store.chatDeleted(chat.id),
    spent: store.monthSpentEur(),
  });
  const changes: [() => void, Partial<ReturnType<typeof read>>][] = [
    [() => store.writeSetting('key', 'a'), { setting: 'a' }],
    [() => store.writeSetting('key', 'b'), { setting: 'b' }],
    [() => store.deleteSetting('key'), { setting: undefined }],
    [() => store.setAgentStatus(agent.id, 'working'), { status: 'working' }],
    [() => store.setComputerUse(agent.id, mia, { level: 'see' }), { level: 'see' }],
    [() => store.bookCosts(booking), { spent: 1 }],
    [() => store.deleteChat(chat.id), { deleted: true }],
    [() => store.archiveAgent(agent.id), { archived: true, status: 'sleeping' }],
    [() => statement(store.db, 'UPDATE users SET removed = 1 WHERE id = ?').run(mia), { person: undefined }],
  ];
  for (const [change, expected] of changes) {
    // Also fills the cache, so an entry that the change fails to drop would show up below as an
    // outdated value.
    const before = read();
    const undone = () =>
      store.transaction(() => {
        change();
        expect(read()).toMatchObject(expected);
        throw new Error('undone');
      });
    expect(undone).toThrow('undone');
    // The reads inside the transaction saw the change. Had they been cached, the undone value
    // would turn up here.
    expect(read()).toEqual(before);
    change();
    expect(read()).toEqual({ ...before, ...expected });
  }
});

test('a repeated lookup asks the database once, and sees what another program has written', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-lookup-'));
  const [own, other] = [openDb(join(folder, 'norv.db')), openDb(join(folder, 'norv.db'))];
  onTestFinished(() => {
    for (const db of [own, other]) db.close();
    rmSync(folder, { recursive: true });
  });
  const store = new Store(own);
  const value = () => store.readSetting('key')?.value;
  store.writeSetting('key', 'own');
  expect(value()).toBe('own');
  // The spy starts after the first read has filled the cache, so the next two must manage without
  // preparing a statement.
  const read = vi.spyOn(own, 'prepare');
  expect([value(), value()]).toEqual(['own', 'own']);
  expect(read).not.toHaveBeenCalled();

  // Goes around `own`, whose triggers stay silent, so only a new `data_version` can reveal the
  // change.
  const write = (text: string) => other.prepare('UPDATE heartbeat SET value = ?').run(text);
  write('other');
  // A transaction decides on what is stored at its beginning, even in the same synchronous step.
  expect(store.transaction(() => value() ?? null)).toBe('other');
  write('later');
  // Ends the synchronous step: the queued microtask resets `currentStep`, and the next read has to
  // query the version anew.
  await nextStep();
  expect(value()).toBe('later');
});
