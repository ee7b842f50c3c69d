/*
 * Takes four mails of one agent through their approval in a single chat: approved while the agent
 * waits, approved while the daemon is down, approved after the wait, and rejected. The helpers
 * inside the journey share its page and message list, and each case builds on the one before. The
 * restart in the second case also shortens the wait that the third needs to be over. At the end,
 * the chat's messages and the log must show the same decisions.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { journey } from './journey.ts';
import { openSettings } from './steps.ts';

journey('a mail needs an approval', 'desktop-dark-keyboard', async (journey) => {
  await journey.start();
  // The name and the role return in the status texts that the journey waits for, such as "schläft
  // · Erledigt die Post".
  const paula = { name: 'Paula', role: 'Erledigt die Post' };
  const { chat } = (await journey.daemon.api<{ chat: Chat }>('POST', '/api/agents', paula)).body;
  const person = await journey.open(`/#/chats/${chat.id}`);
  const { page } = person;
  const list = page.getByRole('region', { name: 'Nachrichten' });
  // Without `exact`, a name also matches longer names that contain it, in upper or lower case.
  const button = (name: string) => list.getByRole('button', { name, exact: true });
  const messages = async () =>
    (await journey.daemon.api<Message[]>('GET', `/api/chats/${chat.id}/messages`)).body;

  async function expectInSight(target: Locator): Promise<void> {
    // With large text a card is taller than the screen, so the person has to scroll.
    if (journey.setup.largeText)
      await target.evaluate((element) => element.scrollIntoView({ block: 'start' }));
    await expect.poll(() => inSight(target)).toBe(true);
  }

  // `waitFor` fails if several elements match, so every earlier card must be decided before the
  // next call.
  async function ask(): Promise<void> {
    await person.sendMessage('Schick dem Kunden eine Mail');
    await button('Erlauben').waitFor();
  }

  // Changes the form but doesn't send it, so that a case can do something else before the
  // approval.
  async function edit(to: string, subject: string): Promise<void> {
    await person.press(button('Ändern'));
    await expectInSight(button('Geändert freigeben'));
    await person.write(list.getByLabel('An', { exact: true }), to);
    await person.write(list.getByLabel('Betreff'), subject);
  }

  // Doesn't fill in the values. They must be those given to `edit`, because they are only compared
  // with the answer.
  async function approve(to: string, subject: string): Promise<void> {
    await person.press(button('Geändert freigeben'));
    await expectSent(to, subject);
  }

  // The answer repeats the subject and the address, which proves that the edited mail was used and
  // not the agent's draft.
  async function expectSent(to: string, subject: string): Promise<void> {
    const sent = list
      .getByRole('paragraph')
      .filter({ hasText: `Nur zur Probe, gesendet ist nichts: „${subject}“ an ${to}.` });
    await expectInSight(sent.first());
    // The agent sleeps again once its turn is over. Only then may the next case begin.
    await page.getByText('schläft · Erledigt die Post').waitFor();
  }

  // First case: the person approves while the agent waits.
  await ask();
  await list.getByText('Paula wartet auf deine Freigabe…').waitFor();
  await page.getByText('wartet auf dich · Erledigt die Post').waitFor();
  await person.check('card');
  await person.press(button('Warum?'));
  await list.getByText('Das passiert erst, wenn du es erlaubst.').waitFor();
  await person.press(button('Details'));
  await list.getByText('Hallo, wir liefern am Donnerstag.').waitFor();
  // The two opened sections make the card taller, so the button has to be looked for again.
  await expectInSight(button('Erlauben'));
  await person.check('details');
  await edit('anna@example.com', 'Sofort');
  await person.check('editing');
  await approve('anna@example.com', 'Sofort');
  await person.check('sent');

  // Second case: the daemon is away when the person approves. The card says so, and the approval arrives by itself.
  await ask();
  await edit('ben@example.com', 'Nach dem Neustart');
  // `SIGKILL` can't be handled, so the daemon gets no chance to save or announce anything.
  await journey.stop('SIGKILL');
  // Not `approve`, which would wait for the sent mail while no daemon can answer.
  await person.press(button('Geändert freigeben'));
  await list.getByText('Keine Antwort von norvd').waitFor();
  await person.check('no daemon');
  // The short wait stays in force for the rest of the journey. The third case and the rejected
  // mail rely on it.
  await journey.startAgain({ NORV_WAIT_MIN: '0.005' });
  await expectSent('ben@example.com', 'Nach dem Neustart');
  await person.check('sent after a restart');

  // Third case: the person approves after the agent has stopped waiting.
  await ask();
  await list.getByText('Ich warte auf deine Freigabe.').first().waitFor();
  await person.check('the wait is over');
  await edit('carla@example.com', 'Spät');
  await approve('carla@example.com', 'Spät');

  // No approval counts twice, neither with a second click nor for the next mail.
  for (const { id } of (await messages()).filter(({ card }) => card?.type === 'approval')) {
    // These approvals are all decided by now, so a further one has to end in a conflict.
    expect((await journey.daemon.api('POST', `/api/messages/${id}/approve`, {})).status).toBe(409);
  }
  await ask();
  // The third case has left such a message, so the first match could be the old one.
  await list.getByText('Ich warte auf deine Freigabe.').nth(1).waitFor();
  // The first press opens the field for the reason, the second one below sends the rejection.
  await person.press(button('Ablehnen'));
  await person.write(list.getByLabel('Begründung'), 'Erst nächste Woche');
  await person.check('rejecting');
  await person.press(button('Ablehnen'));
  await list.getByText('Alles klar, nichts gesendet.').first().waitFor();
  await person.check('all decided');

  // Takes the subject out of each answer about a sent mail, such as "Spät". Other messages give no
  // match and drop out, as does the answer to the rejection.
  const sent = (await messages()).flatMap(({ text }) => /gesendet ist nichts: „(.*)“/.exec(text)?.[1] ?? []);
  // The exact list also catches a mail that was sent twice or in the wrong order.
  expect(sent).toEqual(['Sofort', 'Nach dem Neustart', 'Spät']);
  const log = await openSettings(person, 'Protokoll');
  // `allInnerTexts` doesn't wait, so the newest entry has to be there first.
  await log.getByText('Begründung: Erst nächste Woche').waitFor();
  // The log begins with the newest decision, so the rejection comes before the three approvals.
  expect(await log.locator('.ui-badge').allInnerTexts()).toEqual([
    'abgelehnt',
    ...Array(3).fill('freigegeben'),
  ]);
  for (const name of ['anna', 'ben', 'carla']) {
    await log.getByText(`Mail an ${name}@example.com`).waitFor();
  }
  await person.check('log');
});

/** Returns whether the element is visible without scrolling and nothing covers it. */
function inSight(target: Locator): Promise<boolean> {
  return target.evaluate((element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    // Only the centre counts. It may be the element itself or something inside it, and a centre
    // outside the window gives false.
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });
}
