/**
 * Changes single entries and fields of a value. What the change does not name stays as it is.
 *
 * An id belongs to its list. An entry is found by the names and ids around it, and by nothing else, because another list
 * can have the same id: each order numbers its items from 1, and a rota names a person on several days. So a merge moves no
 * entries, and adds none to a list that is already there.
 */

import { isDeepStrictEqual } from 'node:util';
import { type Fields, fields, isRecord } from '@norv/shared/json';
import { cutWithEllipsis } from '@norv/shared/text';
import { grouped } from '#base/grouped.ts';
import { HttpError } from '#base/http-error.ts';
import { ownEntry } from '../schema.ts';
import { jsonText } from '../text.ts';

export interface Merged {
  value: unknown;
  /**
   * Whether the change is right only for somebody who knows the stored value: it replaces a whole part, or adds a list of
   * entries, which may be a column that a person has just renamed.
   */
  needsRead: boolean;
}

/** Returns the id of an entry as text, because some models send numbers as text. Null if the entry has none. */
export function idOf(entry: unknown): string | null {
  const { id } = fields(entry);
  return typeof id === 'string' || typeof id === 'number' ? String(id) : null;
}

/** Returns the same text for an entry and its changed version, or for two equal entries without an id. */
export const keyOf = (entry: unknown): string => {
  const id = idOf(entry);
  return id === null ? jsonText(entry) : `#${id}`;
};

/** Merges `given` into the part of a dataset that `name` names: one or several entries into a list, else fields. */
export function merged(name: string, stored: unknown, given: unknown): Merged {
  const merge = new Merge();
  const value = Array.isArray(stored)
    ? merge.entries(name, stored, Array.isArray(given) ? given : [given])
    : merge.part(name, stored, given);
  return { value, needsRead: merge.needsRead };
}

class Merge {
  needsRead = false;

  part(name: string, stored: unknown, given: unknown): unknown {
    if (isRecord(stored) && isRecord(given)) return this.#fields(name, stored, given);
    if (Array.isArray(stored) && Array.isArray(given)) {
      const hasIds = [...stored, ...given].some((entry) => idOf(entry) !== null);
      if (hasIds) return this.entries(name, stored, given);
    }
    if ((stored ?? null) === null) this.needsRead ||= hasEntries(given);
    else if (typeof stored === 'object' && !isDeepStrictEqual(stored, given)) {
      if (hasEntries(stored)) refuseReplacing(name);
      this.needsRead ||= Object.keys(stored ?? {}).length > 0;
    }
    return given;
  }

  /** Shops may send an order twice, so each entry with the id changes. */
  entries(name: string, stored: readonly unknown[], given: readonly unknown[]): unknown[] {
    const places = grouped(stored.keys(), (place) => idOf(stored[place]));
    const list = [...stored];
    for (const one of given) {
      const id = idOf(one);
      const known = id === null ? undefined : places.get(id);
      if (!known) refuseUnknown(name, id);
      for (const place of known) {
        const entry = fields(list[place]);
        list[place] = { ...this.#fields(`${name}.${id}`, entry, fields(one)), id: entry.id };
      }
    }
    return list;
  }

  #fields(name: string, stored: Fields, given: Fields): Fields {
    const changed = Object.entries(given).map(([field, value]) => [
      field,
      this.part(`${name}.${field}`, ownEntry(stored, field), value),
    ]);
    return { ...stored, ...Object.fromEntries(changed) };
  }
}

/** Whether a value has entries with ids, at any depth. */
function hasEntries(value: unknown): boolean {
  if (!Array.isArray(value)) return Object.values(fields(value)).some(hasEntries);
  return value.some((entry) => idOf(entry) !== null || hasEntries(entry));
}

function refuseUnknown(name: string, id: string | null): never {
  const text =
    id === null
      ? `merge ändert Einträge in „${name}“ über ihre id, und einer in deinem Wert hat keine.`
      : `In „${name}“ gibt es keinen Eintrag mit der id ${cutWithEllipsis(id, 80)}, und merge ändert nur vorhandene.`;
  throw new HttpError(
    400,
    `${text} Neue hängst du mit append an (name: "${name}"). Aus einer anderen Liste verschiebst du ihn mit remove (to: "${name}").`,
  );
}

function refuseReplacing(name: string): never {
  throw new HttpError(
    400,
    `merge löscht keine Einträge mit id, und in „${name}“ stehen welche. Löschen geht mit remove. Steht ihre Liste in einem Eintrag ohne id, dann nenn ihn mit seiner Stelle, ab 0 gezählt: name "${name}.0.karten".`,
  );
}
