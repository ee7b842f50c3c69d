import { expect, test } from 'vitest';
import { firstFree, uniqueName } from './free-names.ts';

test('a taken name gets the first free number, for a file before its extension', () => {
  const taken = new Set(['bild.png', 'bild-2.png', 'LIESMICH', '.env']);
  const isTaken = (name: string) => taken.has(name);
  const names = ['bild.png', 'neu.png', 'LIESMICH', '.env'];
  expect(names.map((name) => uniqueName(name, isTaken))).toEqual([
    'bild-3.png',
    'neu.png',
    'LIESMICH-2',
    '.env-2',
  ]);
  expect(names.map((name) => firstFree(name, isTaken))).toEqual([
    'bild.png-2',
    'neu.png',
    'LIESMICH-2',
    '.env-2',
  ]);
});
