import { HARNESSES } from '@norv/shared/harness';
import { fields, textOf } from '@norv/shared/json';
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

export interface ExhaustedQuota {
  /** The time at which the harness is tried again, in milliseconds since 1970. */
  until: number;
  /** Whether the harness named no time, so that the quota may be exhausted for longer. */
  isEstimate: boolean;
}

/**
 * The quotas that are exhausted now. Their keys are harnesses and, for quotas of a single model, those of `modelQuota`.
 */
export function exhaustedQuotas(store: Store, now: number): ReadonlyMap<string, ExhaustedQuota> {
  const quotas = [...storedMarks(store)].map(([quota, mark]) => {
    return [quota, { until: markEnd(mark), isEstimate: fields(mark).isEstimate === true }] as const;
  });
  return new Map(quotas.filter(([, { until }]) => until > now));
}

export const modelQuota = (harness: Harness, modelId: string): string => `${harness}:${modelId}`;

/** The marks by quota. Earlier releases marked the whole harness when the quota of a single model was exhausted. */
function storedMarks(store: Store): Map<string, unknown> {
  const marks = [...storedObject(store, KEY)].map(([key, mark]) => {
    const harness = HARNESS_IDS.find((id) => id === key);
    return [harness ? quotaOf(harness, textOf(fields(mark).kind)) : key, mark] as const;
  });
  return new Map(marks);
}

/** Claude names its weekly limit for a single model after that model, as in "seven_day_opus". */
function quotaOf(harness: Harness, kind: string): string {
  const model = HARNESSES[harness].models.find(({ id }) => kind === `seven_day_${id}`);
  return model ? modelQuota(harness, model.id) : harness;
}

/**
 * Marks the quota that a harness has reported as exhausted until it is available again, or extends the mark. Returns
 * the new end; null if nothing changed.
 */
export function markExhausted(
  store: Store,
  harness: Harness,
  { resetAt, kind }: HarnessLimitSignal,
  now: number,
): number | null {
  const hasResetTime = resetAt !== null && resetAt > now;
  const until = hasResetTime ? Math.min(resetAt, now + LONGEST_MS) : now + LIMIT_FALLBACK_MS;
  const quota = quotaOf(harness, kind);
  const marks = storedMarks(store);
  // Several runs may report the same limit within moments. Without a time from the harness, extend the mark only by a
  // minute or more, so that these reports count once.
  if (markEnd(marks.get(quota)) >= (hasResetTime ? until : until - MINUTE_MS)) return null;
  marks.set(quota, { until, since: now, kind, isEstimate: !hasResetTime });
  store.transaction(() => {
    storeObject(store, KEY, marks);
    store.audit('norv', 'harness.exhausted', quota, { until: new Date(until).toISOString(), kind });
  });
  return until;
}

/** Removes the marks of a harness and its models, even expired ones. Returns false if there were none. */
export function clearMarks(store: Store, harness: Harness): boolean {
  const marks = storedMarks(store);
  const own = [...marks.keys()].filter(
    (quota) => quota === harness || quota.startsWith(modelQuota(harness, '')),
  );
  if (own.length === 0) return false;
  for (const quota of own) marks.delete(quota);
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
