import { CEO_ID } from '@norv/shared/people';
import type { CardOf } from '@norv/shared/records/cards';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type FakeDaemon, Refusal } from '../fakes/daemon.ts';
import { aChat, aMessage, anAgent, aProject, aTask } from '../fakes/records.ts';
import { openPage, SIZES, startFakeWithPage } from './page.ts';

const marta = anAgent({ id: 'agt_marta', name: 'Marta' });
const martaChat = aChat({ id: 'cht_marta', title: 'Marta', agentId: marta.id });
const ceo = anAgent({ id: CEO_ID, name: 'CEO' });

function approval(title: string, status: 'open' | 'approved' = 'open') {
  return aMessage({
    id: `msg_${title.replaceAll(' ', '_')}`,
    chatId: martaChat.id,
    agentId: marta.id,
    card: { type: 'approval', title, status } as CardOf<'approval'>,
  });
}

function startWithMarta(): Promise<FakeDaemon> {
  return startFakeWithPage({
    app: { agents: [{ ...marta }, { ...ceo }], chats: [{ ...martaChat }] },
    needsYou: [approval('Mail an Weber')],
  });
}

function sidebar(page: Page) {
  return page.getByRole('navigation', { name: 'Norvd' });
}

function hasFocus(field: Locator): Promise<boolean> {
  return field.evaluate((element) => element === document.activeElement);
}

function rowOf(page: Page, name: string) {
  return sidebar(page).getByRole('link', { name, exact: true });
}

test('a browser that the daemon refuses is paired, and then the page starts by itself', async () => {
  const daemon = await startWithMarta();
  let approved = false;
  daemon.on('GET /api/version', () => ({ version: '0.39.0', api: 3, mode: 'server', visibility: 'open' }));
  daemon.on('GET /api/devices/me', () => {
    if (!approved) throw new Refusal(401, 'Nicht gekoppelt.', { pair: true });
    return { access: 'device', device: null, route: 'direct' };
  });
  const page = await openPage(daemon.url);
  const code = page.getByLabel('Code');
  const connect = page.getByRole('button', { name: 'Verbinden' });
  await expect.poll(() => hasFocus(code)).toBe(true);

  daemon.on('POST /api/devices/pair', () => {
    throw new Refusal(403, 'Der Code ist falsch oder abgelaufen.');
  });
  await code.fill('aaaa-bbbb-ccc');
  expect(await connect.isDisabled()).toBe(true);
  await code.fill('aaaa-bbbb-cccc');
  await code.press('Enter');
  await page.getByRole('alert').getByText('falsch oder abgelaufen').waitFor();
  await expect.poll(() => code.inputValue()).toBe('');

  daemon.on('POST /api/devices/pair', () => {
    // Use a refusal for status 202, because the fake daemon answers only with 200 or a refusal.
    if (!approved) throw new Refusal(202, '', { hint: 'Bestätige es auf deinem Handy.' });
    return {};
  });
  // The field still has the focus, so the next attempt needs no click.
  await page.keyboard.type('7k3m-9xq2-r8wd');
  await page.keyboard.press('Enter');
  await page.getByRole('status').getByText('Bestätige es auf deinem Handy.').waitFor();
  expect(daemon.requests.some(({ path }) => path === '/api/state')).toBe(false);
  approved = true;
  await rowOf(page, 'Marta').waitFor();
});

test('the page says that the daemon is gone, stays usable, and is right again once it is back', async () => {
  const daemon = await startWithMarta();
  const page = await openPage(`${daemon.url}/#/chats/${martaChat.id}`);
  await daemon.connected();
  const banner = page.getByText('Verbindung zu norvd unterbrochen — verbinde neu…');
  await sidebar(page).getByText('Mail an Weber').waitFor();
  expect(await banner.count()).toBe(0);
  // The search comes after the first screen; without a daemon it couldn't any more. The import resolves once its code
  // is there with all that it needs. As text, because Vitest would rewrite it.
  await page.waitForFunction(`(() => {
    const search = performance.getEntriesByType('resource').find(({ name }) => /command-palette/.test(name));
    return search && import(search.name).then(() => true);
  })()`);

  await daemon.stop();
  await banner.waitFor();
  await page.keyboard.press('Control+k');
  await page.getByRole('dialog', { name: 'Befehlspalette' }).getByText('Marta', { exact: true }).waitFor();
  await page.keyboard.press('Escape');

  daemon.state.needsYou = [approval('Mail an Lindt'), approval('Termin absagen')];
  daemon.state.app.chats.push(aChat({ type: 'group', title: 'Wochenplanung' }));
  await daemon.start();
  await banner.waitFor({ state: 'detached' });
  await sidebar(page).getByText('Mail an Lindt').waitFor();
  await rowOf(page, 'Wochenplanung').waitFor();
  expect(await sidebar(page).getByText('Mail an Weber').count()).toBe(0);
});

test('a page that finds no daemon says so, and starts once there is one', async () => {
  const daemon = await startWithMarta();
  const page = await openPage('about:blank');
  let answering = false;
  await page.route('**/api/**', (route) => (answering ? route.continue() : route.abort()));
  await page.routeWebSocket('**/ws', (socket) => {
    if (answering) socket.connectToServer();
    else void socket.close();
  });
  await page.goto(daemon.url);
  await page.getByText('norvd nicht erreichbar. Läuft der Daemon?').waitFor();
  expect(await page.getByText('Verbindung zu norvd unterbrochen').count()).toBe(0);
  answering = true;
  await rowOf(page, 'Marta').waitFor();
});

test.each([
  ['dark', null, true],
  ['dark', 'light', false],
  ['light', 'dark', true],
] as const)(
  'the first frame has the right background: system %s, chosen %s',
  async (colorScheme, chosen, dark) => {
    const daemon = await startFakeWithPage();
    const page = await openPage(`${daemon.url}/api/version`, { colorScheme });
    await page.evaluate((theme) => theme && localStorage.setItem('norv.theme', theme), chosen);
    // A slow network: neither style sheet nor script ever arrive.
    await page.route('**/assets/**', () => {});
    await page.goto(daemon.url, { waitUntil: 'commit' });
    await page.waitForFunction(() => document.documentElement.dataset.palette !== undefined);
    const look = await page.evaluate(() => ({
      dark: document.documentElement.classList.contains('dark'),
      ground: document.querySelector<HTMLMetaElement>('[name=color-scheme]')?.content,
    }));
    expect(look).toEqual({ dark, ground: dark ? 'dark' : 'light' });
  },
);

test('deciding a card that was opened from a link keeps its chat on the page', async () => {
  const daemon = await startWithMarta();
  const page = await openPage(`${daemon.url}/#/needs-you/msg_Mail_an_Weber`);
  await page.waitForURL(`**/#/chats/${martaChat.id}`);
  daemon.emit({ type: 'message.updated', message: approval('Mail an Weber', 'approved') });
  await sidebar(page).getByText('Alles erledigt').waitFor();
  expect(new URL(page.url()).hash).toBe(`#/chats/${martaChat.id}`);
});

test('a blocked task is shown as blocked at its project, and at its chat when nothing else waits there', async () => {
  const project = aProject({ name: 'angebote', waiting: 1 });
  const task = aTask({ title: 'Preise', chatId: martaChat.id, projectId: project.id, status: 'blocked' });
  const daemon = await startFakeWithPage({
    app: { agents: [{ ...marta }], chats: [{ ...martaChat }], projects: [project], tasks: [task] },
  });
  const page = await openPage(daemon.url);
  await sidebar(page).getByRole('link', { name: 'Preise blockiert' }).click();
  await page.waitForURL(`**/#/chats/${martaChat.id}`);
  await sidebar(page).getByTitle('blockiert').waitFor();
  daemon.emit({ type: 'task.updated', task: { ...task, status: 'done' } });
  await sidebar(page).getByText('Alles erledigt').waitFor();
  expect(
    await sidebar(page)
      .getByTitle(/blockiert|wartet/)
      .count(),
  ).toBe(0);
});

test('the search finds and opens, and Escape gives text and cursor back', async () => {
  const daemon = await startWithMarta();
  const page = await openPage(`${daemon.url}/#/chats/${martaChat.id}`);
  const draft = page.getByRole('textbox');
  await draft.fill('Hallo Marta');
  await draft.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(5, 5));
  await page.keyboard.press('Control+K');
  await page.getByRole('dialog', { name: 'Befehlspalette' }).waitFor();
  await page.keyboard.type('mart');
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await expect.poll(() => hasFocus(draft)).toBe(true);
  await page.keyboard.type(',');
  expect(await draft.inputValue()).toBe('Hallo, Marta');

  await page.keyboard.press('Control+k');
  await page.keyboard.type('mart');
  await page.getByRole('option', { name: 'Marta', exact: false, selected: true }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await draft.inputValue()).toBe('Hallo, Marta');
});

test('on a phone a new conversation is an empty chat, from the sidebar and from the search', async () => {
  const daemon = await startWithMarta();
  const page = await openPage(daemon.url, { viewport: SIZES.phone, hasTouch: true, isMobile: true });
  const more = page.getByRole('button', { name: 'Mehr', exact: true });
  await more.click();
  await sidebar(page).getByRole('button', { name: 'Neues Gespräch' }).click();
  await page.waitForURL(/#\/chats\/cht_\d+$/);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await expect.poll(() => hasFocus(page.getByRole('textbox'))).toBe(true);

  const first = page.url();
  await more.click();
  await sidebar(page).getByRole('button', { name: 'Suchen' }).click();
  await page.keyboard.type('neues gespräch');
  await page.getByRole('option', { name: 'Neues Gespräch mit dem CEO' }).click();
  await page.waitForURL((url) => /#\/chats\/cht_\d+$/.test(url.hash) && url.href !== first);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await expect.poll(() => hasFocus(page.getByRole('textbox'))).toBe(true);
});

test('choosing the open chat in the sidebar again returns the focus to its text field', async () => {
  const daemon = await startWithMarta();
  const page = await openPage(`${daemon.url}/#/chats/${martaChat.id}`);
  const field = page.getByRole('textbox');
  await rowOf(page, 'Marta').click();
  await page.keyboard.type('Hallo');
  expect(await field.inputValue()).toBe('Hallo');

  const begin = sidebar(page).getByRole('button', { name: 'Neues Gespräch' });
  await begin.click();
  await page.getByRole('heading', { name: /woran arbeiten wir heute/ }).waitFor();
  await expect.poll(() => hasFocus(field)).toBe(true);
  await begin.click();
  await page.keyboard.type('Eine Idee');
  expect(await field.inputValue()).toBe('Eine Idee');
});

test('the interface keeps working when a proxy answers the request for a list with HTML', async () => {
  const daemon = await startWithMarta();
  daemon.on('GET /api/people', () => '<!doctype html>');
  const page = await openPage(daemon.url);
  await page.waitForLoadState('networkidle');
  expect(daemon.requests.some(({ path }) => path === '/api/people')).toBe(true);
  await rowOf(page, 'Marta').waitFor();
});

test('the sheet of the sidebar stays closed after the window was wide for a moment', async () => {
  const daemon = await startFakeWithPage();
  const page = await openPage(`${daemon.url}/#/needs-you`, { viewport: SIZES.phone });
  const more = page.getByRole('button', { name: 'Mehr', exact: true, includeHidden: true });
  await more.click();
  await page.getByRole('dialog').waitFor();
  await page.setViewportSize(SIZES.desktop);
  await more.waitFor({ state: 'detached' });
  await page.setViewportSize(SIZES.phone);
  expect(await more.getAttribute('aria-expanded')).toBe('false');
});
