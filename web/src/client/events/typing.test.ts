/*
 * Checks when typing is reported to the daemon, when it expires and how it is worded, with a fake
 * clock and a `fetch` that records the `on` flag of each request.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { endTyping, nextTypingExpiry, reportTyping, typingIds, typingLabel } from './typing.ts';

const sent: unknown[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', async (_path: string, options: RequestInit) => {
    sent.push(JSON.parse(String(options.body)).on);
    return new Response('{}');
  });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('typing is reported at intervals, and its end once', () => {
  // The calls come at 0, 1000, 2900 and 3100 ms. Only the first and the last are sent.
  for (const wait of [0, 1000, 1900, 200]) {
    vi.advanceTimersByTime(wait);
    reportTyping('cht_1', true);
  }
  expect(sent).toEqual([true, true]);
  reportTyping('cht_1', false);
  // Sends nothing, because the call before has already removed the chat's entry.
  endTyping('cht_1');
  expect(sent).toEqual([true, true, false]);
});

test('people no longer count as typing after their time', () => {
  const typing = { cht_1: { usr_1: 500, usr_2: 900 }, cht_2: { usr_3: 700 } };
  // An end equal to `now` has passed, so `usr_1` is out at exactly 500.
  expect(typingIds(typing, 'cht_1', 500)).toEqual(['usr_2']);
  expect(nextTypingExpiry(typing, 500)).toBe(700);
  expect(nextTypingExpiry(typing.cht_1, 900)).toBeUndefined();
});

test('the sentence about the people who are typing', () => {
  const names: Record<string, string> = { a: 'Anna', b: 'Ben' };
  const label = (...ids: string[]) => typingLabel(ids, (id) => names[id]);
  expect([label(), label('a'), label('a', 'x', 'b')]).toEqual([
    undefined,
    'Anna schreibt',
    'Anna, Jemand und Ben schreiben',
  ]);
});
