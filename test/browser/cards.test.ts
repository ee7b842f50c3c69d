import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { Message } from '../../shared/src/records/message.ts';
import { answers } from '../../web/gallery/samples/answers.ts';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { apps } from '../../web/gallery/samples/apps.ts';
import { settings } from '../../web/gallery/samples/settings.ts';
import { type CardSample, emil, paula, paulaChat, workforce } from '../../web/gallery/samples/workforce.ts';
import { type FakeDaemon, type FakeOptions, Refusal } from '../fakes/daemon.ts';
import { openPage, startFakeWithPage } from './page.ts';

/** A daemon whose one chat holds these cards. */
async function withCards(messages: Message[], options: FakeOptions = {}): Promise<FakeDaemon> {
  const [first] = messages;
  const chatId = first?.chatId ?? paulaChat.id;
  return startFakeWithPage({
    messages: { [chatId]: structuredClone(messages) },
    ...options,
    app: { ...structuredClone(workforce), ...options.app },
  });
}

async function openCards(daemon: FakeDaemon, chatId = paulaChat.id): Promise<Page> {
  const page = await openPage(`${daemon.url}/gallery/index.html?chat=${chatId}`);
  await page.locator('[data-card]').first().waitFor();
  return page;
}

function sample(samples: CardSample[], name: string): Message {
  const found = samples.find((one) => one.name === name);
  if (!found) throw new Error(`There is no card "${name}"`);
  return found.message;
}

const bodies = (daemon: FakeDaemon, end: string) =>
  daemon.requests.filter(({ path }) => path.endsWith(end)).map(({ body }) => body);

const MAIL = sample(approvals, 'Mail, offen');

test('a decision shows in every browser, and whoever came too late reads why', async () => {
  const daemon = await withCards([
    MAIL,
    sample(approvals, 'Löschen, offen: die Einzelheiten stehen gleich da'),
  ]);
  const [first, second] = await Promise.all([openCards(daemon), openCards(daemon)]);
  await daemon.connected(2);

  await first.getByRole('button', { name: 'Erlauben', exact: true }).first().click();
  for (const page of [first, second]) {
    await page
      .getByRole('button', { name: 'Zahlungserinnerung' })
      .and(page.getByTitle('Aufklappen'))
      .waitFor();
  }

  // The other person's decision arrives while this person's request is still being sent.
  daemon.on('POST /api/messages/:id/reject', ({ params: { id = '' } }) => {
    const message = daemon.state.messages[paulaChat.id]?.find((one) => one.id === id);
    if (message?.card?.type !== 'approval') throw new Refusal(404, 'Nicht gefunden');
    daemon.emit({
      type: 'message.updated',
      message: { ...message, card: { ...message.card, status: 'approved' } },
    });
    throw new Refusal(409, 'Freigabe wurde schon entschieden');
  });
  await second.getByRole('button', { name: 'Ablehnen' }).click();
  await second.getByRole('textbox').fill('Lieber nicht');
  await second.keyboard.press('Enter');
  await second.getByRole('alert').getByText('Freigabe wurde schon entschieden').waitFor();
  expect(await second.getByText('freigegeben', { exact: true }).count()).toBe(2);
  expect(await second.locator(':disabled, [aria-disabled=true]').count()).toBe(0);
  await expect.poll(() => first.getByTitle('Aufklappen').count()).toBe(2);
});

test('an action is approved as the person has changed it', async () => {
  const command = sample(approvals, 'Befehl, ältere Karte ohne Risiko');
  const daemon = await withCards([MAIL, command]);
  const page = await openCards(daemon);
  await daemon.connected();
  const folded = page.getByTitle('Aufklappen');

  await page.getByRole('button', { name: 'Ändern' }).first().click();
  const to = page.getByPlaceholder('An', { exact: true });
  await to.fill('');
  await to.pressSequentially('a@x.de, b@y.de');
  // An update of the message must not discard what the person has typed.
  if (MAIL.card?.type !== 'approval') throw new Error('Not an approval');
  const explained = { ...MAIL.card, why: 'Die Rechnung ist seit neun Tagen offen.' };
  daemon.emit({ type: 'message.updated', message: { ...MAIL, card: explained } });
  await page.getByText('seit neun Tagen').first().waitFor();
  expect(await to.inputValue()).toBe('a@x.de, b@y.de');
  await page.getByRole('button', { name: 'Geändert freigeben' }).click();
  await expect.poll(() => folded.count()).toBe(1);

  // Invalid JSON is never sent.
  await page.getByRole('button', { name: 'Ändern' }).click();
  await page.getByRole('textbox').fill('{ "command": "ls" }');
  await page.getByRole('textbox').fill('{ "command": "ls');
  await page.getByText('Kein gültiges JSON').waitFor();
  await page.getByRole('button', { name: 'Geändert freigeben' }).click();
  await expect.poll(() => folded.count()).toBe(2);

  expect(bodies(daemon, '/approve')).toEqual([
    { input: { ...MAIL.card.input, to: ['a@x.de', 'b@y.de'] }, scope: 'once' },
    { input: { command: 'ls' }, scope: 'once' },
  ]);
});

test('finished cards fold as the person has set it for their agent, open ones and the inbox never', async () => {
  const done = sample(approvals, 'Freigegeben');
  const byEmil = { ...done, id: 'msg_emil', agentId: emil.id };
  const open = sample(answers, 'Nur freies Feld');
  const daemon = await withCards([done, byEmil, open], {
    needsYou: [done],
    app: { cardDisplay: { default: 'detailed', agents: {} } },
  });
  const page = await openCards(daemon);
  await daemon.connected();
  const chat = page.getByRole('region', { name: 'Chat' });
  expect(await page.getByTitle('Aufklappen').count()).toBe(0);

  daemon.emit({
    type: 'cardDisplay.updated',
    cardDisplay: { default: 'detailed', agents: { [paula.id]: 'minimal' } },
  });
  await chat.getByTitle('Aufklappen').waitFor();
  expect(await page.getByTitle('Aufklappen').count()).toBe(1);
  expect(await chat.getByText('Emil möchte').isVisible()).toBe(true);
  expect(await chat.getByPlaceholder('Eigene Antwort…').isVisible()).toBe(true);

  // The focus stays on the card that is folded and unfolded.
  await chat.getByTitle('Aufklappen').press('Enter');
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.getAttribute('title')))
    .toBe('Einklappen');
  await page.keyboard.press('Enter');
  await expect
    .poll(() => page.evaluate(() => document.activeElement?.getAttribute('title')))
    .toBe('Aufklappen');
});

const FACT = 'Ada möchte Rechnungen immer als PDF, nie als Word-Datei.';
const LESSON = 'Vor dem Versand die Bankverbindung mit der letzten Rechnung vergleichen.';
const CHANGE = sample(settings, 'Agent ändern');
const CHANGES = (CHANGE.card?.type === 'setting' && CHANGE.card.changes) || [];

test.each<{ who: string; app?: FakeOptions['app']; fields: Record<string, object> }>([
  {
    who: 'the owner',
    fields: {
      Merken: { fact: FACT, scope: 'person', section: 'Vorlieben' },
      'Merken, vom Empfang für alle': { fact: FACT, scope: 'norv' },
      'Aus einem Auftrag gelernt': { fact: LESSON },
      Vergessen: {},
      'Agent ändern': { new: Object.fromEntries(CHANGES.map((change) => [change.field, change.new])) },
      Regel: {},
      'Auftrag verschieben': {},
      'Projekte zusammenführen': {},
    },
  },
  {
    who: 'a member',
    app: { me: { userId: 'usr_jonas', role: 'member' } },
    fields: { 'Merken, vom Empfang für alle': { fact: FACT, scope: 'person', section: 'Vorlieben' } },
  },
  { who: 'a round', fields: { 'Merken, in einer Runde': { fact: FACT, scope: 'person' } } },
])('$who applies a proposal with exactly the fields that belong to it', async ({ app, fields }) => {
  const messages = Object.keys(fields).map((name) => sample(settings, name));
  const daemon = await withCards(messages, { app });
  const page = await openCards(daemon, messages[0]?.chatId);
  const buttons = page.getByRole('button', { name: 'Übernehmen' });
  for (let left = messages.length; left > 0; left--) {
    await buttons.first().click();
    await expect.poll(() => buttons.count()).toBe(left - 1);
  }
  expect(bodies(daemon, '/setting')).toEqual(
    Object.values(fields).map((own) => ({ decision: 'apply', ...own })),
  );
});

test('a result links only to places where a link may lead', async () => {
  const daemon = await withCards([sample(answers, 'Ergebnis, gesehen')]);
  const page = await openCards(daemon);
  expect(await page.getByText('Kein Link, nur Text').evaluate((element) => element.closest('a'))).toBeNull();
  await page.getByRole('link', { name: 'Zum Gespräch' }).click();
  await expect.poll(() => page.evaluate(() => location.hash)).toBe('#/chats/cht_round');
});

test('an app request unlocks the account that is offered now', async () => {
  const message = sample(apps, 'Schon verbunden, zwei Konten');
  const daemon = await withCards([message]);
  daemon.on('GET /api/apps', () => ({ catalog: [], connections: [] }));
  const page = await openCards(daemon);
  await daemon.connected();
  const card = page.getByRole('region', { name: 'Chat' });
  await card.getByRole('combobox', { name: 'Konto' }).click();
  await page.getByRole('option', { name: 'privat' }).click();

  // Both accounts are removed, and another one takes their place.
  if (message.card?.type !== 'app-request') throw new Error('Not an app request');
  const match = { kind: 'connection' as const, connectionId: 'con_new', name: 'Gmail', logo: null };
  daemon.emit({ type: 'message.updated', message: { ...message, card: { ...message.card, match } } });
  await card.getByRole('combobox', { name: 'Konto' }).waitFor({ state: 'detached' });
  await card.getByRole('radio', { name: 'Lesen & schreiben' }).click();
  await card.getByRole('button', { name: 'Freischalten' }).click();
  await card.getByText('freigeschaltet', { exact: true }).waitFor();
  expect(bodies(daemon, '/app-request')).toEqual([
    { decision: 'grant', connectionId: 'con_new', scope: 'all' },
  ]);
});
