/*
 * Checks at two window sizes that an agent's cards can be decided with buttons or overtaken by a
 * written message. Ben's order hands Paula a brief whose lines are the steps she plays, so her
 * chat shows their cards one after another. The test answers the first two with buttons and the
 * next two by writing to the task.
 */
import type { Task } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { hire } from '../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { openPage, SIZES, startWithPage } from './support/page.ts';

const ask = (question: string) =>
  ownToolStep('ask_question', { question, options: ['Zum Goldenen Löwen', 'Pension Alpenblick'] });
const mail = (to: string) =>
  toolStep('mcp__claude_ai_Mail__send', {
    to,
    subject: 'Zimmer vom 3. bis 5. März',
    body: 'Haben Sie noch frei?',
  });

test.each(['phone', 'desktop'] as const)("a task's cards are decided and replaced on a %s", async (size) => {
  const sessions = scratchFolder('norv-task-cards-');
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, FAKE_HOME: sessions } });
  const [ben, paula] = [await hire(daemon, 'Ben'), await hire(daemon, 'Paula')];
  await daemon.api('PATCH', `/api/agents/${paula.agent.id}`, { connectors: ['Mail'] });
  const brief = [
    ask('Welches Hotel soll ich anfragen?'),
    mail('empfang@goldener-loewe.example'),
    ask('Und als Ersatz?'),
    toolStep('mcp__claude_ai_Mail__delete_message', { id: '4711' }),
    ownToolStep('report_result', { title: 'Anfrage ist raus', content: 'Das Hotel meldet sich.' }),
  ].join('\n');
  const order = delegateStep('Paula', 'Hotel in Wien anfragen', brief);
  // Paula's chat is open before Ben gets the order, so the cards have to appear on a page that is
  // already loaded.
  const page = await openPage(`${daemon.url}/#/chats/${paula.chat.id}`, { viewport: SIZES[size] });
  await daemon.api('POST', `/api/chats/${ben.chat.id}/messages`, { text: order });
  const cards = page.locator('[data-card]');
  // Press buttons with the keyboard, because a button that has just moved ignores the pointer for a moment.
  const press = (name: string) => cards.getByRole('button', { name, exact: true }).press('Enter');

  await cards.getByText('Welches Hotel soll ich anfragen?').waitFor();
  await press('Zum Goldenen Löwen');
  await cards.getByText('Geht an empfang@goldener-loewe.example').waitFor();
  await press('Weitere Möglichkeiten zum Erlauben');
  await page.getByRole('menuitem', { name: /^Für diese/ }).press('Enter');

  await cards.getByText('Und als Ersatz?').waitFor();
  // The daemon is new for each size and Ben delegates once, so the first task is Paula's.
  const [task] = (await daemon.api<Task[]>('GET', '/api/tasks')).body;
  const write = (text: string) => daemon.api('POST', `/api/tasks/${task?.id}/message`, { text });
  // No button is pressed here: the card of the next step shows that the message ended the
  // question.
  await write('Keins, eins reicht.');
  await cards.getByText('Löscht etwas').waitFor();
  await write('Bitte nichts löschen.');
  await cards.getByText('Das Hotel meldet sich.').waitFor();
  expect(await cards.getByText(/stattdessen/i).count()).toBeGreaterThan(0);
  // `count` doesn't wait, so this relies on the result having appeared above. Neither the mail nor
  // the deletion may still offer its button.
  expect(await cards.getByRole('button', { name: 'Erlauben', exact: true }).count()).toBe(0);
});
