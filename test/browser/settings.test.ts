/** The settings for a person's profile, devices, departments and approvals. */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PairingCode } from '@norv/shared/records/pairing';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import type { Locator, Page, Request } from 'playwright-core';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { openDb } from '../../server/src/db/open.ts';
import { Store } from '../../server/src/db/store/index.ts';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { hasPrograms } from '../programs.ts';
import { scratchFolder } from '../scratch-folder.ts';
import { openPage, startWithPage } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';

/** Dialogs, menus and lists that are open, without those that are fading out. */
const openLayers = (page: Page) => page.locator('.ui-layer[data-state=open]');

/** Opens the settings at a page, or switches to it. */
async function openSettings(page: Page, name: string) {
  // An open layer is taken for the settings dialog itself, and the shortcut is skipped. Anything
  // else that is open has to be closed before this is called.
  if ((await openLayers(page).count()) === 0) {
    await page.getByRole('navigation', { name: 'Norvd' }).waitFor();
    await page.keyboard.press('Control+,');
  }
  const dialog = page.getByRole('dialog', { name: 'Einstellungen' });
  // The exact match keeps a page whose name is part of a longer one from fitting two buttons.
  await dialog.getByRole('navigation').getByRole('button', { name, exact: true }).click();
  return dialog;
}

/** Closes whatever has opened over a dialog, or in its place. */
async function closeAllBut(page: Page, dialog: Locator): Promise<void> {
  // Each pass closes at least one layer. With a menu over the settings the count goes from 2 to 1,
  // and the next pass returns.
  for (;;) {
    // A layer that is fading out still takes the keys.
    await page.locator('.ui-layer[data-state=closed]').waitFor({ state: 'detached' });
    const open = await openLayers(page).count();
    // A single open layer may also be one that took the place of the dialog. It is closed too,
    // unless the dialog is what is visible.
    if (open === 0 || (open === 1 && (await dialog.isVisible()))) return;
    await page.keyboard.press('Escape');
    // Waits until the key has taken effect, or the next pass could press Escape again and close
    // the settings as well. If a layer ignores the key, this poll fails and the loop can't run for
    // ever.
    await expect.poll(() => openLayers(page).count()).toBeLessThan(open);
  }
}

test.runIf(hasPrograms('zbarimg'))(
  'a phone finds Norvd with the QR code in the dark theme, and is paired until it is revoked',
  async () => {
    // Nothing has to answer at this address. The test only compares it with what the scanner
    // reads.
    const address = 'http://norv.lan:8443';
    const daemon = await startWithPage({ env: { NORV_DIRECT_BASE_URL: address } });
    const page = await openPage(daemon.url, { colorScheme: 'dark' });
    const dialog = await openSettings(page, 'Geräte');
    await dialog.getByText('Noch keine Geräte gekoppelt.').waitFor();
    // Two quick clicks must still leave one code on the page that works.
    await dialog.getByRole('button', { name: 'Verbinden' }).dblclick();
    const code = dialog.getByRole('img', { name: 'QR-Code mit der Adresse von Norvd' });
    await code.waitFor();

    const folder = scratchFolder('norv-qr-');
    const picture = join(folder, 'screen.png');
    // Takes the whole window, so the scanner has to find the code among its dark surroundings as a
    // camera would.
    await page.screenshot({ path: picture });
    // The raw output is the bare content without the type of code in front. If the scanner finds
    // nothing, it exits with an error and the call throws.
    const scanned = execFileSync('zbarimg', ['--quiet', '--raw', picture], { encoding: 'utf8' }).trim();
    expect(scanned).toBe(address);
    // The code is handed over as it is displayed, with the space between its two groups of three
    // digits.
    const typed = (await dialog.getByText(/^\d{3} \d{3}$/).textContent()) ?? '';
    const phone = await daemon.pair({ code: typed });

    await page.getByText('Gerät gekoppelt', { exact: true }).waitFor();
    await code.waitFor({ state: 'detached' });
    const socket = new WebSocket(`${daemon.url.replace('http', 'ws')}/ws`, {
      headers: { ...FROM_OUTSIDE, authorization: `Bearer ${phone.token}` },
    });
    // Listens before anything is revoked, so the event can't be missed. The promise resolves with
    // the first argument of the event, which is the close code.
    const closed = new Promise((resolve) => socket.on('close', resolve));
    // The connection has to be open first. Otherwise the close that is checked below need not come
    // from the revocation.
    await new Promise((resolve) => socket.on('open', resolve));
    await dialog.getByRole('button', { name: 'Handy widerrufen' }).click();
    // The exact name belongs to the button that confirms. A loose match would also fit "Handy
    // widerrufen".
    await page.getByRole('button', { name: 'Widerrufen', exact: true }).click();
    await dialog.getByText('1 widerrufen (letzte 30 Tage)').waitFor();
    expect(await closed).toBe(4001);
    await dialog.getByText('Noch keine Geräte gekoppelt.').waitFor();
  },
);

test('facts that are imported while a note is half typed are both saved', async () => {
  const daemon = await startWithPage();
  await daemon.api('PUT', '/api/me/memory', { text: '## Kontakte\n- Ada: Steuer\n' });
  const page = await openPage(daemon.url);
  const dialog = await openSettings(page, 'Über dich');
  const contacts = dialog.getByRole('textbox', { name: /^Kontakte/ });
  // This is typed but not saved, so it exists as a draft in the page alone.
  await contacts.fill('- Ada: Steuer\n- Bo: Dach');
  await openSettings(page, 'Geräte');
  // The editor has to be gone before it is opened again, which shows that the draft outlives its
  // text field.
  await contacts.waitFor({ state: 'detached' });
  await openSettings(page, 'Über dich');
  expect(await contacts.inputValue()).toBe('- Ada: Steuer\n- Bo: Dach');

  await dialog.getByRole('button', { name: 'Gedächtnis importieren' }).click();
  // Twelve different facts, numbered 1 to 12, so that the counts in the button and in the message
  // can be checked.
  const facts = Array.from({ length: 12 }, (_, index) => `Mag Sorte ${index + 1} am liebsten`);
  const importing = page.getByRole('dialog', { name: 'Gedächtnis aus anderen KI-Tools' });
  await importing.getByRole('textbox').fill(facts.map((fact) => `- ${fact}`).join('\n'));
  await importing.getByRole('button', { name: 'Fakten herausziehen' }).click();
  await importing.getByRole('checkbox', { name: 'Alle' }).check();
  for (const always of await importing.getByRole('button', { name: 'Immer' }).all()) {
    await always.click();
  }
  await importing.getByRole('button', { name: '12 übernehmen' }).click();
  await page.getByText('12 Fakten übernommen · 12 davon wissen alle Agenten immer').waitFor();

  // The last fact is looked for, since an import that was cut short would lack it.
  await expect
    .poll(() => dialog.getByRole('textbox', { name: /^Sonstiges/ }).inputValue())
    .toContain(facts[11]);
  // Types on at the end of the draft and turns "Dach" into "Dachdecker". Filling the field anew
  // would hide it if the import had thrown the draft away.
  await contacts.press('Control+End');
  await contacts.pressSequentially('decker');
  // Add a line to the file after the editor has read it and just before it saves, as an agent's card can do.
  const notes = () => readFileSync(join(daemon.dataDir, 'people', OWNER_ID, 'MEMORY.md'), 'utf8');
  // The extra line is added at the first save only. If the page saves again because of it, that
  // attempt must not meet yet another change.
  let isAdded = false;
  await page.route(/\/api\/me\/memory$/, async (route) => {
    if (route.request().method() === 'PUT' && !isAdded) {
      isAdded = true;
      // This call comes from the test and not from the page, so the route doesn't catch it again.
      await daemon.api('PUT', '/api/me/memory', { text: `${notes()}\n- Vom Agenten` });
    }
    await route.continue();
  });
  await dialog.getByRole('button', { name: 'Speichern' }).click();
  await page.getByText('Notizen gespeichert').waitFor();
  // The saved file must hold all sources at once: the first note, the draft, the line that slipped
  // in between and the twelve imported facts.
  for (const line of ['Ada: Steuer', 'Bo: Dachdecker', 'Vom Agenten', ...facts]) {
    expect(notes()).toContain(line);
  }
});

test('forgetting a fact leaves another one that came meanwhile', async () => {
  const daemon = await startWithPage();
  // Goes straight to the daemon, so the open page has to learn of the fact from there.
  const remember = (text: string) => daemon.api('POST', '/api/memory/facts', { text });
  await remember('Mag Tee');
  const page = await openPage(daemon.url);
  const dialog = await openSettings(page, 'Über dich');
  // The promise runs its function at once, so release is the real one before the route can need
  // it.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route(/\/api\/memory\/facts\/[^/]+$/, async (route) => {
    // The daemon carries out the deletion here, and only its answer is kept from the page. That
    // answer is then older than the fact which is added meanwhile.
    const response = await route.fetch();
    await released;
    await route.fulfill({ response });
  });
  await dialog.getByRole('button', { name: 'Vergessen' }).click();
  await remember('Wohnt in Kiel');
  await dialog.getByText('Wohnt in Kiel').waitFor();
  // Starts listening before the release, because the answer could otherwise arrive unnoticed.
  const answered = page.waitForResponse(/\/api\/memory\/facts\/[^/]+$/);
  release();
  await answered;
  // Gives the page time to act on the old answer. Without the pause the next check could pass
  // before the new fact had a chance to vanish.
  await page.waitForTimeout(300);
  await dialog.getByText('Wohnt in Kiel').waitFor();
  expect(await dialog.getByText('Mag Tee').count()).toBe(0);
});

test('a second window follows what is changed in the first, and keeps what is being typed in it', async () => {
  const daemon = await startWithPage();
  await daemon.api('POST', '/api/departments', { name: 'Arbeit' });
  await daemon.api('POST', '/api/departments', { name: 'Privat' });
  const first = await openPage(daemon.url);
  const second = await openPage(daemon.url);
  const changing = await openSettings(first, 'Allgemein');
  const following = await openSettings(second, 'Allgemein');
  await changing.getByRole('radio', { name: /^Minimal/ }).click();
  // Nobody touches the second window here, so the checked option must have come from the first.
  await following.getByRole('radio', { name: /^Minimal/, checked: true }).waitFor();

  await openSettings(first, 'Abteilungen');
  await openSettings(second, 'Abteilungen');
  const names = (page: Page) => page.getByRole('textbox', { name: 'Name: ' });
  // Left without Enter, so the new name stays unsaved while the other window changes the list
  // around it.
  await names(second).first().fill('Arbeit und');
  await names(first).nth(1).fill('Zuhause');
  await names(first).nth(1).press('Enter');
  await expect.poll(() => names(second).nth(1).inputValue()).toBe('Zuhause');
  // Moves the second department to the top, which puts the half typed name of the other window in
  // second place.
  await changing.getByRole('button', { name: 'Nach oben' }).nth(1).click();
  await expect.poll(() => names(second).nth(0).inputValue()).toBe('Zuhause');
  // The draft has to move with its department. If it were tied to the position, it would now stand
  // in the field of the wrong one.
  expect(await names(second).nth(1).inputValue()).toBe('Arbeit und');
  await names(second).nth(1).press('Enter');
  await expect.poll(() => names(first).nth(1).inputValue()).toBe('Arbeit und');
  // Renaming it back in the other window also updates the field in which the new name was typed.
  await names(first).nth(1).fill('Arbeit');
  await names(first).nth(1).press('Enter');
  await expect.poll(() => names(second).nth(1).inputValue()).toBe('Arbeit');
});

/**
 * Shorter than the cycle of four that is used below. The fourth place is empty and falls back to
 * "approved", so 120 entries come to 60 approved, 30 rejected and 30 expired.
 */
const RESULTS = ['approved', 'rejected', 'expired'] as const;

test('the log of approvals shows, counts and downloads what the last filter asks for', async () => {
  const daemon = await startWithPage();
  // Writes to the database file of the running daemon through a second connection, which is
  // quicker than having 120 approvals asked for. The connection is closed before the page opens.
  const store = new Store(openDb(join(daemon.dataDir, 'norv.db')));
  for (let number = 0; number < 120; number++) {
    const approval = store.createApproval({
      runId: null,
      taskId: null,
      agentId: CEO_ID,
      tool: 'mcp__apps__send',
      input: { number },
      effect: 'communicate',
    });
    store.decideApproval(approval, RESULTS[number % 4] ?? 'approved', { decidedBy: OWNER_ID });
  }
  store.db.close();

  const page = await openPage(daemon.url);
  const dialog = await openSettings(page, 'Protokoll');
  const rows = dialog.locator('.ui-badge');
  const more = dialog.getByRole('button', { name: /^Mehr laden/ });
  // The log loads 50 entries at a time: 50 shown leave 70, and 100 shown leave 20. The third load
  // brings the rest and the button goes.
  for (const [shown, left] of [
    [50, 70],
    [100, 20],
  ]) {
    // The number in the label shows that the load is done, so the rows can be counted right after
    // it.
    await dialog.getByRole('button', { name: `Mehr laden (${left})` }).waitFor();
    expect(await rows.count()).toBe(shown);
    await more.click();
  }
  await more.waitFor({ state: 'detached' });
  expect(await rows.count()).toBe(120);

  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Holds the requests for approved entries alone. The filter that is chosen second gets its
  // answer first.
  await page.route(/status=approved/, async (route) => {
    await held;
    await route.continue();
  });
  const choose = async (option: string) => {
    await dialog.getByRole('combobox', { name: 'Ergebnis' }).click();
    await page.getByRole('option', { name: option }).click();
  };
  await choose('Freigegeben');
  await choose('Abgelehnt');
  await expect.poll(() => rows.count()).toBe(30);
  // The answer to the first filter comes in now, although the list already shows the second.
  const late = page.waitForResponse(/status=approved/);
  release();
  await late;
  // Waits for the next frame, so that a list wrongly filled by the late answer would be seen.
  await page.evaluate(() => new Promise(requestAnimationFrame));
  // The set folds 30 equal labels into one, and any other result among the rows would add a
  // second.
  expect(new Set(await rows.allInnerTexts())).toEqual(new Set(['abgelehnt']));
  // Thirty entries fit into the first load of 50, so there is nothing more to fetch.
  expect(await more.count()).toBe(0);

  // The wait for the download begins together with the click, because the event may come before
  // the click returns.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    dialog.getByRole('link', { name: 'Als CSV laden' }).click(),
  ]);
  expect(download.suggestedFilename()).toBe('freigaben-protokoll.csv');
  const lines = readFileSync(await download.path(), 'utf8')
    .trim()
    .split('\n');
  // Thirty rejected entries and the line with the column names.
  expect(lines).toHaveLength(31);
  expect(lines.slice(1).every((line) => line.includes('abgelehnt'))).toBe(true);
});

test('a member can use every control of the settings, and sees nothing of the owner', async () => {
  const daemon = await startWithPage();
  // Ottilie and Zebulon serve as markers. They stand in the owner's name, notes and rules, so
  // finding either on the member's pages means that something of the owner got through.
  await daemon.api('PUT', '/api/owner', { name: 'Ottilie' });
  await daemon.api('PUT', '/api/me/memory', { text: '## Kontakte\n- Zahnarzt Zebulon\n' });
  await daemon.api('POST', '/api/rules', { action: 'ask', target: 'zebulon.example' });
  await daemon.api('POST', '/api/departments', { name: 'Arbeit' });
  const { body } = await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mara' });
  // This proxy adds no token, so the page starts without access and has to sign in with the code.
  const proxy = await startRecordingProxy(daemon.url, FROM_OUTSIDE);
  const page = await openPage(proxy.url);
  await page.getByRole('textbox', { name: 'Code' }).fill(body.code.code);
  await page.getByRole('navigation', { name: 'Norvd' }).waitFor();
  const refused: string[] = [];
  // Holds requests that have no answer yet. A request leaves the set when it fails or when its
  // response begins.
  const running = new Set<Request>();
  page.on('request', (request) => running.add(request));
  page.on('requestfailed', (request) => running.delete(request));
  page.on('response', (response) => {
    running.delete(response.request());
    if (response.status() === 403) refused.push(`${response.request().method()} ${response.url()}`);
  });
  // Waiting for an empty set lets refusals that a click has caused be noted before the test moves
  // on.
  const answered = () => expect.poll(() => running.size).toBe(0);

  const dialog = await openSettings(page, 'Über dich');
  // The pages are read from the dialog, so one that is added later is tried as well.
  const names = await dialog.getByRole('navigation').getByRole('button').allInnerTexts();
  expect(names).not.toContain('Menschen');
  for (const name of names) {
    await openSettings(page, name);
    const controls = dialog.locator('section button:enabled:not([aria-disabled=true])');
    await answered();
    // Only the lines about readers name the owner.
    const text = (await dialog.innerText()).replace('Alle im Team können das lesen: Ottilie.', '');
    expect(text).not.toMatch(/zebulon|ottilie/i);
    // The count is taken anew in each round, since a click can add or remove controls.
    for (let index = 0; index < (await controls.count()); index++) {
      await controls.nth(index).click();
      await answered();
      // A click may have opened a menu, closed the settings or moved to another page. These two
      // calls restore the starting point, so that the next index counts in the same page.
      await closeAllBut(page, dialog);
      await openSettings(page, name);
    }
  }
  expect(refused).toEqual([]);
});
