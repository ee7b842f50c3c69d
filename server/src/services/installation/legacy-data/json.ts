/** Converts the JSON files of the data folder. */
import { fields, isRecord, parseJson } from '@norv/shared/json';
import {
  MEMORY_ENTRY_KEYS,
  MEMORY_ENTRY_VALUES,
  type Names,
  PRICE_KEYS,
  QUESTION_KEYS,
  QUESTION_VALUES,
  type Values,
} from './names.ts';

/** Converts one line of the fact file. Returns a line that is no JSON object unchanged. */
export function migrateFactLine(line: string): string {
  const fact = parseJson(line);
  return isRecord(fact) ? JSON.stringify(renameFields(fact, MEMORY_ENTRY_KEYS, MEMORY_ENTRY_VALUES)) : line;
}

/** Renames the top-level fields of a JSON object, and returns compact JSON. Returns any other text unchanged. */
export function migrateObject(text: string, keys: Names): string {
  const value = parseJson(text);
  return isRecord(value) ? JSON.stringify(renameFields(value, keys)) : text;
}

/** Converts the test questions of the memory search. Undefined if there is nothing to change. */
export function migrateQuestions(list: unknown): unknown {
  if (!Array.isArray(list) || !list.some((entry) => hasAnyOf(entry, QUESTION_KEYS))) return undefined;
  return list.map((entry) => (isRecord(entry) ? renameFields(entry, QUESTION_KEYS, QUESTION_VALUES) : entry));
}

/** Converts the prices of the models. Undefined if there is nothing to change. */
export function migratePrices(prices: unknown): unknown {
  const models = Object.entries(fields(prices));
  if (!models.some(([, price]) => hasAnyOf(price, PRICE_KEYS))) return undefined;
  return Object.fromEntries(
    models.map(([model, price]) => [model, isRecord(price) ? renameFields(price, PRICE_KEYS) : price]),
  );
}

function hasAnyOf(value: unknown, keys: Names): boolean {
  return isRecord(value) && Object.keys(keys).some((key) => Object.hasOwn(value, key));
}

function renameFields(record: Readonly<Record<string, unknown>>, keys: Names, values: Values = {}) {
  return Object.fromEntries(
    Object.entries(record).map(([old, value]) => {
      const key = Object.hasOwn(keys, old) ? (keys[old] ?? old) : old;
      const table = values[key] ?? {};
      const isOld = typeof value === 'string' && Object.hasOwn(table, value);
      return [key, isOld ? table[value] : value];
    }),
  );
}
