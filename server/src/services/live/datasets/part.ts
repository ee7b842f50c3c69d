/**
 * Finds the part of a dataset that an agent names with dots, such as the list "board.open", or "orders.17.items" in the
 * entry with the id 17. An entry without an id is named by its place, counted from 0.
 */

import { fields } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import { idOf } from './merge.ts';

interface Part {
  value: unknown;
  /** Whether an entry on the path is named by its place, which may be another entry's by now. */
  isByPlace: boolean;
  /** Returns the whole value with another one for this part. */
  replacedBy: (next: unknown) => unknown;
}

/** Splits the name of a part into the dataset's name, which has no dots, and the path inside the dataset. */
export function splitName(name: string): { dataset: string; path: string } {
  const [dataset = '', ...path] = name.split('.');
  return { dataset, path: path.join('.') };
}

/**
 * Returns the part of a value at a path. Throws if there is none: in a new list with a wrong name, a card would be on no
 * column of the page.
 */
export function partAt(value: unknown, path: string): Part {
  if (!path) return { value, isByPlace: false, replacedBy: (next) => next };
  const names = Array.isArray(value) ? namesOf(value) : Object.keys(fields(value));
  // Names can contain dots, such as "Mo 11.1.", so the longest one counts.
  const known = names.filter((name) => `${path}.`.startsWith(`${name}.`));
  if (known.length === 0) {
    const text = `„${path}“ gibt es dort nicht. Lies den Stand mit \`artifact\`. Eine neue Liste schreibst du mit merge dazu.`;
    throw new HttpError(400, text);
  }
  const name = known.reduce((longest, one) => (one.length > longest.length ? one : longest));
  // A shop may send an order twice. Its last state counts.
  const place = names.lastIndexOf(name);
  const inner = partAt(Object.values(value ?? {})[place], path.slice(name.length + 1));
  return {
    value: inner.value,
    isByPlace: inner.isByPlace || (Array.isArray(value) && !value.some(hasId)),
    replacedBy: (next) => {
      const changed = inner.replacedBy(next);
      return Array.isArray(value) ? value.with(place, changed) : { ...fields(value), [name]: changed };
    },
  };
}

const namesOf = (list: readonly unknown[]): string[] => {
  const hasIds = list.some(hasId);
  return list.map((entry, place) => (hasIds ? (idOf(entry) ?? '') : String(place)));
};

const hasId = (entry: unknown): boolean => idOf(entry) !== null;
