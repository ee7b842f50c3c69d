import { expect, test } from 'vitest';
import { callPalette, mixHex } from './palette.ts';

test('colours are mixed by the share of the first one', () => {
  expect(mixHex('#FFFFFF', '#16131B', 0.12)).toBe('#322f36');
  expect(mixHex('#ABCDEF', '#16131B', 1)).toBe('#abcdef');
  expect(mixHex('#ABCDEF', '#16131B', 0)).toBe('#16131b');
});

test('the figure tints the stage, and the details panel only in the dark theme', () => {
  const [green, orange] = ['#52C98A', '#F2A93B'];
  expect(callPalette(false, green).bg).not.toBe(callPalette(false, orange).bg);
  expect(callPalette(false, green).panel).toBe(callPalette(false, orange).panel);
  expect(callPalette(true, green).panel).not.toBe(callPalette(true, orange).panel);
});
