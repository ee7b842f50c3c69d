import { isRecord } from '@norv/shared/json';

/**
 * Returns the new data, but with the old object for each part that has not changed, so that loading again only
 * re-renders changes. Records in lists are matched by their id, regardless of their position.
 */
export function keepEqual<T>(old: unknown, fresh: T): T;
export function keepEqual(old: unknown, fresh: unknown): unknown {
  if (isSame(old, fresh)) return old;
  if (Array.isArray(old) && Array.isArray(fresh)) return keepList(old, fresh);
  if (isRecord(old) && isRecord(fresh)) return keepRecord(old, fresh);
  return fresh;
}

function keepList(old: readonly unknown[], fresh: readonly unknown[]): readonly unknown[] {
  const byId = new Map(old.flatMap((item) => (isRecord(item) && item.id ? [[item.id, item]] : [])));
  return fresh.map((item, index) =>
    keepEqual(isRecord(item) && item.id ? byId.get(item.id) : old[index], item),
  );
}

function keepRecord(old: Record<string, unknown>, fresh: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(fresh).map(([key, value]) => [key, keepEqual(old[key], value)]));
}

/** Compares without creating objects, because usually nothing has changed in a megabyte of records. */
function isSame(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((item, index) => isSame(item, other[index]));
  }
  if (!isRecord(one) || !isRecord(other)) return false;
  const keys = Object.keys(one);
  return (
    keys.length === Object.keys(other).length &&
    keys.every((key) => Object.hasOwn(other, key) && isSame(one[key], other[key]))
  );
}
