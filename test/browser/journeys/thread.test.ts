/*
 * Starts a round with two agents on a phone, mentions one of them, and continues his answer in a
 * thread that is folded at the end. The agents' replies contain their names and quote the message,
 * which lets the test tell who has answered what.
 */
import { expect } from 'vitest';
import { journey } from './journey.ts';
import { search } from './steps.ts';

const REPLY = 'Ja, aber freundlich.';

journey('a round with a mention and a thread', 'phone-light-touch', async (journey) => {
  const daemon = await journey.start();
  await daemon.api('POST', '/api/agents', { name: 'Paula', role: 'Buchhaltung' });
  await daemon.api('POST', '/api/agents', { name: 'Emil', role: 'Reisen' });
  const person = await journey.open();
  const { page } = person;
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });

  await person.press((await search(person, 'neue runde')).getByRole('option', { name: 'Neue Runde' }));
  const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
  for (const name of ['Paula', 'Emil']) await person.press(dialog.getByRole('button', { name }));
  await person.write(dialog.getByRole('textbox', { name: 'Titel' }), 'Mahnungen');
  await person.check('new round');
  await person.press(dialog.getByRole('button', { name: 'Runde starten' }));
  await page.getByRole('heading', { name: 'Mahnungen', level: 1 }).waitFor();

  // The unfinished name fits Emil but not Paula. Tapping the offer completes the mention.
  await person.write(page.locator('main textarea'), 'Was meint @Em');
  const offer = page.getByRole('option', { name: 'Emil' });
  await offer.waitFor();
  await person.check('whom to mention');
  await person.press(offer);
  await person.press(button('Senden'));
  const answer = page.getByRole('article').filter({ hasText: 'Verstanden (Emil, zur Probe)' });
  await answer.waitFor();
  await person.check('answered by the mentioned agent');
  // `count` doesn't wait, so this says something only after Emil's answer has arrived.
  expect(await page.getByText('Verstanden (Paula, zur Probe)').count()).toBe(0);

  // On a touch screen, a message shows its buttons once it is tapped.
  await person.press(answer);
  await person.press(answer.getByRole('button', { name: 'Im Thread antworten' }));
  const field = page.getByPlaceholder('Im Thread antworten — oder @jemand');
  await person.write(field, REPLY);
  // The main composer has a button of this name too, and the one of the thread comes last.
  await person.press(button('Senden').last());
  await expect.poll(() => field.inputValue()).toBe('');
  // The text before the quotation marks limits this to the agent's reply. The person's own message
  // lacks it.
  const replies = page.getByText(`zur Probe): „${REPLY}“`);
  await replies.waitFor();
  await person.check('thread');

  await person.press(button('Thread schließen'));
  // The two replies are the person's message and the agent's answer to it.
  await button(/2 Antworten/).waitFor();
  await page.getByText(REPLY, { exact: true }).waitFor({ state: 'detached' });
  await person.check('replies folded');
});
