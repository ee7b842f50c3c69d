/*
 * Checks both halves of the page bridge: what the server puts into a page, and how the injected
 * script then behaves. The server half is tested directly on the built state, the resulting HTML
 * and the record of deliveries. For the page half, `load` runs the injected script in a separate
 * context with a hand-made window and document, and the test plays the viewer. Messages are passed
 * synchronously, so a test can fix the exact order of saves, answers and data events, which many
 * expectations depend on.
 */
import { runInNewContext } from 'node:vm';
import type { LiveDataset, LiveSchema } from '@norv/shared/records/live';
import { expect, test } from 'vitest';
import { bridgeBoot } from './boot.ts';
import { Deliveries } from './deliveries.ts';
import { injectBridge } from './inject.ts';

const BOOT = bridgeBoot('art_1', { datasets: {} }, [], 'nonce-123', new Date(0));

// The second column is everything that has to stand before the bridge. A head tag inside a comment
// or a script doesn't count, and neither does `<header>`. Without a head tag the bridge follows
// the html tag, then the doctype, and otherwise comes first.
test.each([
  ['<!doctype html><html><head lang="de"><title>x</title>', '<!doctype html><html><head lang="de">'],
  ['<!-- Stile im <head> --><HEAD>x', '<!-- Stile im <head> --><HEAD>'],
  ['<html><header><head>x', '<html><header><head>'],
  ['<html lang="de"><body>x', '<html lang="de"><head>'],
  [' <!DOCTYPE html>\n<p>x', ' <!DOCTYPE html>'],
  ['Hallo', ''],
  ['<!doctype html><script>const page = "<head>";</script>', '<!doctype html>'],
  ['<script>1</script><head>x', '<script>1</script><head>'],
])('puts the bridge into %s', (page, before) => {
  const result = injectBridge(page, BOOT);
  expect(result.slice(0, result.indexOf('<meta http-equiv'))).toBe(before);
});

interface Norv {
  readAmount(given: unknown): unknown;
  data(name: string): unknown;
  subscribe(name: string, fn: (value: unknown) => void): void;
  set(name: string, value: unknown): Promise<unknown>;
}

/**
 * Loads a page without a browser. Returns its `norv`, the texts that the bridge has put below the page, the page's
 * messages to the viewer, and functions that send it one and let time pass.
 */
function load(framed: boolean, boot = BOOT) {
  const notes: string[] = [];
  const element = () => ({
    ...{ textContent: '', style: {}, setAttribute() {} },
    remove() {
      // Finds the note by its text, so the text must not change between append and remove.
      notes.splice(notes.indexOf(this.textContent), 1);
    },
  });
  const sent: object[] = [];
  let receive = (_event: object) => {};
  const window = {
    parent: { postMessage: (message: object) => void sent.push(message) } as object,
    norv: undefined as Norv | undefined,
    // No browser fires `load` here, so its listener runs at once. The message listener is kept for
    // `send`.
    addEventListener(type: string, listener: (event?: object) => void) {
      if (type === 'load') listener();
      if (type === 'message') receive = listener;
    },
  };
  // In a browser, the parent of a window without a frame is the window itself.
  if (!framed) window.parent = window;
  const document = {
    // Answers for any id. The page's state therefore comes from `boot`, although the script below
    // is cut out of a page that was built with `BOOT`.
    getElementById: () => ({ textContent: JSON.stringify(boot) }),
    createElement: element,
    head: { append() {} },
    documentElement: {
      style: {},
      append: ({ textContent }: { textContent: string }) => notes.push(textContent),
    },
  };
  const [, script = ''] = /<script>(.*?)<\/script>/s.exec(injectBridge('', BOOT)) ?? [];
  const navigator = { userActivation: { isActive: true } };
  let day = 'Tue Feb 29 2028';
  class PageDate extends Date {
    override toDateString = () => day;
  }
  let tick = () => {};
  const setInterval = (given: () => void) => {
    tick = given;
  };
  // Callbacks given to `setTimeout` never run, and the interval runs only when `passTime` calls
  // it.
  const clock = { Date: PageDate, setTimeout() {}, setInterval };
  // The new context has the language's built-ins but no browser or Node globals, so whatever else
  // the script uses must be passed in here.
  runInNewContext(script, { window, document, navigator, structuredClone, ...clock });
  const send = (message: object) => receive({ source: window.parent, data: { norv: 1, ...message } });
  const passTime = (today = day) => {
    day = today;
    tick();
  };
  return { norv: window.norv, notes, sent, send, passTime };
}

test('a page outside Norvd says that it is a copy', () => {
  expect(load(false).notes).toEqual([expect.stringMatching(/^Kopie vom .*\d\d:\d\d · .* nur in Norvd$/)]);
  expect(load(true).notes).toEqual([]);
});

test('a thumbnail or copy of a page with app data says that the entries are not in it', () => {
  const schema: LiveSchema = {
    datasets: {
      notes: { writable: 'user' },
      mails: { source: { kind: 'app', tool: 'gmail__search', input: {} } },
    },
  };
  // The revision must be above 0, because `bridgeBoot` lists only filled datasets as withheld.
  const [notes, mails] = ['notes', 'mails'].map(
    (name) => ({ name, value: ['Milch'], rev: 1 }) as LiveDataset,
  );
  const notesFor = (framed: boolean, nonce: string | null) =>
    load(framed, bridgeBoot('art_1', schema, [notes, mails] as LiveDataset[], nonce, new Date(0))).notes;
  // The notes are missing too, although people write them: beside an app source, user-writable
  // data are withheld as well.
  expect(notesFor(false, null)).toEqual([
    expect.stringMatching(/ · Ohne „notes“, „mails“: Das steht nur in Norvd$/),
  ]);
  // A frame without a nonce has no viewer that will send the data. With a nonce they are still to
  // come, so the page says nothing.
  expect(notesFor(true, null)).toEqual(['Daten erst beim Öffnen']);
  expect(notesFor(true, 'nonce-123')).toEqual([]);
});

test('a page reads typed amounts as people mean them', () => {
  const { norv } = load(false);
  const read = ['1.250,50 €', '49.90', 1.125, 'zwölf', undefined].map((given) => norv?.readAmount(given));
  expect(read).toEqual([1250.5, 49.9, 1.125, null, null]);
});

test('each of several quick taps on "−1" takes one piece, and after a refusal the page shows what is stored', async () => {
  const { norv, notes, sent, send } = load(true);
  const shown: unknown[] = [];
  send({ type: 'init', data: { stock: 5 }, meta: {}, revs: { stock: 7 } });
  norv?.subscribe('stock', (value) => shown.push(value));
  // Each tap starts from `data`, which includes values not yet saved. The catch turns a refusal
  // into its message, so that the test can compare it.
  const tap = () => norv?.set('stock', Number(norv.data('stock')) - 1).catch(({ message }) => message);
  const store = (value: number, rev: number) =>
    send({ type: 'data', name: 'stock', dataset: { value, rev } });

  // Both taps come before any answer: 5 becomes 4, then 3. The event for the stored 4 must not set
  // the page back, so the third tap gives 2.
  const taps = [tap(), tap()];
  store(4, 8);
  taps.push(tap());
  // The third save also names revision 7, although the event for revision 8 has already arrived.
  expect(sent).toMatchObject([4, 3, 2].map((value) => ({ type: 'set', value, rev: 7 })));
  send({ type: 'result', reqId: 1, ok: true, value: { rev: 8 } });
  send({ type: 'result', reqId: 2, ok: true, value: { rev: 9 } });
  await Promise.all(taps.slice(0, 2));
  // The subscriber has seen only 5, because the page's own saves don't call it.
  expect([norv?.data('stock'), shown]).toEqual([2, [5]]);
  // A colleague has counted the stock anew.
  store(30, 10);
  // The refusal drops the unsaved 2, and the page falls back to the 30 that arrived meanwhile.
  send({ type: 'result', reqId: 3, ok: false, error: 'hat gerade jemand geändert' });
  expect(await taps[2]).toBe('hat gerade jemand geändert');
  const note = 'Letzte Eingabe nicht gespeichert: „stock“';
  expect([norv?.data('stock'), shown, notes]).toEqual([30, [5, 30], [note]]);

  // The answer to a save comes before its event.
  const last = tap();
  send({ type: 'result', reqId: 4, ok: true, value: { rev: 11 } });
  await last;
  expect([norv?.data('stock'), notes]).toEqual([29, []]);

  const lost = tap();
  send({ type: 'result', reqId: 5, ok: false, error: 'keine Verbindung' });
  await lost;
  expect(notes).toEqual([note]);
  // Saving the value that is already stored leaves the revision at 11, but still has to clear the
  // note.
  const takenBack = norv?.set('stock', 29);
  send({ type: 'result', reqId: 6, ok: true, value: { rev: 11 } });
  await takenBack;
  expect(notes).toEqual([]);
});

test('a page that saves a first value while it loads shows what is stored as soon as it is connected', () => {
  const { norv, send } = load(true);
  const shown: unknown[] = [];
  // This save gets no answer in the test, so its promise stays open. The stored value has to win
  // over the empty list.
  void norv?.set('notes', []);
  norv?.subscribe('notes', (value) => shown.push(value));
  send({ type: 'init', data: { notes: ['Leim'] }, meta: {}, revs: { notes: 3 } });
  expect([norv?.data('notes'), shown]).toEqual([['Leim'], [['Leim']]]);
});

test('a page that stays open over night draws itself anew, because it may show who was there today', () => {
  const { norv, send, passTime } = load(true);
  const shown: unknown[] = [];
  send({ type: 'init', data: { guests: ['Osei'] } });
  norv?.subscribe('guests', (value) => shown.push(value));
  passTime();
  expect(shown).toEqual([['Osei']]);
  // Two ticks on the new day may cause only one redraw.
  for (const _ of ['midnight', 'later']) passTime('Wed Mar 01 2028');
  expect(shown).toEqual([['Osei'], ['Osei']]);
});

test('a page says that it can’t show an unusual order, until it can again', () => {
  const { norv, notes, send } = load(true);
  const orders = (...value: object[]) => send({ type: 'data', name: 'orders', dataset: { value } });
  norv?.subscribe('orders', (list) => {
    // Throws if an address is null. It would also throw for a dataset that is null, but an empty
    // dataset must not lead to a note.
    for (const { address } of list as { address: { city: string } }[]) address.city.trim();
  });
  send({ type: 'init', data: { orders: null } });
  expect(notes).toEqual([]);
  const pickedUp = { address: null };
  // The same failure twice must leave one note, not two.
  for (const order of [pickedUp, pickedUp]) orders(order);
  expect(notes).toEqual([expect.stringContaining('Angaben aus „orders“ fehlen hier')]);
  orders({ address: { city: 'Ulm' } });
  expect(notes).toEqual([]);
});

// True means that the policy blocks inline handlers. It has to stay off if the page uses such an
// attribute anywhere, even in a string of its script. Handlers set as properties, like
// `button.onclick`, don't need it.
test.each([
  ['<button data-x=1>', true],
  ['<script>window.onload = draw; button.onclick = add; let once = "a"</script>', true],
  ['<button onclick="add()">', false],
  ['<script>row = "<a onclick=\\"add()\\">"</script>', false],
  ["<script>row.setAttribute('onclick', add)</script>", false],
])('%s: the data bring no code into attributes: %s', (page, isStopped) => {
  expect(injectBridge(page, BOOT).includes("script-src-attr 'none'")).toBe(isStopped);
});

test('a page with very many strings that look like head tags is processed quickly', () => {
  const start = performance.now();
  // Unclosed tags are the worst case for a search that scans to the end from every start, because
  // its time would grow with the square of the length.
  for (const part of ['<head ', '<!--', '<head><script', '<!doctype ', '<html ']) {
    injectBridge(part.repeat(2_000_000 / part.length), BOOT);
  }
  expect(performance.now() - start).toBeLessThan(1000);
});

test('the state embedded in a page contains no app data and cannot close its tag', () => {
  const schema: LiveSchema = {
    datasets: {
      mails: { source: { kind: 'app', tool: 'x', input: {} } },
      notes: { writable: 'user' },
      total: {},
      old: {},
    },
    actions: { go: { instruction: 'geheim' } },
  };
  // The value combines a closing script tag, `$&`, which a string replacement would expand, and a
  // line separator. `more` comes last so that it can override fields.
  const dataset = (name: string, more = {}): LiveDataset => ({
    ...{
      name,
      value: 'A</script>$&\u2028',
      rev: 1,
      origin: 'agent',
      actor: null,
      updated: '',
      freshness: 'fresh',
    },
    ...more,
  });
  // `old` has no app source in the schema and is withheld only because the dataset itself is
  // marked as bound.
  const datasets = [dataset('mails'), dataset('notes'), dataset('total'), dataset('old', { bound: true })];
  // The nonce is refused because it has seven characters, one of them a dot. The pattern wants at
  // least eight, without dots.
  const boot = bridgeBoot('art_1', schema, datasets, 'zu.kurz', new Date(0));
  expect(boot).toMatchObject({
    nonce: null,
    data: { mails: null, notes: null, total: 'A</script>$&\u2028', old: null },
    writable: ['notes'],
    actions: ['go'],
  });
  const page = injectBridge('<head>', boot, { sealed: true });
  expect(page).toContain("content=\"default-src 'none'");
  expect(page).toContain('"total":"A\\u003c/script>$&\\u2028"');
});

test('a nonce counts as sealed only if its page was always delivered sealed', () => {
  const deliveries = new Deliveries();
  deliveries.note('a', 'art_1', true);
  deliveries.note('a', 'art_1', true);
  expect([deliveries.wasSealed('art_1', 'a'), deliveries.wasSealed('art_2', 'a')]).toEqual([true, false]);
  // One unsealed delivery is enough: the sealed one after it can't restore the nonce.
  deliveries.note('a', 'art_1', false);
  deliveries.note('a', 'art_1', true);
  deliveries.note('b', 'art_1', true);
  deliveries.note('b', 'art_2', true);
  expect([deliveries.wasSealed('art_1', 'a'), deliveries.wasSealed('art_2', 'b')]).toEqual([false, false]);
  deliveries.note('c', 'art_1', true);
  // Together with `a` and `b` this makes 5003 nonces. `c` has to be dropped and `n0` kept, so the
  // test holds only for a limit of exactly 5000.
  for (let n = 0; n < 5000; n++) deliveries.note(`n${n}`, 'art_1', true);
  expect([deliveries.wasSealed('art_1', 'c'), deliveries.wasSealed('art_1', 'n0')]).toEqual([false, true]);
});
