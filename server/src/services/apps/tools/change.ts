/*
 * Applies a person's change to one stored tool. Access is checked first, then each value is
 * validated, and only then is the complete new record built and saved, so a refused change writes
 * nothing. The settings and their audit entries share one transaction. The caller gets the record
 * as it was built, without another read.
 */
import type { ToolChanges } from '@norv/shared/api/apps';
import { EFFECTS } from '@norv/shared/records/approval';
import { TOOL_RULES, type Tool } from '@norv/shared/records/apps';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { catalogApp } from '../catalog/index.ts';
import type { Apps } from '../index.ts';
import { effectFor } from './classification.ts';
import { saveToolRule, saveToolSettings, toolById } from './rows.ts';

/** The values come unchecked from a request. An `effect` of null returns to the automatic effect. */
export type ToolChange = Unchecked<ToolChanges>;

/**
 * A person can set only these two. `quarantined` and `removed` are refused as input.
 */
const SETTABLE_STATUSES = ['active', 'disabled'] as const;

/** Sets a tool's rule, effect or status, if `by` manages its connection. */
export function changeTool(apps: Apps, toolId: string, change: ToolChange, by = OWNER_ID): Tool {
  const { store, rows } = apps;
  const { db } = store;
  const old = toolById(db, toolId);
  const connection = old && rows.find(old.connectionId);
  // An unknown tool and one on another person's connection give the same answer, so the caller
  // does not learn that it exists.
  if (!old || !connection || (connection.userId && connection.userId !== by)) {
    throw new HttpError(404, 'Werkzeug nicht gefunden');
  }
  if (!connection.userId && !isOwner(by))
    throw new HttpError(403, 'Verbindungen für alle verwaltet der Besitzer.');

  const rule = chosen(TOOL_RULES, change.rule, 'Ungültige Regel');
  const status = chosen(SETTABLE_STATUSES, change.status, 'Status: active oder disabled');
  // Null passes validation as if nothing was given, and is handled separately below.
  const effect = chosen(EFFECTS, change.effect ?? undefined, 'Ungültiger Effekt');
  // A value that was not given spreads nothing and leaves the old field. Activating clears the
  // quarantine reason, while disabling keeps it.
  const tool: Tool = {
    ...old,
    ...(rule && { rule }),
    ...(status && { status }),
    ...(status === 'active' && { quarantineReason: null }),
    ...(effect && { effect, effectManual: true }),
    ...(change.effect === null && {
      effect: effectFor(catalogApp(connection.appId), old.name, old.risk),
      effectManual: false,
    }),
  };

  const { name } = tool;
  store.transaction(() => {
    saveToolSettings(db, tool);
    if (rule) saveToolRule(db, toolId, rule);
    // Only the step out of quarantine is logged as an approval, and a rule only if it differs from
    // the old one.
    if (old.status === 'quarantined' && status === 'active')
      store.audit('human', 'tool.approved', toolId, { name });
    if (tool.rule !== old.rule) store.audit('human', 'tool.rule', toolId, { name, rule });
  });
  return tool;
}

/**
 * Compares by identity without conversion, so `['ask']` does not pass as `'ask'`. Undefined means
 * no change, and any other unlisted value ends in a 400.
 */
function chosen<Value>(allowed: readonly Value[], given: unknown, refusal: string): Value | undefined {
  const value = allowed.find((candidate) => candidate === given);
  if (given !== undefined && value === undefined) throw new HttpError(400, refusal);
  return value;
}
