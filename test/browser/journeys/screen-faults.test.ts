/*
 * Feeds small HTML samples to `screenFaults` and compares the exact list of faults. Samples with
 * an empty list are counterexamples that lie close to a fault and must pass.
 */
import { expect, test } from 'vitest';
import { blankPage } from '../support/page.ts';
import { screenFaults } from './screen-faults.ts';

/**
 * At 16 pixels per rem this is 48 pixels. Normal text needs 1.8 × 16 = 28.8, so it has room and
 * counts as cut off. A heading of 32 pixels needs 57.6, so it has no room.
 */
const NARROW = 'width: 3rem; white-space: nowrap';

const SCREENS: [html: string, faults: string[]][] = [
  [`<p style="${NARROW}; overflow: hidden">Geändert freigeben</p>`, ['cut off: Geändert freigeben']],
  [`<p style="${NARROW}; overflow: hidden; text-overflow: ellipsis">Geändert freigeben</p>`, []],
  [`<button style="${NARROW}">Geändert freigeben</button>`, ['cut off: Geändert freigeben']],
  ['<p style="width: 3rem; height: 1rem; overflow: hidden">Eins zwei drei</p>', ['cut off: Eins zwei drei']],
  ['<p style="width: 200vw">Breit</p>', ['the page scrolls sideways']],
  [
    '<div tabindex="0" style="overflow: auto"><p style="width: 200vw">Breit</p></div>',
    ['scrolls sideways: Breit'],
  ],
  ['<button style="position: fixed; left: 100vw">Weg</button>', ['outside the window: Weg']],
  [
    `<h1 style="${NARROW}; overflow: hidden; text-overflow: ellipsis">Wochenplanung</h1>`,
    ['no room: Wochenplanung'],
  ],
  ['<p style="width: 1.5rem; word-break: break-all">Auf <b>Wien</b></p>', ['no room: Auf', 'no room: Wien']],
  ['<p style="width: 1.5rem">ja</p>', []],
  ['<input type="checkbox">', ['label: <input type="checkbox">']],
  ['<p>Hallo undefined</p>', ['not German: Hallo undefined']],
  ['<p>Failed to fetch</p>', ['not German: Failed to fetch']],
  ['<button aria-label="Close"></button>', ['not German: Close']],
  ['<p>Starte <code>norv_update</code></p>', []],
];

test('the check of a screen finds each kind of fault, and reports nothing else', async () => {
  const page = await blankPage();
  for (const [html, faults] of SCREENS) {
    // The language and the title keep the frame itself free of accessibility findings, so only the
    // sample can cause a fault.
    await page.setContent(`<html lang="de"><title>Probe</title>${html}`);
    // The sample serves as the message, so a failure shows which one it was.
    expect(await screenFaults(page), html).toEqual(faults);
  }
});
