/*
 * Checks the file browser on folders that the tests fill on disk or through tasks. It covers
 * deleting a large selection, a late answer for a folder that was already left, equal titles on a
 * narrow screen, and what a member gets to see. The tests prepare the daemon's data first and then
 * open the folder by its address, so the page's first listing already shows the prepared state.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Task } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { hire } from '../daemon/requests.ts';
import { FROM_OUTSIDE, WITH_COMMAND_LINE } from '../daemon/start.ts';
import { delegateStep, ownToolStep } from '../fakes/steps.ts';
import { openPage, SIZES, startWithPage } from './support/page.ts';

/** A daemon with an agent whose attachment folder has some files. */
async function withFiles(count: number) {
  const daemon = await startWithPage();
  const { agent } = (
    await daemon.api<{ agent: Agent }>('POST', '/api/agents', { name: 'Ada', role: 'Buchhaltung' })
  ).body;
  const path = `work/${agent.id}/artifacts`;
  const folder = join(daemon.dataDir, path);
  // Creates the parent folders too. The subfolder stays empty, and the test with the slow listing
  // relies on that.
  mkdirSync(join(folder, 'Unterordner'), { recursive: true });
  for (let index = 1; index <= count; index += 1) writeFileSync(join(folder, `bericht-${index}.md`), 'Text');
  // The path is one part of the address, so its slashes are encoded as well.
  return { daemon, folder, url: `${daemon.url}/#/files/${encodeURIComponent(path)}` };
}

test('600 chosen files are all deleted, and a hidden one is not among them', async () => {
  // One more than is deleted, because a single file is taken out of the selection again.
  const { folder, url } = await withFiles(601);
  writeFileSync(join(folder, 'bleibt.txt'), 'Text');
  const page = await openPage(url);
  // Capitals, although the files are named in lower case: the search must ignore the difference.
  // The file bleibt.txt does not match and is hidden, so "select all" must not include it.
  await page.getByRole('textbox', { name: 'In diesem Ordner suchen' }).fill('BERICHT');
  await page.getByRole('checkbox', { name: 'Alle auswählen' }).click();
  await page.getByText('601 ausgewählt').waitFor();
  // With everything selected, this click removes the first match from the selection: 601 becomes
  // 600.
  await page
    .getByRole('checkbox', { name: /^bericht-\d+\.md auswählen$/ })
    .first()
    .click();
  await page.getByText('600 ausgewählt').waitFor();
  await page.getByRole('button', { name: 'Löschen' }).click();
  const question = page.getByRole('alertdialog', { name: '600 Einträge löschen?' });
  await question.getByRole('button', { name: 'Löschen' }).click();
  await page.getByText('600 Einträge gelöscht').waitFor();
  // The one file left is the one that was deselected, and the hidden file is still there too.
  expect(readdirSync(folder).filter((name) => name.startsWith('bericht'))).toHaveLength(1);
  expect(readdirSync(folder)).toContain('bleibt.txt');

  // The search covers one folder. The memory also knows what agents have delivered elsewhere.
  await page.getByRole('textbox', { name: 'In diesem Ordner suchen' }).fill('Verträge & Co.');
  await page.getByRole('button', { name: 'Im Gedächtnis suchen' }).click();
  const memory = page.getByRole('textbox', { name: 'Gedächtnis durchsuchen' });
  await expect.poll(() => memory.inputValue()).toBe('Verträge & Co.');
});

test('a slow listing never appears under the next folder', async () => {
  const { url } = await withFiles(1);
  const page = await openPage(url);
  await page.getByText('bericht-1.md').waitFor();
  let answer = () => {};
  const held = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds only the listing of the subfolder. The parent folder's listing does not match and is
  // answered at once, so the page can go back while the other request is still open.
  await page.route(/\/api\/files\?path=.*Unterordner/, async (route) => {
    await held;
    await route.continue();
  });
  await page.getByRole('link', { name: 'Unterordner' }).click();
  await page.getByRole('status', { name: 'Ordner wird geladen' }).waitFor();
  await page.goBack();
  await page.getByText('bericht-1.md').waitFor();
  // Starts waiting before the answer is released. The other way round, the response could pass
  // unnoticed.
  const answered = page.waitForResponse(/Unterordner/);
  answer();
  await answered;
  await page.getByRole('button', { name: 'Neu laden' }).click();
  await page.getByText('bericht-1.md').waitFor();
  // This is the text of an empty folder. It would stand here if the late listing of the subfolder
  // had replaced the current one. The count does not wait, so a fresh listing has to be visible
  // first.
  expect(await page.getByText('Leerer Ordner').count()).toBe(0);
});

test('two tasks with the same title can be told apart on a phone', async () => {
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const [ada, ben] = [await hire(daemon, 'Ada'), await hire(daemon, 'Ben')];
  const step = delegateStep(
    'Ben',
    'Preise',
    ownToolStep('report_result', { title: 'Fertig', content: 'Da.' }),
  );
  // The same step twice in one message gives two tasks that differ in their id but not in their
  // title.
  await daemon.api('POST', `/api/chats/${ada.chat.id}/messages`, { text: `${step}\n${step}` });
  const tasks = async () => (await daemon.api<Task[]>('GET', '/api/tasks')).body;
  await expect.poll(async () => (await tasks()).map(({ status }) => status)).toEqual(['done', 'done']);
  const folder = encodeURIComponent(`work/${ben.agent.id}/tasks`);
  const page = await openPage(`${daemon.url}/#/files/${folder}`, { viewport: SIZES.phone });
  for (const { id } of await tasks()) {
    // The name must hold the title, the date with the time, and the id. Both tasks may have the
    // same minute, so the id is what makes each pattern fit one link. A locator that fits two
    // links would make the wait fail.
    await page
      .getByRole('link', { name: new RegExp(`^Preise ?Auftrag · .+, \\d\\d:\\d\\d · ${id}$`) })
      .waitFor();
  }
});

test("a member's browser lists nothing of the owner's work", async () => {
  const { daemon, url } = await withFiles(1);
  const { code } = (await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' })).body;
  const { token } = await daemon.pair(code);
  // The page sends these headers with its requests, so the daemon treats the browser as the
  // member's although it opens the owner's address.
  const headers = { ...FROM_OUTSIDE, authorization: `Bearer ${token}` };
  const page = await openPage(url, { extraHTTPHeaders: headers });
  await page.getByText('Ordner nicht verfügbar').waitFor();
  await page.getByRole('link', { name: 'Dateien', exact: true }).first().click();
  const entries = page.getByRole('list', { name: 'Dateien und Ordner' }).getByRole('listitem');
  // The array has one element, so a second entry in the member's list would fail the test,
  // whatever its name.
  await expect.poll(() => entries.allInnerTexts()).toEqual([expect.stringContaining('Projekte')]);
});
