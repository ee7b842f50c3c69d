/** Views come in chunks of their own, which a bad connection or an update of the daemon can take away. */
import { expect, test } from 'vitest';
import { blankPage } from './support/page.ts';
import { shareDaemon } from './support/shared-daemon.ts';

/**
 * The tests below share this daemon, so agents hired in one are still there in the next.
 */
const norvd = shareDaemon();

test('a view opens although its code failed to load twice', async () => {
  await norvd.hire('Paula');
  const page = await blankPage();
  let failures = 0;
  // Counts attempts, not only failures: numbers 1 and 2 are aborted and number 3 goes through. The
  // poll below therefore expects 3 before the palette is opened.
  await page.route(/assets\/command-palette/, (route) => (++failures > 2 ? route.continue() : route.abort()));
  await page.goto(norvd.url);
  await expect.poll(() => failures).toBe(3);
  await page.keyboard.press('Control+k');
  await page.getByRole('dialog', { name: 'Befehlspalette' }).getByText('Paula', { exact: true }).waitFor();
});

test('a chat shows its messages before the code of other views is requested', async () => {
  const { chat } = await norvd.hire('Mira');
  const page = await blankPage();
  // The wait starts before the navigation and is awaited at the very end, so the request is caught
  // whenever it comes.
  const laterViews = page.waitForRequest(/assets\/later-views/);
  const requested: string[] = [];
  page.on('request', (request) => requested.push(request.url()));
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  // With the messages held back, the chat's text field is already visible, yet no code of other
  // views may have been requested. Releasing them has to set that request off.
  await page.route(/\/messages\?/, async (route) => {
    await released;
    await route.continue();
  });
  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  await page.getByRole('main').getByRole('textbox').waitFor();
  expect(requested.filter((url) => /assets\/(later-views|shared)/.test(url))).toEqual([]);
  release();
  await laterViews;
});

test('a view whose code is gone since an update of the daemon reloads the page and then shows', async () => {
  const page = await blankPage();
  let visits = 0;
  // Matches the page itself, whose address ends in a slash, and the code of the agents view.
  await page.route(/\/$|assets\/agents-screen/, async (route) => {
    const isVisit = route.request().isNavigationRequest();
    if (isVisit) visits += 1;
    // The first visit loads normally, but its request for the view gets HTML, which a browser
    // refuses to run as a module. After the reload visits is 2 and everything passes.
    if (isVisit || visits > 1) return route.continue();
    // The daemon answers a missing file with its page, which names the scripts of the new build.
    const html = '<!doctype html><script type="module" src="/assets/index-new.js"></script>';
    await route.fulfill({ contentType: 'text/html', body: html });
  });
  await page.goto(norvd.url);
  await page.getByRole('navigation', { name: 'Norvd' }).getByRole('link', { name: 'Agenten' }).click();
  await page.getByRole('main').getByRole('heading', { name: 'Agenten' }).waitFor();
  // Exactly one reload: a page that kept reloading would count higher, and one that never did
  // would stay at 1.
  expect(visits).toBe(2);
});
