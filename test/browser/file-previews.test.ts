/*
 * Checks how the result files of a finished task are shown, from plain text and pictures to
 * tables, huge logs and PDFs. A scripted agent first creates the files through a real task. The
 * tests then overwrite some of them directly in the task's folder and open them through their
 * links, closing the dialog before the next file. The last test has no task at all and watches the
 * requests of a visit without a PDF.
 */
import { truncate, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Task } from '@norv/shared/records/task';
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { hire } from '../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';

/**
 * A minimal PDF written by hand. Both pages inherit their size from the parent node, and there is
 * no cross-reference table, so a reader has to find the objects by scanning the text.
 */
const TWO_PAGES = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 300]>>endobj
3 0 obj<</Type/Page/Parent 2 0 R>>endobj
4 0 obj<</Type/Page/Parent 2 0 R>>endobj
trailer<</Root 1 0 R>>
%%EOF`;

/** The daemon attaches the first ten files of a result. */
const ATTACHED = [
  ['angebot.pdf', TWO_PAGES],
  ['notiz.txt', 'Notiz'],
  ...Array.from({ length: 8 }, (_, index) => [`notiz-${index + 2}.txt`, 'Notiz']),
];
/** The further files stay links into the task's folder. */
const LINKED = ['bericht.txt', 'bild.png', 'umsatz.csv', 'server.log', 'handbuch.pdf', 'kaputt.pdf'];
/**
 * The order matters: two named files and the eight from notiz-2.txt to notiz-9.txt fill the ten
 * places, so the linked ones come after them. The linked files all begin with the same plain text,
 * even those named as pictures or PDFs. A test overwrites the ones it needs in another form, and
 * kaputt.pdf stays text.
 */
const FILES = [...ATTACHED, ...LINKED.map((name) => [name, 'Erste Fassung'])];

/** A finished task with these result files, and the folder in which they lie. */
async function withResult() {
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const [ada, ben] = [await hire(daemon, 'Ada'), await hire(daemon, 'Ben')];
  // The script for the second agent: one write step per file, and the report last, so that every
  // file exists when it is reported. The first agent gets this whole script inside its delegation
  // step.
  const brief = [
    ...FILES.map(([name, content]) => toolStep('Write', { file_path: name, content })),
    ownToolStep('report_result', { title: 'Bericht', content: 'Da.', files: FILES.map(([name]) => name) }),
  ].join('\n');
  const order = delegateStep('Ben', 'Bericht', brief);
  await daemon.api('POST', `/api/chats/${ada.chat.id}/messages`, { text: order });
  // The task does not exist yet when the message has been posted, so this repeats the request
  // until a finished one is found, and returns it.
  const task = await vi.waitUntil(
    async () => (await daemon.api<Task[]>('GET', '/api/tasks')).body.find(({ status }) => status === 'done'),
    { timeout: 60_000 },
  );
  const folder = join(daemon.dataDir, 'work', ben.agent.id, 'tasks', task.id);
  return { folder, url: `${daemon.url}/#/tasks/${task.id}` };
}

async function openFile(page: Page, name: string) {
  await page.getByRole('link', { name, exact: true }).click();
  return page.getByRole('dialog');
}

async function close(page: Page): Promise<void> {
  await page.keyboard.press('Escape');
  // Waiting matters because the next file opens in a dialog with the same role. Without it, a
  // check could still find the old content.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

test('result files open in the page: rewritten ones anew, and large ones in part', async () => {
  const { folder, url } = await withResult();
  const page = await openPage(url);
  const panel = page.getByRole('dialog');
  await page.getByRole('link', { name: 'notiz.txt' }).waitFor();

  await openFile(page, 'bericht.txt');
  await panel.getByText('Erste Fassung').waitFor();
  await close(page);
  await writeFile(join(folder, 'bericht.txt'), 'Zweite Fassung');
  await openFile(page, 'bericht.txt');
  await panel.getByText('Zweite Fassung').waitFor();
  await close(page);

  const widths: number[] = [];
  for (const width of [300, 500]) {
    // The clip decides the width of the picture file. A browser that showed the earlier picture
    // again would still report 300 in the second round, where 500 is expected.
    await writeFile(
      join(folder, 'bild.png'),
      await page.screenshot({ clip: { x: 0, y: 0, width, height: 100 } }),
    );
    await openFile(page, 'bild.png');
    const picture = panel.getByRole('img', { name: 'bild.png' });
    await expect
      .poll(() => picture.evaluate((image) => (image as HTMLImageElement).naturalWidth))
      .toBe(width);
    widths.push(width);
    await close(page);
  }

  const rows = ['Kunde;Umsatz', 'Müller;12.500 €', 'Weber;1.234 €', 'Özil;999 €'].join('\r\n');
  // In Windows-1252 the euro sign is the byte 0x80. The latin1 encoding writes the character
  // U+0080 as just this byte, and the umlauts are the same in both, so the file looks like an
  // export from an older Windows program.
  await writeFile(join(folder, 'umsatz.csv'), Buffer.from(rows.replaceAll('€', '\x80'), 'latin1'));
  await openFile(page, 'umsatz.csv');
  await panel.getByRole('columnheader', { name: 'Umsatz' }).getByRole('button').click();
  // Sorted by value: 999, 1234, 12500. Sorted as text, 999 would come last, and with the point
  // read as a decimal sign, 1.234 would come first.
  await expect
    .poll(() => panel.locator('tbody td').allInnerTexts())
    .toEqual(['Özil', '999 €', 'Weber', '1.234 €', 'Müller', '12.500 €']);
  await close(page);

  await writeFile(join(folder, 'server.log'), 'Anfrage bearbeitet\n'.repeat(1_500_000));
  // The text takes 1,500,000 × 19 bytes, or 28.5 MB. Truncating to a larger size extends the file
  // with zero bytes up to 1 GB, without writing them from here.
  await truncate(join(folder, 'server.log'), 1_000_000_000);
  await openFile(page, 'server.log');
  // The note has no number because the page has stopped reading long before the end.
  await panel.getByText('… weitere Zeilen — zum Lesen herunterladen.').waitFor({ state: 'attached' });
});

test('a PDF shows its first page in the chat; one of 500 pages keeps few of them drawn, and its text can be copied', async () => {
  const { folder, url } = await withResult();
  const printer = await blankPage();
  // Each heading ends its page, so chapter 500 stands on page 500.
  const pages = Array.from(
    { length: 500 },
    (_, index) => `<h1 style="break-after:page">Kapitel ${index + 1}</h1>`,
  );
  await printer.setContent(pages.join(''));
  await writeFile(join(folder, 'handbuch.pdf'), await printer.pdf());

  const page = await openPage(url);
  await page.getByText(/^PDF · 2 Seiten · /).waitFor();
  await page.locator('img[src^="data:image/png"]').waitFor();
  await openFile(page, 'handbuch.pdf');
  const view = page.getByRole('region', { name: 'Seiten des PDFs' });
  const canvases = view.locator('canvas');
  await canvases.first().waitFor();
  // Jumps to the end in one step, so the pages between are never scrolled through slowly.
  await view.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  await page.getByText('Seite 500 / 500').waitFor();
  const last = view.locator('[data-page="500"]');
  await last.locator('canvas').waitFor();
  // A canvas has no inner text. The chapter's name can only come from real text on the page, which
  // is what makes copying possible.
  expect(await last.innerText()).toContain('Kapitel 500');
  const widthOf = () => last.locator('canvas').evaluate((canvas) => (canvas as HTMLCanvasElement).width);
  const before = await widthOf();
  await page.setViewportSize({ width: 900, height: 900 });
  // The canvas is drawn again at the new size some time after the resize, so its width is polled.
  // It must shrink in the narrow window and return to exactly the old value in the wide one.
  await expect.poll(widthOf).toBeLessThan(before);
  expect(await canvases.count()).toBeLessThanOrEqual(12);
  // Resizing must keep the page that is being read in view. Otherwise it would have no canvas.
  await page.setViewportSize({ width: 1440, height: 900 });
  await expect.poll(widthOf).toBe(before);
  await close(page);

  // This file still has its first content, which is plain text.
  await openFile(page, 'kaputt.pdf');
  await page.getByText('Die Datei ist kein gültiges PDF.').waitFor();
});

test('a visit that meets no PDF loads nothing of the renderer', async () => {
  const daemon = await startWithPage();
  const page = await blankPage();
  const requested: string[] = [];
  // Listens before the first navigation, so that no early request is missed.
  page.on('request', (request) => requested.push(request.url()));
  await page.goto(`${daemon.url}/#/files`);
  await page.getByText('Projekte', { exact: true }).first().waitFor();
  // The page loads the code of its other screens after the first one. Wait for that.
  await expect.poll(() => requested.some((address) => address.includes('memory-screen'))).toBe(true);
  // The request seen above only proves that the later loading has begun. The list is complete once
  // the network is quiet.
  await page.waitForLoadState('networkidle');
  // The renderer's files begin with "pdf". Hashes at the end of other names may contain it too.
  expect(requested.filter((address) => address.includes('/pdf'))).toEqual([]);
});
