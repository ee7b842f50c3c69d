/*
 * Tests the settings for harnesses and costs against a running daemon. Changes made in the dialog
 * are checked in the daemon's state, in a second window, or in both. Where the order of answers
 * matters, a test intercepts requests in the page or puts a proxy in front of the daemon. The
 * tests about cost and about a missing model also leave the dialog, to see the effect on a chat,
 * an agent's page and a member's view.
 */
import type { HarnessOrderState, HarnessStatus } from '@norv/shared/harness';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState, User } from '@norv/shared/records/state';
import { CEO_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { type Caller, FROM_OUTSIDE, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { openPage, startWithPage } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { openSettings } from './support/settings.ts';

test('the owner orders the harnesses by keyboard, switches them off and stores a key', async () => {
  const daemon = await startWithPage();
  const order = async () => (await daemon.api<HarnessOrderState>('GET', '/api/harness/order')).body;
  // Two windows on the same daemon. The second one is never used to change anything, so what it
  // shows must have reached it from the daemon.
  const [page, other] = [await openPage(daemon.url), await openPage(daemon.url)];
  const [dialog, follower] = [
    await openSettings(page, 'Modelle & Anmeldung'),
    await openSettings(other, 'Modelle & Anmeldung'),
  ];

  const up = dialog.getByRole('button', { name: 'Codex nach oben' });
  await up.focus();
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await order()).order).toEqual(['codex', 'claude', 'grok']);
  const names = follower.getByRole('button', { name: /nach oben$/ });
  // Each row has such a button, and the label of the first one tells which harness is on top.
  const first = () => names.first().getAttribute('aria-label');
  await expect.poll(first).toBe('Codex nach oben');
  // The harness is now in the first row, and the focus is still on its button.
  await expect.poll(() => up.getAttribute('aria-disabled')).toBe('true');
  // A button with the native disabled attribute could not hold the focus, and a keyboard user
  // would lose the place in the list. That is why the check above reads aria-disabled.
  expect(await up.evaluate((button) => button === document.activeElement)).toBe(true);

  await dialog.getByRole('switch', { name: 'Grok abschalten' }).click();
  // The switch is named after what a click would do, so the new name proves that the state has
  // arrived.
  await follower.getByRole('switch', { name: 'Grok einschalten' }).waitFor();
  await dialog.getByRole('switch', { name: 'Codex abschalten' }).click();
  // The list has the order in which they were switched off, not the order of the rows.
  await expect.poll(async () => (await order()).disabled).toEqual(['grok', 'codex']);
  // Only one harness is still on. Its switch is locked, so that they cannot all be off.
  await expect.poll(() => dialog.getByRole('switch', { name: 'Claude abschalten' }).isDisabled()).toBe(true);

  const key = dialog.getByRole('textbox', { name: 'Grok-API-Key' });
  // The spaces stand for a careless paste. The key must be accepted all the same.
  await key.fill(' xai-0123456789abcdef ');
  await key.press('Enter');
  await page.getByText('Grok-API-Key liegt verschlüsselt im Tresor').waitFor();
  await follower.getByText('Angemeldet mit API-Key').waitFor();
});

test('beside an account, the owner can store an API key for a lent computer', async () => {
  const daemon = await startWithPage();
  const page = await openPage(daemon.url);
  // Without Docker, no account can be signed in here.
  await page.route(/\/api\/harness(\/codex\/api-key|\?.*)?$/, async (route) => {
    // The daemon really handles the request. Only the login of one harness is changed in its
    // answer, so storing and removing the key are real.
    const response = await route.fetch();
    const states = (await response.json()) as HarnessStatus[];
    const json = states.map((state) => (state.id === 'codex' ? { ...state, login: 'subscription' } : state));
    await route.fulfill({ response, json });
  });
  await page.route(/\/api\/nodes$/, (route) =>
    route.fulfill({ json: [{ deviceId: 'dev_mac', name: 'Mac' }] }),
  );
  const dialog = await openSettings(page, 'Modelle & Anmeldung');
  await dialog.getByText('Angemeldet mit OpenAI-Konto').waitFor();
  const key = dialog.getByRole('textbox', { name: 'Codex-API-Key' });
  await key.fill('sk-0123456789abcdef');
  await key.press('Enter');
  await dialog.getByRole('button', { name: 'API-Key entfernen' }).click();
  // The field gives way to the remove button while a key is stored. Its return shows that the
  // removal worked.
  await key.waitFor();
});

test('the states are loaded again when the page opens, and after the daemon was away', async () => {
  const daemon = await startWithPage();
  // The proxy can cut the page's connection while the daemon itself keeps running.
  const proxy = await startRecordingProxy(daemon.url);
  const page = await openPage(proxy.url);
  let loads = 0;
  page.on('request', (request) => {
    // The pattern ends after the path, so a forced check with a query is not counted.
    if (/\/api\/harness$/.test(request.url())) loads += 1;
  });
  const dialog = await openSettings(page, 'Modelle & Anmeldung');
  await expect.poll(() => loads).toBeGreaterThan(0);
  await dialog.getByRole('navigation').getByRole('button', { name: 'Allgemein', exact: true }).click();
  const first = loads;
  await dialog
    .getByRole('navigation')
    .getByRole('button', { name: 'Modelle & Anmeldung', exact: true })
    .click();
  // Compares with the last count instead of a fixed number, because one visit may cause more than
  // one load.
  await expect.poll(() => loads).toBeGreaterThan(first);
  const second = loads;
  await proxy.disconnect();
  await proxy.reconnect();
  await expect.poll(() => loads).toBeGreaterThan(second);
});

test('a load that began before a change does not bring the old state back', async () => {
  const daemon = await startWithPage();
  const page = await openPage(daemon.url);
  const dialog = await openSettings(page, 'Modelle & Anmeldung');
  const key = dialog.getByRole('textbox', { name: 'Codex-API-Key' });
  // The first state must have arrived before the routes below are set up, since they would hold or
  // abort its request.
  await key.waitFor();
  // Delay the answer of the first load: the daemon answers before the change, but the page receives the answer after
  // it.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  let held = 0;
  await page.route(/\/api\/harness\?new=1$/, async (route) => {
    // The daemon's answer is fetched before the key is stored and kept until the test releases it.
    // It therefore describes the state without a key.
    const response = await route.fetch();
    held += 1;
    await released;
    await route.fulfill({ response });
  });
  // Abort later loads. The one that follows the daemon's event would otherwise correct a wrong state.
  await page.route(/\/api\/harness$/, (route) => route.abort());
  await dialog.getByRole('button', { name: 'Neu prüfen' }).click();
  // The key may be entered only after the old answer has been fetched. Otherwise that answer could
  // already contain the change.
  await expect.poll(() => held).toBe(1);
  await key.fill('sk-0123456789abcdef');
  await key.press('Enter');
  const signedIn = dialog.getByText('Angemeldet mit API-Key');
  await signedIn.waitFor();
  const answered = page.waitForResponse(/\/api\/harness\?new=1$/);
  release();
  await answered;
  // The response is reported before the page's own code has dealt with it. A wrong state needs
  // this moment to appear, and the check below would otherwise pass too early.
  await page.waitForTimeout(300);
  expect(await signedIn.isVisible()).toBe(true);
});

test('amounts are read as Germans write them, and a reached limit refuses the next message', async () => {
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const budget = async () =>
    (await daemon.api<{ budgets: { monthlyEur: number } }>('GET', '/api/state')).body.budgets.monthlyEur;
  const profile = { name: 'Ada', role: 'Hilft' };
  const { chat } = (await daemon.api<{ chat: Chat }>('POST', '/api/agents', profile)).body;
  // An English browser, so that the German way of reading amounts cannot come from the browser's
  // language.
  const page = await openPage(daemon.url, { locale: 'en-US' });
  const dialog = await openSettings(page, 'Kosten');
  const field = dialog.getByRole('textbox', { name: 'Monatsbudget' });
  // Types as a person would: select the old amount, write over it, confirm with Enter.
  const enter = async (text: string) => {
    await field.click();
    await page.keyboard.press('Control+a');
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };
  await enter('12,5');
  await page.getByText('Kostengrenze: 12,50 € pro Monat').waitFor();
  expect(await budget()).toBe(12.5);
  await expect.poll(() => field.inputValue()).toBe('12,50');
  // The point separates thousands here. Read the English way, this would be 1.
  await enter('1.000');
  await expect.poll(budget).toBe(1000);
  // Zero is not accepted as a limit, and the field returns to the last valid amount.
  await enter('0');
  await expect.poll(() => field.inputValue()).toBe('1000');
  // Another window changes the limit while an amount is half typed here.
  await field.fill('2');
  await daemon.api('PUT', '/api/budget-settings', { monthlyEur: 33 });
  await dialog.getByText('von 33,00 €').waitFor();
  // The digit goes behind the 2 that is already there, which gives 20. If the other window's
  // change had replaced the field's text, the result would be another amount.
  await field.pressSequentially('0');
  await field.press('Enter');
  await expect.poll(budget).toBe(20);

  const state = async (caller: Caller = daemon) => (await caller.api<AppState>('GET', '/api/state')).body;
  const spend = async (caller: Caller) => {
    // Each person has their own chat with the agent, so the chat is looked up in the state that
    // this caller sees.
    const own = (await state(caller)).chats.find(({ agentId }) => agentId === chat.agentId);
    await caller.api('POST', `/api/chats/${own?.id}/messages`, { text: '#tokens 900000 90000' });
    await expect.poll(async () => (await state(caller)).costs.monthEur).toBeGreaterThan(1);
  };
  await spend(daemon);
  const invited = await daemon.api<{ user: User; code: PairingCode }>('POST', '/api/users', { name: 'Mia' });
  await spend(await daemon.pair(invited.body.code));
  // The member is removed only after spending, because the costs must still be listed afterwards.
  await daemon.api('DELETE', `/api/users/${invited.body.user.id}`);
  await dialog.getByText('Andere Menschen, auch entfernte').waitFor();
  const missingEur = async () => {
    const texts = await dialog.getByRole('listitem').locator('.tabular-nums').allInnerTexts();
    const amounts = texts.map((text) => Number.parseFloat(text.replace(',', '.')));
    // Starts from the month's total and subtracts each listed amount, so a complete list leaves
    // about zero. The listed amounts are rounded for display, hence the tolerance of 0.05.
    return amounts.reduce((left, eur) => left - eur, (await state()).costs.norvMonthEur ?? 0);
  };
  await expect.poll(async () => Math.abs(await missingEur())).toBeLessThan(0.05);
  // Both people have spent more than 1 €, so the new limit is exceeded at once.
  await enter('1');
  await dialog.getByText('Erreicht — neue Läufe starten erst').waitFor();
  const bar = dialog.getByRole('progressbar', { name: 'Anteil der Kostengrenze' });
  // The costs are above the limit, but the bar must not report more than 100 percent.
  expect(await bar.getAttribute('aria-valuenow')).toBe('100');
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Noch etwas' });
  await page.keyboard.press('Escape');
  await page.goto(`${daemon.url}/#/chats/${chat.id}`);
  await page
    .getByRole('main')
    .getByText(/Die Kostengrenze ist erreicht/)
    .first()
    .waitFor();
});

test('without a model, the start screen and the settings say so and how to get one', async () => {
  const daemon = await startWithPage();
  const page = await openPage(daemon.url);
  await page.getByText('Noch ohne Modell').waitFor();
  await page.getByRole('button', { name: 'So geht’s' }).click();
  const dialog = page.getByRole('dialog', { name: 'Einstellungen' });
  await dialog.getByText('installiere Claude Code').waitFor();
  await dialog.getByText('nur zur Probe', { exact: true }).first().waitFor();
  // A count does not wait. It says something only because the label for the missing model has
  // appeared before.
  expect(await dialog.getByText('bereit', { exact: true }).count()).toBe(0);
  await page.keyboard.press('Escape');
  await page.goto(`${daemon.url}/#/agents/${CEO_ID}`);
  await page.getByRole('main').getByText('nur zur Probe', { exact: true }).first().waitFor();

  // A member can't install anything on the daemon's machine.
  const { code } = (await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' })).body;
  const { token } = await daemon.pair(code);
  const headers = { ...FROM_OUTSIDE, authorization: `Bearer ${token}` };
  const hers = await openSettings(
    await openPage(daemon.url, { extraHTTPHeaders: headers }),
    'Modelle & Anmeldung',
  );
  await hers.getByText('Das richtet der Besitzer ein.').waitFor();
  expect(await hers.getByText('Claude Code').count()).toBe(0);
});
