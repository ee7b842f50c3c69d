/*
 * Drives the task screens in a browser against a real daemon whose agents carry out scripted steps
 * written into the message text. The first test takes one task from a group chat through approval,
 * halt, resumption and a follow-up, then stops the daemon, fills its database directly and starts
 * it again on the same data folder. The second test answers the follow-up request itself, so that
 * it decides when the refusal arrives. In both, the page shows the state while the daemon's API
 * sets it up and supplies the task id.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { openDb } from '../../server/src/db/open.ts';
import { Store } from '../../server/src/db/store/index.ts';
import { hire } from '../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { delegateStep, ownToolStep, pauseAt, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { holdRequest } from './support/held-requests.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';

test('a task is followed and steered in its detail, which stays whole after a long chat', async () => {
  const dataDir = scratchFolder('norv-tasks-');
  const home = scratchFolder('norv-tasks-');
  // The step made here ends the task's script, and pause.release() further down lifts the hold.
  // Until then the task cannot run to its end, which leaves time to halt it.
  const pause = pauseAt(join(home, 'hold'));
  const env = { ...WITH_COMMAND_LINE, FAKE_HOME: home };
  const daemon = await startWithPage({ dataDir, env });
  await daemon.api('PUT', '/api/view-settings', { tasks: true });
  // The elements of an array literal are awaited one after the other, so Ada is hired before Ben.
  const [{ agent: ada }, { agent: ben }] = [await hire(daemon, 'Ada'), await hire(daemon, 'Ben')];
  await daemon.api('PATCH', `/api/agents/${ada.id}`, { connectors: ['Mail'] });
  const { body: round } = await daemon.api<Chat>('POST', '/api/groups', { memberIds: [ada.id, ben.id] });

  // One step per line, run in this order: write a file, send a mail, then hold. The approval
  // pressed below has to come before the hold, or the task would not get that far.
  const description = [
    toolStep('Write', { file_path: 'hotels.md', content: 'Pension Alpenblick' }),
    toolStep('mcp__claude_ai_Mail__send', { to: 'a@example.org', subject: 'Zimmer', body: 'Noch frei?' }),
    pause.step,
  ].join('\n');
  const order = ownToolStep('create_task', { title: 'Hotel anfragen', description });
  // The sentence in front of the dashes is what people read, and the detail page is searched for
  // it again after the restart. The lines behind them are the script, which creates the task and
  // answers in the chat.
  await daemon.api('POST', `/api/chats/${round.id}/messages`, {
    text: `@Ada Frag bitte im Alpenblick an\n---\n${order}\n#say Mache ich.`,
  });

  const page = await openPage(`${daemon.url}/#/tasks`);
  await page.getByRole('link', { name: /Hotel anfragen/ }).click();
  const timeline = page.getByRole('region', { name: 'Verlauf des Auftrags' });
  await timeline.getByText('Datei schreiben: hotels.md').waitFor();
  await timeline.getByRole('button', { name: 'Erlauben', exact: true }).press('Enter');
  // A locator that matches several elements makes a wait fail, so first() allows the word to
  // appear more than once in the timeline.
  await timeline.getByText('freigegeben').first().waitFor();

  await page.getByRole('button', { name: 'Anhalten' }).press('Enter');
  await page.getByRole('button', { name: 'Fortsetzen' }).waitFor();
  await page.getByRole('complementary').getByText('angehalten', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Zurück' }).click();
  await page.getByRole('radio', { name: 'Board' }).click();
  // Looks for the task's title inside one named column of the board. Clicking or waiting on it
  // therefore also proves that the task has moved to that column.
  const column = (name: string) => page.getByRole('region', { name }).getByText('Hotel anfragen');
  await column('Blockiert').click();
  // The hold is lifted before the task resumes, so that it can run to its end this time.
  pause.release();
  await page.getByRole('button', { name: 'Fortsetzen' }).press('Enter');
  // The script held no step that reports a result, so the task ends without one. The follow-up
  // below brings such a step along, and the task then moves to the finished column.
  await timeline.getByText(/^Ohne Ergebnis beendet/).waitFor();
  const result = ownToolStep('report_result', { title: 'Ist raus', content: 'Das Hotel meldet sich.' });
  const followUp = page.getByRole('textbox', { name: /^Hinweis an Ada/ });
  await followUp.fill(`Schreib mir, was dabei herauskam\n---\n${result}`);
  await followUp.press('Enter');
  await timeline.getByText('Das Hotel meldet sich.', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Zurück' }).click();
  await column('Fertig').waitFor();

  // The id has to be fetched while the daemon still runs, because the rest of the setup goes past
  // its API.
  const [task] = (await daemon.api<Task[]>('GET', '/api/tasks')).body;
  const picture = join(home, 'hotel.jpg');
  await writeFile(picture, await page.screenshot({ type: 'jpeg' }));
  // The daemon must be gone before the test opens its database file, and the store is closed again
  // before the next start, so the two do not write to it at the same time.
  await daemon.kill();
  const store = new Store(openDb(join(dataDir, 'norv.db')));
  store.transaction(() => {
    // These messages push the order far back in the chat. A detail page that looked for it among
    // the latest messages alone would no longer find it. One transaction saves a commit for each
    // of the 600 rows.
    for (let count = 0; count < 600; count += 1) {
      store.addMessage({ chatId: round.id, author: 'human', text: `Nachricht ${count}` });
    }
  });
  store.addScreen({ taskId: task?.id ?? null, agentId: ada.id, title: 'Hotelseite', path: picture });
  store.db.close();
  const again = await startWithPage({ dataDir, env });
  const later = await openPage(`${again.url}/#/tasks/${task?.id}`);
  await later.getByText(/^@Ada Frag bitte im Alpenblick an/).waitFor();
  await later.getByText('Das Hotel meldet sich.', { exact: true }).waitFor();
  const strip = later.getByRole('region', { name: 'Screenshots' });
  // naturalWidth is the pixel width of the loaded picture, whatever size it is shown at, and stays
  // 0 until the image has loaded, hence the poll. 1440 is the width of the screenshot taken above.
  const width = () => strip.locator('img').evaluate((image) => (image as HTMLImageElement).naturalWidth);
  await expect.poll(width).toBe(1440);
  await strip.getByRole('button').click();
  await later.getByRole('dialog').getByText('Hotelseite').first().waitFor();
});

test('the text of a refused follow-up returns to the field, in front of what was typed since', async () => {
  const home = scratchFolder('norv-tasks-');
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, FAKE_HOME: home } });
  const [{ chat }] = [await hire(daemon, 'Ada'), await hire(daemon, 'Ben')];
  const order = delegateStep('Ben', 'Warten', '#wait 600000');
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: order });
  const tasks = async () => (await daemon.api<Task[]>('GET', '/api/tasks')).body;
  // The task comes into being after the message was accepted, so the list is polled before its
  // first id is used.
  await expect.poll(tasks).toHaveLength(1);

  // The page starts blank because the hold on the card's code must be in place before the first
  // navigation asks for it.
  const page = await blankPage();
  const card = await holdRequest(page, /lazy-cards/);
  // By default goto waits for the load event, which a held script could delay. With commit it
  // returns as soon as the navigation has begun.
  await page.goto(`${daemon.url}/#/tasks/${(await tasks())[0]?.id}`, { waitUntil: 'commit' });
  await card.arrived;
  // The resolver is lifted out of the promise so that the test can let the refusal go at a moment
  // of its choosing, after the second text was typed.
  let answer = () => {};
  const held = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route('**/api/tasks/*/message', async (route) => {
    await held;
    await route.fulfill({ status: 409, json: { error: 'Gerade nicht' } });
  });
  const field = page.getByRole('textbox', { name: /^Hinweis an Ben/ });
  await field.fill('Nimm das blaue Zimmer.');
  // The field keeps text and focus while the code of a card arrives.
  card.release();
  await page.getByText(/^Sobald Ben/).waitFor();
  // Goes to whatever element has the focus, whereas field.press would focus the field first. The
  // message is therefore sent only if the field kept its focus while the card's code arrived.
  await page.keyboard.press('Enter');
  await field.fill('Und Frühstück.');
  answer();
  await page.getByText('Gerade nicht').waitFor();
  // The refused text comes first, then a line break, then the newer text, so neither overwrites
  // the other.
  expect(await field.inputValue()).toBe('Nimm das blaue Zimmer.\nUnd Frühstück.');
  // Without the route the next Enter reaches the daemon itself, and the error has to disappear
  // once the message is accepted.
  await page.unroute('**/api/tasks/*/message');
  await field.press('Enter');
  await page.getByText('Gerade nicht').waitFor({ state: 'detached' });
});
