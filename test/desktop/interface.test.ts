/** The daemon's real interface inside the desktop app. */
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { startWithPage } from '../browser/support/page.ts';
import { openSettings } from '../browser/support/settings.ts';
import { agreeInBrowser, startOAuthServer, startOAuthToolServer } from '../fakes/services/oauth-server.ts';
import { newComputer } from './computer.ts';
import { stopBrowser } from './platform.ts';

// Runs once after the last test of the file. What a single test starts, it closes itself through
// `onTestFinished`.
afterAll(stopBrowser);

test('a person signs in to an app inside the window, and finds the way to another connection', async () => {
  const computer = await newComputer();
  const provider = await startOAuthServer();
  onTestFinished(() => provider.close());
  const tools = await startOAuthToolServer(provider);
  onTestFinished(() => tools.close());
  // The provider has to run first, because the daemon takes part of its environment from it.
  const daemon = await startWithPage({ env: provider.githubEnv });
  // The app is told the port of the daemon that already runs, so both sides of the test talk about
  // the same data.
  const app = await computer.openApp({ env: { ...process.env, NORV_PORT: new URL(daemon.url).port } });
  const page = await app.page();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  await page.evaluate(() => {
    location.hash = '#/tools/apps';
  });
  await page.getByRole('button', { name: 'Eigene App' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('radio', { name: 'URL' }).click();
  await dialog.getByLabel('MCP-URL').fill(tools.url);
  await dialog.getByLabel('Name', { exact: true }).fill('Kalender');
  await dialog.getByRole('radio', { name: 'Anmeldung (OAuth)' }).click();
  // The wait is set up before the click. A popup that opened between the click and a later wait
  // would be missed, and the test would hang.
  const opened = app.context.waitForEvent('page');
  await dialog.getByRole('button', { name: 'Mit Kalender anmelden' }).click();
  const popup = await opened;
  await agreeInBrowser(popup);
  await dialog.getByText('Angemeldet als anna@firma.example').waitFor();
  // The dialog can show the account before the popup is gone, so the closing is polled.
  await expect.poll(() => popup.isClosed()).toBe(true);
  // The sign-in came as a page of the app's own context, so no address may have gone to the
  // system's browser as well.
  expect(app.openedOutside).toEqual([]);

  await page.keyboard.press('Escape');
  const settings = await openSettings(page, 'Verbindung & Daten');
  await settings.getByRole('button', { name: /Verbindung wechseln/ }).click();
  await page.getByRole('heading', { name: 'Wo läuft Norvd?' }).waitFor();
});
