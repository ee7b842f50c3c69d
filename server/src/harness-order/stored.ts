import type { Store } from '../db/store/index.ts';

/** An entry of the key-value table that holds a JSON object; empty when it is missing or can't be read. */
export function storedObject(store: Store, key: string): Map<string, unknown> {
  try {
    const value: unknown = JSON.parse(store.readHeartbeat(key)?.value ?? 'null');
    return new Map(typeof value === 'object' && value !== null ? Object.entries(value) : []);
  } catch {
    return new Map();
  }
}

export function storeObject(store: Store, key: string, entries: ReadonlyMap<string, unknown>): void {
  store.writeHeartbeat(key, JSON.stringify(Object.fromEntries(entries)));
}
