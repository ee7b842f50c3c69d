/*
 * Pins down how an agent gets its figure and colour, how colours snap to the palette, and how
 * random looks are drawn. The random source is passed in, so each draw is repeatable.
 */
import { expect, test } from 'vitest';
import { CEO_ID } from '../team/people.ts';
import {
  accentColor,
  MASCOT_IDS,
  MASCOT_PALETTE,
  mascotImageName,
  mascotLook,
  paletteColor,
  randomMascot,
} from './mascots.ts';

const EVERY_LOOK = MASCOT_IDS.flatMap((id) => MASCOT_PALETTE.map(({ hex }) => ({ id, color: hex })));

// "5" and "15" are no known figures, so the one derived from the id stays: "06", as without a
// mascot. The CEO's own colour counts only together with a chosen figure, and null gets the CEO's
// look.
test.each([
  [{ id: 'abc' }, '06', '#D1A4E0'],
  [{ id: 'a', color: '#92c5ee' }, '13', '#92C5EE'],
  [{ id: 'abc', mascot: '09', color: '#FBD261' }, '09', '#FCC854'],
  [{ id: 'abc', mascot: '5' }, '06', '#D1A4E0'],
  [{ id: 'abc', mascot: '15' }, '06', '#D1A4E0'],
  [{ id: CEO_ID, color: '#FA891B' }, '11', '#D1A4E0'],
  [{ id: CEO_ID, color: '#FA891B', mascot: '02' }, '02', '#FA891B'],
  [null, '11', '#D1A4E0'],
])('%j wears figure %s in %s', (agent, id, color) => {
  expect(mascotLook(agent)).toEqual({ id, color });
});

// The short form "#abc" is not read as a colour and gets the default, like empty and null.
test.each([
  ['#d1a4e0', '#D1A4E0'],
  ['#abc', '#D1A4E0'],
  ['', '#D1A4E0'],
  [null, '#D1A4E0'],
  ['#000000', '#FA891B'],
  ['#FAA585', '#F9A66C'],
  ['#FBD261', '#FCC854'],
])('%s is nearest to %s', (color, nearest) => {
  expect(paletteColor(color)).toBe(nearest);
});

test('pictures are named after figure and palette colour', () => {
  expect(mascotImageName('01', '#FAA585')).toBe('01-f9a66c.webp');
  expect(mascotImageName('01', '#FAA585', true)).toBe('01-f9a66c@2x.webp');
});

// Channels shrink by one factor, which keeps the hue: 209, 164, 224 become 162, 127, 173, each
// about 0.77 times.
test.each([
  ['#D1A4E0', '#a27fad'],
  ['#ffffff', '#868686'],
  ['#000000', '#000000'],
  ['blue', '#5b4b8a'],
])('white text on %s gets the background %s', (color, accent) => {
  expect(accentColor(color)).toBe(accent);
});

test('combinations of figure and colour repeat as late as possible', () => {
  expect(randomMascot([], () => 0)).toEqual({ mascot: '01', color: '#D1A4E0' });
  let seed = 1;
  const random = () => {
    // The modulus is prime, so the seed never reaches 0 and the products stay exact.
    seed = (seed * 48271) % 2147483647;
    return seed / 2147483647;
  };
  const taken: { id: (typeof MASCOT_IDS)[number]; color: string }[] = [];
  for (let i = 0; i < EVERY_LOOK.length; i++) {
    const { mascot, color } = randomMascot(taken, random);
    taken.push({ id: mascot, color });
    if (i === 13) expect(new Set(taken.map(({ id }) => id)).size).toBe(14);
    if (i === 10) expect(new Set(taken.map((look) => look.color)).size).toBe(11);
  }
  expect(new Set(taken.map(({ id, color }) => id + color)).size).toBe(EVERY_LOOK.length);
});

test('a new random look is never the one that it replaces', () => {
  const avoid = { id: '03', color: '#92C5EE' } as const;
  // With every look taken once, 14 × 11 − 1 = 153 remain, and each value falls mid-slice, so each
  // is drawn once.
  const results = Array.from({ length: 153 }, (_, i) =>
    randomMascot(EVERY_LOOK, () => (i + 0.5) / 153, avoid),
  );
  expect(new Set(results.map(({ mascot, color }) => mascot + color)).size).toBe(153);
  expect(results).not.toContainEqual({ mascot: avoid.id, color: avoid.color });

  const onlyRare = MASCOT_IDS.filter((id) => id !== '03');
  // Only "03" is still free, so the figure repeats and the colour must differ.
  const again = randomMascot(onlyRare, () => 1, avoid);
  expect(again.mascot).toBe('03');
  expect(again.color).not.toBe(avoid.color);
});
