import { isRecord } from '@norv/shared/json';

/**
 * A fresh answer in which everything that equals what was there before is the old object: loading again
 * redraws only what has changed. Records in lists are compared by their id, wherever they stand.
 */
export function keepEqual<T>(old: unknown, fresh: T): T;
export function keepEqual(old: unknown, fresh: unknown): unknown {
  if (Array.isArray(old) && Array.isArray(fresh)) return keepList(old, fresh);
  if (isRecord(old) && isRecord(fresh)) return keepRecord(old, fresh);
  return fresh;
}

function keepList(old: readonly unknown[], fresh: readonly unknown[]): readonly unknown[] {
  const byId = new Map(old.flatMap((item) => (isRecord(item) && item.id ? [[item.id, item]] : [])));
  const kept = fresh.map((item, index) =>
    keepEqual(isRecord(item) && item.id ? byId.get(item.id) : old[index], item),
  );
  return kept.length === old.length && kept.every((item, index) => Object.is(item, old[index])) ? old : kept;
}

function keepRecord(old: Record<string, unknown>, fresh: Record<string, unknown>): Record<string, unknown> {
  const kept = Object.fromEntries(
    Object.entries(fresh).map(([key, value]) => [key, keepEqual(old[key], value)]),
  );
  const keys = Object.keys(kept);
  const same =
    keys.length === Object.keys(old).length &&
    keys.every((key) => Object.hasOwn(old, key) && Object.is(kept[key], old[key]));
  return same ? old : kept;
}
