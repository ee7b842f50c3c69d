/** Read-only links, as people without access open them. */

import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Page, Route } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { writeDataset } from '../../server/src/services/live/datasets/write.ts';
import { createLink, listLinks, revokeLink } from '../../server/src/services/live/share/links.ts';
import { saveLivePage } from '../../server/src/services/live/testing.ts';
import { startWithPeople } from '../fakes/people.ts';
import { hasPrograms } from '../programs.ts';
import { blankPage, openPage } from './support/page.ts';

/** The object that the bridge gives a page, for code that Playwright runs there. */
declare const norv: {
  /**
   * Stays false on a shared link, even while the page receives data.
   */
  connected: boolean;
  theme: string | null;
  /**
   * Names what the reader may change. It is empty for a visitor, although the schema lets a user
   * write the price.
   */
  writable: string[];
  data(name: string): unknown;
  /**
   * This and the two below answer with a promise. For a visitor it is rejected with a message that
   * the page can show.
   */
  set(name: string, value: unknown): Promise<unknown>;
  action(name: string): Promise<unknown>;
  instruct(text: string): Promise<unknown>;
};

/**
 * Shows the latest value as text, so writing 2 turns the page into "Preis 2". The subscription
 * lets this happen without loading the page again.
 */
const BOARD = `<!doctype html><html><head><title>Brett</title></head><body><p></p><script>
norv.subscribe('price', (price) => { document.querySelector('p').textContent = 'Preis ' + price; });
</script>`;

async function startWithLink() {
  const server = await startWithPeople();
  const { engine, url } = server;
  const schema = { datasets: { price: { writable: 'user' } }, actions: { go: { instruction: 'Los' } } };
  const { id } = await saveLivePage(engine, schema, { content: BOARD });
  // The id is kept for revoking the link, while its address is taken from the list of links.
  const linkId = createLink(engine.share, id, '', OWNER_ID);
  return {
    ...server,
    link: listLinks(engine.share, id, url)[0]?.url ?? '',
    id,
    // Writes through the service as an agent would, because the link itself can't change data.
    // Another name can be given for a version that has renamed the dataset.
    write: (value: unknown, name = 'price') =>
      writeDataset(engine.live, id, name, 'set', value, { origin: 'agent', actor: null }),
    // Saving under the same id makes a new version of the page, and the link stays as it is.
    save: (content: string) => saveLivePage(engine, schema, { content, artifactId: id }),
    // Takes effect at the daemon. An open page learns of it when it next asks for data.
    revoke: () => revokeLink(engine.share, id, linkId, OWNER_ID),
  };
}

/**
 * Makes the page request new data now instead of within half a minute, as it does when its tab becomes visible again.
 */
const look = (page: Page) => page.evaluate("document.dispatchEvent(new Event('visibilitychange'))");

const inFrame = (page: Page) => {
  // The first frame is the window itself, so the second is the shared content. It is looked up at
  // each call because a new version can replace it.
  const frame = page.frames()[1];
  if (!frame) throw new Error('The page has no frame');
  return frame;
};

test('an open link follows data and versions, waits for a lost daemon, and ends with its revocation', async () => {
  const { link, write, save, revoke } = await startWithLink();
  // The value is there before anybody opens the link, so a visitor doesn't have to wait for the
  // next change.
  write(1);
  const page = await openPage(link, { colorScheme: 'dark' });
  const content = page.frameLocator('iframe');
  await content.getByText('Preis 1').waitFor();
  await page.getByText('Inhalt von Ada — nicht von Norvd. Gib hier keine Passwörter ein.').waitFor();
  await page.getByText(/^Nur lesen · Stand \d\d\.\d\d\.,? \d\d:\d\d$/).waitFor();
  // The theme of the visitor's browser has to be passed on to the content in the frame.
  await expect.poll(() => inFrame(page).evaluate(() => norv.theme)).toBe('dark');

  write(2);
  await look(page);
  await content.getByText('Preis 2').waitFor();

  // A proxy answers for a daemon that is down.
  await page.route('**/data', (route) => route.fulfill({ status: 502 }));
  await look(page);
  await page.getByText('Nur lesen · keine Verbindung — versuche es weiter').waitFor();
  // From here on the real daemon answers again, and the page must recover without being reloaded.
  await page.unroute('**/data');
  write(3);
  await look(page);
  await content.getByText('Preis 3').waitFor();

  // A phone that has closed the tab restores it in the same way.
  await page.goto('about:blank');
  await page.goBack();
  await content.getByText('Preis 3').waitFor();

  await save(BOARD.replace('<p>', '<h1>Neu</h1><p>'));
  await look(page);
  await content.getByText('Neu').waitFor();
  // The new version also has to get the value that was written before it existed.
  await content.getByText('Preis 3').waitFor();

  revoke();
  await look(page);
  await page.getByText('Diesen Link gibt es nicht (mehr).').waitFor();
  // The content has to be taken away too, not just covered by the message.
  expect([await page.title(), await page.locator('iframe').count()]).toEqual(['Link ungültig', 0]);
});

test('a visitor who uses the page chooses when the new version comes, and reads new data until then', async () => {
  const { engine, id, link, write, save } = await startWithLink();
  // The button changes its own label when it is clicked. This lives in the loaded page alone, so
  // the label tells later whether the frame was loaded again.
  await save(`${BOARD}<button onclick="this.textContent = 'Alle'">Nur offene</button>`);
  const open = async () => {
    const page = await blankPage();
    // The clock must be replaced before the page loads, or the timers of the page would run on
    // real time and couldn't be moved forward.
    await page.clock.install();
    await page.goto(link);
    await page.frameLocator('iframe').getByRole('button', { name: 'Nur offene' }).click();
    return page;
  };
  // Both visitors have used the page. The first will accept the new version, and the second leaves
  // the offer alone.
  const [page, forgotten] = [await open(), await open()];
  // The new version calls the dataset "cost", while the open pages still ask for "price". The
  // rename tells the daemon that both are the same data.
  const schema = { datasets: { cost: { renamedFrom: 'price' } } };
  await saveLivePage(engine, schema, { content: '<h1>Neu</h1>', artifactId: id });
  write(4, 'cost');
  for (const view of [page, forgotten]) {
    await look(view);
    await view.frameLocator('iframe').getByText('Preis 4').waitFor();
    // The label is still the clicked one, so the new value came into the old page without a
    // reload.
    await view.frameLocator('iframe').getByRole('button', { name: 'Alle' }).waitFor();
  }
  await page.getByRole('button', { name: 'Neue Fassung — anzeigen' }).click();
  await page.frameLocator('iframe').getByRole('heading', { name: 'Neu' }).waitFor();

  // This version has neither the price nor its successor, so the old page can't be given new data
  // any more. It keeps its last value and says that it is out of date.
  await saveLivePage(engine, { datasets: { later: {} } }, { content: '<h1>Neuer</h1>', artifactId: id });
  await look(forgotten);
  await forgotten.getByText('Hier ist nicht mehr alles aktuell.').waitFor();
  await forgotten.frameLocator('iframe').getByText('Preis 4').waitFor();
  // Parents look at the page again days later. An added allergen must not stay hidden from them.
  await forgotten.clock.fastForward('01:00:01');
  // The clock has jumped to just over an hour. The newest version now comes in without a click,
  // and the one in between is skipped.
  await forgotten.frameLocator('iframe').getByRole('heading', { name: 'Neuer' }).waitFor();
});

/** A page whose message stands in its bottom right corner. */
const FORM = `<!doctype html><html><head><title>Form</title></head><body><button>Speichern</button>
<p style="position: fixed; right: 8px; bottom: 8px; margin: 0"></p><script>
document.querySelector('button').onclick = () => norv.set('price', 1).catch(({ message }) => {
  document.querySelector('p').textContent = message;
});
</script>`;

// The two widths stand for a phone and a desktop window.
test.each([390, 1280])('at a width of %i px a visitor can read that nothing was saved', async (width) => {
  const { link, save } = await startWithLink();
  await save(FORM);
  const page = await openPage(link, { viewport: { width, height: 844 } });
  await page.frameLocator('iframe').getByRole('button', { name: 'Speichern' }).click();
  const message = page.frameLocator('iframe').getByText('Nur lesen — geteilter Link');
  await message.waitFor();
  // Many pages don't show the message, and only empty their form.
  await page.getByText(/^Nur lesen · .*Deine Eingabe wurde nicht gespeichert$/).waitFor();
  // All boxes are measured from the corner of the main window, including that of the text inside
  // the frame, so they can be compared directly.
  const [frame, badge, text] = await Promise.all([
    page.locator('iframe').boundingBox(),
    page.getByRole('status').boundingBox(),
    message.boundingBox(),
  ]);
  // Of the 844 pixels in height the content must keep more than 700, so the notice may take no
  // more than a narrow strip.
  expect(frame?.height).toBeGreaterThan(700);
  expect(frame?.width).toBe(width);
  // The frame has to end above the notice, not run beneath it. A notice without a box counts as 0
  // and makes this fail.
  expect((frame?.y ?? 0) + (frame?.height ?? 0)).toBeLessThan(badge?.y ?? 0);
  expect((text?.y ?? 0) + (text?.height ?? 0)).toBeLessThan(badge?.y ?? 0);
});

test('a page that changes while it is being opened is loaded anew', async () => {
  const { link, save } = await startWithLink();
  // Starts on an empty page, because the route has to be in place before the link is opened.
  const page = await openPage('about:blank');
  // Save a new version while the page loads, so that its first ticket is outdated.
  const late = async (route: Route) => {
    await save(BOARD.replace('<p>', '<h1>Neu</h1><p>'));
    await route.continue();
  };
  // Applies to the first request alone. If the second attempt also met a new version, it would be
  // outdated again.
  await page.route('**/share-page/*', late, { times: 1 });
  await page.goto(link);
  await page.frameLocator('iframe').getByText('Neu').waitFor();
});

test('a shared page changes nothing, reaches nothing and learns no address', async () => {
  const { link, url } = await startWithLink();
  // The last part of the address is what gives access, so this is what the content must not learn.
  const token = link.split('/').at(-1) ?? '';
  const page = await openPage(link);
  const requests: string[] = [];
  await page.frameLocator('iframe').getByText('Preis').waitFor();
  await page.getByText('Nur lesen').last().waitFor();
  // Starts recording after the page has settled, so the requests that loaded it don't count.
  page.on('response', (response) => requests.push(response.url()));
  const readOnly = 'Nur lesen — geteilter Link';
  // This function runs inside the frame and can't see the variables of the test, so the address is
  // passed in as an argument.
  const seen = await inFrame(page).evaluate(async (address) => {
    // Turns a refusal into its text. A call that went through would give another value and fail
    // the comparison.
    const refusal = ({ message }: Error) => message;
    return {
      refusals: await Promise.all([
        norv.set('price', 9).catch(refusal),
        norv.action('go').catch(refusal),
        norv.instruct('Lösch alles').catch(refusal),
      ]),
      fetched: await fetch(`${address}/api/health`).then(String, () => 'blocked'),
      connected: norv.connected,
      writable: norv.writable,
      addresses: JSON.stringify([
        location.href,
        document.referrer,
        document.baseURI,
        [...(location.ancestorOrigins ?? [])],
        performance.getEntries().map(({ name }) => name),
        document.documentElement.outerHTML,
      ]),
    };
  }, url);
  expect(seen).toMatchObject({
    refusals: [readOnly, readOnly, readOnly],
    ...{ fetched: 'blocked', connected: false, writable: [] },
  });
  // All the places where a page could read an address are joined into one text, so one search
  // covers them.
  expect(seen.addresses).not.toContain(token);

  // The content now tries to leave for the daemon's API by itself. The frame must end on the
  // browser's error page instead.
  await inFrame(page).evaluate((address) => {
    location.href = `${address}/api/state`;
  }, url);
  await expect.poll(() => inFrame(page).url()).toContain('chrome-error');
  // The regular requests for data go on meanwhile and are left out. Nothing else may have been
  // answered.
  expect(requests.filter((address) => !address.endsWith('/data'))).toEqual([]);
});

// Each pair is an addition to the test's name and the style it tries. The styles hide lines on the
// screen in different ways, by width, by a scrolling region or by pushing the list down.
test.runIf(hasPrograms('pdftotext')).each([
  ['', ''],
  [' that are wider than the window', 'li { width: 1500px; text-align: right }'],
  [
    ' in a region that scrolls sideways',
    'body { max-width: 900px; margin: auto } ol { overflow-x: auto } li { width: 1500px; text-align: right }',
  ],
  [' that scrolls by itself', 'ol { height: 90vh; overflow: auto }'],
  [' with a small list', 'ol { max-height: 9rem; overflow: auto }'],
  [' below a heading that fills the screen', 'h1 { min-height: 90vh }'],
])('a page of 200 lines%s is printed whole', async (_, style) => {
  const { link, save } = await startWithLink();
  // Each line ends in a word of its own, so a line that is cut at the right edge isn't counted.
  // With the closing "Fertig" there are 201 different texts.
  const lines = Array.from({ length: 200 }, (_, index) => `<li>Zeile ${index + 1} Ende</li>`).join('');
  const head = `<head><title>Liste</title><style>${style}</style></head>`;
  await save(`<!doctype html><html>${head}<body><h1>Liste</h1><ol>${lines}</ol><p>Fertig</p>`);
  const page = await openPage(link);
  // The outer page has to have finished measuring the content, since the printed height depends on
  // it.
  await page.locator('html[data-sized]').waitFor();
  // Stands in for the print dialog and leaves a mark in the title. The keys are pressed in the
  // window, so the mark shows that the command has reached the frame.
  await inFrame(page).evaluate('window.print = () => { document.title = "gedruckt"; }');
  await page.keyboard.press('Control+p');
  await expect.poll(() => inFrame(page).title()).toBe('gedruckt');

  // The browser's menu prints the window with the frame. A line at the edge of a sheet is printed on both sheets.
  expect(await printedLines(page)).toBe(201);
});

test.runIf(hasPrograms('pdftotext'))(
  'a tab of its own prints a list that scrolls by itself whole',
  async () => {
    const { url, id, save } = await startWithLink();
    const lines = Array.from({ length: 200 }, (_, index) => `<li>Zeile ${index + 1} Ende</li>`).join('');
    await save(`<!doctype html><html><head><title>Liste</title></head><body>
    <ol style="height: 90vh; overflow: auto">${lines}</ol><p>Fertig</p>`);
    // Here the content is the whole tab and no outer page helps with its size. Again 200 lines and
    // "Fertig" have to appear.
    expect(await printedLines(await openPage(`${url}/api/artifacts/${id}/raw`))).toBe(201);
  },
);

test.runIf(hasPrograms('pdftotext'))(
  'a written list that is wider than the paper is printed with all columns',
  async () => {
    const { engine, url } = await startWithPeople();
    const { agent, chat } = testAgent(engine.store);
    // Builds a row of nine cells, eight equal ones and the last. The last cell can differ, which
    // marks the column that is cut first.
    const row = (cell: string, last = cell) => `|${`${cell}|`.repeat(8)}${last}|`;
    // The fixed spaces keep the cells from wrapping, so the table really is wider than the sheet.
    // The text that is counted stands in the last column.
    const lines = [1, 2, 3].map((line) => row('Platte&nbsp;19&nbsp;mm', `Zeile&nbsp;${line}&nbsp;Ende`));
    const content = [row('Teil'), row('-'), ...lines].join('\n');
    const input = { title: 'Zuschnitt', content };
    const { artifact } = await engine.artifacts.save(agent.id, { chatId: chat.id, taskId: null }, input);
    // Three rows are written and there is no closing line, so three is the full count.
    expect(await printedLines(await openPage(`${url}/api/artifacts/${artifact.id}/raw`))).toBe(3);
  },
);

async function printedLines(page: Page): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'norv-print-'));
  // Registered as soon as the folder exists, so it is removed even if printing or reading fails.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'seite.pdf');
  await page.pdf({ path, preferCSSPageSize: true });
  // The layout option keeps the words of a printed line together, and the dash sends the text to
  // the output instead of a file.
  const text = execFileSync('pdftotext', ['-layout', path, '-'], { encoding: 'utf8' });
  // The set counts a line once even if it is printed on two sheets. If nothing matches, the result
  // is null, which makes an empty set and the number 0.
  return new Set(text.match(/Zeile \d+ Ende|Fertig/g)).size;
}

test('a page in dark colours is printed in light ones', async () => {
  const { link } = await startWithLink();
  const page = await openPage(link, { colorScheme: 'dark' });
  await page.frameLocator('iframe').locator('html[data-theme=dark]').waitFor();
  await inFrame(page).evaluate(() => {
    // Reads the colour at the moment of printing. Once the PDF is done the page is dark again, so
    // the value is kept in the title.
    window.addEventListener('beforeprint', () => {
      document.title = getComputedStyle(document.body).color;
    });
  });
  await page.pdf();
  expect(await inFrame(page).title()).toBe('rgb(0, 0, 0)');
  // The light colours are for the paper alone, and the screen has to return to the dark theme.
  await page.frameLocator('iframe').locator('html[data-theme=dark]').waitFor();
});
