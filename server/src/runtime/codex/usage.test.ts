/*
 * Checks how `CodexUsage` turns a thread's running totals into the usage of one turn. Each test
 * writes stored totals to a temporary file, books new totals and compares the result. The calls
 * within a test build on each other, because each booking with totals becomes the baseline for the
 * next one of that thread.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { PriceList } from '../prices.ts';
import { CodexUsage, type TokenTotals } from './usage.ts';

const totals = (input: number, cache: number, output: number): TokenTotals => ({ input, cache, output });

function usageWith(stored: string) {
  const folder = mkdtempSync(join(tmpdir(), 'norv-usage-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'codex-tokens.json');
  writeFileSync(file, stored);
  return new CodexUsage(new PriceList(), file);
}

it('books only new tokens, and never a negative number', () => {
  const usage = usageWith(JSON.stringify({ t1: totals(800, 500, 40) }));
  // Fewer tokens came from the cache than before, so only the new input is charged.
  expect(usage.book('t1', totals(1000, 400, 50), 'gpt-6-astra')).toEqual({
    ...{ tokensIn: 100, tokensOut: 10, model: 'gpt-6-astra', estimated: true, cacheRead: 0 },
    usd: (200 * 5 + 10 * 40) / 1_000_000,
  });
  // 300 tokens are fewer than the 1400 booked before, so the count has begun anew and is charged
  // whole.
  expect(usage.book('t1', totals(300, 0, 5), 'x')).toMatchObject({ tokensIn: 300, tokensOut: 5 });
  expect(usage.book('t2', totals(10, 20, 5), 'x')).toMatchObject({ tokensIn: 30, cacheRead: 20 });
  expect(usage.book('t2', null, 'x')).toEqual({
    tokensIn: 0,
    tokensOut: 0,
    usd: 0,
    model: 'x',
    estimated: true,
  });
  // Booking null left the baseline of 10 in place, hence 15 - 10 = 5.
  expect(usage.book('t2', totals(15, 20, 6), 'x')).toMatchObject({ tokensIn: 5, tokensOut: 1 });
});

it.each(['', '{"t1":', '[]', '{"t1":null}', '{"t1":{"input":"viel"}}'])(
  'counts a thread whole where the stored totals are unreadable: %s',
  (stored) => {
    expect(usageWith(stored).book('t1', totals(100, 0, 5), 'x')).toMatchObject({
      tokensIn: 100,
      tokensOut: 5,
    });
  },
);
