import { fields, parseJson } from '@norv/shared/json';
import type { Store } from '#db/store/index.ts';

/** An entry of the key-value table that holds a JSON object; empty when it is missing or can't be read. */
export function storedObject(store: Store, key: string): Map<string, unknown> {
  return new Map(Object.entries(fields(parseJson(store.readSetting(key)?.value))));
}

export function storeObject(store: Store, key: string, entries: ReadonlyMap<string, unknown>): void {
  store.writeSetting(key, JSON.stringify(Object.fromEntries(entries)));
}
