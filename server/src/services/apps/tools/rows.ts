/** The table `tools`: one record per connection and tool name. */
import type { Tool, ToolRule } from '@norv/shared/records/apps';
import type { DB } from '#db/open.ts';
import { statement } from '#db/statements.ts';
import { type StoredTool, TOOL_COLUMNS, toTool } from '../connections/records.ts';
import { TOOL_ACCOUNT } from '../oauth/session-rows.ts';

/** A tool record with the columns that stay in the daemon. Schema and annotations are JSON texts. */
export interface ToolRow extends StoredTool {
  inputSchema: string;
  annotations: string;
  schemaHash: string;
  /** Whether the tool was locked because it was destructive when it first appeared. */
  destructiveLock: number;
}

/** All records of a connection, whatever their status. */
export function toolRows(db: DB, connectionId: string): ToolRow[] {
  return statement<ToolRow>(
    db,
    `SELECT ${TOOL_COLUMNS}, input_schema AS inputSchema, annotations, schema_hash AS schemaHash,
       destructive_lock AS destructiveLock
     FROM tools t WHERE connection_id = ?`,
  ).all(connectionId);
}

export function toolById(db: DB, toolId: string): Tool | null {
  const row = statement<StoredTool>(db, `SELECT ${TOOL_COLUMNS} FROM tools t WHERE id = ?`).get(toolId);
  return row ? toTool(row) : null;
}

/** Inserts a record, or updates the columns that a listing decides. */
export function saveToolRow(db: DB, row: ToolRow): void {
  statement(
    db,
    `INSERT INTO tools (id, connection_id, name, title, description, input_schema, annotations, risk, effect,
       effect_manual, rule, status, quarantine_reason, schema_hash, first_seen, last_seen, destructive_lock)
     VALUES (@id, @connectionId, @name, @title, @description, @inputSchema, @annotations, @risk, @effect,
       @effectManual, @rule, @status, @quarantineReason, @schemaHash, @firstSeen, @lastSeen, @destructiveLock)
     ON CONFLICT (id) DO UPDATE SET title = @title, description = @description, input_schema = @inputSchema,
       annotations = @annotations, risk = @risk, effect = @effect, status = @status,
       quarantine_reason = @quarantineReason, schema_hash = @schemaHash, last_seen = @lastSeen,
       destructive_lock = @destructiveLock`,
  ).run({ ...row });
}

/** Stores the fields that a person can change, except for the rule. */
export function saveToolSettings(db: DB, { id, effect, effectManual, status, quarantineReason }: Tool): void {
  statement(
    db,
    'UPDATE tools SET effect = ?, effect_manual = ?, status = ?, quarantine_reason = ? WHERE id = ?',
  ).run(effect, Number(effectManual), status, quarantineReason, id);
}

/** Stores the rule that a person has chosen, with the account that is signed in now. */
export function saveToolRule(db: DB, toolId: string, rule: ToolRule): void {
  statement(db, `UPDATE tools AS t SET rule = ?, rule_account = ${TOOL_ACCOUNT} WHERE id = ?`).run(
    rule,
    toolId,
  );
}
