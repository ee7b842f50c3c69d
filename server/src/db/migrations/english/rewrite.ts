import type { DB } from '../../open.ts';

type Change = (value: unknown) => unknown;

/** A copy of the shared helper: a released migration must not change when other code does. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** What is listed for a stored word or field name. `constructor` finds nothing, though every object has one. */
export function listed<T>(entries: Readonly<Record<string, T>>, name: string): T | undefined {
  return Object.hasOwn(entries, name) ? entries[name] : undefined;
}

/** The object with other names for some of its fields. What is no object stays. */
export function rename(value: unknown, names: Readonly<Record<string, string>>): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([field, content]) => [listed(names, field) ?? field, content]),
  );
}

/** The object with other contents of some of its fields. What is no object stays. */
export function changeFields(value: unknown, changes: Readonly<Record<string, Change>>): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([field, content]) => {
      const change = listed(changes, field);
      return [field, change ? change(content) : content];
    }),
  );
}

/** Changes texts and leaves anything else. */
export function ifText(change: (text: string) => string): Change {
  return (value) => (typeof value === 'string' ? change(value) : value);
}

/** Changes each element of a list and leaves anything else. */
export function ifList(change: Change): Change {
  return (value) => (Array.isArray(value) ? value.map((element) => change(element)) : value);
}

/** Writes JSON without blanks. What is no JSON stays as it is. */
export function changeJson(text: string, change: Change): string {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return text;
  }
  return JSON.stringify(change(value));
}

/** Writes back the texts of a column that `change` changes. */
export function rewriteColumn(
  db: DB,
  table: string,
  column: string,
  change: (text: string) => string,
  { where = 'true', or = 'ABORT' }: { where?: string; or?: 'ABORT' | 'IGNORE' | 'REPLACE' } = {},
): void {
  // All rows are read first: nothing can be written while a statement runs.
  const rows = db.prepare(
    `SELECT rowid, ${column} FROM ${table} WHERE typeof(${column}) = 'text' AND (${where})`,
  );
  const update = db.prepare(`UPDATE OR ${or} ${table} SET ${column} = ? WHERE rowid = ?`);
  for (const [rowid, text] of rows.raw().all() as [number, string][]) {
    const changed = change(text);
    if (changed !== text) update.run(changed, rowid);
  }
}
