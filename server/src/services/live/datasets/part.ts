/**
 * Finds the part of a dataset that an agent names with dots, such as the list "board.open", or "orders.17.items" in the
 * entry with the id 17. An entry without an id is named by its place, counted from 0.
 */

import { fields, isRecord } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import { ownEntry } from '../schema.ts';
import { idOf } from './merge.ts';

export interface Part {
  value: unknown;
  /** Returns the whole value with another one for this part. */
  replacedBy: (next: unknown) => unknown;
}

/** Splits the name of a part into the dataset's name, which has no dots, and the path inside the dataset. */
export function splitName(name: string): { dataset: string; path: string } {
  const [dataset = '', ...path] = name.split('.');
  return { dataset, path: path.join('.') };
}

/**
 * Returns the part of a value at a path. It may be a field that does not exist yet, such as the tasks of a new card. Throws
 * if there is no such entry or object.
 */
export function partAt(value: unknown, path: string): Part {
  if (!path) return { value, replacedBy: (next) => next };
  const names = Array.isArray(value) ? namesOf(value) : Object.keys(fields(value));
  // Names can contain dots, such as "Mo 11.1.", so the longest one counts. Of an order that came again, the last counts.
  const known = names.filter((name) => `${path}.`.startsWith(`${name}.`));
  const name = known.reduce((longest, one) => (one.length > longest.length ? one : longest), '');
  if (!known.length && (!isRecord(value ?? {}) || path.includes('.'))) {
    throw new HttpError(
      400,
      `„${path}“ gibt es dort nicht. Lies den Stand mit \`artifact\`. Neue Felder schreibst du mit merge dazu.`,
    );
  }
  const field = known.length ? name : path;
  const place = names.lastIndexOf(field);
  const child = Array.isArray(value) ? value[place] : ownEntry(fields(value), field);
  const inner = partAt(child, path.slice(field.length + 1));
  return {
    value: inner.value,
    replacedBy: (next) => {
      const changed = inner.replacedBy(next);
      return Array.isArray(value) ? value.with(place, changed) : { ...fields(value), [field]: changed };
    },
  };
}

const namesOf = (list: readonly unknown[]): string[] => {
  const hasIds = list.some((entry) => idOf(entry) !== null);
  return list.map((entry, place) => (hasIds ? (idOf(entry) ?? '') : String(place)));
};
