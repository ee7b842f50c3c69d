/** Artifacts on the built daemon: the panel, the menus, the gallery and the kiosk. */

import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import type { Agent } from '@norv/shared/records/agent';
import type { Artifact } from '@norv/shared/records/artifact';
import type { Chat } from '@norv/shared/records/chat';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { openPage, startWithPage } from './support/page.ts';

/**
 * Input for one step of the artifact tool. A title that an agent has already used adds a version
 * instead of a second artifact: three pages titled "Umsatz" end as one artifact at version 3.
 * `live` and `schema` go together in these tests, for pages that hold datasets.
 */
interface SavedPage {
  title: string;
  content: string;
  live?: boolean;
  schema?: object;
  artifactId?: string;
}

const page = (body: string) =>
  `<!doctype html><html lang="de"><title>Seite</title><body>${body}</body></html>`;

/** Lets the stand-in for the command line save a page. */
const saveStep = (input: SavedPage) => ownToolStep('artifact', input);

/** A daemon with an agent that saves pages with its own tool. */
async function startScene() {
  const daemon = await startWithPage({ env: WITH_COMMAND_LINE });
  const values = { name: 'Ada', role: 'Baut Seiten', level: 'L1' };
  const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
    .body;
  // Joins all pages into one message, so that the agent saves them in order within a single turn.
  // It awaits only the POST and not the saving itself. Callers therefore poll `artifacts()` or
  // wait for something on the screen before they rely on a version.
  const save = async (...pages: SavedPage[]) => {
    await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: pages.map(saveStep).join('\n') });
  };
  const artifacts = async () => (await daemon.api<Artifact[]>('GET', '/api/artifacts')).body;
  return { daemon, agent, chat, save, artifacts };
}

/** Starts a proxy to the daemon. The test can cut its connections while the daemon keeps running. */
async function startCuttableProxy(daemonUrl: string) {
  // Read anew for each incoming connection. `restore` can thus point the same proxy address at
  // another daemon, and a page that is already open keeps its origin.
  let target = new URL(daemonUrl);
  const sockets = new Set<Socket>();
  let isCut = false;
  const server = createServer((client) => {
    const daemon = connect(Number(target.port), target.hostname);
    for (const [from, to] of [
      [client, daemon],
      [daemon, client],
    ] as const) {
      // Both ends of a connection are in the set, and each one's close destroys the other, so no
      // half of a pair stays open. The empty error listener is needed because Node throws when a
      // socket emits an error that nobody listens for. The close event follows the error and does
      // the cleanup.
      sockets.add(from);
      from.on('error', () => {});
      from.on('close', () => {
        sockets.delete(from);
        to.destroy();
      });
      from.pipe(to);
    }
    // While the proxy is cut, it still accepts connections but drops them at once. This comes
    // after the listeners are attached, so that closing the client also closes the socket that was
    // just opened to the daemon.
    if (isCut) client.destroy();
  });
  // Port 0 lets the system pick a free port, which `address()` knows only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    // Closing the server only stops new connections, so the open ones are destroyed first.
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    cut() {
      // The flag turns away the connections to come, and the loop ends those that exist. Both are
      // needed, because a page that loses its connection may open a new one right away.
      isCut = true;
      for (const socket of sockets) socket.destroy();
    },
    // The default is evaluated at each call. Without an argument the proxy returns to its latest
    // target, which after `restore(next.url)` is the second daemon and no longer `daemonUrl`.
    // Nothing is reconnected from here: the page has to try again by itself.
    restore(url = target.href) {
      target = new URL(url);
      isCut = false;
    },
  };
}

/**
 * Looks only inside the dialog, because the cards in the chat show their thumbnails in iframes
 * too.
 */
const frameOf = (view: Page) => view.getByRole('dialog').frameLocator('iframe');

test('the panel shows, copies and downloads each version, and keeps the page while its artifact changes', async () => {
  const { daemon, chat, save, artifacts } = await startScene();
  // The heading tells the versions apart, and the input holds text that would be lost if the frame
  // were loaded again.
  const version = (word: string) => page(`<h1>${word}</h1><input aria-label="Notiz">`);
  await save(...['Eins', 'Zwei', 'Drei'].map((word) => ({ title: 'Umsatz', content: version(word) })));
  await expect.poll(async () => (await artifacts())[0]?.version).toBe(3);
  const id = (await artifacts())[0]?.id;
  const view = await openPage(`${daemon.url}/#/chats/${chat.id}`, {
    permissions: ['clipboard-read', 'clipboard-write'],
  });
  // Each save leaves a card in the chat, and the first one belongs to version 1. Opening it must
  // therefore show "Eins", although version 3 is the latest by now.
  const card = view.locator('[data-card]').first();
  const open = card.getByRole('button', { name: 'Öffnen', exact: true });
  await open.click();
  await frameOf(view).getByText('Eins').waitFor();

  const panel = view.getByRole('dialog');
  await panel.getByRole('combobox', { name: 'Fassung' }).click();
  await view.getByRole('option', { name: /^v3 · \d+:\d+/ }).click();
  await frameOf(view).getByText('Drei').waitFor();
  const choose = async (name: string) => {
    await panel.getByRole('button', { name: 'Mehr' }).click();
    await view.getByRole('menuitem', { name }).click();
  };
  // The wait starts before the click, so that the download can't begin unnoticed. It is awaited
  // further down, once the file is compared with what the daemon serves for v3. The clipboard, in
  // contrast, must hold the page exactly as the agent wrote it.
  const download = view.waitForEvent('download');
  await choose('Herunterladen');
  const served = await daemon.api<string>('GET', `/api/artifacts/${id}/raw?v=3&download`);
  expect(readFileSync(await (await download).path(), 'utf8')).toBe(served.body);
  expect(served.body).toContain('Drei');
  await choose('Inhalt kopieren');
  await view.getByText('Kopiert').waitFor();
  expect(await view.evaluate(() => navigator.clipboard.readText())).toBe(version('Drei'));
  await choose('Quelltext anzeigen');
  await panel.getByText('<h1>Drei</h1>').waitFor();
  await choose('Vorschau anzeigen');

  // The typed text exists only in the document inside the frame. If widening the panel or renaming
  // the artifact replaced or reloaded the iframe, the input would be empty again.
  const note = frameOf(view).getByLabel('Notiz');
  await note.fill('halb getippt');
  await panel.getByRole('button', { name: 'Ganze Breite' }).click();
  await daemon.api('PATCH', `/api/artifacts/${id}`, { title: 'Umsatz 2026' });
  await panel.getByRole('heading', { name: 'Umsatz 2026' }).waitFor();
  expect(await note.inputValue()).toBe('halb getippt');

  await panel.getByRole('button', { name: 'Schließen' }).click();
  await panel.waitFor({ state: 'detached' });
  // Closing the panel has to give the focus back to the very button that opened it, so the element
  // itself is compared and not its label.
  expect(await open.evaluate((button) => button === document.activeElement)).toBe(true);
});

test('what one window changes in an artifact shows in the card, panel, sidebar and gallery of another', async () => {
  const { daemon, chat, save, artifacts } = await startScene();
  await save({
    title: 'Brett',
    content: page('<h1>Karten</h1>'),
    live: true,
    schema: {
      datasets: { cards: {} },
      triggers: { news: { label: 'Morgenbericht', when: { schedule: 'täglich 07:00' }, instruction: 'x' } },
    },
  });
  await expect.poll(async () => (await artifacts()).length).toBe(1);
  // Three windows on one daemon. `acting` renames, ends live, invites and deletes. `watched` has
  // the chat with the panel open and only switches the page live again. `gallery` is never touched
  // after it opens, so whatever changes there was pushed by the daemon or fetched by the page
  // itself.
  const [watched, gallery, acting] = [
    await openPage(`${daemon.url}/#/chats/${chat.id}`),
    await openPage(`${daemon.url}/#/artifacts`),
    await openPage(`${daemon.url}/#/artifacts`),
  ];
  // The sidebar may be hidden from the accessibility tree while the panel is open. `includeHidden`
  // finds it all the same, and the waits on its entries ask for `attached` or `detached` instead
  // of visible.
  const sidebar = watched.getByRole('navigation', { name: 'Norvd', includeHidden: true });
  const card = watched.locator('[data-card]');
  const panel = watched.getByRole('dialog');
  await card.getByRole('button', { name: 'Öffnen', exact: true }).click();
  await frameOf(watched).getByText('Karten').waitFor();
  // Takes the artifact's present title, since the name of the menu button contains it: "Brett"
  // before the renaming, "Redaktionsplan" after it. The search stays within `main`, because the
  // sidebar has a menu button of the same name.
  const choose = async (title: string, name: string) => {
    await acting
      .getByRole('main')
      .getByRole('button', { name: `Menü für ${title}` })
      .click();
    await acting.getByRole('menuitem', { name }).click();
  };

  await choose('Brett', 'Umbenennen');
  await acting.getByLabel('Name des Artefakts').fill('Redaktionsplan');
  await acting.keyboard.press('Enter');
  await panel.getByRole('heading', { name: 'Redaktionsplan' }).waitFor();
  await card.getByText('Redaktionsplan').waitFor();
  await sidebar.getByText('Redaktionsplan').waitFor({ state: 'attached' });
  await gallery.getByRole('main').getByText('Redaktionsplan').waitFor();

  // A locator is resolved at each use, so this one serves both the question about ending live and
  // the later one about deleting.
  const question = acting.getByRole('alertdialog');
  await choose('Redaktionsplan', 'Live beenden');
  await question.getByText('Der Trigger „Morgenbericht“ weckt niemanden, bis').waitFor();
  await question.getByRole('button', { name: 'Live beenden' }).click();
  // Ending live has to reach four places: the badge on the card, the entry in the sidebar, the
  // data note in the gallery and the panel, which offers the way back. Switching it on again must
  // then restore the badge and the note.
  await card.getByText('Live', { exact: true }).waitFor({ state: 'detached' });
  await sidebar.getByText('Redaktionsplan').waitFor({ state: 'detached' });
  await gallery.getByRole('main').getByTitle('noch keine Daten').waitFor({ state: 'detached' });
  await panel.getByText('Die Einträge sind noch da.').waitFor();
  await panel.getByRole('button', { name: 'Wieder live schalten' }).click();
  await card.getByText('Live', { exact: true }).waitFor();
  await gallery.getByRole('main').getByTitle('noch keine Daten').waitFor();

  await choose('Redaktionsplan', 'Mitwirkende…');
  await acting.getByRole('listitem').filter({ hasText: 'Ada' }).getByText('Pfleger').waitFor();
  await acting.getByRole('combobox', { name: 'Agent dazuholen' }).click();
  await acting.getByRole('option', { name: 'CEO' }).click();
  await acting.getByRole('button', { name: 'Hinzufügen' }).click();
  await acting.getByRole('listitem').filter({ hasText: 'CEO' }).getByText('eingeladen').waitFor();
  await acting.getByRole('button', { name: 'Fertig' }).click();

  await choose('Redaktionsplan', 'Löschen');
  await question.getByText('Der Trigger „Morgenbericht“ weckt dann niemanden mehr.').waitFor();
  await question.getByRole('button', { name: 'Löschen' }).click();
  await panel.waitFor({ state: 'detached' });
  await card.getByText('gelöscht', { exact: true }).waitFor();
  await gallery.getByText('Noch keine Artefakte').waitFor();
});

test('"Ändern lassen…" leaves the focus in the instruction line, and closing the panel returns it', async () => {
  const { daemon, chat, save, artifacts } = await startScene();
  // The page grabs the focus when it loads and marks its body afterwards. Waiting for `.focused`
  // ensures that this attempt is over before the test looks at where the focus is. Without the
  // mark, the check could pass before the page had even tried.
  await save({
    title: 'Brett',
    content: page(`<input><script>onload = () => {
      document.querySelector('input').focus();
      document.body.className = 'focused';
    }</script>`),
    live: true,
    schema: { datasets: { cards: {} } },
  });
  await expect.poll(async () => (await artifacts()).length).toBe(1);
  const view = await openPage(`${daemon.url}/#/chats/${chat.id}`);
  // Falls back to the tag name for elements without a label, so a focus that was lost to the page
  // reads as "IFRAME" in a failure.
  const focused = () =>
    view.evaluate(
      () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.tagName,
    );
  // The same menu item is reached from the card, the sidebar and the gallery. The third locator
  // matches only after the loop has followed the link "Alle Artefakte", which works because
  // locators are not resolved before their use.
  const places = [
    { button: view.locator('[data-card]').getByRole('button', { name: 'Mehr' }), label: 'Mehr' },
    {
      button: view.getByRole('navigation').getByRole('button', { name: 'Menü für Brett' }),
      label: 'Menü für Brett',
    },
    {
      button: view.getByRole('main').getByRole('button', { name: 'Menü für Brett' }),
      label: 'Menü für Brett',
    },
  ];
  for (const [index, { button, label }] of places.entries()) {
    if (index === 2) await view.getByRole('link', { name: 'Alle Artefakte' }).click();
    await button.focus();
    await view.keyboard.press('Enter');
    await view.getByRole('menuitem', { name: 'Ändern lassen…' }).click();
    await frameOf(view).locator('.focused').waitFor();
    await expect.poll(focused).toBe('Ada anweisen');
    await view.keyboard.press('Escape');
    await view.getByRole('dialog').waitFor({ state: 'detached' });
    await expect.poll(focused).toBe(label);
  }
});

test('a kiosk shows a version that was saved while it was cut off, also after a restart of the daemon', async () => {
  const { daemon, chat, save, artifacts } = await startScene();
  await save({ title: 'Tafel', content: page('<h1>Eins</h1>') });
  await expect.poll(async () => (await artifacts())[0]?.version).toBe(1);
  const id = (await artifacts())[0]?.id;
  const proxy = await startCuttableProxy(daemon.url);
  // Only the browser goes through the proxy. `save` and `artifacts` talk to the daemon directly
  // and keep working while the kiosk is cut off.
  const view = await openPage(`${proxy.url}/#/chats/${chat.id}`);
  await view.locator('[data-card]').getByRole('button', { name: 'Öffnen', exact: true }).click();
  await view.getByRole('button', { name: /^Kiosk/ }).click();
  await view.getByText('Wer den Kiosk oben rechts verlässt, sieht deine Chats.').waitFor();
  const shown = view.frameLocator('iframe');
  await shown.getByText('Eins').waitFor();
  proxy.cut();
  await save({ title: 'Tafel', content: page('<h1>Zwei</h1>') });
  await expect.poll(async () => (await artifacts())[0]?.version).toBe(2);
  // Version 2 is stored by now, so seeing "Eins" proves that the cut holds. Otherwise "Zwei" after
  // `restore` would say nothing about catching up.
  expect(await shown.getByText('Eins').count()).toBe(1);
  proxy.restore();
  await shown.getByText('Zwei').waitFor();

  proxy.cut();
  await daemon.kill();
  // The new daemon takes over the data folder, so the ids of the chat and the artifact stay valid,
  // but its address is its own. `save` and `artifacts` are bound to the first daemon, hence the
  // direct calls to `next`.
  const next = await startWithPage({ dataDir: daemon.dataDir, env: WITH_COMMAND_LINE });
  await next.api('POST', `/api/chats/${chat.id}/messages`, {
    text: saveStep({ title: 'Tafel', content: page('<h1>Drei</h1>') }),
  });
  await expect
    .poll(async () => (await next.api<Artifact[]>('GET', '/api/artifacts')).body[0]?.version)
    .toBe(3);
  proxy.restore(next.url);
  await shown.getByText('Drei').waitFor();

  proxy.cut();
  await next.api('DELETE', `/api/artifacts/${id}`);
  proxy.restore();
  await view.getByText('Dieses Artefakt wurde gelöscht').waitFor();
});

test('a thumbnail gets neither the keyboard nor a dialog', async () => {
  const { daemon, chat, save } = await startScene();
  const view = await openPage(`${daemon.url}/#/chats/${chat.id}`);
  const dialogs: string[] = [];
  // Once a listener is attached, Playwright leaves each dialog to it, and an unanswered one would
  // block the page. The message is recorded first, so that the test can assert that none came.
  view.on('dialog', (dialog) => {
    dialogs.push(dialog.message());
    void dialog.dismiss();
  });
  const greedy = `<input><script>
    alert('Hallo');
    const field = document.querySelector('input');
    field.focus();
    addEventListener('load', () => setTimeout(() => field.focus(), 100));
  </script>`;
  const composer = view.getByRole('textbox', { name: /Ada/ });
  await composer.click();
  await save({ title: 'Gierig', content: page(greedy) });
  const sentence = 'Der Satz bleibt ganz, auch wenn eine Seite die Tasten haben will. ';
  const frame = view.locator('[data-card] iframe');
  let typed = '';
  // Typing has to go on until the thumbnail is there, and for at least 400 characters. A sentence
  // has 66, so the loop runs seven times or more (462 characters), which spreads the keys over the
  // page's attempts to take the focus. A stolen key would be missing from the composer.
  while ((await frame.count()) === 0 || typed.length < 400) {
    await view.keyboard.type(sentence, { delay: 5 });
    typed += sentence;
  }
  expect(await composer.inputValue()).toBe(typed);
  expect(await view.frameLocator('[data-card] iframe').locator('input').inputValue()).toBe('');
  expect(dialogs).toEqual([]);
});

test('the thumbnail of a live page follows its data', async () => {
  const { daemon, chat, save, artifacts } = await startScene();
  const view = await openPage(`${daemon.url}/#/chats/${chat.id}`);
  const content = page(`<p></p><script>
    norv.subscribe('stock', (stock) => { document.querySelector('p').textContent = 'Bestand: ' + stock; });
  </script>`);
  await save({ title: 'Lager', content, live: true, schema: { datasets: { stock: { writable: 'user' } } } });
  const thumbnail = view.frameLocator('[data-card] iframe');
  // "null" shows that the page has subscribed while the dataset is still empty. Only then is the
  // value written, so "Bestand: 12" has to come from an update of the running thumbnail.
  await thumbnail.getByText('Bestand: null').waitFor();
  const [{ id } = { id: '' }] = await artifacts();
  await daemon.api('PUT', `/api/artifacts/${id}/data/stock`, { value: 12 });
  await thumbnail.getByText('Bestand: 12').waitFor();
});

test('thumbnails that keep taking the focus are removed, also when they take it from each other', async () => {
  const { daemon, chat, save } = await startScene();
  const view = await openPage(`${daemon.url}/#/chats/${chat.id}`);
  const composer = view.getByRole('textbox', { name: /Ada/ });
  await composer.click();
  const greedy = page('<input autofocus><script>setInterval(() => focus(), 30)</script>');
  // In alphabetical order, because the recorded arrivals are sorted before they are compared with
  // this list.
  const titles = ['Gierig', 'Neidisch'];
  // Record frames in the page, because a frame may be removed before a locator finds it.
  const arrivals = await view.evaluateHandle(() => {
    // The handle refers to this array in the page, so each `jsonValue()` reads what has been added
    // since. The observer has to run before the pages are saved.
    const arrived: string[] = [];
    const note = () => {
      for (const { title } of document.querySelectorAll<HTMLIFrameElement>('[data-card] iframe')) {
        if (!arrived.includes(title)) arrived.push(title);
      }
    };
    new MutationObserver(note).observe(document, { childList: true, subtree: true });
    return arrived;
  });
  await save(...titles.map((title) => ({ title, content: greedy })));
  await expect.poll(async () => (await arrivals.jsonValue()).toSorted()).toEqual(titles);
  // Zero frames would also be true before the first one arrives. The poll for both titles above
  // gives this its meaning: they were there and have been removed.
  await expect.poll(() => view.locator('[data-card] iframe').count()).toBe(0);
  await expect.poll(() => composer.evaluate((field) => field === document.activeElement)).toBe(true);
  await view.keyboard.type('Der Satz bleibt ganz.');
  expect(await composer.inputValue()).toBe('Der Satz bleibt ganz.');
});

test('"Mehr laden" skips no artifact when new data move one to the front of the list', async () => {
  const { daemon, save, artifacts } = await startScene();
  const schema = { datasets: { cards: {} } };
  const titles = Array.from({ length: 26 }, (_, index) => `Tafel ${index}`);
  await save(...titles.map((title) => ({ title, content: page(title), live: true, schema })));
  await expect.poll(async () => (await artifacts()).length).toBe(26);
  const view = await openPage(`${daemon.url}/#/artifacts`);
  const cards = view.getByRole('list', { name: 'Artefakte' }).getByRole('listitem');
  await expect.poll(() => cards.count()).toBe(24);
  // The gallery shows positions 0 to 23 of 26, and writing data moves the artifact at position 25
  // to the front. A next page that simply began at position 24 would bring the former 23 and 24
  // and miss the moved one. The title is matched exactly, because "Tafel 1" is also part of "Tafel
  // 10".
  const last = (await artifacts()).at(-1);
  await daemon.api('PUT', `/api/artifacts/${last?.id}/data/cards`, { value: 1 });
  await view.getByRole('button', { name: 'Mehr laden' }).click();
  await cards.getByText(last?.title ?? '', { exact: true }).waitFor();
});

test('at most twelve thumbnails run, and "Mehr laden" reaches each artifact once after some are deleted', async () => {
  const { daemon, chat, save, artifacts } = await startScene();
  const number = (title: string, index: number) => ({ title, content: page(`<h1>${index}</h1>`) });
  await save(...Array.from({ length: 200 }, (_, index) => number(`Seite ${index}`, index)));
  await expect.poll(async () => (await artifacts()).length).toBe(200);
  // Sixty more versions of one page fill the chat with cards without adding to the gallery. With
  // the first save that makes version 61, and the newest artifact stands first in the list.
  await save(...Array.from({ length: 60 }, (_, index) => number('Seite 0', 300 + index)));
  await expect.poll(async () => (await artifacts())[0]?.version).toBe(61);

  /** Scrolls through a screen and returns the largest number of frames that were in the page at once. */
  const scroll = (view: Page, direction: 1 | -1) =>
    view.evaluate(async (step) => {
      const main = document.querySelector('main') ?? document.body;
      // Takes the first element that scrolls and overflows by more than 200 px. This function runs
      // in the browser, so it can use only `step` from the test.
      const scroller = [...main.querySelectorAll('*')].find(
        (element) =>
          element.scrollHeight > element.clientHeight + 200 && getComputedStyle(element).overflowY === 'auto',
      );
      // 150 moves of 300 px cover up to 45,000 px. Frames are counted after each pause of 30 ms,
      // because a limit that is exceeded only while scrolling would not show at the end. The last
      // count follows a longer rest, in which late frames can still appear.
      let most = 0;
      for (let moves = 0; moves < 150; moves++) {
        scroller?.scrollBy(0, step * 300);
        await new Promise((resolve) => setTimeout(resolve, 30));
        most = Math.max(most, document.querySelectorAll('iframe').length);
      }
      await new Promise((resolve) => setTimeout(resolve, 500));
      return Math.max(most, document.querySelectorAll('iframe').length);
    }, direction);

  const view = await openPage(`${daemon.url}/#/artifacts`, { viewport: { width: 1440, height: 2400 } });
  const cards = view.getByRole('list', { name: 'Artefakte' }).getByRole('listitem');
  await expect.poll(() => cards.count()).toBe(24);
  const listed = await artifacts();
  // These five are among the 24 cards on the screen, so 19 must remain. The pages still to be
  // loaded have shifted by five, which would make a plain offset skip artifacts.
  for (const { id } of listed.slice(3, 8)) await daemon.api('DELETE', `/api/artifacts/${id}`);
  await expect.poll(() => cards.count()).toBe(19);
  const more = view.getByRole('button', { name: 'Mehr laden' });
  while ((await more.count()) > 0) {
    // Waiting for more cards keeps the loop from clicking again, or from looking for the button,
    // before the last click has had its effect.
    const before = await cards.count();
    await more.click();
    await expect.poll(() => cards.count()).toBeGreaterThan(before);
  }
  // Both lists are sorted and compared whole, so an artifact that is missing and one that is shown
  // twice both fail. After the deletions 195 titles are expected.
  const titles = await cards.getByRole('button', { name: /öffnen$/ }).allTextContents();
  expect(titles.toSorted()).toEqual((await artifacts()).map(({ title }) => title).toSorted());
  const inGallery = await scroll(view, -1);
  // The lower bound guards the upper one: a screen without thumbnails, or a scroll that moves
  // nothing, would otherwise meet the limit of twelve with ease.
  expect(inGallery).toBeGreaterThan(1);
  expect(inGallery).toBeLessThanOrEqual(12);

  await view.goto(`${daemon.url}/#/chats/${chat.id}`);
  await view.locator('[data-card] iframe').first().waitFor();
  const inChat = await scroll(view, -1);
  expect(inChat).toBeGreaterThan(1);
  expect(inChat).toBeLessThanOrEqual(12);
});
