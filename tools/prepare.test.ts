/*
 * Pins the lowest accepted version in the 20 line: `whyNodeIsTooOld` gives a reason for 20.18.3
 * and null for 20.19.0.
 */
import { expect, test } from 'vitest';
import { whyNodeIsTooOld } from './prepare.mjs';

test('a Node that is too old is named before anything is installed', () => {
  const isRefused = (version: string) => whyNodeIsTooOld(version) !== null;
  expect(['18.20.4', '20.9.0', '20.18.3'].map(isRefused)).toEqual([true, true, true]);
  // Compared as text, 100.0.0 would sort before 20.19.0.
  expect(['20.19.0', '20.20.2', '22.2.0', '100.0.0'].map(isRefused)).toEqual([false, false, false, false]);
});
