/*
 * Drives tasks through lost model connections, with scripted harnesses and a clock that the test
 * sets. A heartbeat tick may start a waiting task again, and ending its harness with `AWAY` sends
 * it back to waiting. One run has to settle through `tasks.idle()` before the next tick, because a
 * busy task is not started.
 */
import { expect, test } from 'vitest';
import { DONE } from '#engine/turn/testing.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import { taskScene } from './run/testing.ts';

const AWAY = {
  type: 'error',
  message: 'API Error: Connection dropped (ECONNRESET)',
  isUnreachable: true,
} as const;

test('a task without a reachable model goes on by itself, and people are told once of a long wait', async () => {
  const { clock, create, ended, engine, harness, harnesses, lines, store } = taskScene();
  const id = create();
  (await harness(0)).end({ type: 'text', delta: 'Ich fange an. ' }, AWAY);
  await engine.tasks.idle();
  expect(store.task(id)).toMatchObject({ status: 'waiting', waitsFor: 'model' });

  const start = clock.now.getTime();
  let minutes = 0;
  const tries: number[] = [];
  while (minutes < 90) {
    clock.now = new Date(start + ++minutes * 60_000);
    // The pause counts from `updated`, so the row is set to the minute of the last attempt, or to
    // the start before the first one.
    store.db
      .prepare('UPDATE tasks SET updated = ? WHERE id = ?')
      .run(new Date(start + (tries.at(-1) ?? 0) * 60_000).toISOString(), id);
    engine.heartbeat.tick();
    if (!engine.tasks.busy(id)) continue;
    tries.push(minutes);
    (await harness(tries.length)).end(AWAY);
    await engine.tasks.idle();
  }
  // The pauses are 1, 5, 15 and 60 minutes: 1 + 5 = 6, 6 + 15 = 21, 21 + 60 = 81.
  expect(tries).toEqual([1, 6, 21, 81]);
  // The line is sent at minute 21, when two attempts have failed. At minute 81 the count is 3, so
  // it isn't repeated.
  expect(lines().filter((line) => JSON.stringify(line).includes('geht von selbst weiter'))).toHaveLength(1);

  clock.now = new Date(start + 150 * 60_000);
  engine.heartbeat.tick();
  const worker = await harness(harnesses.length);
  const read: RunEvent = { type: 'tool', name: 'Read', input: {} };
  worker.send(...Array.from({ length: 10 }, () => read));
  await expect.poll(() => engine.tasks.state.active.get(id)?.context.toolSteps).toBe(10);
  // This tick must come while the run is busy: it sees ten tool calls and clears the failed
  // attempts, so one minute is pause enough below.
  engine.heartbeat.tick();
  worker.end(AWAY);
  await engine.tasks.idle();
  clock.now = new Date(Date.parse(store.task(id)?.updated ?? '') + 60_000);
  engine.heartbeat.tick();
  expect(engine.tasks.busy(id)).toBe(true);

  const last = await harness(harnesses.length);
  expect(last.input.prompt.match(/nicht erreichbar/g)).toHaveLength(1);
  Object.assign(engine.tasks.state.active.get(id)?.context ?? {}, { result: true });
  last.end(DONE);
  await engine.tasks.idle();
  expect(store.task(id)).toMatchObject({ status: 'done', waitsFor: null });
  expect(ended).toEqual([`done ${id}`]);
});

test('a paused task no longer says that it waits for the model', async () => {
  const { create, engine, harness, store } = taskScene();
  const id = create();
  (await harness(0)).end(AWAY);
  await engine.tasks.idle();
  expect(store.task(id)?.step).toContain('Modell');
  engine.tasks.pause(id);
  expect(store.task(id)).toMatchObject({ status: 'paused', step: null });
});
