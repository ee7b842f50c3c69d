/*
 * Kills the daemon around the moment when a minute routine is due, restarts it, and expects
 * exactly one post for each due time. The time stored in the database sets the clock for each
 * round, and the posts are counted in that same database, so each round builds on the one before.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Message } from '@norv/shared/records/message';
import { expect, test } from 'vitest';
import { ownToolStep } from '../../fakes/steps.ts';
import { expectAnswer, Installation, messagesOf, WEDNESDAY_NOON } from '../installation.ts';
import { hire, ok } from '../requests.ts';
import { LONG_RUN, seededRandom } from './run-options.ts';

const KILLS = LONG_RUN ? 20 : 3;
const MINUTE = 60_000;

// The limit grows with the kills: 150 seconds for 3, and 660 for 20.
test(`a message routine posts each time once, although ${KILLS} kills fall into the minutes it runs in`, {
  timeout: 60_000 + KILLS * 30_000,
}, async () => {
  const installation = new Installation();
  const { between } = seededRandom();
  const clock = installation.clock(new Date(WEDNESDAY_NOON));
  let daemon = await installation.start(clock.options);
  const { chat } = await hire(daemon, 'Ada', { level: 'L0' });
  const proposal = { title: 'Ping', kind: 'message', text: 'Ping', schedule: 'jede Minute' };
  await expectAnswer(daemon, chat.id, 'Gern', ownToolStep('propose_routine', proposal));
  const card = (await messagesOf(daemon, chat.id)).find((message) => message.card?.type === 'routine');
  await ok<Message>(daemon, 'POST', `/api/messages/${card?.id}/routine`, { decision: 'create' });
  const anchor = () => installation.column("SELECT time FROM heartbeat WHERE key LIKE 'routine:%'")[0];
  await expect.poll(anchor).toBeDefined();

  const posted = () => installation.column("SELECT id FROM messages WHERE text = 'Ping'").length;
  for (let kill = 1; kill <= KILLS; kill++) {
    // The clock stands 100 ms before the next due time, and the kill follows after 0 to 300 ms. A
    // wait of 40 ms kills before the routine is due, one of 250 ms after it.
    clock.set(new Date(Date.parse(anchor() ?? '') + MINUTE - 100));
    await sleep(between(0, 300));
    await daemon.kill('SIGKILL');
    daemon = await installation.start(clock.options);
    await expect.poll(posted).toBe(kill);
  }
  expect(installation.column('SELECT DISTINCT status FROM routine_runs')).toEqual(['ok']);
  expect(installation.column<number>('SELECT run_count FROM routines')).toEqual([KILLS]);
});
