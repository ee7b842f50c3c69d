import type { Message } from '@norv/shared/records/message';
import { expect, test } from 'vitest';
import { answers } from '../../web/gallery/samples/answers.ts';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { paula, paulaChat, workforce } from '../../web/gallery/samples/workforce.ts';
import { aMessage } from '../fakes/records.ts';
import { blankPage, openPage, startFakeWithPage } from './page.ts';

const HOSTILE = [`${'>'.repeat(3000)} x`, `${'*'.repeat(9000)}x${'*'.repeat(9000)}`];

const approval = approvals[0]!.message;
const result = answers.find(({ name }) => name === 'Ergebnis, neu')!.message;
const answer = (text: string) => aMessage({ chatId: paulaChat.id, agentId: paula.id, text });

/** A copy of a message with fields that its type forbids, so that rendering it throws. */
const broken = (message: Message, fields: object): Message => ({ ...message, ...fields });
const brokenCard = broken(approval, {
  id: 'msg_broken',
  card: { ...approval.card, preview: null, risk: null },
});

function startWith(messages: Message[]) {
  return startFakeWithPage(
    structuredClone({
      app: workforce,
      needsYou: messages.filter(({ card }) => card),
      messages: { [paulaChat.id]: messages },
    }),
  );
}

test('a chat shows hostile and broken messages as text, and its card and composer work', async () => {
  const brokenMessage = broken(answer('Mit **kaputtem** Anhang'), { attachments: [null] });
  const daemon = await startWith([...HOSTILE.map(answer), brokenMessage, brokenCard, approval]);
  const page = await openPage(`${daemon.url}/#/chats/${paulaChat.id}`);
  const list = page.getByRole('region', { name: 'Nachrichten' });
  await expect.poll(() => list.locator('.ui-prose p').allTextContents()).toEqual(HOSTILE);
  await list.getByText(brokenMessage.text).waitFor();
  expect(await list.getByText('Das lässt sich gerade nicht vollständig anzeigen.').count()).toBe(2);

  await list.getByRole('button', { name: 'Erlauben', exact: true }).click();
  await page.locator('textarea').fill('Geht noch');
  await page.keyboard.press('Enter');
  await expect.poll(() => daemon.state.messages[paulaChat.id]?.at(-1)?.text).toBe('Geht noch');
  expect(daemon.state.needsYou.map(({ id }) => id)).toEqual([brokenCard.id]);
});

test('the inbox stays usable beside hostile and broken cards', async () => {
  const results = HOSTILE.map((content, index) =>
    broken(result, { id: `msg_result_${index}`, card: { ...result.card, content } }),
  );
  const daemon = await startWith([...results, brokenCard, approval]);
  const page = await openPage(`${daemon.url}/#/needs-you`);
  await expect
    .poll(() => page.locator('.ui-prose p').allTextContents())
    .toEqual(expect.arrayContaining(HOSTILE));
  await page.locator(`#bd-${brokenCard.id}`).getByRole('link', { name: 'Im Chat ansehen' }).waitFor();
  await page.getByRole('button', { name: 'Erlauben', exact: true }).click();
  await page.locator(`#bd-${approval.id}`).waitFor({ state: 'detached' });
});

test('a huge word in a message or card does not freeze the layout', async () => {
  const word = 'a'.repeat(60_000);
  const card = broken(result, { card: { ...result.card, content: word } });
  const daemon = await startWith([broken(answer(word), { author: 'human' }), answer(word), card]);
  const page = await blankPage();
  const session = await page.context().newCDPSession(page);
  // Processor time, which a busy machine does not inflate.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  await page.goto(`${daemon.url}/#/chats/${paulaChat.id}`);
  await expect.poll(() => page.locator('.ui-prose p').allTextContents()).toEqual([word, word]);
  await page.locator('textarea').fill('Geht noch');

  const { metrics } = await session.send('Performance.getMetrics');
  expect(metrics.find(({ name }) => name === 'LayoutDuration')?.value).toBeLessThan(3);
});
