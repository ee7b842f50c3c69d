/** In the desktop app, the local installation is reset or moved to a server, and the app itself is updated. */
import type { AppUpdateState, DataInfo, MigrationCheck } from '@norv/shared/installation/desktop-bridge';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type PlayedMembers, playDesktop } from '../fakes/daemon/desktop-bridge.ts';
import { startLine } from './support/line.ts';
import { blankPage, startWithPage } from './support/page.ts';

/**
 * The tests rely on some of these values. `serverProfiles` is the number in the checkbox that
 * forgets the saved servers, which therefore ends in `(2)`.
 */
const INFO: DataInfo = {
  kind: 'local',
  name: 'Mac',
  platform: 'darwin',
  address: 'http://127.0.0.1:4317',
  dataDir: '/Users/olga/.norv',
  serverVersion: null,
  archiveDir: '/Users/olga/Documents/Norv-Archiv',
  serverProfiles: 2,
};

/**
 * Describes a server that already holds data. `empty` and `counts` lead to the warning with 3
 * agents, 12 chats and 1 project, and `needsCode` goes with the field for the one-time code. The
 * button for the move stays disabled until the code is filled in and the replacement is confirmed.
 */
const CHECK: MigrationCheck = {
  mode: 'upload',
  cli: [],
  serverVersion: '0.39.0',
  localVersion: '0.39.0',
  empty: false,
  counts: { agents: 3, chats: 12, projects: 1 },
  needsCode: true,
  needsUpdate: false,
  masterKeyFromEnv: false,
  blockers: [],
};

/**
 * The default answers of the played desktop app. A function answers a call from the page, and a
 * member that is `true` stands for an event that a test sends with `shell.emit`.
 */
const SHELL: PlayedMembers = {
  dataInfo: () => INFO,
  profileKind: () => 'local',
  switchConnection: () => null,
  showInFolder: () => true,
  onDataProgress: true,
  onDataNotice: true,
  resetLocal: () => null,
  migrationPair: () => ({ id: 'srv_1', name: 'norv.example.com', route: 'direct' }),
  migrationCheck: () => CHECK,
  migrationCancel: () => ({ status: 'removed', warning: null }),
  // The move fails on purpose, so that the dialog stays open with the error and can still be
  // cancelled afterwards.
  migrationRun: () => {
    throw new Error('Der Server antwortet nicht. Die lokale Installation bleibt unverändert.');
  },
  migrationOpen: () => null,
};

async function openConnection(members: PlayedMembers = {}) {
  const daemon = await startWithPage();
  const page = await blankPage();
  // Members of the test replace those of `SHELL` with the same name. The bridge has to be in place
  // before the page loads the app.
  const shell = await playDesktop(page, { ...SHELL, ...members });
  await page.goto(daemon.url);
  // The shortcut is pressed after the first text field has appeared, since a page that is still
  // loading could miss it.
  await page.getByRole('main').getByRole('textbox').first().waitFor();
  await page.keyboard.press('Control+,');
  await page.getByRole('button', { name: 'Verbindung & Daten' }).click();
  return { daemon, page, shell };
}

async function pairServer(page: Page) {
  await page.getByRole('button', { name: 'Umzug einrichten…' }).click();
  const dialog = page.getByRole('dialog', { name: 'Auf einen Server umziehen' });
  await dialog.getByLabel('Einladungscode oder norv://-Link').fill('K7QF-2MXA-9TBD');
  await page.keyboard.press('Enter');
  await dialog.getByText('Verbunden mit norv.example.com').waitFor();
  return dialog;
}

test('cancelling undoes the pairing, until data has begun to move', async () => {
  const { page, shell } = await openConnection();
  // A function, because the list of calls grows during the test and has to be filtered anew each
  // time.
  const cancelled = () => shell.calls.filter(([name]) => name === 'migrationCancel');

  const dialog = await pairServer(page);
  await dialog.getByRole('button', { name: 'Abbrechen' }).click();
  await expect.poll(cancelled).toEqual([['migrationCancel', 'srv_1']]);

  await pairServer(page);
  // `dialog` still comes from the first pairing. A locator looks up its element at each use, so it
  // finds the second dialog too.
  const move = dialog.getByRole('button', { name: 'Daten umziehen' });
  await dialog.getByRole('switch', { name: 'Daten mitnehmen' }).click();
  await dialog.getByText('Server hat schon Daten (3 Agenten, 12 Chats, 1 Projekt)').waitFor();
  expect(await move.isDisabled()).toBe(true);
  await dialog.getByLabel('Einmal-Code vom Server').fill('ABC123');
  expect(await move.isDisabled()).toBe(true);
  await dialog.getByRole('checkbox', { name: /^Der Server-Stand wird archiviert/ }).check();
  await move.click();
  await dialog
    .getByText('Der Server antwortet nicht. Die lokale Installation bleibt unverändert.', { exact: true })
    .waitFor();
  expect(shell.calls.at(-1)).toEqual([
    'migrationRun',
    'srv_1',
    'move',
    { code: 'ABC123', confirmReplace: true },
  ]);
  await dialog.getByRole('button', { name: 'Abbrechen' }).click();
  await dialog.waitFor({ state: 'detached' });
  // The one call is that of the first pairing. After `migrationRun` was called, closing the dialog
  // no longer cancels on the server.
  expect(cancelled()).toHaveLength(1);
});

test('a reset shows where the archive is, although its daemon is gone and shortcuts are pressed', async () => {
  const archive = '/Users/olga/Documents/Norv-Archiv/norv-2026-12-27.tar.gz';
  // Replaced when the page calls `resetLocal`. Until the test then calls `finish`, the reset stays
  // open, which leaves time to end the daemon and press keys.
  let finish = () => {};
  const { daemon, page, shell } = await openConnection({
    resetLocal: () =>
      new Promise((resolve) => {
        finish = () => resolve({ archive, keptDirs: [], hint: null });
      }),
  });
  await page.getByRole('button', { name: 'Zurücksetzen…' }).click();
  const dialog = page.getByRole('dialog', { name: 'Norvd zurücksetzen?' });
  const reset = dialog.getByRole('button', { name: 'Zurücksetzen', exact: true });
  await dialog.getByRole('checkbox', { name: 'Auch gespeicherte Serververbindungen vergessen (2)' }).check();
  // One letter is missing, so the button stays disabled. The next text has a capital letter and a
  // space at its end, and is accepted.
  await dialog.getByRole('textbox').fill('zurücksetze');
  expect(await reset.isDisabled()).toBe(true);
  await dialog.getByRole('textbox').fill('Zurücksetzen ');
  await reset.click();
  await dialog.getByText('Bitte im Dialog der App bestätigen…').waitFor();
  await shell.emit('onDataProgress', 'Archiv wird geschrieben…');
  await dialog.getByText('Archiv wird geschrieben…').waitFor();

  // From here on the page has no daemon. The progress, the result and the path of the archive come
  // through the bridge.
  await daemon.kill('SIGKILL');
  for (const key of ['Control+,', 'Escape', 'Control+K']) await page.keyboard.press(key);
  const palette = page.getByRole('dialog', { name: 'Befehlspalette' });
  await palette.getByRole('combobox').fill('Geräte');
  await palette.getByRole('option', { name: /Gerät/ }).first().click();
  await palette.waitFor({ state: 'detached' });
  finish();
  const result = page.getByRole('dialog', { name: 'Zurückgesetzt' });
  await result.getByText(archive).waitFor();
  // Neither the shortcuts nor a click beside the dialog may close the result, since it is what
  // tells the person where the archive is.
  for (const key of ['Control+,', 'Escape']) await page.keyboard.press(key);
  await page.mouse.click(5, 5);
  await result.getByRole('button', { name: 'Im Finder zeigen' }).click();
  await result.getByRole('button', { name: 'Weiter zum Start' }).click();
  await result.waitFor({ state: 'detached' });
  expect(shell.calls.slice(-3)).toEqual([
    ['resetLocal', { forgetServers: true }],
    ['showInFolder', archive],
    ['switchConnection'],
  ]);
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0);
});

test('an update that was hidden during its download shows again when it is ready', async () => {
  const daemon = await startWithPage();
  const page = await blankPage();
  // `updateStatus` reads this variable at each call, so a later assignment changes what the page
  // gets when it asks again.
  let state: AppUpdateState = { state: 'downloading', version: '0.40.0', percent: 42, error: null };
  const shell = await playDesktop(page, {
    updateStatus: () => state,
    updateInstall: () => true,
    onUpdate: true,
  });
  await page.goto(daemon.url);
  const notice = page.getByRole('region', { name: 'Update' });
  await notice.getByText('Wird geladen · 42 %').waitFor();
  await notice.getByRole('button', { name: 'Bis zum nächsten Start ausblenden' }).click();
  await notice.waitFor({ state: 'detached' });

  await page.reload();
  // One call belongs to the first load and one to the reload. Once the second is there, the
  // reloaded page has asked for the state.
  await expect.poll(() => shell.calls.filter(([name]) => name === 'updateStatus')).toHaveLength(2);
  // The event carries a changed copy, and `state` itself stays at `downloading`. An error during a
  // hidden download must not bring the notice back.
  await shell.emit('onUpdate', { ...state, state: 'error', error: 'Kein Netz' });
  expect(await notice.count()).toBe(0);
  state = { ...state, state: 'ready', percent: 100 };
  await shell.emit('onUpdate', state);
  await notice.getByText('Update auf 0.40.0 bereit').waitFor();
  await notice.getByRole('button', { name: 'Jetzt aktualisieren' }).click();
  await expect.poll(() => shell.calls.at(-1)).toEqual(['updateInstall']);
});

test('the notice about a new version goes once the daemon has restarted with it', async () => {
  const { url } = await startWithPage();
  // The page reaches the daemon through this line. Cutting the line looks like a restart to the
  // page, while the daemon goes on running.
  const line = await startLine(url);
  const page = await blankPage();
  // The app also shows a daemon of this computer that was installed on its own.
  await playDesktop(page, SHELL);
  let current = '0.40.0';
  await page.route('**/api/update', (route) => route.fulfill({ json: { current, latest: '0.41.0' } }));
  await page.goto(line.url);
  const notice = page.getByRole('region', { name: 'Update' });
  await notice.getByText('Server-Update 0.41.0 verfügbar').waitFor();
  // The new version has to be set before the line goes down and up, because the page asks for it
  // again after the interruption.
  current = '0.41.0';
  line.set('down');
  line.set('up');
  await notice.waitFor({ state: 'detached' });
});
