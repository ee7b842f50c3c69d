/*
 * Serialises real values with V8 and checks the verdict of `payloadProblem` on the bytes: none for
 * the first table, one exact reason for the second.
 */
import { serialize } from 'node:v8';
import { expect, it } from 'vitest';
import { payloadProblem } from './payload-cost.ts';

const many = (count: number, make: (index: number) => unknown) =>
  Array.from({ length: count }, (_, index) => make(index));
/**
 * Its second use in the list is serialised as a back reference.
 */
const shared = { name: 'zweimal' };

// The value `1.txt` starts with a digit but is no key, so 20,000 of them reserve no index places.
it.each<[string, unknown]>([
  [
    'every kind of value',
    [undefined, null, true, false, -7, 2 ** 31, 1.5, '', 'Größe', '😀', shared, shared],
  ],
  ['a large file', { data: Buffer.alloc(25 * 1024 * 1024, 'a'), more: new Uint8Array(3) }],
  ['a table of 200,000 cells', { rows: many(2000, () => new Array(100).fill('12')) }],
  ['20,000 records', many(20_000, (size) => ({ path: '1.txt', size, dir: false }))],
  ['a few numeric keys', { 1: 'a', 2026: 'b' }],
])('lets %s pass', (_name, value) => {
  expect(payloadProblem(serialize(value))).toBeUndefined();
});

// 5000 numeric keys at 2048 words each make 10.24 million, above the limit of 8 million.
it.each<[string, () => unknown, string]>([
  ['a long list of holes', () => Object.assign([], { length: 2 ** 32 - 1 }), 'zu viele Werte'],
  ['a million empty objects', () => many(1_000_000, () => ({})), 'zu viele Werte'],
  ['many objects with a numeric key', () => many(5000, () => ({ 1000: 0 })), 'zu viele Werte'],
  ['a map', () => new Map(), 'unbekannte Art von Wert'],
])('refuses %s', (_name, make, problem) => {
  expect(payloadProblem(serialize(make()))).toBe(problem);
});
