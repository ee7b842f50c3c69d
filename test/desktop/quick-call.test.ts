/** The quick call in the whole app, with the real page in the panel. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { startWithPage } from '../browser/support/page.ts';
import { newComputer } from './computer.ts';
import { type PlayedApp, stopBrowser } from './platform.ts';
import type { PlayedWindow } from './played-windows.ts';

// The tests of this file share one browser and one set of built files, so these end after the last
// test.
afterAll(stopBrowser);

const FRAME = Array(24).fill(0.5);
/**
 * One template of 20 frames with 24 equal numbers each. The tests call `wakeword()` themselves, so
 * no sound has to match it.
 */
const WAKEWORD = { enabled: true, templates: [Array(20).fill(FRAME)] };

/** Starts an app that shows the daemon of its own computer. */
async function openApp() {
  const computer = await newComputer();
  const daemon = await startWithPage();
  // The daemon runs first, because the app learns its port from the environment.
  const env = { ...process.env, NORV_PORT: new URL(daemon.url).port };
  const app = await computer.openApp({ name: 'darwin', packaged: true, env });
  const page = await app.page();
  // The greeting shows that the main page has loaded from the daemon. Only then does the test look
  // for the panel.
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  const panel = await panelOf(app);
  return { computer, daemon, app, page, panel, panelPage: await panel.page.ready };
}

async function panelOf(app: PlayedApp): Promise<PlayedWindow> {
  // The panel opens after the main window and is therefore the second entry.
  await expect.poll(() => app.windows.length).toBe(2);
  const panel = app.windows[1];
  if (!panel) throw new Error('The app has no panel.');
  const page = await panel.page.ready;
  // `attached` asks only that the element exists, as the panel has not been opened yet.
  await page.locator('.quick-call').waitFor({ state: 'attached' });
  return panel;
}

/**
 * Asks through the bridge of the given page, so a test can compare what the main window and the
 * panel are told.
 */
const settingsOf = (page: Page) => page.evaluate(() => norvDesktop.quickCall.settings());

test('the shortcut opens the panel, an agent answers in it, and a second press closes it', async () => {
  const { computer, app, page, panel, panelPage } = await openApp();
  // Without a registered shortcut this does nothing, and the poll that follows fails.
  const press = () => app.shortcuts.get('Alt+Space')?.();
  expect([panel.isVisible(), panel.ignoresMouse]).toEqual([false, true]);
  press();
  await expect.poll(() => panel.isVisible()).toBe(true);
  // The work area is 1440 by 900. The panel starts at 1052 and 272 and ends at 1432 and 892, which
  // leaves 8 pixels to the right and below.
  expect(panel.bounds).toEqual({ x: 1440 - 388, y: 900 - 628, width: 380, height: 620 });
  const field = panelPage.getByRole('textbox', { name: /^Nachricht an / });
  await field.fill('Wie geht es dir?');
  await field.press('Enter');
  await panelPage.getByText('Verstanden: „Wie geht es dir?“').first().waitFor();
  press();
  await expect.poll(() => panel.isVisible()).toBe(false);
  // Closing the panel gives the focus back to the main window.
  expect(app.focusedWindow?.page).toBe(app.pageOf(page));
  const stored = JSON.parse(readFileSync(join(computer.home, 'apps/Norv/quick-call.json'), 'utf8'));
  expect(Object.values(stored.lastAgentIds)).toEqual([(await settingsOf(page))?.lastAgentId]);

  press();
  await expect.poll(() => panel.isVisible()).toBe(true);
  // Blocks the script of the panel for good. The call never returns a result, so it is not
  // awaited, and its rejection when the page closes is ignored. The shortcut must hide the panel
  // without any help from its page.
  void panelPage
    .evaluate(() => {
      while (true);
    })
    .catch(() => {});
  press();
  await expect.poll(() => panel.isVisible()).toBe(false);
  app.clickMenu('Verbindung wechseln…');
  // Changing the connection must also remove the blocked panel, so that a single window remains.
  await expect.poll(() => app.windows.length).toBe(1);
});

test('the wake word opens nothing during a call in the main window, until that is reloaded', async () => {
  const { app, page, panel, panelPage } = await openApp();
  const change = (changes: object) =>
    page.evaluate((patch) => norvDesktop.quickCall.updateSettings(patch), changes);
  expect(await change({ wakeword: WAKEWORD })).toMatchObject({ wakeword: { enabled: true, confirm: true } });
  const say = () => panelPage.evaluate(() => norvDesktop.quickCall.wakeword());
  await page.evaluate(() => norvDesktop.quickCall.holdListening('call', true));
  // The main window holds the listening, and the panel must learn of it.
  await expect.poll(async () => (await settingsOf(panelPage))?.listenPaused).toBe('Anruf läuft');
  await say();
  // A new hash keeps the document, so the hold has to survive it. The reload further down replaces
  // the document and must end the hold.
  await page.evaluate(() => {
    location.hash = '#/tasks';
  });
  // That nothing opens cannot be polled for, so a wrong opening gets half a second to show.
  await page.waitForTimeout(500);
  expect([panel.isVisible(), (await settingsOf(page))?.listenPaused]).toEqual([false, 'Anruf läuft']);
  await page.reload();
  await expect.poll(async () => (await settingsOf(panelPage))?.listenPaused).toBe(null);
  const before = app.focusedWindow;
  await say();
  await expect.poll(() => panel.isVisible()).toBe(true);
  // The wake word shows the panel without taking the focus, unlike a window that is opened with
  // `show`.
  expect(app.focusedWindow).toBe(before);

  // The first is the shortcut that the test asks for. The second is taken too, so it must not
  // appear as the suggestion.
  app.takenShortcuts.add('Control+Alt+K').add('Control+Alt+Space');
  expect(await change({ shortcut: 'Control+Alt+K' })).toMatchObject({
    shortcut: 'Alt+Space',
    shortcutActive: true,
    error: '„Control+Alt+K“ ist schon von einer anderen App belegt oder ungültig.',
    suggestion: 'Alt+Shift+Space',
  });
  // A refused change leaves the earlier shortcut registered.
  expect([...app.shortcuts.keys()]).toEqual(['Alt+Space']);
  // An empty shortcut releases the key, and a wake word without templates is reported as switched
  // off, although it was enabled before.
  expect(await change({ shortcut: '', wakeword: { templates: [] } })).toMatchObject({
    shortcutActive: false,
    wakeword: { enabled: false },
  });
  expect(app.shortcuts.size).toBe(0);
  expect(await settingsOf(page)).toMatchObject({ suggestion: 'Alt+Space' });
  const chat = '/chats/abc';
  // The first route contains `..` and the second is plain. The main window must end at the plain
  // one.
  await panelPage.evaluate((route) => norvDesktop.quickCall.openInMain(route), `${chat}/../x`);
  await panelPage.evaluate((route) => norvDesktop.quickCall.openInMain(route), chat);
  expect(page.url()).toMatch(/#\/chats\/abc$/);
  expect(await panelPage.evaluate(() => norvDesktop.quickCall.voskModel())).toEqual({
    error: 'Für das Sprachmodell ist noch keine Adresse mit Prüfsumme eingetragen.',
  });
});
