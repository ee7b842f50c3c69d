/*
 * Drives the page in a browser against a running daemon and checks what the person at it sees:
 * pairing, lost and regained connections, the first frame, the sidebar, the search and where the
 * focus is. Two tests need server mode and start a daemon of their own; the others share one, on
 * which the owner and two agents are set up once beforehand. What a test leaves there is seen by
 * the tests after it. So each card that is proposed is declined again within its test, because
 * later tests wait for the sidebar to say that nothing is left to do.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Device, PairingRequest } from '@norv/shared/records/devices';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { playDesktop } from '../fakes/daemon/desktop-bridge.ts';
import { delegateStep } from '../fakes/steps.ts';
import { blankPage, hasFocus, openPage, SIZES, startWithPage } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { type Hired, shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();
/**
 * Both are set only when the hook below has run, so they can be read inside tests and helpers but
 * not while the module loads.
 */
let marta: Hired;
let emil: Hired;
beforeAll(async () => {
  await norvd.ask('PUT', '/api/owner', { name: 'Anna Berg' });
  marta = await norvd.hire('Marta');
  emil = await norvd.hire('Emil');
});

/** Has Marta propose a project, and returns the card that waits for the owner. */
async function propose(name: string): Promise<Message> {
  // Without indentation the JSON stays on one line, so the tool line of the script below holds it
  // whole.
  const proposal = JSON.stringify({ name, goal: 'Alles ist verschickt' });
  await norvd.say(marta.chat, `Los\n---\n#tool mcp__norv__propose_project ${proposal}\n#say Bitte sehr.`);
  // Asks afresh on each call, which lets it serve both for polling and for fetching the card. The
  // name is the key, so two waiting proposals must not share one.
  const find = async () =>
    (await norvd.ask<Message[]>('GET', '/api/needs-you')).find(
      ({ card }) => card?.type === 'project-proposal' && card.name === name,
    );
  // The poll gives back no value, hence the second read. The cast rests on the card still waiting
  // at that moment, so nothing may decide it in between.
  await expect.poll(find).toBeTruthy();
  return (await find()) as Message;
}

const decline = ({ id }: Message) => norvd.ask('POST', `/api/messages/${id}/project`, { decision: 'reject' });

/**
 * The locator is looked up anew at each use. Roles match only what is exposed to assistive
 * technology, so on a phone the navigation is found only while its sheet is open.
 */
function sidebar(page: Page) {
  return page.getByRole('navigation', { name: 'Norvd' });
}

/**
 * With `exact` the whole name has to match, so a link whose name merely begins with an agent's
 * name isn't taken for its row.
 */
function rowOf(page: Page, name: string) {
  return sidebar(page).getByRole('link', { name, exact: true });
}

test('a browser that the daemon refuses is paired, and then the page starts by itself', async () => {
  const setupCode = 'K7Q0-ZM4A-9XSB';
  const daemon = await startWithPage({ env: { NORV_MODE: 'server', NORV_SETUP_CODE: setupCode } });
  const phone = await daemon.pair({ code: setupCode });
  await phone.api('POST', '/api/agents', { name: 'Marta', role: 'Buchhaltung' });
  const page = await blankPage();
  // Collects the status of each answer to the state request. The listener is added before the page
  // loads, so that the first refusal is seen too.
  const answered: number[] = [];
  page.on('response', (response) => {
    if (response.url().endsWith('/api/state')) answered.push(response.status());
  });
  await page.goto(daemon.url);
  const code = page.getByLabel('Code');
  const connect = page.getByRole('button', { name: 'Verbinden' });
  await expect.poll(() => hasFocus(code)).toBe(true);
  const reconnect = 'App neu verbinden…';
  // `count()` doesn't wait. The check means something only because the focus above has shown that
  // the pairing form is there.
  expect(await page.getByRole('button', { name: reconnect }).count()).toBe(0);

  // In the desktop app, a code on this page would pair only a browser.
  const inApp = await blankPage();
  const app = await playDesktop(inApp, { switchConnection: () => undefined });
  await inApp.goto(daemon.url);
  await inApp.getByRole('button', { name: reconnect }).click();
  await expect.poll(() => app.calls).toContainEqual(['switchConnection']);

  // Without the dashes these are eleven characters, one short of a full code, so the button stays
  // disabled. The next code has twelve and can be sent, though the daemon refuses it.
  await code.fill('aaaa-bbbb-ccc');
  expect(await connect.isDisabled()).toBe(true);
  await code.fill('aaaa-bbbb-cccc');
  await code.press('Enter');
  await page.getByRole('alert').getByText('ungültig oder abgelaufen').waitFor();
  // The field has to be empty before the next code is typed, or the keys would be added to the
  // refused one.
  await expect.poll(() => code.inputValue()).toBe('');

  // The field still has the focus, so the next attempt needs no click.
  const invitation = await phone.api<PairingCode>('POST', '/api/devices/pairing-code');
  // The code is typed in lower case, so this also checks that case doesn't matter.
  await page.keyboard.type(invitation.body.code.toLowerCase());
  await page.keyboard.press('Enter');
  await page
    .getByRole('status')
    .getByText(/^Bestätige/)
    .waitFor();
  // The right code alone opens nothing: until a paired device approves the request, no state may
  // have been delivered to this browser.
  expect(answered).not.toContain(200);
  const [request] = (await phone.api<PairingRequest[]>('GET', '/api/devices/requests')).body;
  await phone.api('POST', `/api/devices/requests/${request?.id}`, { approve: true });
  // Between the approval and this row there is no click and no reload, so the page must notice the
  // approval by itself.
  await rowOf(page, 'Marta').waitFor();

  // The question about a further device goes away as soon as another device has answered it, also if that happens while
  // the page has no connection.
  const proxy = await startRecordingProxy(daemon.url);
  await page.goto(proxy.url);
  // Events reach the page once its socket has said hello.
  await expect.poll(() => proxy.frames().join('')).toContain('hello');
  // In the first round the page is told while it is connected. In the second the answer falls
  // between disconnect and reconnect, so the page has to catch up afterwards. The phone talks to
  // the daemon directly and isn't cut off by the proxy.
  for (const isConnected of [true, false]) {
    const { body } = await phone.api<PairingCode>('POST', '/api/devices/pairing-code');
    const tablet = { code: body.code, platform: 'ios', deviceName: 'Tablet' };
    await daemon.api('POST', '/api/devices/pair', tablet);
    const question = page.getByText('„Tablet“ möchte sich verbinden');
    await question.waitFor();
    if (!isConnected) await proxy.disconnect();
    const [open] = (await phone.api<PairingRequest[]>('GET', '/api/devices/requests')).body;
    await phone.api('POST', `/api/devices/requests/${open?.id}`, { approve: false });
    if (!isConnected) await proxy.reconnect();
    await question.waitFor({ state: 'detached', timeout: 20_000 });
  }
});

test('a browser that is paired for a colleague shows no unsent text of the person before', async () => {
  const nadja = await norvd.invite('Nadja');
  const felix = await norvd.invite('Felix');
  const { body: project } = await nadja.phone.api<Project>('POST', '/api/projects', { name: 'Werkstatt' });
  // Other tests open the shared daemon without a code. With these headers on the proxy, the page
  // asks for one.
  const { url } = await startRecordingProxy(norvd.url, FROM_OUTSIDE);
  const page = await blankPage();
  await page.goto(`${url}/#/projects/${project.id}`);
  const field = page.getByRole('textbox', { name: 'Was soll in Werkstatt passieren?' });
  // Removing the web devices takes the access from this browser, so that it asks for a code again;
  // the phones have another platform and stay paired. Enter is never pressed: the field has to go
  // away after the last character. Only then is the draft read, as it appears to the new person.
  const pairFor = async ({ user }: typeof nadja) => {
    for (const { id, platform } of await norvd.ask<Device[]>('GET', '/api/devices')) {
      if (platform === 'web') await norvd.ask('DELETE', `/api/devices/${id}`);
    }
    const { code } = await norvd.ask<PairingCode>('POST', `/api/users/${user.id}/pairing-code`);
    await page.getByLabel('Code').click();
    await page.keyboard.type(code);
    await page.getByLabel('Code').waitFor({ state: 'detached' });
    return field.inputValue();
  };
  expect(await pairFor(nadja)).toBe('');
  await field.fill('Felix bekommt nicht mehr Lohn');
  expect(await pairFor(felix)).toBe('');
  // The draft is kept for its author and not thrown away: empty for the second person, back again
  // for the first.
  expect(await pairFor(nadja)).toBe('Felix bekommt nicht mehr Lohn');
});

test('the question about a new device goes away when the request expires, also if the clock of this device is wrong', async () => {
  const setupCode = 'K7Q0-ZM4A-9XSB';
  const daemon = await startWithPage({ env: { NORV_MODE: 'server', NORV_SETUP_CODE: setupCode } });
  const phone = await daemon.pair({ code: setupCode });
  const proxy = await startRecordingProxy(daemon.url, { authorization: `Bearer ${phone.token}` });
  const page = await blankPage();
  // The clock is installed before the page loads, so that the page never sees the right time. It
  // starts five minutes ahead of the daemon.
  await page.clock.install({ time: Date.now() + 5 * 60_000 });
  await page.goto(proxy.url);
  await expect.poll(() => proxy.frames().join('')).toContain('hello');
  const { body } = await phone.api<PairingCode>('POST', '/api/devices/pairing-code');
  await daemon.api('POST', '/api/devices/pair', { code: body.code, platform: 'ios', deviceName: 'Tablet' });
  const question = page.getByText('„Tablet“ möchte sich verbinden');
  // The message doesn't time out below the pointer.
  await question.hover();
  // Only the clock of the page jumps. It is now 5 + 6 = 11 minutes ahead, while for the daemon
  // hardly any time has passed, so the question has to stay.
  await page.clock.fastForward(6 * 60_000);
  expect(await question.count()).toBe(1);
  // The real daemon would still list the request, because its own clock hasn't moved. The empty
  // list plays its answer after the expiry; the next jump gives the page a reason to notice.
  await page.route('**/api/devices/requests', (route) => route.fulfill({ json: [] }));
  await page.clock.fastForward(5 * 60_000);
  await question.waitFor({ state: 'detached', timeout: 20_000 });
});

test('the page says that the daemon is gone, stays usable, and is right again once it is back', async () => {
  const old = await propose('Mail an Weber');
  const proxy = await startRecordingProxy(norvd.url);
  const page = await openPage(`${proxy.url}/#/chats/${marta.chat.id}`);
  const banner = page.getByText('Verbindung zu norvd unterbrochen — verbinde neu…');
  await sidebar(page).getByText('Mail an Weber').waitFor();
  expect(await banner.count()).toBe(0);
  // The search comes after the first screen; without a daemon it couldn't any more. The import resolves once its code
  // is there with all that it needs. As text, because Vitest would rewrite it.
  await page.waitForFunction(`(() => {
    const search = performance.getEntriesByType('resource').find(({ name }) => /command-palette/.test(name));
    return search && import(search.name).then(() => true);
  })()`);

  await proxy.disconnect();
  await banner.waitFor();
  // The options have to come from what the page already holds, as the daemon can't be reached
  // through the proxy now.
  await page.keyboard.press('Control+k');
  await page
    .getByRole('option', { name: /^Marta/ })
    .first()
    .waitFor();
  await page.keyboard.press('Escape');

  // All these changes go straight to the daemon while the page is cut off: one card disappears,
  // two appear and a group is added. The page can learn of them only after the reconnect.
  await decline(old);
  const cards = [await propose('Mail an Lindt'), await propose('Termin absagen')];
  const memberIds = [marta.agent.id, emil.agent.id];
  await norvd.ask('POST', '/api/groups', { title: 'Wochenplanung', memberIds });
  await proxy.reconnect();
  await banner.waitFor({ state: 'detached' });
  await sidebar(page).getByText('Mail an Lindt').waitFor();
  await rowOf(page, 'Wochenplanung').waitFor();
  // This comes after the waits for the new entries. Before them, the old card could still be there
  // simply because the page hadn't caught up.
  expect(await sidebar(page).getByText('Mail an Weber').count()).toBe(0);
  for (const card of cards) await decline(card);
});

test('a page that finds no daemon says so, and starts once there is one', async () => {
  // Starts on an empty page, so that both routes are in place before the app sends its first
  // request.
  const page = await openPage('about:blank');
  let answering = false;
  await page.route('**/api/**', (route) => (answering ? route.continue() : route.abort()));
  // A routed socket that is neither connected nor closed would look open to the page, so it has to
  // be closed to play a missing daemon. The flag is read for each new socket and request, so one
  // assignment brings the daemon back.
  await page.routeWebSocket('**/ws', (socket) => {
    if (answering) socket.connectToServer();
    else void socket.close();
  });
  await page.goto(norvd.url);
  await page.getByText('norvd nicht erreichbar. Läuft der Daemon?').waitFor();
  // There was never a connection, so the page must not speak of an interrupted one.
  expect(await page.getByText('Verbindung zu norvd unterbrochen').count()).toBe(0);
  answering = true;
  await rowOf(page, 'Marta').waitFor();
});

// The columns are the system's scheme, the stored choice and whether the page must be dark. A
// stored choice wins over the system; with null nothing is stored and the system decides.
test.each([
  ['dark', null, true],
  ['dark', 'light', false],
  ['light', 'dark', true],
] as const)(
  'the first frame has the right background: system %s, chosen %s',
  async (colorScheme, chosen, dark) => {
    // This address has the same origin as the app but doesn't run it, so the choice can be stored
    // before the app's first start.
    const page = await openPage(`${norvd.url}/api/version`, { colorScheme });
    await page.evaluate((theme) => theme && localStorage.setItem('norv.theme', theme), chosen);
    // A slow network: neither style sheet nor script ever arrive.
    await page.route('**/assets/**', () => {});
    // The load event would wait for the assets, which stay pending, so the navigation counts as
    // done once the answer begins.
    await page.goto(norvd.url, { waitUntil: 'commit' });
    // As no asset arrives, the attribute can only be set by what the HTML itself carries. That is
    // the moment at which the look is read.
    await page.waitForFunction(() => document.documentElement.dataset.palette !== undefined);
    const look = await page.evaluate(() => ({
      dark: document.documentElement.classList.contains('dark'),
      ground: document.querySelector<HTMLMetaElement>('[name=color-scheme]')?.content,
    }));
    expect(look).toEqual({ dark, ground: dark ? 'dark' : 'light' });
  },
);

test('deciding a card that was opened from a link keeps its chat on the page', async () => {
  const card = await propose('Umzug');
  const page = await openPage(`${norvd.url}/#/needs-you/${card.id}`);
  await page.waitForURL(`**/#/chats/${marta.chat.id}`);
  await sidebar(page).getByText('Projekt: Umzug').waitFor();
  await decline(card);
  // Shows that the page knows of the decision; only after that does an unchanged address prove
  // anything. It also needs every other card on the shared daemon to be decided.
  await sidebar(page).getByText('Alles erledigt').waitFor();
  expect(new URL(page.url()).hash).toBe(`#/chats/${marta.chat.id}`);
});

test('a blocked task is shown as blocked at its project, and at its chat when nothing else waits there', async () => {
  const project = await norvd.ask<Project>('POST', '/api/projects', { name: 'Angebote' });
  const agentId = emil.agent.id;
  const chat = await norvd.ask<Chat>('POST', `/api/projects/${project.id}/chats`, { agentId });
  await norvd.hire('Ida');
  // The script for the second agent is nested in that of the first: one agent delegates the task,
  // and the run of the other fails, which leaves the task blocked.
  const order = delegateStep('Ida', 'Preise', 'Los\n#fail crash');
  const text = `Los\n---\n${order}\n#say Ida macht das.`;
  await norvd.say(chat, text);
  const find = async () =>
    (await norvd.ask<Task[]>('GET', '/api/tasks')).find(({ title }) => title === 'Preise');
  await expect.poll(async () => (await find())?.status).toBe('blocked');
  const task = await find();
  const page = await openPage(norvd.url);
  await sidebar(page).getByRole('link', { name: 'Preise blockiert' }).click();
  await page.waitForURL(`**/#/tasks/${task?.id}`);
  await page.getByRole('button', { name: 'Fortsetzen' }).waitFor();
  // A wait on a locator fails if several elements match, so exactly one element in the sidebar may
  // carry this title.
  await sidebar(page).getByTitle('blockiert').waitFor();
  // The cancelled task no longer waits for anyone, which also leaves the sidebar without open
  // matters for later tests.
  await norvd.ask('POST', `/api/tasks/${task?.id}/cancel`);
  await sidebar(page).getByText('Alles erledigt').waitFor();
  expect(
    await sidebar(page)
      .getByTitle(/blockiert|wartet/)
      .count(),
  ).toBe(0);
});

test('the search finds and opens, and Escape gives text and cursor back', async () => {
  const page = await openPage(`${norvd.url}/#/chats/${marta.chat.id}`);
  const draft = page.getByRole('textbox');
  await draft.fill('Hallo Marta');
  // Puts the cursor behind "Hallo". The comma typed after Escape lands there and gives "Hallo,
  // Marta"; with the cursor at the end it would be "Hallo Marta,".
  await draft.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(5, 5));
  // The capital letter without Shift is what a keyboard sends with Caps Lock on. Below, the same
  // shortcut is pressed with a small one.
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
  // Enter takes the selected option, so the test waits until the filter has moved the selection to
  // this one.
  await page.getByRole('option', { name: 'Marta', exact: false, selected: true }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await draft.inputValue()).toBe('Hallo, Marta');
});

test('on a phone a new conversation is an empty chat, from the sidebar and from the search', async () => {
  const page = await openPage(norvd.url, { viewport: SIZES.phone, hasTouch: true, isMobile: true });
  const more = page.getByRole('button', { name: 'Mehr', exact: true });
  await more.click();
  await sidebar(page).getByRole('button', { name: 'Neues Gespräch' }).click();
  await page.waitForURL(/#\/chats\/chat_\w+$/);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await expect.poll(() => hasFocus(page.getByRole('textbox'))).toBe(true);

  // Without a message in it, the same conversation would open again.
  const first = page.url();
  await page.getByRole('textbox').fill('Hallo');
  await page.getByRole('button', { name: 'Senden', exact: true }).click();
  await page.getByRole('region', { name: 'Nachrichten' }).getByText('Hallo', { exact: true }).waitFor();
  await more.click();
  await sidebar(page).getByRole('button', { name: 'Suchen' }).click();
  await page.keyboard.type('neues gespräch');
  await page.getByRole('option', { name: 'Neues Gespräch mit dem CEO' }).click();
  // The first conversation already matches the pattern, so the address must also differ from it,
  // or the wait would end at once.
  await page.waitForURL((url) => /#\/chats\/chat_\w+$/.test(url.hash) && url.href !== first);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await expect.poll(() => hasFocus(page.getByRole('textbox'))).toBe(true);
});

test('choosing the open chat in the sidebar again returns the focus to its text field', async () => {
  const page = await openPage(`${norvd.url}/#/chats/${marta.chat.id}`);
  const field = page.getByRole('textbox');
  await field.waitFor();
  // The link takes the focus when it is clicked, and the address stays the same. The page
  // therefore has to give the focus back without a change of chat to trigger it.
  await rowOf(page, 'Marta').click();
  await page.keyboard.type('Hallo');
  expect(await field.inputValue()).toBe('Hallo');

  const begin = sidebar(page).getByRole('button', { name: 'Neues Gespräch' });
  await begin.click();
  await page.getByRole('heading', { name: /woran arbeiten wir heute/ }).waitFor();
  await expect.poll(() => hasFocus(field)).toBe(true);
  // The new conversation is already open, so this second click changes nothing but the focus. The
  // text that follows shows whether it came back.
  await begin.click();
  await page.keyboard.type('Eine Idee');
  expect(await field.inputValue()).toBe('Eine Idee');
});

test('the interface keeps working when a proxy answers the request for a list with HTML', async () => {
  const page = await blankPage();
  // The wait starts before the page loads and is awaited after it, so the answer can't be missed
  // and the row is checked only once the HTML has arrived. The status is 200, so it doesn't give
  // the wrong answer away.
  const answered = page.waitForResponse(/\/api\/people$/);
  await page.route(/\/api\/people$/, (route) =>
    route.fulfill({ contentType: 'text/html', body: '<!doctype html>' }),
  );
  await page.goto(norvd.url);
  await answered;
  await rowOf(page, 'Marta').waitFor();
});

test('the sheet of the sidebar stays closed after the window was wide for a moment', async () => {
  const page = await openPage(`${norvd.url}/#/needs-you`, { viewport: SIZES.phone });
  // An open sheet hides the rest of the page from assistive technology. With `includeHidden` the
  // button is found all the same, so a sheet that is still open shows as a wrong value at the end
  // and not as a missing button.
  const more = page.getByRole('button', { name: 'Mehr', exact: true, includeHidden: true });
  await more.click();
  await page.getByRole('dialog').waitFor();
  await page.setViewportSize(SIZES.desktop);
  // Waits until the wide layout has replaced the button. Without this, both changes of size could
  // pass before the page reacts to the first.
  await more.waitFor({ state: 'detached' });
  await page.setViewportSize(SIZES.phone);
  expect(await more.getAttribute('aria-expanded')).toBe('false');
});
