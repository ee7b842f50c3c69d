// biome-ignore lint/style/noRestrictedImports: the test reads the style sheet, the page doesn't
import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';

const GROUNDS = ['ground', 'side', 'raised', 'quiet', 'pressed'];

const sheet = readFileSync(new URL('tokens.css', import.meta.url), 'utf8');

/** Each text colour with all the backgrounds on which it may be used. */
const WORDS: Record<string, string[]> = {
  text: [...GROUNDS, 'chosen', 'accent-ground'],
  'text-2': GROUNDS,
  'text-3': GROUNDS,
  'on-strong': ['strong'],
  'on-danger': ['danger'],
  waiting: ['ground', 'side', 'raised', 'waiting-ground'],
  working: ['ground', 'side', 'raised', 'working-ground'],
  done: ['ground', 'side', 'raised', 'done-ground'],
  blocked: ['ground', 'side', 'raised', 'blocked-ground'],
  // A tooltip uses the page's text colour as background and the page's background as text colour.
  ground: ['text'],
};

/** Colours of marks that aren't text: the focus ring, status dots and the edge of a switch. */
const SIGNS: Record<string, string[]> = {
  focus: ['ground', 'side', 'raised', 'quiet'],
  accent: ['ground', 'side', 'pressed'],
};

function tokens(...selectors: string[]): Map<string, string> {
  const found = new Map<string, string>();
  for (const selector of selectors) {
    const start = sheet.indexOf(`\n${selector} {`);
    expect(start, selector).toBeGreaterThan(-1);
    const block = sheet.slice(start, sheet.indexOf('\n}', start));
    for (const [, name, value] of block.matchAll(/--([\w-]+): (#[0-9a-f]{6})\b/g)) found.set(name!, value!);
  }
  return found;
}

function luminance(hex: string): number {
  const [r, g, b] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!;
}

function contrast(one: string, other: string): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (light! + 0.05) / (dark! + 0.05);
}

const COLORFUL = "[data-palette='colorful']";

describe.each([
  ['light, mono', [':root']],
  ['light, colorful', [':root', `:root${COLORFUL}`]],
  ['dark, mono', [':root', ':root.dark']],
  ['dark, colorful', [':root', `:root${COLORFUL}`, ':root.dark', `:root.dark${COLORFUL}`]],
])('%s', (_name, selectors) => {
  const colours = tokens(...selectors);

  test.each([
    [WORDS, 4.5],
    [SIGNS, 3],
  ])('every colour has enough contrast on its backgrounds', (table, least) => {
    const tooFaint = Object.entries(table).flatMap(([colour, grounds]) =>
      grounds.flatMap((ground) => {
        const ratio = contrast(colours.get(colour)!, colours.get(ground)!);
        return ratio < least ? [`${colour} on ${ground}: ${ratio.toFixed(2)}`] : [];
      }),
    );
    expect(tooFaint).toEqual([]);
  });
});
