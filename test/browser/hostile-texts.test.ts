/*
 * Feeds the page with texts and records that are hard to display, and checks that the rest stays
 * usable. The first two tests give prepared messages to a fake daemon and read its state after a
 * click or a new message. The last two use the real daemon with very long words, and limit the
 * processor time that the browser spends on layout. In all of them the content is in place before
 * the page loads.
 */
import { join } from 'node:path';
import type { Connection } from '@norv/shared/records/apps';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { expect, onTestFinished, test } from 'vitest';
import { openDb } from '../../server/src/db/open.ts';
import { Store } from '../../server/src/db/store/index.ts';
import { answers } from '../../web/gallery/samples/answers.ts';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { lukas, lukasChat, workforce } from '../../web/gallery/samples/workforce.ts';
import { hire } from '../daemon/requests.ts';
import { aMessage } from '../fakes/records.ts';
import { skillMd } from '../fakes/services/skill-repositories.ts';
import { startToolServer } from '../fakes/services/tool-server.ts';
import { blankPage, openPage, startFakeWithPage, startWithPage } from './support/page.ts';

/**
 * Markdown that is costly to parse: a quote nested 3000 levels deep, and an x between two runs of
 * 9000 asterisks. The tests expect the characters themselves on the page, not a quote or bold
 * text.
 */
const HOSTILE = [`${'>'.repeat(3000)} x`, `${'*'.repeat(9000)}x${'*'.repeat(9000)}`];

const approval = approvals[0]!.message;
/**
 * A renamed sample makes the find fail, and the whole file then stops while loading.
 */
const result = answers.find(({ name }) => name === 'Ergebnis, neu')!.message;
const answer = (text: string) => aMessage({ chatId: lukasChat.id, agentId: lukas.id, text });

/** A copy of a message with fields that its type forbids, so that rendering it throws. */
const broken = (message: Message, fields: object): Message => ({ ...message, ...fields });
const brokenCard = broken(approval, {
  id: 'msg_broken',
  card: { ...approval.card, preview: null, risk: null },
});

/** Starts the fake daemon, because the real one never sends broken records. */
function startWith(messages: Message[]) {
  // The samples are shared between the tests, and the daemon's state changes when a card is
  // answered or a message is sent. The copy keeps such changes out of the next test. Messages with
  // a card are also listed as open questions, so one list fills both the chat and the inbox.
  return startFakeWithPage(
    structuredClone({
      app: workforce,
      needsYou: messages.filter(({ card }) => card),
      messages: { [lukasChat.id]: messages },
    }),
  );
}

test('a chat shows hostile and broken messages as text, and its card and composer work', async () => {
  const brokenMessage = broken(answer('Mit **kaputtem** Anhang'), { attachments: [null] });
  const daemon = await startWith([...HOSTILE.map(answer), brokenMessage, brokenCard, approval]);
  const page = await openPage(`${daemon.url}/#/chats/${lukasChat.id}`);
  const list = page.getByRole('region', { name: 'Nachrichten' });
  // The comparison is exact, so the broken records must not add paragraphs of their own here.
  await expect.poll(() => list.locator('.ui-prose p').allTextContents()).toEqual(HOSTILE);
  await list.getByText(brokenMessage.text).waitFor();
  // One notice for the broken attachment and one for the broken card. The text of the message with
  // the attachment is still shown, as the line before checks.
  expect(await list.getByText('Das lässt sich gerade nicht vollständig anzeigen.').count()).toBe(2);

  await list.getByRole('button', { name: 'Erlauben', exact: true }).click();
  await page.locator('textarea').fill('Geht noch');
  await page.keyboard.press('Enter');
  await expect.poll(() => daemon.state.messages[lukasChat.id]?.at(-1)?.text).toBe('Geht noch');
  // The approved card is gone from the open questions. The broken one remains, because nobody has
  // answered it.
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
  // A card that cannot be drawn still offers the way to its chat.
  await page.locator(`#bd-${brokenCard.id}`).getByRole('link', { name: 'Im Chat ansehen' }).waitFor();
  await page.getByRole('button', { name: 'Erlauben', exact: true }).click();
  await page.locator(`#bd-${approval.id}`).waitFor({ state: 'detached' });
});

test('a huge word in a message or card does not freeze the layout', async () => {
  const word = 'a'.repeat(60_000);
  const daemon = await startWithPage();
  const { agent, chat } = await hire(daemon, 'Paula');
  // Opens the database file of the running daemon and adds the messages directly. The connection
  // is closed again before the page asks for them.
  const store = new Store(openDb(join(daemon.dataDir, 'norv.db')));
  const byAgent = { chatId: chat.id, author: 'agent', agentId: agent.id } as const;
  store.addMessage({ chatId: chat.id, author: 'human', text: word });
  store.addMessage({ ...byAgent, text: word });
  store.addMessage({ ...byAgent, card: { ...result.card, content: word } as CardOf<'result'> });
  store.db.close();
  const page = await blankPage();
  // The session is opened on an empty page, so the measurement covers the whole loading of the
  // chat.
  const session = await page.context().newCDPSession(page);
  // Processor time, which a busy machine does not inflate.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  await page.goto(`${daemon.url}/#/chats/${chat.id}`);
  // Three messages hold the word, but only two paragraphs are expected: the agent's text and the
  // card. The text from the human is not shown as formatted text.
  await expect.poll(() => page.locator('.ui-prose p').allTextContents()).toEqual([word, word]);
  await page.locator('textarea').fill('Geht noch');

  const { metrics } = await session.send('Performance.getMetrics');
  // The value is the sum of all layouts so far, in seconds. If the metric were missing, the
  // comparison with undefined would fail as well.
  expect(metrics.find(({ name }) => name === 'LayoutDuration')?.value).toBeLessThan(3);
});

test('a huge word from a tool server or in a skill does not freeze the layout', async () => {
  const word = 'x'.repeat(150_000);
  const server = await startToolServer({ tools: [{ name: 'lang', description: word }] });
  // Registered right after the start, so the server is closed even when a later step fails.
  onTestFinished(() => server.close());
  const daemon = await startWithPage();
  const values = { name: 'Notiz', url: server.url };
  const { id } = (await daemon.api<Connection>('POST', '/api/apps/connections', values)).body;
  await daemon.api('POST', `/api/apps/connections/${id}/check`);
  await daemon.api('POST', '/api/skills', { skillMd: skillMd('briefe', '', word) });

  const page = await openPage(`${daemon.url}/#/tools/apps`);
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const dialog = page.getByRole('dialog');
  await page.getByRole('button', { name: /Notiz/ }).click();
  await dialog.getByRole('button', { name: 'lang', exact: true }).click();
  // Waits for the full description. Without this, the measurement could end before the browser has
  // laid out the long word.
  await dialog.getByText(word).waitFor();
  await dialog.getByRole('button', { name: 'Schließen' }).click();
  await page.getByRole('radio', { name: 'Skills' }).click();
  await page.getByRole('button', { name: /^briefe/ }).click();
  // The preview shows the skill's text as formatted Markdown, which is a second place where the
  // word must break.
  await dialog.getByRole('radio', { name: 'Vorschau' }).click();
  await dialog.locator('.ui-prose').getByText(word).waitFor();

  const { metrics } = await session.send('Performance.getMetrics');
  // One limit for both places: the tool's description and the skill's preview share the three
  // seconds.
  expect(metrics.find(({ name }) => name === 'LayoutDuration')?.value).toBeLessThan(3);
});
