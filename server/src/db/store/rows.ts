import type { DB } from '../open.ts';
import { type SqlValue, statement } from '../statements.ts';

/**
 * Writes the given columns of the row with this id in one statement. `undefined` leaves a column unchanged, and `null`
 * clears it. Table and column names become part of the SQL, so they must never come from outside.
 */
export function changeRow(
  db: DB,
  table: string,
  row: string,
  columns: Readonly<Record<string, SqlValue | boolean | undefined>>,
): void {
  const values: Record<string, SqlValue> = {};
  for (const [name, value] of Object.entries(columns)) {
    if (value !== undefined) values[name] = typeof value === 'boolean' ? Number(value) : value;
  }
  const names = Object.keys(values);
  if (names.length === 0) return;
  const changes = names.map((name) => `${name} = @${name}`).join(', ');
  statement(db, `UPDATE ${table} SET ${changes} WHERE id = @row`).run({ ...values, row });
}
