import { type Fields, fields, parseJson } from '@norv/shared/json';
import { isOwner } from '@norv/shared/people';
import type { Store } from '#db/store/index.ts';

/** What a person has set under this name; empty when there is nothing or it can't be read. */
export function readPersonal(store: Store, name: string, person: string): Fields {
  return fields(parseJson(store.readHeartbeat(keyOf(name, person))?.value));
}

export function writePersonal(store: Store, name: string, person: string, value: object): void {
  store.writeHeartbeat(keyOf(name, person), JSON.stringify(value));
}

/** The owner's is the one from before there were several people. */
function keyOf(name: string, person: string): string {
  return isOwner(person) ? name : `${name}:${person}`;
}
