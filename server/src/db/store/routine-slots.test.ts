/*
 * Each of three databases in a temporary folder goes through rounds in which a forked process
 * works on slots and is killed with SIGKILL. After each kill the test opens no new connection but
 * reads the stored slots and the schedule's setting through its own store. The two must agree, so
 * the slot and the advanced schedule have to be written together.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDb } from '../open.ts';
import { Store } from './index.ts';
import { testAgent } from './testing.ts';

const CLAIMER = join(import.meta.dirname, '../../../../test/fakes/processes/slot-claimer.ts');
const KEY = 'routine:x';

/** The number of kills. Set NORV_KILLS=100 for a thorough run. */
const KILLS = Number(process.env.NORV_KILLS ?? 2);

test('killing the daemon neither loses a slot nor makes the schedule disagree with it', {
  timeout: KILLS * 30_000,
}, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-slots-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  await Promise.all(['a', 'b', 'c'].map((name) => killAgainAndAgain(join(folder, name))));
});

async function killAgainAndAgain(path: string): Promise<void> {
  const store = new Store(openDb(path));
  store.bootstrap();
  const { agent, chat } = testAgent(store);
  const { id: routine } = store.createRoutine({
    workspaceId: agent.workspaceId,
    agentId: agent.id,
    chatId: chat.id,
    title: 'Jede Minute',
    kind: 'agent',
    text: '',
    schedule: 'jede Minute',
    alsoAtNight: true,
    messageId: null,
  });

  let reported = 0;
  for (let i = 0; i < KILLS; i++) {
    // The random offset of 0 to 29 moves the kill to a different slot each round. If 12 was
    // reported last, the kill comes at slot 13 to 42.
    const killAt = reported + 1 + Math.floor(Math.random() * 30);
    const claimer = fork(CLAIMER, [path, routine, KEY], {
      execArgv: ['--conditions=norv-source', '--import', 'tsx'],
    });
    claimer.on('message', (slot: number) => {
      reported = slot;
      if (slot >= killAt) claimer.kill('SIGKILL');
    });
    expect(await once(claimer, 'exit')).toEqual([null, 'SIGKILL']);

    // SQLite reads a negative limit as no limit; the default of 20 would cut the list.
    const slots = store.routineRuns(routine, { limit: -1 }).map(({ slot }) => Number(slot));
    const reached = Number(store.readSetting(KEY)?.value);
    // The database may be ahead of the last message received, but never behind it.
    expect(reached).toBeGreaterThanOrEqual(reported);
    // With 3 reached, the list must be 3, 2, 1, so a gap and a duplicate both fail.
    expect(slots).toEqual(Array.from({ length: reached }, (_, back) => reached - back));
  }
  store.db.close();
}
