/*
 * Tests how `BrowserReviewer` shares its browser, hands out slots and cleans up, mostly by calling
 * `session` with small work functions. A fake browser records its disconnect listeners and counts
 * `close` calls, so a crash can be triggered by hand. The last tests check the helpers that start
 * the real browser: their error messages and the environment they pass on.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Browser, BrowserContext } from 'playwright-core';
import { expect, it, vi } from 'vitest';
import { deferred } from '#base/async/deferred.ts';
import { browserEnv, launchError, systemBrowser } from './launch.ts';
import { BrowserReviewer, type ReviewerOptions } from './reviewer.ts';

/** Creates a reviewer with a fake browser. */
function scene(options: ReviewerOptions = {}) {
  const disconnected: (() => void)[] = [];
  const close = vi.fn(async () => {});
  const browser = { on: (_event: string, forget: () => void) => disconnected.push(forget), close };
  const launch = vi.fn(async () => browser as unknown as Browser);
  // `options` comes last, so a test can replace the fake `launch` with its own.
  const reviewer = new BrowserReviewer({ launch, ...options });
  return { reviewer, launch, close, crash: () => disconnected.at(-1)?.() };
}

it('starts one browser for all sessions, and a new one after a crash or after the idle time', async () => {
  const { reviewer, launch, close, crash } = scene({ idleMs: 30 });
  const work = async () => 'fertig';
  // Both sessions await the same starting promise, so the second does not launch again.
  expect(await Promise.all([reviewer.session(1000, work), reviewer.session(1000, work)])).toEqual([
    'fertig',
    'fertig',
  ]);
  expect(launch).toHaveBeenCalledTimes(1);
  crash();
  await reviewer.session(1000, work);
  expect(launch).toHaveBeenCalledTimes(2);
  // Only the idle timer calls `close` here. The crashed browser was merely forgotten, so the count
  // is 1 and not 2.
  await expect.poll(() => close.mock.calls.length).toBe(1);
  await reviewer.session(1000, work);
  expect(launch).toHaveBeenCalledTimes(3);
});

it('runs two sessions at once, in the order of arrival, and ends each at its time limit', async () => {
  const { reviewer } = scene();
  const first = deferred<string>();
  const order: number[] = [];
  const begin = (id: number, limitMs: number, work = async () => String(id)) =>
    reviewer.session(limitMs, () => {
      // Records when the work begins, which is after a slot was taken, and not when the session
      // was requested.
      order.push(id);
      return work();
    });
  const running = [begin(1, 5000, () => first.promise), begin(2, 300, () => new Promise(() => {}))];
  // Both slots are in use. Session 3 gives up after 50 ms, and session 4 gets the slot that
  // session 2 frees at its limit of 300 ms.
  const waiting = [begin(3, 50), begin(4, 5000)];
  await expect(waiting[0]).rejects.toThrow('beschäftigt');
  expect(order).toEqual([1, 2]);
  // The message rounds to whole seconds, so 300 ms appears as 0.
  await expect(running[1]).rejects.toThrow('Zeitlimit 0 s überschritten');
  expect(await waiting[1]).toBe('4');
  first.resolve('1');
  expect(await running[0]).toBe('1');
});

it('closes the browser contexts when a session ends, including one that is created too late', async () => {
  const { reviewer } = scene();
  const context = () => ({ close: vi.fn(async () => {}) });
  const [early, late] = [context(), context()];
  const later = deferred<BrowserContext>();
  const tracked = deferred<unknown>();
  const session = reviewer.session(50, async (_browser, track) => {
    await track(Promise.resolve(early as unknown as BrowserContext));
    // This context is still pending when the session ends. `track` then closes it and throws, and
    // the catch hands that error to the test.
    await track(later.promise).catch((error) => tracked.resolve(error));
  });
  await expect(session).rejects.toThrow('Zeitlimit');
  // The session closes its registered contexts before it rejects, so no further waiting is needed
  // here.
  expect(early.close).toHaveBeenCalledOnce();
  later.resolve(late as unknown as BrowserContext);
  expect(await tracked.promise).toMatchObject({ message: 'abgebrochen' });
  expect(late.close).toHaveBeenCalledOnce();
});

it('tries again after a failed start, and leaves no unhandled rejection', async () => {
  const launch = vi.fn(async () => Promise.reject(new Error('geht nicht\nmehr dazu')));
  const { reviewer } = scene({ launch });
  // Without the `m` flag, `$` matches only at the end of the text, so the second line of the error
  // must be gone.
  await expect(reviewer.review('')).rejects.toThrow(/^geht nicht$/);
  await expect(reviewer.review('')).rejects.toThrow(/^geht nicht$/);
  expect(launch).toHaveBeenCalledTimes(2);
  // Gives the event loop a turn, so that an unhandled rejection would show up while this test is
  // running.
  await sleep(0);
});

it('reports why no browser starts', async () => {
  await expect(systemBrowser('', ['chrome-canary'])()).rejects.toThrow(/^kein Browser$/);
  await expect(systemBrowser('/nirgends')()).rejects.toThrow(
    /^Chromium unter \/nirgends startet nicht \(.+\)$/,
  );
  const sandbox = 'Chromium-Sandbox nicht verfügbar — No usable sandbox';
  // Two different wordings from Chromium must lead to the same message.
  expect(launchError(new Error('x\n[err] no usable sandbox!'))).toBe(sandbox);
  expect(launchError(new Error('x\nChromium sandboxing failed!'))).toBe(sandbox);
});

it('passes only the necessary environment variables to the browser', () => {
  const env = { PATH: '/bin', HOME: '', NORV_SECRETS_MASTER_KEY: 'geheim', TEMP: 'C:\\Temp' };
  // The comparison covers the whole object, so an additional variable with a value, such as the
  // secret key, would fail the test. `TEMP` is kept only for Windows.
  expect(browserEnv(env, 'linux')).toEqual({ PATH: '/bin' });
  expect(browserEnv(env, 'win32')).toEqual({ PATH: '/bin', TEMP: 'C:\\Temp' });
});
