/** The look of the kit: the page blueprints and all components, as agents get them from the tool's files. */

import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { craftPath } from '../../../server/src/services/artifacts/kit/paths.ts';
import { openKitPage } from './page.ts';
import { COMPONENTS, htmlSamples, violations } from './samples.ts';

/**
 * Each entry gives a name, the attributes of the root element and the content of the page.
 */
const PAGES = [
  ...['document', 'overview', 'tool', 'showpiece'].map((kind): [string, string, string] => {
    const [blueprint = ''] = htmlSamples(readFileSync(craftPath('blueprints', `${kind}.md`), 'utf8'));
    // Splits the sample at the first closing bracket: <html data-tint><main> gives data-tint and
    // everything from <main> on. The s flag lets the content run over several lines.
    const [, root = '', body = ''] = /^<html (.*?)>(.*)$/s.exec(blueprint) ?? [];
    return [kind, root, body];
  }),
  [
    'all components',
    'data-tint data-fonts="modern"',
    `<main class="page"><h1>Bausteine</h1>${COMPONENTS}</main>`,
  ] as const,
];

test.each(PAGES)(
  '%s: readable in both schemes, on a phone too, and without a request',
  async (_name, root, body) => {
    for (const colorScheme of ['light', 'dark'] as const) {
      const page = await openKitPage(body, { root: `lang="de" ${root}`, colorScheme });
      const requests: string[] = [];
      page.on('request', (request) => requests.push(request.url()));
      // openKitPage has already loaded the page, so it is loaded again with the listener in place.
      await page.reload();
      expect(await violations(page)).toEqual([]);
      // The one request left is the page itself. Data URLs need no network, and the browser asks
      // for the favicon by itself.
      expect(requests.filter((url) => !url.startsWith('data:') && !url.endsWith('favicon.ico'))).toHaveLength(
        1,
      );

      await page.setViewportSize({ width: 360, height: 780 });
      // Anything above zero is content that sticks out and makes the phone scroll sideways.
      const sideways = await page.evaluate(() => document.documentElement.scrollWidth - innerWidth);
      expect(sideways).toBeLessThanOrEqual(0);
    }
  },
);

test('a table in a reading document fills a phone, and keeps amounts on one line', async () => {
  const row = (name: string) =>
    `<tr><td>${name}</td><td class="num">31.800 €</td><td class="num">25.850 €</td></tr>`;
  const tables = [row('Kurz'), row('Zwei Automaten zur Selbstverbuchung')].map(
    (body) => `<table>${body}</table>`,
  );
  const page = await openKitPage(`<main class="doc"><h1>Kosten</h1>${tables.join('')}</main>`, {
    viewport: { width: 360, height: 780 },
  });
  const rows = await page
    .locator('tr')
    .evaluateAll((all) => all.map((one) => one.getBoundingClientRect().width));
  // Both tables get 320 of the 360 pixels: the short one has to stretch, the long one has to wrap
  // its name.
  expect(rows).toEqual([320, 320]);
  const amounts = await page.locator('.num').evaluateAll((all) =>
    all.map((cell) => {
      // A range over the text gives a rectangle for each line, whereas the cell itself is one box
      // however often its text wraps.
      const text = document.createRange();
      text.selectNodeContents(cell);
      return text.getClientRects().length;
    }),
  );
  expect(amounts).toEqual([1, 1, 1, 1]);
});

test('text keeps its contrast on every tint and accent', async () => {
  const page = await openKitPage('<p>Text</p>', { root: 'data-tint' });
  // Playwright sends the source of the function to the page, so weakPairs cannot use anything
  // declared outside it.
  const weak = await page.evaluate(weakPairs);
  expect(weak).toEqual([]);
});

/** Lists the pairs of text and ground below 4.5 to 1, for all hues, strengths and accents. */
function weakPairs(): string[] {
  // Each pair names the text first, then its ground.
  const PAIRS = [
    ...['--background', '--card', '--muted'].flatMap((ground) => [
      ['--foreground', ground],
      ['--muted-foreground', ground],
    ]),
    ['--primary-foreground', '--primary'],
    ['--destructive-foreground', '--destructive-bg'],
    ...['--success', '--warning', '--info', '--destructive'].map((tone) => [tone, '--card']),
  ];
  const root = document.documentElement;
  const pixel = document.createElement('canvas').getContext('2d', { willReadFrequently: true });
  if (!pixel) throw new Error('no canvas');
  const luminance = (token = '') => {
    // A canvas does not resolve var(), so the token goes through the computed colour of the root.
    // Painting one pixel then turns any colour notation into red, green and blue bytes.
    root.style.color = `var(${token})`;
    pixel.fillStyle = getComputedStyle(root).color;
    pixel.fillRect(0, 0, 1, 1);
    // Undoes the sRGB curve: 0 stays 0, 255 becomes 1, and bytes up to 10 lie on its straight
    // part.
    const [red = 0, green = 0, blue = 0] = Array.from(pixel.getImageData(0, 0, 1, 1).data, (value) =>
      value <= 10 ? value / 255 / 12.92 : ((value / 255 + 0.055) / 1.055) ** 2.4,
    );
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
  };
  const weak: string[] = [];
  const measure = (look: string) => {
    for (const [text, ground] of PAIRS) {
      // Sorted by luminance, so it does not matter whether text or ground is lighter. Black and
      // white give 1.05 / 0.05, or 21.
      const [dark = 0, light = 0] = [luminance(text), luminance(ground)].sort((a, b) => a - b);
      const contrast = (light + 0.05) / (dark + 0.05);
      if (contrast < 4.5) weak.push(`${look}: ${text} on ${ground} ${contrast.toFixed(2)}`);
    }
  };
  for (const theme of ['light', 'dark']) {
    root.dataset.theme = theme;
    // Twelve hues, 0 to 330, with three strengths make 36 looks for each theme.
    for (let hue = 0; hue < 360; hue += 30) {
      for (const chroma of [0, 0.5, 1]) {
        root.style.setProperty('--hue', `${hue}`);
        root.style.setProperty('--chroma', `${chroma}`);
        measure(`${theme}, hue ${hue}, chroma ${chroma}`);
      }
    }
    // The accents are measured with the last tint still set, hue 330 at strength 1.
    for (const accent of ['blue', 'green', 'orange', 'rose', 'violet']) {
      root.dataset.accent = accent;
      measure(`${theme}, ${accent}`);
    }
    // Otherwise the last accent would still apply while the hues of the next theme are measured.
    delete root.dataset.accent;
  }
  return weak;
}
