import { runInNewContext } from 'node:vm';
import type { LiveDataset, LiveSchema } from '@norv/shared/records/live';
import { expect, test } from 'vitest';
import { bridgeBoot } from './boot.ts';
import { Deliveries } from './deliveries.ts';
import { injectBridge } from './inject.ts';

const BOOT = bridgeBoot('art_1', { datasets: {} }, [], 'nonce-123', new Date(0));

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

/** Loads a page without a browser. Returns its `norv`, and the texts that the bridge has put below the page. */
function load(framed: boolean) {
  const notes: string[] = [];
  const window = {
    parent: {},
    norv: undefined as { readAmount(given: unknown): unknown } | undefined,
    addEventListener: (type: string, listener: () => void) => void (type === 'load' && listener()),
  };
  if (!framed) window.parent = window;
  const document = {
    getElementById: () => ({ textContent: JSON.stringify(BOOT) }),
    createElement: () => ({ style: {}, setAttribute() {} }),
    head: { append() {} },
    documentElement: {
      style: {},
      append: ({ textContent }: { textContent: string }) => notes.push(textContent),
    },
  };
  const [, script = ''] = /<script>(.*?)<\/script>/s.exec(injectBridge('', BOOT)) ?? [];
  runInNewContext(script, { window, document, setTimeout() {} });
  return { norv: window.norv, notes };
}

test('a page outside Norvd says that it is a copy', () => {
  expect(load(false).notes).toEqual([expect.stringMatching(/^Kopie vom .*\d\d:\d\d · .* nur in Norvd$/)]);
  expect(load(true).notes).toEqual([]);
});

test('a page reads typed amounts as people mean them', () => {
  const { norv } = load(false);
  const read = ['1.250,50 €', '49.90', 1.125, 'zwölf', undefined].map((given) => norv?.readAmount(given));
  expect(read).toEqual([1250.5, 49.9, 1.125, null, null]);
});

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
  const datasets = [dataset('mails'), dataset('notes'), dataset('total'), dataset('old', { bound: true })];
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
  deliveries.note('a', 'art_1', false);
  deliveries.note('a', 'art_1', true);
  deliveries.note('b', 'art_1', true);
  deliveries.note('b', 'art_2', true);
  expect([deliveries.wasSealed('art_1', 'a'), deliveries.wasSealed('art_2', 'b')]).toEqual([false, false]);
  deliveries.note('c', 'art_1', true);
  for (let n = 0; n < 5000; n++) deliveries.note(`n${n}`, 'art_1', true);
  expect([deliveries.wasSealed('art_1', 'c'), deliveries.wasSealed('art_1', 'n0')]).toEqual([false, true]);
});
