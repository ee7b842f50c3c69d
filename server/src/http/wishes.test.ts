import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { WishMark } from '@norv/shared/wishes';
import { expect, test } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { testAgent } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { heldRuntime } from '#engine/turn/testing.ts';
import { startWithPeople } from '../../../test/fakes/people.ts';
import { Wishes } from './wishes.ts';

const HOUR = 3_600_000;

let ids = 0;
const wish = (more: Partial<WishMark> = {}): { wish: WishMark } => ({
  wish: { id: `wish-${++ids}`, until: Date.now() + 5000, age: 0, ...more },
});

test('a repeated decision gets the first answer, and one that was held up changes nothing', async () => {
  const { engine, owner } = await startWithPeople();
  const { chat } = testAgent(engine.store);
  const card: CardOf<'question'> = {
    type: 'question',
    taskId: null,
    question: 'Wann?',
    options: [],
    freeText: true,
    status: 'open',
  };
  const add = () => engine.store.addMessage({ chatId: chat.id, author: 'agent', text: '', card });
  const answer = ({ id }: Message, body: object) =>
    owner.api<{ now?: number; error?: string }>('POST', `/api/messages/${id}/answer`, body);

  const question = add();
  const monday = { answer: 'Montag', ...wish() };
  const { status, body } = await answer(question, monday);
  expect(status).toBe(200);
  expect(await answer(question, monday)).toMatchObject({ status, body });
  expect((await answer(question, { answer: 'Montag', ...wish() })).status).toBe(409);

  const other = add();
  const late = await answer(other, { answer: 'Montag', ...wish({ until: Date.now() - 1 }) });
  expect([late.status, typeof late.body.now]).toEqual([412, 'number']);
  expect(engine.store.message(other.id)?.card).toMatchObject({ status: 'open' });
});

test('a failure of the daemon itself is an answer, and nothing is repeated', async () => {
  const fail = () => {
    throw new HttpError(502, 'MacBook antwortet nicht');
  };
  const answer = new Wishes().answer('usr_owner', wish(), fail);
  await expect(answer).rejects.toMatchObject({ status: 424, message: 'MacBook antwortet nicht' });
});

test('a stop that arrives late spares the answers that began meanwhile', async () => {
  const { runtime, runs } = heldRuntime();
  const { engine, owner, clock } = await startWithPeople({ runtime });
  // The age of a stop counts from the real time.
  clock.now = new Date();
  const { chat } = testAgent(engine.store);
  const say = (text: string, more: object) =>
    owner.api<{ text: string; error: string }>('POST', `/api/chats/${chat.id}/messages`, { text, ...more });
  await say('Los', wish());
  await expect.poll(() => runs.length).toBe(1);

  const stop = async (age: number) =>
    (await owner.api<{ stopped: boolean }>('POST', `/api/chats/${chat.id}/stop`, wish({ age }))).body.stopped;
  expect(await stop(HOUR)).toBe(false);
  expect((await say('/stopp', wish({ age: HOUR }))).body.text).toBe('Es läuft gerade nichts.');
  expect(await stop(0)).toBe(true);
  await whenIdle(engine);

  await say('Ruf in zehn Minuten an', wish({ age: HOUR }));
  await expect.poll(() => runs.length).toBe(2);
  expect(runs[1]?.input.prompt).toContain('also 60 Minuten alt');

  const old = await say('Bestell zehn Stühle', wish({ age: 3 * HOUR }));
  expect([old.status, old.body.error]).toEqual([409, expect.stringContaining('zu lange weg')]);
});
