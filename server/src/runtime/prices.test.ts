/*
 * Checks how a price list picks a price for a model name, turns token counts into dollars and
 * follows its price file. Tests without a file use the built-in prices. The others write to a
 * fresh temporary folder per test, and each lookup compares the file's modification time before it
 * answers.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { HARNESS_LIST, modelFits } from '@norv/shared/harness';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PriceList } from './prices.ts';

let folder: string;
let file: string;
/**
 * Counts up across all tests and serves as the modification time in seconds. Two quick writes
 * could otherwise share a time, and the second would not be read. The first value is 1, because a
 * new list starts from 0.
 */
let changes = 0;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'prices-'));
  file = join(folder, 'prices.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Writes the price file, each time with another modification time. */
function write(content: unknown) {
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  changes += 1;
  utimesSync(file, changes, changes);
}

/**
 * A million input tokens make the estimate equal to the model's input price.
 */
const MILLION = { input: 1_000_000, cache: 0, output: 0 };

// `claude-sonnet-9-1` fits both `claude-*` (10) and `claude-sonnet-*` (3), and the longer key
// wins. Matching is case-sensitive, so `Sonnet` has no price.
it.each([
  ['claude-sonnet-9-1', 3],
  ['sonnet', 3],
  ['gpt-6-luna', 0.4],
  ['gpt-6-sol', 1.5],
  ['opus', 5],
  ['o3', 5],
  ['Sonnet', 0],
  [null, 0],
])('finds the most specific price for %s', (model, usd) => {
  expect(new PriceList().estimate(model, MILLION)).toBe(usd);
});

it('has a price for each model that an agent can have', () => {
  const free = ['claude-3-opus-20240229', 'claude-', 'o3', 'o4-mini', 'codex-mini-latest', 'gpt-7', 'grok-9'];
  const models = [...HARNESS_LIST.flatMap((harness) => harness.models.map(({ id }) => id)), ...free];
  expect(models.filter((model) => !HARNESS_LIST.some(({ id }) => modelFits(id, model)))).toEqual([]);
  const prices = new PriceList();
  expect(models.filter((model) => prices.estimate(model, MILLION) <= 0)).toEqual([]);
});

it('charges more for tokens written to the cache, and less for those read from it', () => {
  const tokens = { input: 10_000, cache: 50_000, write: 2_000, output: 1_000 };
  // In dollars: input 0.03, cache writes 2,000 × 3 × 1.25 per million = 0.0075, cache reads 0.015
  // and output 0.015.
  expect(new PriceList().estimate('sonnet', tokens)).toBeCloseTo(0.0675, 10);
});

it('applies the valid entries of a changed file at once', () => {
  const prices = new PriceList(file);
  expect(prices.price('grok-5')?.cache).toBe(0.75);
  // The `sonnet` entry lacks `output` and is skipped. The `grok-*` entry replaces the built-in one
  // whole, so its cache price becomes a tenth of 3 instead of 0.75.
  write({ 'grok-*': { input: 3, output: 15 }, sonnet: { input: 7 }, '*': { input: 1, output: 1 } });
  expect(prices.estimate('grok-5', { input: 0, cache: 1_000_000, output: 0 })).toBeCloseTo(0.3, 10);
  expect(prices.price('sonnet')?.input).toBe(3);
  expect(prices.price(null)?.input).toBe(1);
  write({ 'grok-*': { input: 4, output: 15 } });
  expect(prices.price('grok-5')?.input).toBe(4);
  // Each reload starts again from the built-in prices, so the earlier `*` entry is gone.
  expect(prices.price(null)).toBeNull();
});

it('keeps the current prices when the file is unreadable or deleted, and logs it once', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const prices = new PriceList(file);
  write({ sonnet: { input: 9, output: 9 } });
  expect(prices.price('sonnet')?.input).toBe(9);
  write('{');
  for (const _ of [1, 2]) expect(prices.price('sonnet')?.input).toBe(9);
  expect(warn).toHaveBeenCalledOnce();
  rmSync(file);
  expect(prices.price('sonnet')?.input).toBe(9);
  warn.mockRestore();
});
