/*
 * Checks the queue's order per key, its independence between keys and its bookkeeping. The jobs
 * write their begin and end to a log, and short sleeps make any overlap visible there.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { KeyedQueue } from './keyed-queue.ts';

test('jobs of one key run in order, also after a failed one, and other keys do not wait', async () => {
  const queue = new KeyedQueue();
  const log: string[] = [];
  const job = (name: string, ms: number) => async () => {
    log.push(`${name} begins`);
    await sleep(ms);
    log.push(`${name} ends`);
    return name;
  };
  const failed = queue.run('a', async () => {
    await job('a1', 20)();
    throw new Error('a1 failed');
  });
  const second = queue.run('a', job('a2', 0));
  const other = queue.run('b', job('b1', 0));
  // Nothing has begun yet, because a job starts only after `run` has returned. The size is 2
  // although three jobs were added, since it counts keys.
  expect(log).toEqual([]);
  expect(queue.size).toBe(2);

  await expect(other).resolves.toBe('b1');
  expect(queue.has('b')).toBe(false);
  await expect(failed).rejects.toThrow('a1 failed');
  expect(queue.has('a')).toBe(true);
  await expect(second).resolves.toBe('a2');
  expect(log).toEqual(['a1 begins', 'b1 begins', 'b1 ends', 'a1 ends', 'a2 begins', 'a2 ends']);
  expect(queue.size).toBe(0);
});

test('idle also waits for jobs that are added meanwhile', async () => {
  const queue = new KeyedQueue();
  let hasRun = false;
  const first = queue.run('a', () => sleep(5));
  // The second job is added only once the first has ended, so waiting just for the jobs known at
  // the start would miss it.
  void first.then(() =>
    queue.run('b', async () => {
      await sleep(5);
      hasRun = true;
    }),
  );
  await queue.idle();
  expect(hasRun).toBe(true);
});
