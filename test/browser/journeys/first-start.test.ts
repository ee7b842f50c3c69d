/*
 * Follows a new person from the tour through the greeting to a first hired agent, then restarts
 * the daemon with a command line and goes on in the same chat. The first half runs on the built-in
 * trial answers. The second half holds an answer at its midpoint, reloads the page there and
 * expects the text to continue where it was.
 */
import { expect } from 'vitest';
import { WITH_COMMAND_LINE } from '../../daemon/start.ts';
import { journey } from './journey.ts';
import { PAUSE_STEP, pausedAnswer, SESSION_MISSING } from './paused-answer.ts';

const REQUEST = 'Jemand, der meine Post erledigt';
const FIRST = 'Heute kamen drei Briefe: einer vom Finanzamt, einer von der Bank, einer von Weber.';
const SECOND = 'Eilig ist nur der letzte.';

journey('the first start', 'phone-light-touch', async (journey) => {
  await journey.start();
  const person = await journey.open('/', { tour: true });
  const { page } = person;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const chat = page.getByRole('region', { name: 'Nachrichten' });

  await page.getByRole('dialog', { name: 'Deine Agenten' }).waitFor();
  await person.check('tour');
  for (const name of ['Weiter', 'Weiter', 'Weiter', 'Los geht’s']) await person.press(button(name));
  await page
    .getByRole('heading', { name: 'Hallo, ich bin dein CEO. Wie heißt du — und woran arbeiten wir?' })
    .waitFor();
  // "Stoppen" takes the place of this button while an answer runs, so its return marks the end of
  // the answer. Waits before later messages do the same.
  await button('Senden').waitFor();
  await person.check('greeting');
  await person.sendMessage('Ich heiße Olga');
  await chat.getByText('Freut mich, Olga. Wen brauchst du?').first().waitFor();
  await person.check('name');
  await button('Senden').waitFor();
  await person.sendMessage(REQUEST);
  await button('Anlegen').waitFor();
  await person.check('proposal');

  await person.press(button('Ändern'));
  await person.write(page.getByLabel('Name', { exact: true }), 'Paula');
  await person.check('proposal changed');
  await person.press(button('Anlegen'));
  await page.getByRole('heading', { name: 'Paula', level: 1 }).waitFor();
  await chat.getByText('Paula ist da. Stufe L1.').waitFor();
  await chat.getByText(`Verstanden: „${REQUEST}“. (Antwort zur Probe)`).first().waitFor();
  await button('Senden').waitFor();
  expect(await page.getByLabel('Ab hier neu').count()).toBe(0);
  await person.check('first agent');

  // The newcomer installs a command line, and goes on in the same chat.
  await journey.stop('SIGINT');
  const daemon = await journey.startAgain(WITH_COMMAND_LINE);
  journey.expectFailure(SESSION_MISSING);
  // The tour came once and doesn't come again.
  await page.reload();
  // The scripted answer belongs to the restarted daemon, so it is set up with the one that
  // `startAgain` returned.
  const { request, release } = pausedAnswer(daemon, FIRST, SECOND);
  await person.sendMessage(request);
  const answer = chat
    .getByRole('paragraph')
    .filter({ hasText: /^Heute kamen/ })
    .first();
  // Joins lines and runs of spaces, so the comparison doesn't depend on how the paragraph is
  // broken up on the screen.
  const read = async () => (await answer.innerText()).replace(/\s+/g, ' ').trim();
  await expect.poll(read).toBe(FIRST);
  await person.check('half an answer', [PAUSE_STEP]);

  await page.reload();
  await expect.poll(read).toBe(FIRST);
  // The reloaded page must know that the answer is still running, not just show its stored half.
  await button('Stoppen').waitFor();
  release();
  await expect.poll(read).toBe(`${FIRST} ${SECOND}`);
  await button('Senden').waitFor();
  await person.check('whole answer', [PAUSE_STEP]);
});
