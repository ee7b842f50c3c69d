/** Brings the stored risks and effects of all tools in line with this version's rules, without a request. */
import { statement } from '#db/statements.ts';
import { type CatalogAppDef, catalogApp } from '../catalog/index.ts';
import type { Apps } from '../index.ts';
import { classifyTool } from './classification.ts';
import type { ToolRow } from './rows.ts';

type Classified = Pick<
  ToolRow,
  | 'id'
  | 'name'
  | 'annotations'
  | 'risk'
  | 'effect'
  | 'effectManual'
  | 'status'
  | 'quarantineReason'
  | 'destructiveLock'
> & { appId: string | null };

/**
 * Classifies all stored tools anew. Agents and cards use the stored values, so without this a new rule would apply only
 * after the connection's next check. An effect that a person has set stays. A tool that was locked as destructive and no
 * longer is becomes active; one whose risk grows is not locked.
 */
export function reclassifyTools({ store, workspaceId }: Apps): void {
  const { db } = store;
  const tools = statement<Classified>(
    db,
    `SELECT t.id, t.name, t.annotations, t.risk, t.effect, t.effect_manual AS effectManual, t.status,
       t.quarantine_reason AS quarantineReason, t.destructive_lock AS destructiveLock, c.app_id AS appId
     FROM tools t JOIN connections c ON c.id = t.connection_id
     WHERE c.workspace_id = ?`,
  ).all(workspaceId);
  store.transaction(() => {
    for (const tool of tools) {
      const app = catalogApp(tool.appId);
      // The catalogue of this version may lack the app.
      if (tool.appId !== null && !app) continue;
      const now = classifiedAnew(app, tool);
      if (now.risk === tool.risk && now.effect === tool.effect && now.status === tool.status) continue;
      statement(
        db,
        `UPDATE tools SET risk = @risk, effect = @effect, status = @status, quarantine_reason = @quarantineReason
         WHERE id = @id`,
      ).run(now);
    }
  });
}

function classifiedAnew(app: CatalogAppDef | null, tool: Classified) {
  const { id, status, quarantineReason, destructiveLock } = tool;
  const { risk, effect } = classifyTool(app, tool, tool);
  return status === 'quarantined' && destructiveLock === 1 && risk !== 'destructive'
    ? { id, risk, effect, status: 'active' as const, quarantineReason: null }
    : { id, risk, effect, status, quarantineReason };
}
