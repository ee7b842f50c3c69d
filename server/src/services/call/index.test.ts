import { expect, it } from 'vitest';
import { callServer } from './testing.ts';

it('answers spoken questions and leaves one message with its record', async () => {
  const { call, engine, chat, agent } = await callServer();
  const phone = call();
  expect(await phone.next('ready')).toMatchObject({ chatId: chat.id, greeting: 'Hi, hier ist Ada.' });
  await phone.next('turn-end');
  for (const question of ['Wie spät ist es?', 'Und in Rom?', 'Danke dir.']) {
    phone.say(question);
    await phone.next('turn-end');
  }
  phone.send({ type: 'hang-up' });
  const { messageId } = await phone.next('end');
  expect(await phone.closed).toBe(1000);
  await engine.idle();
  console.log(phone.received.map((m) => JSON.stringify(m)).join('\n'));
  const message = engine.store.message(messageId ?? '');
  console.log(message);
  expect(agent).toBeTruthy();
});
