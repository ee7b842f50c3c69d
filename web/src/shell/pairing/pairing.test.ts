/*
 * Checks how pairing codes are redeemed, when a code counts as complete and which device names are
 * guessed. Fake timers control the clock and answers replaces fetch, so waits of up to ten minutes
 * pass at once and the request times can be compared exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { guessDeviceName } from './device-name.ts';
import { isCodeComplete, redeemCode } from './redeem.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Simulates a daemon that gives these answers in order and repeats the last one. */
function answers(...list: [status: number, body?: unknown][]) {
  const times: number[] = [];
  const bodies: unknown[] = [];
  vi.stubGlobal('fetch', async (_: string, { body }: RequestInit) => {
    // The number of recorded requests is the index of the next answer, so the time is pushed only
    // after this lookup. An empty list gives index -1 and thus status 500.
    const [status, answer] = list[Math.min(times.length, list.length - 1)] ?? [500];
    times.push(Date.now());
    bodies.push(JSON.parse(String(body)));
    return new Response(answer === undefined ? 'no json' : JSON.stringify(answer), { status });
  });
  return { times, bodies };
}

test('a code that needs a confirmation is sent again until it is confirmed', async () => {
  const { times, bodies } = answers([202, { hint: 'Am Handy bestätigen.' }], [202, {}], [202], [200, {}]);
  const hints: string[] = [];
  const start = Date.now();
  // The name is blank, so the requests must carry the fallback 'Browser'.
  const redeemed = redeemCode('7k3m-9xq2-r8wd', '  ', (hint) => hints.push(hint));
  await vi.runAllTimersAsync();
  await redeemed;
  expect(times.map((time) => time - start)).toEqual([0, 3000, 6000, 9000]);
  expect(hints).toEqual([
    'Am Handy bestätigen.',
    'Bestätige die Kopplung auf einem schon verbundenen Gerät.',
    'Bestätige die Kopplung auf einem schon verbundenen Gerät.',
  ]);
  // The set collapses equal bodies, so one element proves that the repeated requests were
  // identical.
  expect(new Set(bodies.map((body) => JSON.stringify(body)))).toEqual(
    new Set([JSON.stringify({ code: '7k3m-9xq2-r8wd', platform: 'web', deviceName: 'Browser' })]),
  );
});

test('waiting for a confirmation ends after ten minutes', async () => {
  const { times } = answers([202, {}]);
  // The expectation is attached before the timers run. Otherwise the promise would reject while
  // nothing handles it.
  const redeemed = expect(redeemCode('123456', 'Firefox', () => {})).rejects.toThrow(
    'Die Kopplung wurde nicht rechtzeitig bestätigt.',
  );
  await vi.runAllTimersAsync();
  await redeemed;
  // Requests go out at 0, 3, 6 seconds and so on. The 201st comes at exactly 600 seconds, which is
  // not yet past the deadline, so one more follows at 603.
  expect(times.length).toBe(202);
});

test.each([
  [403, { error: 'Der Code ist falsch oder abgelaufen.' }, 'Der Code ist falsch oder abgelaufen.'],
  [500, {}, 'HTTP 500'],
  [502, undefined, 'HTTP 502'],
])('a refusal with %i says why', async (status, body, message) => {
  answers([status, body]);
  await expect(redeemCode('123456', 'Firefox', () => {})).rejects.toThrow(message);
});

// Separators don't count: '7k3m-9xq2-r8w' has 13 characters but only 11 without hyphens, one too
// few for a long code.
test.each([
  ['7k3m-9xq2-r8wd', true, true],
  [' 7K3M 9XQ2 R8WD ', true, true],
  ['7k3m-9xq2-r8w', true, false],
  ['123456', false, true],
  ['12345', false, false],
  ['unser-eigener-code-2026', true, true],
])('"%s" as a code (long: %s) is complete: %s', (code, long, complete) => {
  expect(isCodeComplete(code, long)).toBe(complete);
});

test.each([
  ['Mozilla/5.0 (Windows NT 10.0) Chrome/126.0 Safari/537.36 Edg/126.0', 'Edge auf Windows'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X) Chrome/126.0 Safari/537.36', 'Chrome auf Mac'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17 like Mac OS X) Version/17 Safari/604.1', 'Safari auf iPhone'],
  ['Mozilla/5.0 (iPad; CPU OS 17 like Mac OS X) Version/17 Safari/604.1', 'Safari auf iPad'],
  ['Mozilla/5.0 (X11; Linux x86_64; rv:127.0) Gecko/20100101 Firefox/127.0', 'Firefox auf Gerät'],
  ['curl/8', 'Browser auf Gerät'],
])('%s is called "%s"', (userAgent, name) => {
  expect(guessDeviceName(userAgent)).toBe(name);
});
