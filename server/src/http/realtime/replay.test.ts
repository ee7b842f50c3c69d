/*
 * Tests through the API when a client that asks for missed events gets them and when it is told to
 * reload.
 */
import { expect, test } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

test('a client that missed too much text must reload, not counting texts that it may not see', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { chat } = testAgent(engine.store);
  const { boot, current } = engine.events;
  const message = engine.store.addMessage({ chatId: chat.id, author: 'human', text: 'x'.repeat(200_000) });
  // Together 41 × 200,000 = 8.2 million characters, just above the limit of 8 million. Asking from
  // `current + 40` leaves one event, and for `mia` none counts.
  for (let i = 0; i < 41; i++) engine.emit({ type: 'message.updated', message });

  const since = (seq: number) => `/api/events?boot=${boot}&since=${seq}`;
  expect((await owner.api('GET', since(current))).body).toMatchObject({ reload: true, events: [] });
  expect((await owner.api('GET', since(current + 40))).body).toMatchObject({ reload: false, events: [{}] });
  expect((await mia.api('GET', since(current))).body).toMatchObject({ reload: false, events: [] });
});
