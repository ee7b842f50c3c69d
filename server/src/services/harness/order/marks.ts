import { fields } from '@norv/shared/json';
import { HARNESS_IDS, type Harness } from '@norv/shared/records/agent';
import type { Store } from '#db/store/index.ts';
import type { HarnessLimitSignal } from '#runtime/adapter.ts';
import { storedObject, storeObject } from './stored.ts';

const KEY = 'harness:limits';
const MINUTE_MS = 60_000;
const LAST_DATE = 8.64e15;

/** How long a quota counts as exhausted if the harness does not say when it is available again. */
const LIMIT_FALLBACK_MS = 60 * MINUTE_MS;

/** The longest mark: a weekly limit and one day. A wrong time from the harness must not disable it forever. */
const LONGEST_MS = 8 * 24 * 60 * MINUTE_MS;

/** The harnesses whose quota is exhausted now, each with the end of its mark in milliseconds since 1970. */
export function exhaustedHarnesses(store: Store, now: number): Partial<Record<Harness, number>> {
  const marks = storedObject(store, KEY);
  const current = HARNESS_IDS.map((harness) => [harness, markEnd(marks.get(harness))] as const);
  return Object.fromEntries(current.filter(([, until]) => until > now));
}

/**
 * Marks a harness as exhausted until its quota is available again, or extends the mark. Returns the new end; null if
 * nothing changed.
 */
export function markExhausted(
  store: Store,
  harness: Harness,
  { resetAt, kind }: HarnessLimitSignal,
  now: number,
): number | null {
  const hasResetTime = resetAt !== null && resetAt > now;
  const until = hasResetTime ? Math.min(resetAt, now + LONGEST_MS) : now + LIMIT_FALLBACK_MS;
  const marks = storedObject(store, KEY);
  // Several runs may report the same limit within moments. Without a time from the harness, extend the mark only by a
  // minute or more, so that these reports count once.
  if (markEnd(marks.get(harness)) >= (hasResetTime ? until : until - MINUTE_MS)) return null;
  marks.set(harness, { until, since: now, kind });
  store.transaction(() => {
    storeObject(store, KEY, marks);
    store.audit('norv', 'harness.exhausted', harness, { until: new Date(until).toISOString(), kind });
  });
  return until;
}

/** Removes the mark of a harness, even an expired one. Returns false if there was none. */
export function clearMark(store: Store, harness: Harness): boolean {
  const marks = storedObject(store, KEY);
  if (!marks.delete(harness)) return false;
  store.transaction(() => {
    storeObject(store, KEY, marks);
    store.audit('human', 'harness.retry', harness);
  });
  return true;
}

function markEnd(mark: unknown): number {
  const { until } = fields(mark);
  // A later time is not a valid date, and formatting it would throw.
  return typeof until === 'number' && until <= LAST_DATE ? until : 0;
}
