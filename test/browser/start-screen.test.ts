import { CEO_ID } from '@norv/shared/people';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type FakeDaemon, Refusal } from '../fakes/daemon.ts';
import { aChat, anAgent } from '../fakes/records.ts';
import { openPage, SIZES, startFakeWithPage } from './page.ts';

const SEND = 'POST /api/chats/:id/messages';
const NEW_CHAT = '/api/ceo/chats';
const ceo = anAgent({ id: CEO_ID, name: 'CEO' });
const main = aChat({ id: 'cht_main', type: 'norv', title: 'Norvd' });

const openStart = ({ url }: FakeDaemon) => openPage(url);
const asked = ({ requests }: FakeDaemon) => requests.filter(({ path }) => path === NEW_CHAT).length;
const place = (page: Page) => new URL(page.url()).hash;

test('the first sentence ends in the chat it was written to, also when its event comes long before the answer', async () => {
  const daemon = await startFakeWithPage({ app: { agents: [ceo], chats: [] } });
  const page = await openStart(daemon);
  const field = page.locator('textarea');
  await field.fill('Hilf mir mit der Messe');
  const [fresh] = daemon.state.app.chats;
  const answer = daemon.hold(SEND);
  await field.press('Enter');
  await answer.arrived;
  // The new name shows that the page has also handled the earlier event.
  daemon.emit({ type: 'owner.updated', owner: { name: 'Mia' } });
  await page.getByText('Hallo Mia,').waitFor();
  expect(asked(daemon)).toBe(1);

  answer.release();
  await page.getByRole('region', { name: 'Nachrichten' }).getByText('Hilf mir mit der Messe').waitFor();
  expect(place(page)).toBe(`#/chats/${fresh?.id}`);
  expect(await page.getByText('Hilf mir mit der Messe').count()).toBe(1);
  expect(asked(daemon)).toBe(1);
});

test('when another window uses the new conversation first, the text typed here moves to another new one', async () => {
  const daemon = await startFakeWithPage({ app: { agents: [ceo], chats: [] } });
  const page = await openStart(daemon);
  const field = page.locator('textarea');
  await field.fill('Halb fertig');
  const [taken] = daemon.state.app.chats;
  await fetch(`${daemon.url}/api/chats/${taken?.id}/messages`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ text: 'Aus einem anderen Fenster' }),
  });
  await expect.poll(() => asked(daemon)).toBe(2);
  await page.getByText('Weiter, wo du warst').waitFor();
  await expect.poll(() => field.inputValue()).toBe('Halb fertig');
  await field.press('Enter');
  await page.getByRole('region', { name: 'Nachrichten' }).getByText('Halb fertig').waitFor();
  expect(place(page)).not.toBe(`#/chats/${taken?.id}`);
});

test('without a CEO the reception greets and answers in the main chat', async () => {
  const daemon = await startFakeWithPage({
    app: { agents: [], chats: [{ ...main }], owner: { name: null } },
  });
  const page = await openStart(daemon);
  await page.getByRole('heading', { name: 'Hallo, ich bin Norvd.' }).waitFor();
  expect(await page.getByRole('main').getByText('CEO').count()).toBe(0);
  await page.getByRole('button', { name: 'Jemand, der Rechnungen vorbereitet' }).click();
  await page.getByRole('region', { name: 'Nachrichten' }).getByText('Jemand, der Rechnungen').waitFor();
  expect(place(page)).toBe('#/chats/cht_main');
  expect(asked(daemon)).toBe(0);
});

test('a CEO who can take no conversation says why', async () => {
  const daemon = await startFakeWithPage({ app: { agents: [ceo], chats: [] } });
  daemon.on(`POST ${NEW_CHAT}`, () => {
    throw new Refusal(409, 'Der CEO ist archiviert — der Norvd-Chat läuft über den Empfang.');
  });
  const page = await openStart(daemon);
  await page.getByRole('alert').getByText('Der CEO ist archiviert').waitFor();
});

test('on a phone without a CEO, the first agent begins with a sentence to the reception', async () => {
  const daemon = await startFakeWithPage({ app: { agents: [], chats: [{ ...main }] } });
  const page = await openPage(daemon.url, { viewport: SIZES.phone });
  await page.getByRole('button', { name: 'Mehr', exact: true }).click();
  await page.getByText('Ersten Agenten anlegen').click();
  await page.waitForURL('**/#/chats/cht_main');
  const field = page.locator('textarea');
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
  expect(asked(daemon)).toBe(0);
});
