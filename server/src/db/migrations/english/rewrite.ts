import type { DB } from '../../open.ts';

type Change = (value: unknown) => unknown;

/** A copy of the shared helper, because a released migration must not change when other code does. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/**
 * Looks up a stored word or field name. Ignores inherited properties, so that a name such as `constructor` finds
 * nothing.
 */
export function listed<T>(entries: Readonly<Record<string, T>>, name: string): T | undefined {
  return Object.hasOwn(entries, name) ? entries[name] : undefined;
}

/** Renames fields of an object. Other values stay unchanged. */
export function rename(value: unknown, names: Readonly<Record<string, string>>): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([field, content]) => [listed(names, field) ?? field, content]),
  );
}

/** Changes the values of fields of an object. Other values stay unchanged. */
export function changeFields(value: unknown, changes: Readonly<Record<string, Change>>): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([field, content]) => {
      const change = listed(changes, field);
      return [field, change ? change(content) : content];
    }),
  );
}

/** Applies a change to texts only. Other values stay unchanged. */
export function ifText(change: (text: string) => string): Change {
  return (value) => (typeof value === 'string' ? change(value) : value);
}

/** Applies a change to each element of a list. Other values stay unchanged. */
export function ifList(change: Change): Change {
  return (value) => (Array.isArray(value) ? value.map((element) => change(element)) : value);
}

/** Applies a change to JSON text and returns it without whitespace. Invalid JSON stays unchanged. */
export function changeJson(text: string, change: Change): string {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return text;
  }
  return JSON.stringify(change(value));
}

/** Applies `change` to each text in a column and stores the results that differ. */
export function rewriteColumn(
  db: DB,
  table: string,
  column: string,
  change: (text: string) => string,
  { where = 'true', or = 'ABORT' }: { where?: string; or?: 'ABORT' | 'IGNORE' | 'REPLACE' } = {},
): void {
  // Read all rows first: SQLite cannot write while this connection still reads a statement's rows.
  const rows = db.prepare(
    `SELECT rowid, ${column} FROM ${table} WHERE typeof(${column}) = 'text' AND (${where})`,
  );
  const update = db.prepare(`UPDATE OR ${or} ${table} SET ${column} = ? WHERE rowid = ?`);
  for (const [rowid, text] of rows.raw().all() as [number, string][]) {
    const changed = change(text);
    if (changed !== text) update.run(changed, rowid);
  }
}
