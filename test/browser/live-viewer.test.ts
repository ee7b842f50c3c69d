/** Live pages in the panel, on a running daemon whose agents build them. */

import { readdirSync, renameSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Connection } from '@norv/shared/records/apps';
import type { Artifact, ArtifactShareInfo } from '@norv/shared/records/artifact';
import type { Chat } from '@norv/shared/records/chat';
import type { LiveDataset, LivePushRuleState, LiveTriggerState } from '@norv/shared/records/live';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Page, Route } from 'playwright-core';
import { expect, test } from 'vitest';
import { answered, messagesOf } from '../daemon/installation.ts';
import { ok } from '../daemon/requests.ts';
import { WITH_COMMAND_LINE } from '../daemon/start.ts';
import { ownToolStep, pauseAt } from '../fakes/steps.ts';
import { startLine } from './support/line.ts';
import { blankPage, openPage, startWithPage } from './support/page.ts';

/** The object that the bridge gives a page, for code that Playwright runs there. */
declare const norv: {
  /**
   * Stays false while the page is still loading, for example behind a picture that never arrives.
   * Tests poll it because a visible frame alone does not show that the bridge is ready.
   */
  connected: boolean;
  /**
   * Rejects when the write is refused, with the German sentence for the person in `message`. Tests
   * therefore catch inside the frame and compare that text.
   */
  set(name: string, value: unknown): Promise<unknown>;
  action(name: string, args?: unknown): Promise<unknown>;
  instruct(text: string): Promise<unknown>;
};

/**
 * Draws `karten` with `String`, so `['Miete']` reads as Miete and a missing value as nothing. The
 * heading tells the versions apart, and the field `Notiz` has no link to a dataset, so its text
 * exists only in the open frame and is gone after a reload.
 */
const board = (heading: string) => `<!doctype html><title>Brett</title><h1>${heading}</h1>
<input aria-label="Notiz"><ul></ul><script>
window.norv?.subscribe('karten', (cards) => {
  document.querySelector('ul').textContent = String(cards ?? '');
});
</script>`;

/**
 * `saveStep` uses this schema unless a test passes its own. A test's `schema` replaces it as a
 * whole, so datasets and actions that are not repeated there are missing from the new version.
 */
const SCHEMA = {
  datasets: { karten: { writable: 'user' }, offen: {} },
  actions: { los: { label: 'Karten sortieren', instruction: 'Sortiere', confirm: true } },
};

/**
 * Builds the text of one tool step, to be put on lines of its own in a chat message. `values` is
 * spread last and wins over the defaults. Without `artifactId` the step creates a page, and with
 * it the step saves the next version of that page.
 */
const saveStep = (values: object) =>
  ownToolStep('artifact', { title: 'Brett', kind: 'html', live: true, schema: SCHEMA, ...values });

/** Starts a daemon with an agent and its live page. */
async function start(env: Record<string, string> = {}) {
  const daemon = await startWithPage({ env: { ...WITH_COMMAND_LINE, ...env } });
  const values = { name: 'Zähler', role: 'Zählt', level: 'L1' };
  const { agent, chat } = await ok<{ agent: Agent; chat: Chat }>(daemon, 'POST', '/api/agents', values);
  const text = ['Bau ein Brett', saveStep({ content: board('Eins') })].join('\n');
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  const pages = () => ok<Artifact[]>(daemon, 'GET', '/api/artifacts');
  // The daemon accepts the message before the agent has built anything, so the list is polled.
  // While it is empty, `?.` gives undefined and the poll goes on. The id is read only after the
  // page is live, because the paths of the tests depend on it.
  await expect.poll(async () => (await pages())[0]?.live).toBe(true);
  const id = (await pages())[0]?.id ?? '';
  return { daemon, agent, chat, id, path: `/api/artifacts/${id}` };
}

/** Opens the page from the sidebar, and waits until it is connected. */
async function openBoard(url: string): Promise<Page> {
  const view = await openPage(url);
  // Names match by substring, and Playwright refuses to click when several elements match, hence
  // `first`.
  await view.getByRole('button', { name: 'Brett' }).first().click();
  await connected(view);
  return view;
}

/**
 * A frame locator is resolved anew at each use, so it stays valid when a new version replaces the
 * frame. Use `inFrame` when code has to run in the page, as `norv` exists only there.
 */
const content = (view: Page) => view.frameLocator('iframe');

/**
 * Returns the frame of this moment, recognised by `/raw` in its address. Do not keep the result
 * across a change of version. It throws while there is no frame, and inside `expect.poll` that
 * counts as one failed attempt.
 */
function inFrame(view: Page) {
  const frame = view.frames().find((one) => one.url().includes('/raw'));
  if (!frame) throw new Error('The viewer has no frame yet');
  return frame;
}

/**
 * Looks up the frame inside the polled function, so a frame that is missing or just being replaced
 * only costs an attempt. Call it before code that uses `norv`, and again after another version was
 * chosen.
 */
const connected = (view: Page) =>
  expect.poll(() => inFrame(view).evaluate(() => norv.connected), { timeout: 30_000 }).toBe(true);

const openMenu = (view: Page) => view.getByTitle('Datensätze').click();

test('who presses a button of an open page reads that its agent was deleted', async () => {
  const { daemon, agent } = await start();
  const view = await openBoard(daemon.url);
  // The board has no button of its own, so one is added to the open frame. Its rejection is
  // swallowed because the test is about the sentence that the viewer shows around the page.
  await inFrame(view).evaluate(() => {
    const button = document.body.appendChild(document.createElement('button'));
    button.textContent = 'Sortieren';
    button.onclick = () => void norv.action('los').catch(() => {});
  });
  // The deletion has to come after the page was opened, so that the button belongs to a page that
  // was loaded while its agent still existed.
  await ok(daemon, 'DELETE', `/api/agents/${agent.id}`);
  await content(view).getByRole('button', { name: 'Sortieren' }).click();
  await view.getByText('Zähler wurde gelöscht — hol für „Brett“').waitFor({ timeout: 20_000 });
});

test('an agent’s reply above a page that stays open tells when it was written', async () => {
  const { daemon, path } = await start();
  const view = await openBoard(daemon.url);
  await ok(daemon, 'POST', `${path}/instruct`, { text: 'Was ist heute frei?' });
  // The reply is found by the button beside it, as the test does not fix its wording.
  const reply = view.getByRole('listitem').filter({ has: view.getByRole('button', { name: 'Ausblenden' }) });
  // The pattern wants day and month, perhaps a year, the time and the first character of the
  // reply, as in `03.05., 14:07: F`. An item without a time, or with a time and no text, does not
  // match.
  await expect
    .poll(() => reply.innerText(), { timeout: 30_000 })
    .toMatch(/^\d\d\.\d\d\.(\d+)?, \d\d:\d\d: \S/);
});

test('two windows share a board, its agent changes it, and what is typed in the page outlives all around it', async () => {
  const { daemon, chat, id } = await start();
  const [first, second] = [await openBoard(daemon.url), await openBoard(daemon.url)];
  await inFrame(first).evaluate(() => norv.set('karten', ['Miete']));
  await content(second).getByText('Miete').waitFor();
  await second.getByRole('button', { name: 'Live · gerade eben' }).waitFor();

  // This text is the probe for the whole test. It lives only in the second window's frame, so any
  // step that reloads or rebuilds the frame would empty it, and the checks for `halb` further down
  // would fail.
  const note = content(second).getByLabel('Notiz');
  await note.pressSequentially('halb', { delay: 50 });
  // A click beside the panel must not close it while a note is half typed.
  await second.mouse.click(340, 700);
  await second
    .getByText('Hier könnten Eingaben verloren gehen. Speichere sie zuerst, oder schließ mit ×.')
    .waitFor();
  // The instruction is sent from the first window and its answer awaited in the second. The `#say`
  // line tells the fake agent what to reply, which gives the test a fixed text to wait for.
  const instruction = first.getByRole('textbox', { name: 'Zähler anweisen' });
  await instruction.fill('Sag Hallo\n#say Hallo zusammen');
  await instruction.press('Enter');
  await second.getByText('Hallo zusammen').waitFor();
  // The new colour scheme must reach the page as an attribute on its root element. Loading the
  // frame again in dark colours would lose the half-typed note.
  await second.emulateMedia({ colorScheme: 'dark' });
  await expect
    .poll(() => inFrame(second).evaluate(() => document.documentElement.dataset.theme))
    .toBe('dark');
  await openMenu(second);
  await second.getByRole('heading', { name: 'Webhook' }).waitFor();
  await second.keyboard.press('Escape');
  // The menu item changes its name with the view, so the two rounds switch to the source text and
  // back to the preview. The frame has to survive in between, or the note would come back empty.
  for (const name of ['Quelltext anzeigen', 'Vorschau anzeigen']) {
    await second.getByRole('button', { name: 'Mehr', exact: true }).click();
    await second.getByRole('menuitem', { name }).click();
  }
  expect(await note.inputValue()).toBe('halb');

  // The pause holds the agent between reading the instruction and saving. Without it the new
  // version could be there before the test has seen the line that says the agent is at work.
  // `release` must come after that check, or the save never happens.
  const pause = pauseAt(join(daemon.dataDir, 'pause'));
  const next = saveStep({ artifactId: id, content: board('Kosten') });
  await instruction.fill(`@zähler Spalte Kosten ergänzen\n${pause.step}\n${next}\n#say Spalte steht`);
  await instruction.press('Enter');
  await second.getByText(/^Zähler .+…$/).waitFor();
  pause.release();
  await second.getByRole('button', { name: 'Neue Fassung v2 — anzeigen' }).waitFor();
  // Version 2 exists now, but the touched page still shows version 1 with its note. Only the click
  // on the button below gives the note up.
  expect(await note.inputValue()).toBe('halb');
  await second.getByRole('button', { name: 'Neue Fassung v2 — anzeigen' }).click();
  await content(second).getByText('Kosten').waitFor();
  await second.getByText('Spalte steht').waitFor();
  const sent = (await messagesOf(daemon, chat.id)).map(({ text }) => text);
  expect(sent.filter((text) => text.startsWith('Spalte Kosten ergänzen'))).toHaveLength(1);

  // An old version chosen by hand shows its old layout with current data and takes no input. The
  // frame is a new one, so the test waits for its connection again before it calls `set`.
  await second.getByRole('combobox', { name: 'Fassung' }).click();
  await second.getByRole('option', { name: 'v1' }).click();
  await second.getByText('Alte Fassung v1 · Daten aktuell · Eingaben nur in v2').waitFor();
  await content(second).getByText('Eins').waitFor();
  await connected(second);
  // Catching inside the frame turns the rejection into a plain string that `evaluate` can return.
  // Uncaught, it would fail the test before the sentence could be compared.
  const refused = inFrame(second).evaluate(() => norv.set('karten', []).catch(({ message }) => message));
  expect(await refused).toBe('Eingaben nur in der aktuellen Version (v2).');
});

/** A page that keeps what people choose only in its own script, and whose picture loads slowly. */
const CHOICES = `<!doctype html><title>Brett</title><h1>Eins</h1><img src="https://bilder.test/langsam.png" alt="">
<button>Nur offene</button><select aria-label="Art"><option>alle<option>neue</select><details><summary>Mehr</summary></details><input aria-label="Notiz"><ul></ul><script>
document.querySelector('button').onclick = ({ target }) => { target.textContent = 'Alle'; };
norv.subscribe('karten', (cards) => { document.querySelector('ul').textContent = String(cards ?? ''); });
</script>`;

test('only pages that nobody has touched change by themselves, and a wall display when nobody is left', async () => {
  const { daemon, chat, id, path } = await start();
  // Returns as soon as the message is accepted, not when the version exists. Whoever calls it must
  // wait for something that only the new version shows. `start` made version 1, so `CHOICES`
  // becomes 2 and `Zwei` becomes 3.
  const save = (text: string) =>
    ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, {
      text: `Neu\n${saveStep({ artifactId: id, content: text })}`,
    });
  await save(CHOICES);
  // Opens a separate page on version 2, from the sidebar or, with a hash, directly. Route and
  // clock are set up before `goto`, because the first picture request and the app's first timers
  // would otherwise get past them. By default the picture fails at once, so that loading can
  // finish.
  const open = async (hash = '', answerPicture = (route: Route) => route.abort()) => {
    const view = await blankPage();
    await view.route('**/langsam.png', answerPicture);
    await view.clock.install();
    await view.goto(`${daemon.url}/${hash}`);
    if (!hash) await view.getByRole('button', { name: 'Brett' }).first().click();
    // `Nur offene` occurs only in `CHOICES`, so this also waits until version 2 has been saved and
    // is on screen.
    await content(view).getByRole('button', { name: 'Nur offene' }).waitFor();
    return view;
  };
  const [untouched, filtered, sorted, typing, wall] = [
    await open(),
    await open(),
    await open(),
    await open(),
    await open(`#/kiosk/${id}`),
  ];
  // A picture that never arrives keeps this page from being connected.
  const slow = await open('', async () => {});
  // The person types before the bridge is connected, and this must count as touching the page all
  // the same. The check below makes sure that the test really has this case and not a page that
  // connected in time.
  await content(slow).getByLabel('Notiz').pressSequentially('halb');
  expect(await inFrame(slow).evaluate(() => norv.connected)).toBe(false);

  // Each page is touched in another way: a click that a script answers, a selection without key or
  // click, a key that opens a `details` element, and a click on the wall display. `untouched` is
  // the counterpart that must change by itself.
  await content(filtered).getByRole('button', { name: 'Nur offene' }).click();
  // Some input aids set a field without any key or click, and so does `selectOption`.
  await content(sorted).getByLabel('Art').selectOption('neue');
  await content(typing).getByText('Mehr').press('Enter');
  await content(wall).getByRole('button', { name: 'Nur offene' }).click();
  await save(board('Zwei'));
  await content(untouched).getByRole('heading', { name: 'Zwei' }).waitFor();
  // These pages only offer version 3. The two checks after the loop show that the typed text and
  // the opened `details` element are still there, so the frames were not quietly replaced.
  for (const view of [filtered, sorted, typing, slow]) {
    await view.getByRole('button', { name: 'Neue Fassung v3 — anzeigen' }).waitFor();
  }
  expect(await content(slow).getByLabel('Notiz').inputValue()).toBe('halb');
  expect(await content(typing).locator('details[open]').count()).toBe(1);

  // An old layout goes on showing new data.
  await ok(daemon, 'PUT', `${path}/data/karten`, { value: ['Miete'] });
  for (const view of [untouched, filtered, wall]) await content(view).getByText('Miete').waitFor();
  // The label `Alle` was set by the page's own script. Seeing it after the data arrived proves
  // that the new value went into the old layout without loading it anew.
  for (const view of [filtered, wall]) await content(view).getByRole('button', { name: 'Alle' }).waitFor();
  // Moves only the wall's clock, by 5 × 60,000 ms, and the wall then loads version 3 without a
  // click. The same five minutes on `filtered` must change nothing, which its button for the new
  // version shows, as it is still there to be clicked.
  await wall.clock.runFor(5 * 60_000);
  await content(wall).getByRole('heading', { name: 'Zwei' }).waitFor();
  await filtered.clock.runFor(5 * 60_000);
  await filtered.getByRole('button', { name: 'Neue Fassung v3 — anzeigen' }).click();
  await content(filtered).getByRole('heading', { name: 'Zwei' }).waitFor();
});

/** A page on which people enter what they bring. */
const buffet = (heading: string) => `<!doctype html><title>Brett</title><h1>${heading}</h1>
<p><input aria-label="Mitbringen"></p><button>Eintragen</button><ul></ul><script>
let entries = [];
const field = document.querySelector('input');
norv.subscribe('karten', (value) => {
  entries = value ?? [];
  document.querySelector('ul').textContent = entries.join(', ');
});
document.querySelector('button').onclick = async () => {
  await norv.set('karten', [...entries, field.value]);
  field.value = '';
};
</script>`;

test('a live page prints itself, wherever in the window the person is', async () => {
  const { daemon } = await start();
  const view = await openBoard(daemon.url);
  // Replaces the frame's `print` with a counter: each call adds a plus to the title. This way the
  // test sees that the page itself was asked to print, and how often.
  await inFrame(view).evaluate('window.print = () => { document.title += "+"; }');
  // The key is pressed first with the focus outside the frame and then in a field inside it. Key
  // events do not cross the border of a frame, so these are two separate ways, and each has to add
  // one plus.
  await view.keyboard.press('Control+p');
  await expect.poll(() => inFrame(view).title()).toBe('Brett+');
  await content(view).getByLabel('Notiz').press('Control+p');
  await expect.poll(() => inFrame(view).title()).toBe('Brett++');

  await view.getByRole('button', { name: 'Mehr', exact: true }).click();
  await view.getByRole('menuitem', { name: 'Quelltext anzeigen' }).click();
  // With the source text on screen there is no page to print, so the key must be left to the
  // browser. The listener sits on the window, where a bubbling event arrives last, and writes
  // `Quelltext` only if nobody has called `preventDefault` before.
  await view.evaluate(() => {
    window.addEventListener('keydown', (event) => {
      if (event.key === 'p') document.title = event.defaultPrevented ? 'Seite' : 'Quelltext';
    });
  });
  await view.keyboard.press('Control+p');
  expect(await view.title()).toBe('Quelltext');

  // The browser's menu prints the window.
  await view.emulateMedia({ media: 'print' });
  await view.getByText('Gedruckt wird nur der sichtbare Teil.').waitFor();
});

test('two people type into a page while its agent saves five versions, and nothing is lost', async () => {
  const { daemon, chat, id, path } = await start();
  // Waits until the daemon reports the version, so the saves come strictly one after another and
  // the numbers in the headings match those on the viewer's button.
  const save = async (version: number) => {
    const text = `Neu\n${saveStep({ artifactId: id, content: buffet(`Fassung ${version}`) })}`;
    await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
    await expect
      .poll(async () => (await ok<Artifact[]>(daemon, 'GET', '/api/artifacts'))[0]?.version)
      .toBe(version);
  };
  await save(2);
  const people = [await openBoard(daemon.url), await openBoard(daemon.url)];
  // Hides the paragraph around the field, as a page with tabs would. The typed text stays in the
  // document but is not visible, and it must still protect the page from being replaced. With
  // `shown` true the script sets `hidden = false`.
  const showField = (view: Page, shown: boolean) =>
    inFrame(view).evaluate(`document.querySelector('p').hidden = ${!shown}`);
  const [first, second] = people.map((view) => content(view).getByLabel('Mitbringen'));
  await first!.pressSequentially('Kuchen');
  // The first person looks something up behind another tab of the page.
  await showField(people[0]!, false);
  // Types one letter after each save: version 3 takes `charAt(0)`, the S, and version 7 takes
  // `charAt(4)`, the t. If any of the five versions replaced the frame, letters typed before it
  // would be missing from `Salat`.
  for (let version = 3; version <= 7; version++) {
    await save(version);
    await second!.pressSequentially('Salat'.charAt(version - 3));
  }
  // Each click writes the whole list that the page knows plus its own field. The second save keeps
  // `Kuchen` only because the old layout has received the first person's entry, so the expected
  // value also checks that data still flow.
  for (const view of people) {
    await view.getByRole('button', { name: 'Neue Fassung v7 — anzeigen' }).waitFor();
    await showField(view, true);
    await content(view).getByRole('button', { name: 'Eintragen' }).click();
  }
  await expect
    .poll(async () => (await ok<LiveDataset>(daemon, 'GET', `${path}/data/karten`)).value)
    .toEqual(['Kuchen', 'Salat']);
  // Sending the entry does not bring the new version by itself. Both pages stay on version 2 until
  // the person clicks, and then go straight to 7 without passing through the versions in between.
  for (const view of people) {
    await content(view).getByText('Kuchen, Salat').waitFor();
    await view.getByRole('button', { name: 'Neue Fassung v7 — anzeigen' }).click();
    await content(view).getByText('Fassung 7').waitFor();
  }
  // Version 7 has just been loaded and is still untouched, so version 8 replaces it at once.
  await save(8);
  for (const view of people) await content(view).getByText('Fassung 8').waitFor();
});

/** A page on which people collect entries before they send them as one order. */
const ORDER = `<!doctype html><title>Brett</title><input aria-label="Ware"><button>Dazu</button><p></p>
<input type="number" value="0" aria-label="Kisten"><button>Mehr</button><button>Bestellen</button><script>
const [goods, boxes] = document.querySelectorAll('input');
const [add, more, order] = document.querySelectorAll('button');
const list = [];
add.onclick = () => {
  list.push(goods.value);
  goods.value = '';
  document.querySelector('p').textContent = list.join(', ');
};
more.onclick = () => { boxes.value++; };
order.onclick = () => norv.set('karten', [...list, boxes.value]);
</script>`;

test.each(['Dazu', 'Mehr'])(
  'an order that grows with "%s" waits for its last button when a new version comes',
  async (button) => {
    const { daemon, chat, id, path } = await start();
    const save = (text: string) =>
      ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, {
        text: `Neu\n${saveStep({ artifactId: id, content: text })}`,
      });
    await save(ORDER);
    const view = await openBoard(daemon.url);
    // Only `Dazu` needs a text in the field first. `Mehr` raises a number that nobody has typed.
    if (button === 'Dazu') await content(view).getByLabel('Ware').fill('Mehl');
    // After `Dazu` the field is empty again and the entry lives in the script's `list` alone.
    // After `Mehr` the number was changed by a script. Neither leaves text from the keyboard in a
    // field, so the click itself has to keep the page from being replaced.
    await content(view).getByRole('button', { name: button }).click();
    await save(board('Neu'));
    await view.getByRole('button', { name: 'Neue Fassung v3 — anzeigen' }).waitFor();
    await content(view).getByRole('button', { name: 'Bestellen' }).click();
    // `order` sends the list followed by the value of the number field, which is a string. `Dazu`
    // gives `['Mehl', '0']`, as the boxes are untouched. `Mehr` leaves the list empty and turns
    // `'0'` into `'1'`. A replaced page would have had no button to send either.
    const expected = button === 'Dazu' ? ['Mehl', '0'] : ['1'];
    await expect
      .poll(async () => (await ok<LiveDataset>(daemon, 'GET', `${path}/data/karten`)).value)
      .toEqual(expected);
  },
);

test('a page that was opened from its card can still save what is typed when a new version comes', async () => {
  const { daemon, chat, id, path } = await start();
  // Opens the page from its card in the chat and not from the sidebar. The rules for touched pages
  // must hold on this way too.
  const view = await openPage(`${daemon.url}/#/chats/${chat.id}`);
  await view.getByRole('button', { name: 'Öffnen' }).first().click();
  const page = view.getByRole('dialog', { name: 'Artefakt' }).frameLocator('iframe');
  await page.getByLabel('Notiz').fill('Kuchen');
  // Many pages draw their fields anew when somebody else has saved something.
  await page.getByLabel('Notiz').evaluate((field) => field.replaceWith(field.cloneNode()));
  const text = `Neu\n${saveStep({ artifactId: id, content: board('Zwei') })}`;
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  await view.getByRole('button', { name: 'Neue Fassung v2 — anzeigen' }).waitFor();
  // A page that was overtaken by a new version may go on writing, unlike an old version that was
  // chosen from the list. `evaluate` waits for the promise of `set`, so the value can be read
  // right afterwards without polling.
  await page.locator('body').evaluate(() => norv.set('karten', ['Kuchen']));
  expect(await ok(daemon, 'GET', `${path}/data/karten`)).toMatchObject({ value: ['Kuchen'] });
});

test('what somebody types just before they close the panel is saved, under their name', async () => {
  const { daemon, path } = await start();
  const view = await openBoard(daemon.url);
  const note = content(view).getByLabel('Notiz');
  // Many pages save a field when the person leaves it. A tap on the button does that and closes the panel at once.
  await note.evaluate((field: HTMLInputElement) => {
    field.onchange = () => void norv.set('karten', [field.value]);
  });
  await note.pressSequentially('Kuchen');
  await view.getByRole('button', { name: 'Schließen' }).click();
  // Polled, because the click returns before the write has arrived. The `actor` shows that the
  // late write is still booked to the person and not to the agent or to nobody.
  await expect
    .poll(() => ok(daemon, 'GET', `${path}/data/karten`))
    .toMatchObject({ value: ['Kuchen'], actor: 'usr_owner' });
  // Holding the frame for the last write must not keep the panel open. `detached` means that it
  // has left the document, not merely that it is hidden.
  await view.getByRole('dialog', { name: 'Artefakt' }).waitFor({ state: 'detached' });
});

test('what a person types while the agent renames its dataset is saved, and without the dataset they read that it is not', async () => {
  const { daemon, chat, id, path } = await start();
  // Puts the dataset's name into the heading and into both calls of the script, `subscribe` and
  // `set`. With `karten` the replacement changes nothing. `spec` is the only dataset of the new
  // schema, so the previous one is either renamed by it or gone.
  const save = async (name: string, spec: object) => {
    const content = buffet(name).replaceAll("'karten'", `'${name}'`);
    const step = saveStep({ artifactId: id, content, schema: { datasets: { [name]: spec } } });
    await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text: `Neu\n${step}` });
  };
  await save('karten', { writable: 'user' });
  const view = await openBoard(daemon.url);
  await content(view).getByRole('heading', { name: 'karten' }).waitFor();
  await ok(daemon, 'PUT', `${path}/data/karten`, { value: ['Brot'] });
  const field = content(view).getByLabel('Mitbringen');
  await field.fill('Kuchen');
  // `renamedFrom` links the new dataset to the old one. The open page still writes to `karten`,
  // and the entry has to end up in `gaben` behind `Brot`, which was there before the renaming.
  await save('gaben', { renamedFrom: 'karten' });
  await view.getByRole('button', { name: 'Neue Fassung v3 — anzeigen' }).waitFor();
  await content(view).getByRole('button', { name: 'Eintragen' }).click();
  await content(view).getByText('Brot, Kuchen').waitFor();
  expect((await ok<LiveDataset>(daemon, 'GET', `${path}/data/gaben`)).value).toEqual(['Brot', 'Kuchen']);

  await field.fill('Salat');
  // This version has no `renamedFrom`, so the open page's dataset has no successor and the next
  // write must be refused visibly.
  await save('anderes', { writable: 'user' });
  await view.getByRole('button', { name: 'Neue Fassung v4 — anzeigen' }).waitFor();
  // The button's handler in `buffet` does not catch a refused `set`. As the refusal is expected
  // here, this keeps the browser from reporting it as an error of the page.
  await inFrame(view).evaluate("addEventListener('unhandledrejection', (event) => event.preventDefault())");
  await content(view).getByRole('button', { name: 'Eintragen' }).click();
  await view.getByText('„gaben“ nicht gespeichert: Die neue Fassung hat das nicht mehr.').waitFor();
  // `buffet` empties the field only after `set` has succeeded. A refusal ends the handler before
  // that line, so the person still has the text. The last known entries also stay on screen,
  // marked as no longer current.
  expect(await field.inputValue()).toBe('Salat');
  await view.getByText('„gaben“ ist hier nicht mehr aktuell.').waitFor();
  await content(view).getByText('Brot, Kuchen').waitFor();
});

test('a page that asks for much waits for the person, and on the wall it gets nothing', async () => {
  const { daemon, chat, id } = await start();
  const view = await openBoard(daemon.url);
  const before = (await messagesOf(daemon, chat.id)).length;
  const long = 'x'.repeat(2000);
  // The requests run one after another, so that the answers keep their order. With three of them
  // waiting for the person, the fourth is turned away. The long text is handed over as an argument
  // because code in the frame cannot see the test's variables.
  const asked = await inFrame(view).evaluate(async (text) => {
    const requests = [
      () => norv.action('los', { text }),
      () => norv.instruct(text),
      () => norv.instruct('#say Verstanden'),
      () => norv.action('los'),
    ];
    const answers: unknown[] = [];
    for (const request of requests) answers.push(await request().catch(({ message }) => message));
    return answers;
  }, long);
  expect(asked).toEqual([
    ...Array(3).fill('Bestätigung im Viewer ausstehend'),
    'Es liegt schon einiges zur Bestätigung vor.',
  ]);
  await view.getByText('Die Seite möchte: Karten sortieren · macht Zähler').waitFor();
  for (const name of ['Ausführen', 'Senden']) {
    await expect.poll(() => view.getByRole('button', { name, exact: true }).first().isVisible()).toBe(true);
  }
  // As long as the person has not agreed, nothing may reach the chat, so the number of messages is
  // the same as before.
  expect(await messagesOf(daemon, chat.id)).toHaveLength(before);
  // Turns down the action and then the first instruction. What remains is `#say Verstanden`, whose
  // answer can be recognised below.
  await view.getByRole('button', { name: 'Nein' }).click();
  await view.getByRole('button', { name: 'Verwerfen' }).first().click();
  // Neither Escape nor a broken line may throw away what the person has written in the page.
  await view.keyboard.press('Escape');
  await view.getByText('Hier könnten Eingaben verloren gehen.').waitFor();
  // A message covers the button for as long as the mouse rests on it.
  await view.mouse.move(0, 0);
  const send = view.getByRole('listitem').getByRole('button', { name: 'Senden' });
  // Breaks only the first attempt to send. The test clicks once and still expects the answer, so
  // the viewer has to send again by itself when the line fails.
  await view.route('**/instruct', (route) => route.abort(), { times: 1 });
  await send.click();
  await answered(daemon, chat.id, 'Verstanden');

  const wall = await openPage(`${daemon.url}/#/kiosk/${id}`);
  await content(wall).getByText('Eins').waitFor();
  await connected(wall);
  await content(wall).getByText('Eins').click();
  // Each promise is caught on its own, so one refusal does not hide the others, and `Promise.all`
  // returns the three sentences together. On the wall, reading is all that a page may do, so
  // writing, actions and instructions are refused alike.
  const refusals = inFrame(wall).evaluate(() =>
    Promise.all(
      [norv.set('karten', [1]), norv.action('los'), norv.instruct('Los')].map((request) =>
        request.catch(({ message }) => message),
      ),
    ),
  );
  expect(await refusals).toEqual(Array(3).fill('Im Kiosk nur ansehen — Eingaben im Viewer.'));
  await wall.getByText('Im Kiosk nur ansehen').waitFor();
  await content(wall).getByText('Letzte Eingabe nicht gespeichert: „karten“').waitFor();
  expect(await wall.getByTitle('Datensätze').count()).toBe(0);
});

test('whoever sees a live page, also on the wall, reads that its line is dead', async () => {
  const { daemon, id } = await start();
  // Both pages reach the daemon through this line, which the test can cut. The daemon itself keeps
  // running, so only the connection is lost and can come back.
  const line = await startLine(daemon.url);
  const view = await openBoard(line.url);
  const wall = await openPage(`${line.url}/#/kiosk/${id}`);
  await connected(wall);
  line.set('down');
  for (const place of [view.getByRole('dialog', { name: 'Artefakt' }), wall]) {
    await place.getByText('Verbindung zu norvd unterbrochen').waitFor();
  }
  line.set('up');
  // The warning has to go without a reload once the line is up again, since nobody sits at a wall
  // display to refresh it.
  await wall.getByText('Verbindung zu norvd unterbrochen').waitFor({ state: 'detached' });
});

test('triggers and push rules accept German numbers, reopen unchanged, and their notification leads to the page', async () => {
  const { daemon, chat, id, path } = await start();
  // Opened before anything is written, so that it would be there to receive a notification.
  // Further down the test checks that it showed none.
  const wall = await openPage(`${daemon.url}/#/kiosk/${id}`);
  const write = (value: number) => ok(daemon, 'PUT', `${path}/data/karten`, { value });
  const triggers = async () =>
    (await ok<{ triggers: LiveTriggerState[] }>(daemon, 'GET', `${path}/live`)).triggers.map(
      ({ spec }) => spec,
    );
  const pushRules = async () =>
    (await ok<LivePushRuleState[]>(daemon, 'GET', `${path}/push-rules`)).map(({ spec }) => spec);
  const view = await openBoard(daemon.url);
  // The form opens while the panel, itself a dialog, is still there, so the last one is meant. The
  // locators are resolved at each use and thus serve the trigger form, the form for push rules and
  // both when they are reopened.
  const dialog = view.getByRole('dialog').last();
  const value = dialog.getByLabel('Wert');
  const save = dialog.getByRole('button', { name: /^(Anlegen|Speichern)$/ });

  await openMenu(view);
  await view.getByRole('button', { name: 'Trigger anlegen' }).click();
  await dialog.getByLabel('Anweisung').fill('Melde dich\n---\n#say Das ist viel');
  await dialog.getByLabel('Wann').click();
  await view.getByRole('option', { name: 'Bedingung wird erfüllt' }).click();
  await value.fill('viel');
  await dialog.getByText('Hier gehört eine Zahl hin, z. B. 10 oder 1,5.').waitFor();
  expect(await save.isDisabled()).toBe(true);
  // In German notation the dot groups thousands, so this is ten thousand. Read the English way it
  // would be 10, and the value 11 written below would already set the trigger off.
  await value.fill('10.000');
  await save.click();
  await view.getByText('Trigger angelegt').waitFor();
  const [trigger] = await triggers();
  expect(trigger).toMatchObject({ when: { dataset: 'karten', op: '>', value: 10_000 } });

  await openMenu(view);
  await view.getByRole('button', { name: 'Push-Regel anlegen' }).click();
  await dialog.getByLabel('Vergleich').click();
  await view.getByRole('option', { name: 'kleiner als' }).click();
  // Here the comma is the decimal sign, so the rule compares with 1.234 and not with 1,234.
  await value.fill('1,234');
  await save.click();
  await view.getByText('Push-Regel angelegt').waitFor();
  const [rule] = await pushRules();
  expect(rule).toMatchObject({ when: { dataset: 'karten', op: '<', value: 1.234 } });

  // Opens both forms again and saves them unchanged. The field must show a number in the notation
  // in which it is read: 1.234 shown with a dot would come back as 1234, and the comparison with
  // the stored condition would fail.
  for (const name of [/^Trigger .* ändern$/, /^Push-Regel .* ändern$/]) {
    await openMenu(view);
    await view.getByRole('button', { name }).click();
    await save.click();
    await view
      .getByText(/^(Trigger|Push-Regel) geändert$/)
      .first()
      .waitFor();
    // The next round opens the menu again, which needs this form to be gone first.
    await dialog.getByLabel('Wert').waitFor({ state: 'hidden' });
  }
  expect((await triggers())[0]?.when).toEqual(trigger?.when);
  expect((await pushRules())[0]?.when).toEqual(rule?.when);

  // 11 meets neither condition, and 1 is below 1.234, so the value crosses the limit of the push
  // rule and its notification appears. Neither is above 10,000, so the trigger has to stay silent
  // until 10,001 is written at the end.
  await write(11);
  await write(1);
  // The panel is closed first, so that the page can only have been opened again by the button in
  // the notification.
  await view.getByRole('dialog').getByRole('button', { name: 'Schließen' }).click();
  await view
    .getByRole('listitem')
    .filter({ hasText: 'Brett' })
    .getByRole('button', { name: 'Öffnen' })
    .click();
  await connected(view);
  expect(await wall.locator('[data-sonner-toast]').count()).toBe(0);
  expect((await messagesOf(daemon, chat.id)).filter(({ text }) => text.includes('Das ist viel'))).toEqual([]);
  await write(10_001);
  await answered(daemon, chat.id, 'Das ist viel');
});

/** Returns an address under which the browser treats the daemon as another machine without https. */
const overPlainHttp = (url: string) => url.replace('127.0.0.1', 'norvd.test');

test('over plain http the secret addresses can be copied, and a withdrawn link is dead', async () => {
  const { daemon, path } = await start({ NORV_LOCAL_HOSTS: 'norvd.test' });
  const view = await openBoard(overPlainHttp(daemon.url));
  expect(await view.evaluate('isSecureContext')).toBe(false);
  const field = view.getByRole('textbox', { name: 'Zähler anweisen' });
  /** Clicks a button that copies, and reads the clipboard as a person does: by pasting. */
  const copied = async (button: string) => {
    await view.getByRole('button', { name: button }).click();
    await view.getByLabel('kopiert').waitFor();
    await view.keyboard.press('Escape');
    // The closed menu gives the focus back a moment later, and a paste in between is lost.
    const paste = async () => {
      // Empties the field before each attempt, so that a repeated paste cannot put the address in
      // twice.
      await field.fill('');
      await field.press('Control+V');
      return field.inputValue();
    };
    await expect.poll(paste).not.toBe('');
    return field.inputValue();
  };

  await openMenu(view);
  await view.getByRole('button', { name: 'Einrichten…' }).click();
  // The name has to match exactly, because `Einrichten…` would match as well.
  await view.getByRole('button', { name: 'Einrichten', exact: true }).click();
  await view.getByText('Webhook eingerichtet').waitFor();
  // Taken before copying. The menu may show the address only with dots in place of its last part,
  // and the real last part must not be anywhere in the markup either, where a screenshot would not
  // reveal it.
  const menu = await view.getByRole('dialog', { name: 'Daten der Seite' }).innerHTML();
  const hook = await copied('Webhook-URL kopieren');
  expect(menu).toContain('/••••');
  expect(menu).not.toContain(hook.split('/').at(-1));
  const call = { method: 'POST', body: '"Strom"' };
  // The request comes from the test process and not from the browser, so it goes to the daemon's
  // numeric address. The JSON body `"Strom"` arrives as the plain word.
  expect((await fetch(hook.replace('norvd.test', '127.0.0.1'), call)).status).toBe(202);
  await content(view).getByText('Strom').waitFor();

  await openMenu(view);
  await view.getByRole('button', { name: 'Teilen…' }).click();
  // The page does not show `offen`.
  expect(await view.getByRole('checkbox', { name: 'karten' }).isChecked()).toBe(true);
  expect(await view.getByRole('checkbox', { name: 'offen' }).isChecked()).toBe(false);
  await view.getByLabel('Name des Links').fill('Büro');
  await view.getByLabel('Name des Links').press('Enter');
  const link = await copied('Link „Büro“ kopieren');
  const visitor = await openPage(link);
  await visitor.frameLocator('iframe').getByText('Strom').waitFor();
  // Asks for the link's data directly, because the page would not show it if too much were sent.
  // The answer must not even contain the name `offen`.
  const { data } = await (await fetch(`${link.replace('norvd.test', '127.0.0.1')}/data`)).json();
  expect(Object.keys(data)).toEqual(['karten']);
  await openMenu(view);
  await view.getByRole('button', { name: 'Verwalten…' }).click();
  await view.getByRole('button', { name: 'Link „Büro“ widerrufen' }).click();
  // Playwright ignores case unless the name is exact, so `Widerrufen` would also find the button
  // `Link „Büro“ widerrufen`. The last match is the one in the question that has just opened.
  await view.getByRole('button', { name: 'Widerrufen', exact: true }).last().click();
  await view.getByText('Link „Büro“ widerrufen').waitFor();
  expect((await visitor.reload())?.status()).toBe(404);
  expect(await ok(daemon, 'GET', `${path}/links`)).toMatchObject({ links: [] });

  // The shop must not find out before the person does that the page no longer takes its orders.
  await view.keyboard.press('Escape');
  await view.getByRole('button', { name: 'Mehr', exact: true }).click();
  await view.getByRole('menuitem', { name: 'Live beenden' }).click();
  const question = view.getByRole('alertdialog');
  await question.getByText('Der Webhook weist alles ab, bis die Seite wieder live ist.').waitFor();
  await question.getByRole('button', { name: 'Live beenden' }).click();
  await view.getByText('Die Einträge sind noch da.').waitFor();
  // The same call was accepted with 202 before. It is refused only after the person has read the
  // warning and agreed.
  expect((await fetch(hook.replace('norvd.test', '127.0.0.1'), call)).status).toBe(404);
});

test('a live page outlives its agent with its webhook, as the person reads before the deletion', async () => {
  const { daemon, agent, path } = await start();
  const target = { dataset: 'karten', mode: 'set' };
  const { url } = await ok<{ url: string }>(daemon, 'PUT', `${path}/hook`, target);
  const rule = { label: 'Bestätigung', when: { webhook: true }, instruction: 'Schreib dem Kunden.' };
  // The trigger is there so that the question before the deletion has something to list. It is
  // named by page and label, as in `Brett: Bestätigung`.
  await ok(daemon, 'POST', `${path}/triggers`, rule);
  const view = await openPage(`${daemon.url}/#/agents/${agent.id}`);
  await view.getByRole('button', { name: 'Agent löschen' }).click();
  const question = view.getByRole('alertdialog');
  await question.getByText('Die Live-Seiten von Zähler bleiben unter „Alle Artefakte“').waitFor();
  await question.getByText('1 Trigger einer Live-Seite: „Brett: Bestätigung“').waitFor();
  await question.getByRole('button', { name: 'Löschen' }).click();
  await view.getByText('Zähler gelöscht').waitFor();

  // Nobody has opened the page since the agent was deleted, so the daemon alone has to take the
  // order.
  expect((await fetch(url, { method: 'POST', body: '"Strom"' })).status).toBe(202);
  await view.getByRole('link', { name: 'Alle Artefakte' }).click();
  await view.getByRole('main').getByText('Brett').first().click();
  const viewer = view.getByRole('dialog', { name: 'Artefakt' });
  await viewer.frameLocator('iframe').getByText('Strom').waitFor();

  // Putting the archived folder back restores the agent, and its page returns to the sidebar.
  const entry = view.locator('[data-region=sidebar]').getByText('Brett');
  // Checked before the folder is moved. If the entry were still in the sidebar now, waiting for it
  // afterwards would prove nothing.
  expect(await entry.count()).toBe(0);
  const [archived = ''] = readdirSync(join(daemon.dataDir, 'archive'));
  // Moves the folder on disk while the daemon is running. No request follows, so the daemon has to
  // notice the returned agent by itself and tell the open window.
  renameSync(join(daemon.dataDir, 'archive', archived, 'agent'), join(daemon.dataDir, 'agents', agent.slug));
  await entry.waitFor();
});

test('data that an agent adds to a shared page stay hidden until the person above it releases them', async () => {
  const { daemon, chat, id, path } = await start();
  // Both links are created while `allergene` does not exist yet, so neither of them can have been
  // given leave to show it.
  const { links } = await ok<ArtifactShareInfo>(daemon, 'POST', `${path}/links`, { name: 'Eltern' });
  await ok(daemon, 'POST', `${path}/links`, { name: 'Aushang' });
  const schema = { datasets: { karten: {}, allergene: { writable: 'user' } } };
  // Lets the board's script read `allergene`, so the visitor's page depends on exactly the dataset
  // that is being withheld.
  const page = board('Buffet').replace("'karten'", "'allergene'");
  const text = `Neu\n${saveStep({ artifactId: id, content: page, schema })}`;
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  await expect.poll(async () => (await ok<Artifact[]>(daemon, 'GET', '/api/artifacts'))[0]?.version).toBe(2);
  await ok(daemon, 'PUT', `${path}/data/allergene`, { value: ['Nüsse'] });

  const visitor = await openPage(links[0]?.url ?? '');
  const hint = visitor.getByText('Diese Seite zeigt hier nicht alle Angaben.');
  await hint.waitFor();
  const view = await openBoard(daemon.url);
  const entry = view
    .getByRole('listitem')
    .filter({ hasText: 'den Link „Eltern“ liest, sieht „allergene“ noch nicht' });
  await entry.getByRole('button', { name: 'Mit teilen' }).click();
  await entry.waitFor({ state: 'hidden' });
  // Links are for different people, so the other link stays as it is.
  await view.getByText('den Link „Aushang“ liest, sieht „allergene“ noch nicht').waitFor();
  // Acts as if the visitor had come back to the tab, which makes the page look for news now. The
  // released data must then arrive without a reload, and the hint must go.
  await visitor.evaluate("document.dispatchEvent(new Event('visibilitychange'))");
  await visitor.frameLocator('iframe').getByText('Nüsse').waitFor();
  await hint.waitFor({ state: 'hidden' });
});

test('orders whose dataset an agent has left out wait in the menu, where a person brings them back', async () => {
  const { daemon, chat, id, path } = await start();
  // The webhook appends to `offen`, which the next version leaves out. Orders that arrive after
  // that have no dataset on the page, and still none may be refused or lost.
  const { url } = await ok<{ url: string }>(daemon, 'PUT', `${path}/hook`, {
    dataset: 'offen',
    mode: 'append',
  });
  const order = async (text: string) =>
    expect((await fetch(url, { method: 'POST', body: text })).status).toBe(202);
  await order('Stuhl');
  const schema = { datasets: { karten: {}, bestellungen: {} } };
  const text = `Neu\n${saveStep({ artifactId: id, content: board('Laden'), schema })}`;
  await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  const noteOf = async () => (await messagesOf(daemon, chat.id)).find(({ author }) => author === 'system');
  // The system message in the chat appears once the version without `offen` is saved. Waiting for
  // it makes sure that `Tisch` really arrives after the dataset was dropped.
  await expect.poll(async () => (await noteOf())?.text).toContain('Was in „offen“ stand');
  await order('Tisch');

  const view = await openBoard(daemon.url);
  await openMenu(view);
  const menu = view.getByRole('dialog', { name: 'Daten der Seite' });
  await menu.getByText('In „offen“ kann er auf dieser Seite nicht schreiben.').waitFor();
  await menu.getByText('2 Einträge').waitFor();
  await menu.getByRole('button', { name: 'Ansehen' }).click();
  await menu.getByText('Stuhl').waitFor();
  // Arrives while the kept entries are open in the menu. The count must go from 2 to 3 without
  // reopening, or the person would decide on an outdated list.
  await order('Regal');
  await menu.getByText('3 Einträge').waitFor();
  await menu.getByRole('button', { name: 'Zurückholen…' }).click();
  await menu.getByRole('combobox', { name: 'Datensatz, der die Einträge bekommt' }).click();
  await view.getByRole('option', { name: 'bestellungen' }).click();
  await menu.getByRole('button', { name: 'Übernehmen' }).click();
  await menu.getByRole('heading', { name: 'Aufbewahrt' }).waitFor({ state: 'hidden' });
  // Bringing the entries back also moves the webhook. Otherwise `Bank`, ordered next, would again
  // land beside the page and not behind the three older orders.
  await menu.getByRole('button', { name: 'hängt an bestellungen' }).waitFor();
  await order('Bank');
  const { value } = await ok<LiveDataset>(daemon, 'GET', `${path}/data/bestellungen`);
  expect(value).toEqual(['Stuhl', 'Tisch', 'Regal', 'Bank']);

  // A full list loses its oldest entries. Without a hint, people would take the sums on the page for those of all.
  await order(JSON.stringify(Array(500).fill('Bett')));
  await view.getByText('ältere Einträge fehlen').waitFor();
  await menu.getByText('bestellungen, ältere').waitFor();
  // The older entries of a list need no decision above the page.
  expect(await view.getByText('als die Seite auch App-Daten zeigte').count()).toBe(0);
});

test('a page whose chat was deleted says that its entries are kept, and brings them back', async () => {
  const { daemon, chat, path } = await start();
  await ok(daemon, 'PUT', `${path}/data/karten`, { value: ['Miete'] });
  // The chat is deleted after the value was written. The page stops being live but keeps `Miete`,
  // and switching it on again must bring back that value and not an empty list.
  await ok(daemon, 'DELETE', `/api/chats/${chat.id}`);
  const view = await openPage(daemon.url);
  await view.getByRole('link', { name: 'Alle Artefakte' }).click();
  await view.getByRole('main').getByText('Brett').first().click();
  const viewer = view.getByRole('dialog', { name: 'Artefakt' });
  await viewer.getByText('Die Einträge sind noch da.').waitFor();
  await viewer.getByRole('button', { name: 'Wieder live schalten' }).click();
  await viewer.frameLocator('iframe').getByText('Miete').waitFor();
});

/**
 * Gives the path of the server's script without importing it, because the app is started as a
 * process of its own.
 */
const EVERYTHING = createRequire(import.meta.url).resolve(
  '@modelcontextprotocol/server-everything/dist/index.js',
);

/** Connects an app with the reading tool `alles__echo`, which the agent may use. */
async function connectApp({ daemon, agent }: Pick<Awaited<ReturnType<typeof start>>, 'daemon' | 'agent'>) {
  // Runs the server with the same Node binary as the tests, so nothing depends on a `node` command
  // being on the path.
  const command = { command: process.execPath, args: [EVERYTHING, 'stdio'] };
  const values = { name: 'Alles', command };
  const { id: connection } = await ok<Connection>(daemon, 'POST', '/api/apps/connections', values);
  await ok(daemon, 'POST', `/api/apps/connections/${connection}/check`);
  await ok(daemon, 'PUT', `/api/agents/${agent.id}/apps/${connection}`, { scope: 'read' });
  return connection;
}

/** A page whose button adds a card to the list. */
const LIST = `<!doctype html><title>Brett</title><button>Dazu</button><p></p><ul></ul><script>
let cards = [];
norv.subscribe('karten', (value) => {
  cards = value ?? [];
  document.querySelector('ul').textContent = cards.map(({ title }) => title).join(', ');
});
document.querySelector('button').onclick = () => {
  cards.push({ id: cards.length + 1, title: 'Karte ' + (cards.length + 1) });
  norv.set('karten', cards).catch(({ message }) => { document.querySelector('p').textContent = message; });
};
</script>`;

test('what a person has typed beside an app stays when the app goes, and comes back when they keep it', async () => {
  const scene = await start();
  const { daemon, chat, id, path } = scene;
  await connectApp(scene);
  // `karten` is part of each version, and `datasets` adds what stands beside it. The call with an
  // empty object therefore removes the app source and leaves the person's list in place.
  const save = async (datasets: object, content: string) => {
    const schema = { datasets: { karten: {}, ...datasets } };
    const text = `Neu\n${saveStep({ artifactId: id, content, schema })}`;
    await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text });
  };
  const cards = Array.from({ length: 40 }, (_, index) => ({ id: index + 1, title: `Karte ${index + 1}` }));
  await ok(daemon, 'PUT', `${path}/data/karten`, { value: cards });
  // With a source from an app the page could mix foreign data into what it saves, so even the 40
  // cards written before stay hidden until a person has confirmed the source.
  await save({ kalender: { source: { kind: 'app', tool: 'alles__echo', input: { message: 'x' } } } }, LIST);
  const view = await openBoard(daemon.url);
  const add = content(view).getByRole('button', { name: 'Dazu' });
  await add.waitFor();
  await view
    .getByText('„karten“ ist noch da, aber verborgen, bis die Quelle „kalender“ bestätigt ist.')
    .waitFor();
  await view.getByRole('button', { name: 'Quelle ansehen…' }).click();
  await view.getByRole('button', { name: 'Bestätigen', exact: true }).click();
  await content(view).getByText('Karte 40').waitFor();
  // The script names the new card after the length of its list. `Karte 41` therefore also shows
  // that all 40 cards had arrived.
  await add.click();
  await content(view).getByText('Karte 41').waitFor();

  await save({}, `${LIST}<p>ohne Kalender</p>`);
  await view.getByText('„karten“ (41 Einträge) ist entstanden, als die Seite auch App-Daten').waitFor();
  const notes = (await messagesOf(daemon, chat.id)).filter(({ author }) => author === 'system');
  expect(notes.at(-1)?.text).toContain('Deine Einträge in „karten“ sind noch da.');
  // The old version still shows app data, which its script could save for everybody.
  await add.click();
  await content(view).getByText('„karten“ nicht gespeichert: Diese Fassung zeigt App-Daten').waitFor();
  await view.getByRole('button', { name: 'Neue Fassung v3 — anzeigen' }).click();
  await content(view).getByText('ohne Kalender').waitFor();
  await connected(view);
  // The list is still withheld, so the script starts from an empty one and would save a single
  // `Karte 1` over the 41 cards. The write has to be refused until the person has decided.
  await add.click();
  await content(view).getByText('Über die Einträge in „karten“ ist noch nicht entschieden').waitFor();
  // The page's source must not carry the withheld cards either. The search text covers `Karte 4`,
  // `Karte 40` and `Karte 41` at once.
  expect(await (await fetch(`${daemon.url}${path}/raw`)).text()).not.toContain('Karte 4');
  await view.getByRole('button', { name: 'Übernehmen' }).click();
  await content(view).getByText('Karte 41').waitFor();
  await view.getByRole('button', { name: 'Übernehmen' }).waitFor({ state: 'hidden' });
  await add.click();
  // The card that the script added during the refused click is gone, because the subscription
  // replaced its list with the 41 stored ones. The next card is therefore 42.
  await content(view).getByText('Karte 42').waitFor();
  // The revision shows that the two refused clicks have not changed the stored list.
  expect(await ok(daemon, 'GET', `${path}/data/karten`)).toMatchObject({ rev: 4 });
});

test('what a round has typed beside an app is not lost when its connection is for one person again', async () => {
  const scene = await start();
  const { daemon, agent } = scene;
  const connection = await connectApp(scene);
  const share = (shared: boolean) =>
    ok(daemon, 'PUT', `/api/apps/connections/${connection}/shared`, { shared });
  await share(true);
  const { user } = await ok<{ user: { id: string } }>(daemon, 'POST', '/api/users', { name: 'Mia' });
  const members = { memberIds: [agent.id], peopleIds: [user.id] };
  const round = await ok<Chat>(daemon, 'POST', '/api/groups', members);
  const source = { kind: 'app', tool: 'alles__echo', input: { message: 'x' } };
  const schema = { datasets: { karten: { writable: 'user' }, kalender: { source } } };
  const text = `@Zähler bau es\n---\n${saveStep({ title: 'Rundenbrett', content: board('Runde'), schema })}`;
  await ok(daemon, 'POST', `/api/chats/${round.id}/messages`, { text });
  // `start` has already made a page called `Brett`, so the round's page is looked up by its title
  // and not by its place in the list.
  const find = async () =>
    (await ok<Artifact[]>(daemon, 'GET', '/api/artifacts')).find(({ title }) => title === 'Rundenbrett');
  await expect.poll(async () => (await find())?.live).toBe(true);
  const path = `/api/artifacts/${(await find())?.id}`;
  // Approval needs the hash of the source as it was read, so it holds for this tool and this input
  // only.
  const { app } = await ok<LiveDataset>(daemon, 'GET', `${path}/data/kalender`);
  await ok(daemon, 'POST', `${path}/sources/kalender/approve`, { hash: app?.hash });
  await ok(daemon, 'PUT', `${path}/data/karten`, { value: ['Holz'] });

  const view = await openPage(daemon.url);
  await view.getByRole('button', { name: 'Rundenbrett' }).first().click();
  // Asks the bridge for the value and not the screen, where a missing value and an empty list look
  // the same. `?.` covers a frame whose bridge is not there yet.
  const showsCards = (value: unknown) =>
    expect
      .poll(() => inFrame(view).evaluate("window.norv?.data('karten')"), { timeout: 20_000 })
      .toEqual(value);
  await showsCards(['Holz']);
  const reason = view.getByText(
    '„karten“ ist noch da, aber verborgen: Darin könnten App-Daten aus „kalender“',
  );
  // Taking the connection back hides `karten` too, because a page that has shown app data could
  // have saved some of them there. The value must read as null, and sharing again must bring
  // `Holz` back without any decision.
  await share(false);
  await reason.waitFor();
  await showsCards(null);
  await share(true);
  await showsCards(['Holz']);
  expect(await reason.count()).toBe(0);

  // This time the connection stays unshared. The person gives up the app data and takes the
  // entries over, and that decision alone has to make `Holz` visible again.
  await share(false);
  await view.getByRole('button', { name: 'Ohne App-Daten weiter' }).click();
  await view.getByRole('button', { name: 'Übernehmen' }).click();
  await showsCards(['Holz']);
  expect(await reason.count()).toBe(0);
});

test('a person confirms exactly the source that they have read', async () => {
  const scene = await start();
  const { daemon, chat, id, path } = scene;
  await connectApp(scene);
  const save = async (message: string) => {
    const source = { kind: 'app', tool: 'alles__echo', input: { message } };
    const step = saveStep({
      artifactId: id,
      content: board(message),
      schema: { datasets: { karten: { source } } },
    });
    await ok(daemon, 'POST', `/api/chats/${chat.id}/messages`, { text: `Neu\n${step}` });
    // Waits until the daemon knows the new input, so that the steps after a save never meet the
    // previous source. `dataset` is defined below, which works because it is called only when
    // `save` runs.
    await expect.poll(async () => (await dataset()).app?.input).toEqual({ message });
  };
  const dataset = () => ok<LiveDataset>(daemon, 'GET', `${path}/data/karten`);

  await save('Alt');
  const view = await openBoard(daemon.url);
  const open = async () => {
    await openMenu(view);
    await view.getByRole('button', { name: 'Bestätigen…' }).click();
  };
  const confirm = view.getByRole('button', { name: 'Bestätigen', exact: true });
  await open();
  // The source changes while the question is open. The dialog goes on showing `Alt`, and the click
  // that follows agrees to that text and not to the new one.
  await save('Neu');
  await view.getByText('"message": "Alt"').waitFor();
  await confirm.click();
  await confirm.waitFor({ state: 'hidden' });
  // The outdated confirmation must have no effect: the source is still pending, there is no value,
  // and `today` at 0 shows that the app was not called.
  expect(await dataset()).toMatchObject({ value: null, app: { state: 'pending', today: 0 } });
  await open();
  await view.getByText('"message": "Neu"').waitFor();
  await confirm.click();
  await content(view).getByText('Echo: Neu').waitFor();
});

test('a member of somebody else’s round sees the data and no control for them', async () => {
  const { daemon, agent } = await start();
  const { code, user } = await ok<{ code: PairingCode; user: { id: string } }>(daemon, 'POST', '/api/users', {
    name: 'Mia',
  });
  // Pairs a device for the member, whose token then goes into the cookie. That makes the page the
  // member's and not the owner's.
  const { token } = await daemon.pair({ secret: code.secret });
  const round = await ok<Chat>(daemon, 'POST', '/api/groups', {
    memberIds: [agent.id],
    peopleIds: [user.id],
  });
  const triggers = {
    neu: { label: 'Neue Karten', when: { dataset: 'karten', changed: true }, instruction: 'x' },
  };
  const step = saveStep({ title: 'Rundenbrett', content: board('Runde'), schema: { ...SCHEMA, triggers } });
  await ok(daemon, 'POST', `/api/chats/${round.id}/messages`, {
    text: `@Zähler bau es\n---\n${step}`,
  });
  await expect
    .poll(async () => (await ok<Artifact[]>(daemon, 'GET', '/api/artifacts')).map(({ title }) => title))
    .toContain('Rundenbrett');

  const url = overPlainHttp(daemon.url);
  const view = await blankPage();
  await view.context().addCookies([{ name: 'norv_device', value: token, url }]);
  const refused: string[] = [];
  // Registered before the page is opened, so that no request escapes. The member's page must not
  // even ask for what it may not have, so the list has to stay empty, even if a 403 would go
  // unnoticed on screen.
  view.on('response', (response) => response.status() === 403 && refused.push(response.url()));
  await view.goto(url);
  await view.getByRole('button', { name: 'Rundenbrett' }).first().click();
  await connected(view);
  // An instruction below a round's page is a message in the round.
  await view.getByPlaceholder(`Zähler in „${round.title}“ anweisen…`).waitFor();
  await openMenu(view);
  await view.getByText('Neue Karten').waitFor();
  const menu = view.getByRole('dialog', { name: 'Daten der Seite' });
  expect(await menu.getByRole('heading').allTextContents()).toEqual(['Datensätze', 'Trigger']);
  // The member sees the datasets and the trigger as text. Counting buttons and switches together
  // shows that no control is offered for them.
  expect(await menu.getByRole('button').or(menu.getByRole('switch')).count()).toBe(0);
  expect(refused).toEqual([]);

  const [page] = (await ok<Artifact[]>(daemon, 'GET', '/api/artifacts')).filter(
    ({ chatId }) => chatId === round.id,
  );
  // Writes with the member's cookie, as the request comes from their page. The path is handed over
  // as an argument because the browser cannot see the test's variables.
  await view.evaluate(async (path) => {
    const body = JSON.stringify({ value: ['Holz'], origin: 'user' });
    await fetch(path, { method: 'PUT', headers: { 'content-type': 'application/json' }, body });
  }, `/api/artifacts/${page?.id}/data/karten`);
  await ok(daemon, 'DELETE', `/api/groups/${round.id}/people/${user.id}`);
  // The data no longer arrive, so the open page must not look live.
  await view.getByText('oder du siehst es nicht mehr.').waitFor();
  const owners = await openPage(daemon.url);
  await owners.getByRole('button', { name: 'Rundenbrett' }).first().click();
  await connected(owners);
  await openMenu(owners);
  // The entry written before the removal still carries the member's name, although they no longer
  // belong to the round.
  await owners.getByText(/^Mia · /).waitFor();
});
