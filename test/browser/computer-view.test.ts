/*
 * Plays a person who uses an agent's computer in the browser, with a fake VNC server and fake
 * computers behind a real page. `openView` connects these parts, and both fakes write into one
 * log, so a test can compare the order of key presses, pastes and dropped files. What the person
 * may do is set by the `view_only` query at first, and later by `viewOnly` messages that are
 * posted to the page's own window.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { FakeComputers } from '../fakes/computers.ts';
import { startWithPeople } from '../fakes/people.ts';
import { startFakeVnc } from '../fakes/vnc.ts';
import { openPage } from './support/page.ts';

/** Opens the view of a running computer. The owner controls the computer unless the query says otherwise. */
async function openView(query = '?view_only=0') {
  const computers = new FakeComputers();
  const vnc = await startFakeVnc(computers.log);
  onTestFinished(() => vnc.stop());
  // The port is known only once the fake VNC server has started, and it has to be set before the
  // page opens its connection.
  computers.port = vnc.port;
  const server = await startWithPeople({ with: { computer: computers } });
  const { agent } = testAgent(server.engine.store);
  computers.takeOver(agent.id, OWNER_ID);
  const page = await openPage(`${server.url}/computer/${agent.id}/view${query}`, {
    permissions: ['clipboard-read', 'clipboard-write'],
  });
  await connected(page);
  return { page, computers, vnc, key: agent.id, log: computers.log };
}

/**
 * Covers the first connection and a later one. Waiting for `hidden` also succeeds if neither text
 * is on the page.
 */
const connected = (page: Page) => page.getByText(/Verbinde…|verbinde neu…/).waitFor({ state: 'hidden' });

/** Returns each pressed key with the keys that were held at that moment, and finally the keys that are still held. */
function keysOf(log: string[]): string[] {
  // A set keeps the order in which keys went down. For example, `down ffe3`, `down 73`, `up 73`,
  // `up ffe3` gives `ffe3`, `ffe3+73` and `held: `. Other lines, such as those of a paste, are
  // skipped.
  const down = new Set<string>();
  const keys: string[] = [];
  for (const line of log) {
    const [what, key = ''] = line.split(' ');
    if (what === 'up') down.delete(key);
    if (what !== 'down') continue;
    down.add(key);
    keys.push([...down].join('+'));
  }
  return [...keys, `held: ${[...down].join('+')}`];
}

test('keys that are pressed after a large paste arrive after it', async () => {
  const { page, computers, log, key } = await openView();
  // The original method is kept, because the replacement calls it once `release` has run. Until
  // then the paste stands still while Enter is already pressed.
  const arrive = computers.paste.bind(computers);
  let release = () => {};
  const typed = new Promise<void>((resolve) => {
    release = resolve;
  });
  computers.paste = async (...paste) => {
    await typed;
    return arrive(...paste);
  };
  await page.evaluate(() => navigator.clipboard.writeText('Ü'.repeat(2_500_000)));
  await page.keyboard.press('Control+V');
  await page.keyboard.press('Enter');
  release();
  await expect.poll(() => log).toContain('up ff0d');
  // `Ü` takes two bytes in UTF-8, so 2,500,000 of them make 5,000,000. Control is let go before
  // the paste and pressed again for the V after it, and Enter comes last.
  expect(log).toEqual([
    'down ffe3',
    'up ffe3',
    `paste ${key} text  5000000`,
    ...['down ffe3', 'down 76', 'up 76', 'up ffe3'],
    ...['down ff0d', 'up ff0d'],
  ]);
});

test('held keys stay pressed on the agent’s computer until the person releases them', async () => {
  const { page, log } = await openView();
  await page.evaluate(() => navigator.clipboard.writeText('Text'));
  await page.keyboard.down('a');
  await page.keyboard.down('Control');
  await page.keyboard.press('v');
  await page.keyboard.up('a');
  await expect.poll(() => log).toContain('up 76');
  await page.keyboard.press('s');
  await page.keyboard.up('Control');
  await expect.poll(() => log).toContain('up 73');
  await expect.poll(() => keysOf(log).at(-1)).toBe('held: ');
  expect(keysOf(log)).toEqual(expect.arrayContaining(['61', 'ffe3+73']));
  // `a` may still count as held at this moment, which would give `61+ffe3+76`. The expression
  // accepts both cases.
  expect(keysOf(log).join()).toMatch(/ffe3\+76/);
});

test('text that is copied by menu on the agent’s computer reaches the person’s clipboard', async () => {
  const { page, computers, key } = await openView();
  const asked = () => page.waitForResponse((response) => response.url().endsWith('/clipboard-stamp'));
  // The copy is made after the page has had an answer about the clipboard, so it is a change that
  // happens while the view is open.
  await asked();
  computers.copy(key, 'von drüben €');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('von drüben €');
});

test('the view reconnects by itself, and keeps whether the person or the agent controls the computer', async () => {
  const { page, vnc, log } = await openView('?view_only=1');
  await page.keyboard.press('a');
  const say = (value: boolean) =>
    page.evaluate(
      (viewOnly) => window.postMessage({ norv: 'viewOnly', value: viewOnly }, location.origin),
      value,
    );
  await say(false);
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('CANVAS');
  // The letter is pressed after the reconnection, without another message. `b` must arrive and `c`
  // must not, which shows that the new connection took over the last setting.
  for (const [letter, viewOnly] of [
    ['b', false],
    ['c', true],
  ] as const) {
    await say(viewOnly);
    await vnc.stop();
    await page.getByText('Getrennt — verbinde neu…').waitFor();
    await vnc.start();
    await connected(page);
    await page.keyboard.press(letter);
  }
  await say(false);
  await page.keyboard.press('d');
  await expect.poll(() => log).toContain('up 64');
  // The log names letters by their hexadecimal code, so `b` is 62 and `d` is 64. `a` and `c` were
  // pressed while the agent had control and are missing.
  expect(keysOf(log)).toEqual(['62', '64', 'held: ']);
});

test('files are dropped into the computer, once the person controls it', async () => {
  const { page, log, key } = await openView();
  const drop = () =>
    page.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(['abc'], 'Ü 1.txt'));
      for (const type of ['dragover', 'drop']) {
        window.dispatchEvent(new DragEvent(type, { dataTransfer, cancelable: true }));
      }
    });
  await drop();
  await page.getByText('„Ü 1.txt“ liegt in Downloads › Eingefügt').waitFor();
  expect(log).toEqual([`paste ${key} file Ü 1.txt 3`]);
  await page.evaluate(() => window.postMessage({ norv: 'viewOnly', value: true }, location.origin));
  await drop();
  await page.getByText('Erst übernehmen, dann Dateien ablegen').waitFor();
  // The refused drop adds no line, so the paste from the first drop is still the only entry.
  expect(log).toHaveLength(1);
});
