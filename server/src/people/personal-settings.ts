import { isOwner } from '@norv/shared/people';
import type { Store } from '../db/store/index.ts';

/** What a person has set under this name; empty when there is nothing or it can't be read. */
export function readPersonal(store: Store, name: string, person: string): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(store.readHeartbeat(keyOf(name, person))?.value ?? 'null');
    return typeof stored === 'object' && stored !== null && !Array.isArray(stored) ? { ...stored } : {};
  } catch {
    return {};
  }
}

export function writePersonal(store: Store, name: string, person: string, value: object): void {
  store.writeHeartbeat(keyOf(name, person), JSON.stringify(value));
}

/** The owner's is the one from before there were several people. */
function keyOf(name: string, person: string): string {
  return isOwner(person) ? name : `${name}:${person}`;
}
