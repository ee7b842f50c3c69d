/** The interface of a hidden server, as the desktop app shows it: through the Bridge, with only the relay between. */
import { join } from 'node:path';
import type { QuickCallSettings } from '@norv/shared/installation/desktop-bridge';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { giveMicrophone } from '../browser/support/microphone.ts';
import { blankPage } from '../browser/support/page.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { playDesktop } from '../fakes/daemon/desktop-bridge.ts';
import { pairOverRelay, startBridge, startHiddenServer } from './hidden-server.ts';

const webDir = () => join(inject('installation'), 'web/dist');

/** Opens a new agent's chat in a page that shows a hidden server. */
async function openHidden(env: Record<string, string> = {}) {
  const server = await startHiddenServer(env);
  const window = await startBridge(await pairOverRelay(server.relay), { webDir: webDir() });
  // Check the mode first, so that a Bridge that doesn't reach the server fails here and not in a
  // later wait for the page.
  expect(await window.bridge.version()).toMatchObject({ mode: 'server' });
  const { agent, chat } = await window.call<{ agent: Agent; chat: Chat }>('POST', '/api/agents', {
    name: 'Ada',
    role: 'Rechnet',
  });
  const page = await blankPage();
  // The cookie has to be there before the page loads, because the Bridge answers requests without
  // it with 403.
  await page.context().addCookies([window.cookie]);
  await page.goto(`${window.bridge.origin}/#/chats/${chat.id}`);
  await page.locator('textarea').waitFor();
  return { ...server, ...window, page, agent };
}

async function say(page: Page, text: string): Promise<void> {
  await page.locator('textarea').fill(text);
  await page.locator('textarea').press('Enter');
}

test('a person chats, sends a photo and decides a card', async () => {
  const { page, bridge, ask, agent } = await openHidden();
  await page
    .locator('input[type=file]')
    .setInputFiles([{ name: 'bild.png', mimeType: 'image/png', buffer: await page.screenshot() }]);
  await page.locator('textarea').fill('Was ist das?');
  // The button is enabled once the photo is uploaded.
  await page.getByRole('button', { name: 'Senden', exact: true }).click();
  await page.getByText('Verstanden: „Was ist das?“. (Antwort zur Probe)', { exact: true }).waitFor();
  const picture = page.locator('img[src^="/api/attachments/"]');
  const width = () => picture.evaluate((image) => (image as HTMLImageElement).naturalWidth);
  // The width is 0 until the picture is loaded, and stays 0 if it is broken. A width of 1440, that
  // of the screenshot, shows that the photo came back whole.
  await expect.poll(width).toBe(1440);

  await say(page, 'Schick dem Kunden eine Mail');
  await page.getByRole('button', { name: 'Erlauben', exact: true }).click();
  await page.getByText(/^Nur zur Probe, gesendet ist nichts/).waitFor();

  // The relay can't carry voices.
  await page.goto(`${bridge.origin}/#/call/${agent.id}`);
  await page
    .getByText('Anrufe gehen nicht, solange dein Server verborgen ist. Schreib Ada im Chat.')
    .waitFor();

  // Node's `fetch` sends no cookie, so the Bridge has to refuse every one of these paths in the
  // same way, whether it exists or not.
  for (const path of ['/', '/api/state', '/api/version', '/oauth/callback', '/computer/a/view', '/x.js']) {
    const answer = await fetch(bridge.origin + path);
    expect([path, answer.status, await answer.text()]).toEqual([path, 403, 'Nur für das Norvd-Fenster.']);
  }
  const foreign = { method: 'POST', headers: { origin: 'http://127.0.0.1:1' } };
  expect((await ask('/api/agents', foreign)).status).toBe(403);
  // The same path gave 403 above. Through `ask` it gets past that check and is answered as
  // something the Bridge doesn't offer.
  expect((await ask('/computer/a/view')).status).toBe(501);
  // The escape breaks off in the middle of a character, so decoding it throws. That has to end in
  // an answer, not in a crash.
  expect((await ask('/%E0%A4%A')).status).toBe(400);
});

test('the text of a quick call goes into the chat', async () => {
  const { page, bridge, cookie, agent } = await openHidden();
  const panel = await blankPage();
  await giveMicrophone(panel);
  const settings: QuickCallSettings = {
    ...{ shortcut: 'Alt+Space', agent: agent.id, corner: 'right', followUpSeconds: 600, lastAgentId: null },
    ...{ platform: 'linux', shortcutActive: true, listenPaused: null },
    wakeword: { enabled: false, sensitivity: 'normal', templates: [], pauseOnBattery: true },
  };
  // Set up the played desktop before the panel loads, so that the interface finds it at its start.
  const desktop = await playDesktop(panel, {
    quickCall: {
      ...{ settings: () => settings, onOpen: () => {}, onCloseRequest: () => {}, onState: () => {} },
      ...{ close: () => {}, rememberAgent: () => {}, setInteractive: () => {}, holdListening: () => {} },
    },
  });
  await panel.context().addCookies([cookie]);
  await panel.goto(`${bridge.origin}/#/quick-call`);
  // Wait only until the element exists, because the panel need not be visible before it is opened.
  // The event below would be lost on a page that doesn't listen yet.
  await panel.locator('.quick-call').waitFor({ state: 'attached' });
  // The event names no agent, so the panel takes Ada from the settings, as the label of the text
  // field shows.
  await desktop.emit('quickCall.onOpen', { agentId: null, via: 'shortcut' });
  const hint = 'Zuruf geht nicht, solange dein Server verborgen ist. Enter schickt deinen Text in den Chat.';
  await panel.getByText(hint).waitFor();
  const field = panel.getByRole('textbox', { name: 'Nachricht an Ada' });
  await field.fill('Wie ist der Plan?');
  await field.press('Enter');
  await panel.getByText('Geschickt. Ada antwortet im Chat.').waitFor();
  // The answer appears in the other page, which shows the same chat through the same Bridge.
  await page.getByText('Verstanden: „Wie ist der Plan?“. (Antwort zur Probe)', { exact: true }).waitFor();

  // A text without an answer is repeated, and has arrived once.
  let attempts = 0;
  await panel.route(/\/messages$/, async (route) => {
    attempts += 1;
    if (attempts > 2) return route.continue();
    // The server does get the text, but the panel is told 504, as if the answer had been lost on
    // the way. This happens twice, and the third attempt goes through, so the server sees the text
    // three times.
    await route.fetch();
    return route.fulfill({ status: 504 });
  });
  await field.fill('Bestell zehn Stühle');
  await field.press('Enter');
  await panel.getByText('Geschickt. Ada antwortet im Chat.').waitFor();
  const order = page.getByText('Verstanden: „Bestell zehn Stühle“. (Antwort zur Probe)', { exact: true });
  await order.waitFor();
  // Three arrivals of the same text have to lead to one answer only.
  expect(await order.count()).toBe(1);
});

test('what an agent wrote while the relay was away, or before a restart, is in the page by itself', async () => {
  const { page, relay, daemon, restart } = await openHidden(WITH_COMMAND_LINE);
  // The wait of 4 seconds leaves time to stop the relay while the agent is still in the middle of
  // its answer.
  await say(page, 'Erzähl\n---\n#say Anfang\n#wait 4000\n#say und Ende');
  await page.getByText('Anfang', { exact: true }).waitFor();
  await relay.stop();
  // Start the relay again only after the page has noticed the loss, or the test would not show
  // that it catches up.
  await page.getByText('Verbindung zu norvd unterbrochen').waitFor();
  await relay.restart();
  // Nothing reloads the page, so it has to fetch the rest of the answer by itself.
  await page.getByText('Anfang und Ende').waitFor();

  await daemon.kill();
  const next = await restart();
  expect(next.url).toBeTruthy();
  // This is still the page from before the restart, and its message has to reach the new daemon.
  await say(page, 'Noch da?\n---\n#say Immer noch');
  await page.getByText('Immer noch', { exact: true }).waitFor();
});
