/**
 * Groundwork for keeping the databases of two machines in step; the daemon does not load it yet. Each machine records
 * its changes in a journal and applies those of the other. Both end with the same rows, in whatever order the changes
 * arrive (`merge`). `clock.ts` orders the changes, and `lease.ts` names the machine that starts scheduled work.
 */

import { randomBytes } from 'node:crypto';
import { type Fields, fields as fieldsOf, parseJson } from '@norv/shared/json';
import type { DB } from '../open.ts';
import { type SqlValue, statement, valueStatement } from '../statements.ts';
import { tx } from '../tx.ts';
import { type Clock, compareHlc } from './clock.ts';

export type Op = 'insert' | 'update' | 'delete';

export interface JournalEntry {
  id: string;
  /** The timestamp of the change. */
  hlc: string;
  device: string;
  table: string;
  rowId: string;
  op: Op;
  /** New values by column. */
  fields: Fields;
  /** The lease under which the change was made. */
  epoch: number;
}

/** How the changes of a table are merged. */
export type Rule =
  /** Rows are only ever inserted. */
  | { kind: 'append' }
  /** Each field has the value of its latest change. */
  | { kind: 'fields' }
  /** The same, but `field` only moves forward along `order`. Values in `always` win over all others and are final. */
  | StateRule;

export interface StateRule {
  kind: 'state';
  field: string;
  order: readonly string[];
  always: readonly string[];
}

const TABLES = `
  CREATE TABLE IF NOT EXISTS journal (
    id TEXT PRIMARY KEY NOT NULL,
    hlc TEXT NOT NULL,
    device TEXT NOT NULL,
    table_name TEXT NOT NULL,
    row_id TEXT NOT NULL,
    op TEXT NOT NULL,
    fields TEXT NOT NULL,
    epoch INTEGER NOT NULL DEFAULT 0
  );
  CREATE INDEX IF NOT EXISTS journal_hlc ON journal (hlc);
  CREATE TABLE IF NOT EXISTS journal_field (
    table_name TEXT NOT NULL,
    row_id TEXT NOT NULL,
    field TEXT NOT NULL,
    hlc TEXT NOT NULL,
    PRIMARY KEY (table_name, row_id, field)
  );
  CREATE TABLE IF NOT EXISTS journal_tombstone (
    table_name TEXT NOT NULL,
    row_id TEXT NOT NULL,
    hlc TEXT NOT NULL,
    PRIMARY KEY (table_name, row_id)
  );
`;

export class Journal {
  /** The epoch of the lease, stored with every change that is made here. */
  epoch: number;
  readonly #db: DB;
  readonly #clock: Clock;
  readonly #rules: ReadonlyMap<string, Rule>;

  /** `rules` has an entry for each synchronised table. */
  constructor(db: DB, clock: Clock, rules: Readonly<Record<string, Rule>>, epoch = 0) {
    for (const table of Object.keys(rules)) {
      if (!isIdentifier(table)) throw new Error(`Tabellenname ${table}`);
    }
    this.#db = db;
    this.#clock = clock;
    this.#rules = new Map(Object.entries(rules));
    this.epoch = epoch;
    db.exec(TABLES);
  }

  /** Makes a change on this machine and records it in the journal. */
  write(table: string, rowId: string, op: Op, fields: Fields = {}): JournalEntry {
    const hlc = this.#clock.tick();
    const id = hlc.slice(0, 13) + randomBytes(8).toString('hex');
    const { device } = this.#clock;
    const entry: JournalEntry = { id, hlc, device, table, rowId, op, fields, epoch: this.epoch };
    this.apply([entry]);
    return entry;
  }

  /** Returns the entries after a timestamp, or from the beginning, oldest first. */
  since(hlc = '', limit = 5_000): JournalEntry[] {
    const sql = `SELECT id, hlc, device, table_name AS "table", row_id AS rowId, op, fields, epoch
      FROM journal WHERE hlc > ? ORDER BY hlc LIMIT ?`;
    const rows = statement<Omit<JournalEntry, 'fields'> & { fields: string }>(this.#db, sql).all(hlc, limit);
    return rows.map((row) => ({ ...row, fields: fieldsOf(parseJson(row.fields)) }));
  }

  /** The latest timestamp in the journal; empty without entries. */
  lastHlc(): string {
    return valueStatement<string | null>(this.#db, 'SELECT max(hlc) FROM journal').get() ?? '';
  }

  /** Applies changes of any machine in one transaction. Returns how many of them were new. */
  apply(entries: readonly JournalEntry[]): number {
    return tx(this.#db, () => {
      const inOrder = [...entries].sort((a, b) => compareHlc(a.hlc, b.hlc));
      return inOrder.filter((entry) => this.#applyNew(entry)).length;
    });
  }

  #applyNew(entry: JournalEntry): boolean {
    const { id, hlc, device, table, rowId, op, fields, epoch } = entry;
    if (valueStatement(this.#db, 'SELECT 1 FROM journal WHERE id = ?').get(id)) return false;
    if (device !== this.#clock.device) this.#clock.receive(hlc);
    statement(
      this.#db,
      `INSERT INTO journal (id, hlc, device, table_name, row_id, op, fields, epoch)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    ).run(id, hlc, device, table, rowId, op, JSON.stringify(fields), epoch);
    this.#merge(entry);
    return true;
  }

  #merge({ table, rowId, op, hlc, fields }: JournalEntry): void {
    const rule = this.#rules.get(table);
    if (!rule) throw new Error(`Tabelle ${table} wird nicht abgeglichen`);
    if (op === 'delete') {
      this.#delete(table, rowId, hlc);
      return;
    }
    const tombstone = 'SELECT 1 FROM journal_tombstone WHERE table_name = ? AND row_id = ?';
    if (valueStatement(this.#db, tombstone).get(table, rowId)) return;

    const changes = Object.entries(fields).filter(([name]) => isIdentifier(name) && name !== 'id');
    const row = statement<Fields>(this.#db, `SELECT * FROM "${table}" WHERE id = ?`).get(rowId);
    if (!row) this.#insert(table, rowId, changes);
    else if (rule.kind === 'append') return;
    for (const [name, value] of changes) {
      if (row) {
        const current = { value: row[name], hlc: this.#fieldHlc(table, rowId, name) };
        if (!wins(rule, name, { value, hlc }, current)) continue;
        const sql = `UPDATE "${table}" SET "${name}" = ? WHERE id = ?`;
        statement(this.#db, sql).run(sqlValue(value), rowId);
      }
      this.#noteField(table, rowId, name, hlc);
    }
  }

  #delete(table: string, rowId: string, hlc: string): void {
    statement(
      this.#db,
      `INSERT INTO journal_tombstone (table_name, row_id, hlc) VALUES (?, ?, ?)
       ON CONFLICT DO UPDATE SET hlc = max(hlc, excluded.hlc)`,
    ).run(table, rowId, hlc);
    statement(this.#db, `DELETE FROM "${table}" WHERE id = ?`).run(rowId);
  }

  #insert(table: string, rowId: string, changes: [string, unknown][]): void {
    const columns = ['id', ...changes.map(([name]) => name)].map((name) => `"${name}"`);
    const values = [rowId, ...changes.map(([, value]) => sqlValue(value))];
    // Not cached as a prepared statement: the other machine chooses the columns, so the cache could grow without limit.
    this.#db
      .prepare<SqlValue[]>(`INSERT INTO "${table}" (${columns}) VALUES (${columns.map(() => '?')})`)
      .run(...values);
  }

  /** The timestamp of the field's last change; empty when no change is known. */
  #fieldHlc(table: string, rowId: string, field: string): string {
    const sql = 'SELECT hlc FROM journal_field WHERE table_name = ? AND row_id = ? AND field = ?';
    return valueStatement<string>(this.#db, sql).get(table, rowId, field) ?? '';
  }

  #noteField(table: string, rowId: string, field: string, hlc: string): void {
    statement(
      this.#db,
      'INSERT OR REPLACE INTO journal_field (table_name, row_id, field, hlc) VALUES (?, ?, ?, ?)',
    ).run(table, rowId, field, hlc);
  }
}

interface Change {
  value: unknown;
  hlc: string;
}

/**
 * Whether a change replaces the current value. The result must not depend on the order in which changes arrive, or the
 * two machines would differ for good.
 */
function wins(rule: Rule, name: string, next: Change, current: Change): boolean {
  const isLater = compareHlc(next.hlc, current.hlc) > 0;
  if (rule.kind !== 'state' || rule.field !== name) return isLater;
  if (stateWins(rule, next.value, current.value)) return true;
  if (stateWins(rule, current.value, next.value)) return false;
  // The two values have the same rank. If both are final, the one that was set first stays.
  return isIn(rule.always, current.value) ? compareHlc(next.hlc, current.hlc) < 0 : isLater;
}

/** Whether one value of a status replaces another, regardless of when they were set. */
export function stateWins({ order, always }: StateRule, next: unknown, current: unknown): boolean {
  if (next === current || isIn(always, current)) return false;
  if (isIn(always, next)) return true;
  const position = (value: unknown) => (typeof value === 'string' ? order.indexOf(value) : -1);
  return position(next) > position(current);
}

function isIn(values: readonly string[], value: unknown): boolean {
  return values.some((known) => known === value);
}

function isIdentifier(name: string): boolean {
  return /^[a-z_][a-z0-9_]*$/.test(name);
}

function sqlValue(value: unknown): SqlValue {
  if (value === undefined || value === null) return null;
  if (typeof value === 'boolean') return value ? 1 : 0;
  if (typeof value === 'string' || typeof value === 'number' || typeof value === 'bigint') return value;
  return Buffer.isBuffer(value) ? value : JSON.stringify(value);
}
