/** Checks a turn's database reads and retained memory in a large workspace. Counts instead of timing. */

import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { OWNER_ID } from '@norv/shared/team/people';
import Database from 'better-sqlite3';
import { expect, onTestFinished, test, vi } from 'vitest';
import { putMessage, testAgent, testTask } from '#db/store/testing.ts';
import { readSettings } from '#start/env.ts';
import { createRuntime } from '#start/runtime.ts';
import { whenIdle } from '../chats/queue.ts';
import { EventBuffer } from '../events/buffer.ts';
import { closeWarm } from '../warm/warm-close.ts';
import { talkingChat } from './testing.ts';

/** Counts the column values that list queries return, because converting them to objects takes most of the time. */
function countValues(): () => number {
  const statements: Database.Statement = Object.getPrototypeOf(new Database(':memory:').prepare('SELECT 1'));
  const all = vi.spyOn(statements, 'all');
  onTestFinished(() => all.mockRestore());
  return () => {
    const rows: unknown[] = all.mock.results.flatMap(({ value }) => value);
    all.mockClear();
    return rows.flatMap((row) => (row instanceof Object ? Object.values(row) : [row])).length;
  };
}

test('a turn reads little data per colleague, and no more in an agent with a long history', async () => {
  const { engine, agent, chat } = await talkingChat();
  const { store } = engine;
  const valuesRead = countValues();
  const turn = async () => {
    await closeWarm(engine, chat.id);
    valuesRead();
    engine.sendMessage(chat.id, 'Hallo');
    await whenIdle(engine);
    return valuesRead();
  };
  const livePast = (length: number) => {
    for (let i = 0; i < length; i++) {
      store.updateTask(testTask(store, agent.id, chat.id), { status: 'done' });
      putMessage(store, chat.id, { text: 'Früher' });
    }
  };
  const later = async () => {
    // The first turns report the finished tasks and so read more.
    await turn();
    await turn();
    return turn();
  };

  livePast(12);
  const young = await later();
  livePast(500);
  const old = await later();
  // Three queries read three values each of the agent's last fifty tasks.
  expect(old - young).toBeLessThanOrEqual(50 * 3 * 3);

  for (let i = 0; i < 100; i++) testAgent(store, { name: `Kollege ${i}` });
  // Two queries, for the tools and for the system prompt, read id, name and role of each colleague.
  expect((await later()) - old).toBeLessThanOrEqual(100 * 3 * 2);
});

test('turns on the mock runtime leak no memory', async () => {
  setFlagsFromString('--expose-gc');
  const collect: () => void = runInNewContext('gc');
  const runtime = createRuntime(readSettings({ NORV_RUNTIME: 'mock' }));
  // Keep the replay buffer small, so that filling it does not look like a leak.
  const { engine, agent, events } = await talkingChat({ runtime, with: { events: new EventBuffer(10) } });
  const chats = Array.from({ length: 100 }, () => engine.store.newChat(agent.id, null, OWNER_ID).id);
  const heapAfter = async (rounds: number) => {
    for (let round = 0; round < rounds; round++) {
      for (const chat of chats) engine.sendMessage(chat, 'Hallo');
      await whenIdle(engine);
    }
    expect(events.filter(({ type }) => type === 'costs.updated')).toHaveLength(rounds * chats.length);
    events.length = 0;
    collect();
    return process.memoryUsage().heapUsed;
  };

  const before = await heapAfter(4);
  const perTurn = ((await heapAfter(8)) - before) / (8 * chats.length);
  // Late compilation adds about 1,000 bytes per turn; a leaked prompt would add 10,000 or more.
  expect(perTurn).toBeLessThan(5000);
});
