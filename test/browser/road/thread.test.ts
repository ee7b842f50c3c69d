/*
 * Follows one person from mentioning an agent to answering in a thread and folding it again,
 * against a fake daemon. What the person writes is read from the fake's state, and the agent's
 * answer goes to the page as an event, so no real turn takes place.
 */
import { expect } from 'vitest';
import { emil, paula, roundChat, workforce } from '../../../web/gallery/samples/workforce.ts';
import { aMessage } from '../../fakes/records.ts';
import { startFakeWithPage } from '../page.ts';
import { road } from './road.ts';

const QUESTION = 'Soll ich Weber heute mahnen?';
const REPLY = 'Ja, aber freundlich.';

// Mentions and threads belong to rounds, which the daemon can't hold yet: here the test plays its side.
road('a mention and a thread', 'phone-light-touch', async (road) => {
  const chatId = roundChat.id;
  const question = aMessage({ chatId, agentId: paula.id, text: QUESTION });
  // The clone keeps whatever changes in this state away from the imported sample.
  const daemon = await startFakeWithPage({
    app: structuredClone(workforce),
    messages: { [chatId]: [question] },
  });
  const person = await road.open(`${daemon.url}/#/chats/${chatId}`);
  const { page } = person;
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

  await person.write(page.locator('main textarea'), 'Was meint @Em');
  const offer = page.getByRole('option', { name: emil.name });
  await offer.waitFor();
  await person.check('whom to mention');
  await person.press(offer);
  await person.press(button('Senden'));
  await button('@Emil').waitFor();
  await person.check('mentioned');

  // A message shows its tools once it is touched.
  const asked = page.getByRole('article').filter({ hasText: QUESTION });
  await person.press(asked);
  await person.press(asked.getByRole('button', { name: 'Im Thread antworten' }));
  const field = page.getByPlaceholder('Im Thread antworten — oder @jemand');
  await person.write(field, REPLY);
  // The field of the chat has a button of the same name, which comes earlier in the page.
  await person.press(button('Senden').last());
  await expect.poll(() => field.inputValue()).toBe('');
  await expect
    .poll(() => daemon.state.messages[chatId]?.at(-1))
    .toMatchObject({ text: REPLY, threadId: question.id });
  const message = aMessage({ chatId, agentId: paula.id, text: 'Mache ich.', threadId: question.id });
  daemon.emit({ type: 'message.new', message });
  await page.getByText(message.text, { exact: true }).waitFor();
  await person.check('thread');
  // The id has to stay unique while the thread is open, because a lookup by id finds just one
  // element.
  expect(await page.locator(`[id="m-${question.id}"]`).count()).toBe(1);

  await person.press(button('Thread schließen'));
  // One reply from the person and one from Paula make 2.
  await button(/2 Antworten/).waitFor();
  await page.getByText(REPLY, { exact: true }).waitFor({ state: 'detached' });
  await person.check('replies folded');
});
