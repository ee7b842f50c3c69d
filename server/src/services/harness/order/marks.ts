import { fields } from '@norv/shared/json';
import { HARNESS_IDS, type Harness } from '@norv/shared/records/agent';
import type { Store } from '#db/store/index.ts';
import type { HarnessLimitSignal } from '#runtime/adapter.ts';
import { storedObject, storeObject } from './stored.ts';

const KEY = 'harness:limits';
const MINUTE_MS = 60_000;
const LAST_DATE = 8.64e15;

/** How long a quota counts as exhausted when the harness doesn't say. */
const LIMIT_FALLBACK_MS = 60 * MINUTE_MS;

/** A weekly limit with some room: a broken time must not lock a harness for good. */
const LONGEST_MS = 8 * 24 * 60 * MINUTE_MS;

/** The ends of the marks that hold at this moment, in milliseconds since 1970. */
export function exhaustedHarnesses(store: Store, now: number): Partial<Record<Harness, number>> {
  const marks = storedObject(store, KEY);
  const current = HARNESS_IDS.map((harness) => [harness, endOf(marks.get(harness))] as const);
  return Object.fromEntries(current.filter(([, until]) => until > now));
}

/** Marks a harness until its quota is back, or lengthens the mark. The new end; null when nothing changed. */
export function markExhausted(
  store: Store,
  harness: Harness,
  { resetAt, kind }: HarnessLimitSignal,
  now: number,
): number | null {
  const told = resetAt !== null && resetAt > now;
  const until = told ? Math.min(resetAt, now + LONGEST_MS) : now + LIMIT_FALLBACK_MS;
  const marks = storedObject(store, KEY);
  // Runs that meet the same limit side by side report it moments apart, and a guess is no more exact than that.
  if (endOf(marks.get(harness)) >= (told ? until : until - MINUTE_MS)) return null;
  marks.set(harness, { until, since: now, kind });
  store.transaction(() => {
    storeObject(store, KEY, marks);
    store.audit('norv', 'harness.exhausted', harness, { until: new Date(until).toISOString(), kind });
  });
  return until;
}

/** False when there was no mark, not even one that is over. */
export function clearMark(store: Store, harness: Harness): boolean {
  const marks = storedObject(store, KEY);
  if (!marks.delete(harness)) return false;
  store.transaction(() => {
    storeObject(store, KEY, marks);
    store.audit('human', 'harness.retry', harness);
  });
  return true;
}

function endOf(mark: unknown): number {
  const { until } = fields(mark);
  // Nobody could show a later one.
  return typeof until === 'number' && until <= LAST_DATE ? until : 0;
}
