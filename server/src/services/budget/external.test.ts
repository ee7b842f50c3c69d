/*
 * Drives `ExternalBudget` through the life of runs that share a limited amount: queue with
 * `whenFree`, get woken, ask `wouldWait`, `reserve` a share and `release` it. `month` supplies the
 * remaining amount through a callback, so tests can change it while shares are held. Fake timers
 * let the waiting periods pass without real delay, and `settled` must run before checking who was
 * woken.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ExternalBudget } from './external.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Creates a budget with this amount left, and records the order in which waiting runs are started. */
function month(left: number) {
  // An object, so that the callback sees a new value as soon as a test assigns `left`.
  const rest = { left };
  const budget = new ExternalBudget(() => rest.left);
  const woken: string[] = [];
  // These callbacks only note the key. A woken run thus counts as silent until the test itself
  // calls `wouldWait` or another method for it.
  const queue = (...keys: string[]) => {
    for (const key of keys) budget.whenFree(key, () => woken.push(key));
  };
  /** Resolves once all pending promises and microtasks have run. */
  const settled = () => vi.advanceTimersByTimeAsync(0);
  return { rest, budget, woken, queue, settled };
}

describe('the remaining budget', () => {
  it('is shared by halves, but never in shares below one euro', async () => {
    const { budget, woken, queue, settled } = month(10);
    // Each run gets half of what is free: 5 of 10, 2.5 of 5, 1.25 of 2.5. Half of the remaining
    // 1.25 would be below one euro, so d gets 1, and the last 0.25 is too little for e.
    expect(['a', 'b', 'c', 'd', 'e'].map((key) => budget.reserve(key))).toEqual([5, 2.5, 1.25, 1, null]);
    expect(budget.wouldWait('e')).toBe(true);
    expect(budget.wouldWait('a')).toBe(false);
    queue('e', 'f', 'g');
    await settled();
    expect(woken).toEqual([]);

    budget.release('a');
    await settled();
    expect(woken).toEqual(['e']);
    // Without the share of a, 4.75 are held and 5.25 are free, half of which is 2.625. The same
    // amount is left afterwards, enough to wake f, which still counts as waiting until it
    // reserves.
    expect(budget.reserve('e')).toBe(2.625);
    await settled();
    expect(woken).toEqual(['e', 'f']);
    expect([budget.held, budget.waiting]).toEqual([4, 2]);
  });

  it('goes to a single run, no matter how little it is', () => {
    const { budget } = month(0.6);
    expect([budget.reserve('a'), budget.reserve('b')]).toEqual([0.6, null]);
  });

  it.each([Number.POSITIVE_INFINITY, 0, -2])('is not shared if it is %s', async (left) => {
    // Both runs get 1, so nothing is free and c and d have to queue.
    const { rest, budget, woken, queue, settled } = month(2);
    budget.reserve('a');
    budget.reserve('b');
    queue('c', 'd');
    rest.left = left;
    // With no limit or nothing left there is nothing to divide: `reserve` returns the amount as it
    // is, even for a run that never queued. Such a run isn't counted in `held`, which stays at a
    // and b.
    expect([budget.wouldWait('e'), budget.reserve('e')]).toEqual([false, left]);
    expect(budget.reserve('c')).toBe(left);
    expect([budget.held, budget.waiting]).toEqual([2, 1]);
    await settled();
    expect(woken).toEqual(['d']);
  });

  it('stays reserved for a retried turn, unless other runs need it', () => {
    const { rest, budget } = month(10);
    expect([budget.reserve('a'), budget.reserve('b'), budget.reserve('a')]).toEqual([5, 2.5, 5]);
    // Next to the 2.5 of b, 2.5 remain for a, and it gets them undivided because it held more
    // before. At 3 only 0.5 would remain, so a loses its share and b is the one still held.
    rest.left = 5;
    expect(budget.reserve('a')).toBe(2.5);
    rest.left = 3;
    expect(budget.reserve('a')).toBeNull();
    expect(budget.held).toBe(1);
  });
});

describe('the queue', () => {
  it('gives every run time to prepare, and lets each prepare only once', async () => {
    const { budget, settled } = month(10);
    const calls: string[] = [];
    const shares = new Map<string, number | null>();
    const keys = ['a', 'b', 'c', 'd', 'e'];
    // Behaves like a real run: it asks, prepares for two seconds, reserves, and holds its share
    // for twenty seconds. If told to wait, it queues itself again.
    const start = (key: string) => {
      calls.push(key);
      if (budget.wouldWait(key)) return budget.whenFree(key, () => start(key));
      setTimeout(() => {
        shares.set(key, budget.reserve(key));
        setTimeout(() => budget.release(key), 20_000);
      }, 2000);
    };
    for (const key of keys) budget.whenFree(key, () => start(key));
    await settled();
    expect(calls).toEqual(['a']);
    // The first four reserve after 2, 4, 6 and 8 seconds. The release of a at 22 seconds wakes e,
    // which reserves at 24, just after b has released: 10 minus 2.25 leaves 7.75, and half is
    // 3.875.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(calls).toEqual(keys);
    // The last run gets its share after the first two have released theirs.
    expect([...shares.values()]).toEqual([5, 2.5, 1.25, 1, 3.875]);
    expect([budget.held, budget.waiting]).toEqual([0, 0]);
  });

  it('skips runs that do not answer or take too long', async () => {
    const { budget, woken, queue } = month(10);
    queue('silent', 'slow', 'next');
    // A woken run has 500 ms to answer before the next one gets its turn.
    await vi.advanceTimersByTimeAsync(499);
    expect(woken).toEqual(['silent']);
    await vi.advanceTimersByTimeAsync(1);
    expect(woken).toEqual(['silent', 'slow']);
    expect(budget.wouldWait('silent')).toBe(true);

    // This answer gives the run 120 seconds to prepare, counted from the first call: 60,000,
    // 59,999 and 1 ms add up to exactly that.
    expect(budget.wouldWait('slow')).toBe(false);
    await vi.advanceTimersByTimeAsync(60_000);
    // A second call does not extend the time.
    expect(budget.wouldWait('slow')).toBe(false);
    await vi.advanceTimersByTimeAsync(59_999);
    expect(woken).toEqual(['silent', 'slow']);
    await vi.advanceTimersByTimeAsync(1);
    expect(woken).toEqual(['silent', 'slow', 'next']);
    expect(budget.reserve('silent')).toBeNull();
    // The late run still gets its share, as enough is free.
    expect(budget.reserve('slow')).toBe(5);
  });

  it('returns a late run to its old place if the budget is used up', async () => {
    const { budget, woken, queue, settled } = month(1);
    queue('slow', 'fast', 'last');
    await settled();
    budget.wouldWait('slow');
    // The time of „slow“ runs out and „fast“ is woken. It then takes the whole euro, so „slow“
    // prepared in vain.
    await vi.advanceTimersByTimeAsync(120_000);
    expect([budget.reserve('fast'), budget.reserve('slow')]).toEqual([1, null]);
    budget.release('slow');
    queue('slow');
    budget.release('fast');
    await settled();
    // After queuing again, „slow“ comes before „last“, although „last“ had been in the queue the
    // whole time.
    expect(woken).toEqual(['slow', 'fast', 'slow']);
  });

  it('starts every run within the limit, in a hundred random orders of slow and fast runs', async () => {
    // A fixed seed makes the hundred rounds the same in each test run, so a failing round can be
    // repeated.
    let seed = 1;
    const pick = (values: number[]) => {
      seed = (seed * 48_271) % 2_147_483_647;
      return values[seed % values.length] ?? 0;
    };
    for (let round = 0; round < 100; round++) {
      const { rest, budget } = month(pick([0.6, 1.5, 3, 10]));
      const shares = new Map<string, number>();
      const keys = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'];
      const finished: string[] = [];
      const start = (key: string, prepareMs: number) => {
        const wait = () => budget.whenFree(key, () => start(key, prepareMs));
        if (budget.wouldWait(key)) return wait();
        setTimeout(() => {
          const share = budget.reserve(key);
          if (share === null) {
            // Queues again before releasing, so that the run is already waiting when the release
            // lets the next one start.
            wait();
            return budget.release(key);
          }
          shares.set(key, share);
          // The shares held at any moment must fit into what is left. The tiny tolerance absorbs
          // rounding.
          expect([...shares.values()].reduce((a, b) => a + b)).toBeLessThanOrEqual(rest.left + 1e-9);
          const finish = () => {
            // Spends a tenth of the share, so the budget shrinks during a round and later shares
            // are computed from less.
            rest.left -= share / 10;
            shares.delete(key);
            finished.push(key);
            budget.release(key);
          };
          setTimeout(finish, pick([1000, 60_000, 600_000]));
        }, prepareMs);
      };
      for (const key of keys) {
        // 119 and 121 seconds lie on either side of the preparation time, so some runs finish just
        // in time and others are overtaken.
        const prepareMs = pick([100, 30_000, 119_000, 121_000, 200_000, 300_000]);
        setTimeout(() => start(key, prepareMs), pick([0, 1000, 100_000, 400_000]));
      }
      await vi.advanceTimersByTimeAsync(6 * 3_600_000);
      expect(finished.sort(), `round ${round}`).toEqual(keys);
      expect([budget.held, budget.waiting]).toEqual([0, 0]);
    }
  });

  // Whichever way the preparation of a ends, b is woken at once and is the only one still waiting.
  it.each(['reserve', 'forget', 'release'] as const)('continues after %s', async (end) => {
    const { budget, woken, queue, settled } = month(10);
    queue('a', 'b');
    await settled();
    budget.wouldWait('a');
    budget[end]('a');
    await settled();
    expect(woken).toEqual(['a', 'b']);
    expect(budget.waiting).toBe(1);
  });

  it.each(['reserve', 'wouldWait'] as const)(
    'keeps the place of a run that learns from %s that the budget was spent meanwhile',
    async (ask) => {
      const { rest, budget, woken, queue, settled } = month(10);
      budget.reserve('held');
      queue('a', 'b');
      await settled();
      // Of 5.5, 5 are held, and the free 0.5 is less than the smallest share. So b isn't woken
      // either in the five seconds below, and once „held“ is released, a comes first again.
      rest.left = 5.5;
      expect(budget[ask]('a')).toBe(ask === 'reserve' ? null : true);
      // Release the share of the run that was prepared in vain.
      budget.release('a');
      await vi.advanceTimersByTimeAsync(5000);
      budget.release('held');
      await settled();
      expect(woken).toEqual(['a', 'a']);
    },
  );

  it('starts all waiting runs when the limit is reached, and one after the other when there is no limit', async () => {
    const { rest, budget, woken, queue, settled } = month(1);
    budget.reserve('held');
    queue('a', 'b', 'c');
    rest.left = Number.POSITIVE_INFINITY;
    // Tells the queue that the amount behind the callback has changed.
    budget.changed();
    await settled();
    expect(woken).toEqual(['a']);
    // Without a limit, the next run starts before this one is ready.
    expect(budget.wouldWait('a')).toBe(false);
    await settled();
    expect(woken).toEqual(['a', 'b']);
    // With nothing left, c and d start together, without waiting for an answer from each other.
    rest.left = 0;
    budget.forget('b');
    queue('d');
    await settled();
    expect(woken).toEqual(['a', 'b', 'c', 'd']);
    expect(budget.waiting).toBe(0);
  });

  it('continues if a run fails to start, or starts synchronously', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { budget, woken, queue } = month(10);
    budget.whenFree('a', () => {
      throw new Error('kein Platz');
    });
    const shares: (number | null)[] = [];
    // Reserves while its own callback is still running. The 5 is half of the full 10, so the
    // failed start of a holds nothing back.
    budget.whenFree('b', () => shares.push(budget.reserve('b')));
    budget.whenFree('c', () => budget.forget('c'));
    queue('d');
    await vi.advanceTimersByTimeAsync(500);
    expect([shares, woken]).toEqual([[5], ['d']]);
    expect(warn.mock.calls).toEqual([
      ['[norvd] Lauf von außen: erneuter Start nach Freigabe gescheitert —', 'kein Platz'],
    ]);
    warn.mockRestore();
  });
});
