import { type Fields, fields, parseJson } from '@norv/shared/json';
import { isOwner } from '@norv/shared/team/people';
import type { Store } from '#db/store/index.ts';

/** A person's settings of this name; empty if there are none or they cannot be read. */
export function readPersonal(store: Store, name: string, person: string): Fields {
  return fields(parseJson(store.readSetting(keyOf(name, person))?.value));
}

export function writePersonal(store: Store, name: string, person: string, value: object): void {
  store.writeSetting(keyOf(name, person), JSON.stringify(value));
}

/** The owner's key has no suffix, because it is older than the support for several people. */
function keyOf(name: string, person: string): string {
  return isOwner(person) ? name : `${name}:${person}`;
}
