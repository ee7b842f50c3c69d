/** Updates a connection's tool records from its server's listing, and puts dangerous tools into quarantine. */
import type { ListingCounts } from '@norv/shared/api/apps';
import type { Risk } from '@norv/shared/records/apps';
import { sha256Hex } from '#base/sha256.ts';
import { id, now } from '#db/store/core.ts';
import { catalogApp } from '../catalog/index.ts';
import type { McpTool } from '../client/index.ts';
import type { Apps } from '../index.ts';
import { classifyTool, RANK } from './classification.ts';
import { saveToolRow, type ToolRow, toolRows } from './rows.ts';

/** Updates a connection's tool records from a listing, in one transaction. */
export function syncCatalog(apps: Apps, connectionId: string, listed: readonly McpTool[]): ListingCounts {
  const { store, rows } = apps;
  const { db } = store;
  const app = catalogApp(rows.get(connectionId).appId);
  const time = now();
  return store.transaction(() => {
    const stored = new Map(toolRows(db, connectionId).map((row) => [row.name, row]));
    const isFirstListing = [...stored.values()].every(({ status }) => status === 'removed');
    const counts = { new: 0, quarantine: 0, removed: 0 };
    const seen = new Set<string>();

    for (const tool of listed) {
      // SQLite cannot store a lone surrogate, so compare the name in the form in which it will be read back.
      const name = Buffer.from(tool.name).toString();
      if (seen.has(name)) continue;
      seen.add(name);

      const old = stored.get(name);
      const texts = listedTexts(tool);
      const { risk, effect } = classifyTool(app, { name, annotations: texts.annotations }, old);
      const known = old?.status === 'removed' ? undefined : old;
      const reason = known
        ? changeReason(known, risk, texts.schemaHash)
        : newToolReason(risk, isFirstListing);
      if (!known) counts.new++;
      if (reason) counts.quarantine++;
      saveToolRow(db, {
        ...(old ?? { id: id('tol'), connectionId, name, effectManual: 0, rule: 'default', firstSeen: time }),
        ...texts,
        risk,
        effect,
        status: reason ? 'quarantined' : (known?.status ?? 'active'),
        quarantineReason: reason ?? known?.quarantineReason ?? null,
        destructiveLock: reason ? Number(!known && risk === 'destructive') : (known?.destructiveLock ?? 0),
        lastSeen: time,
      });
    }

    // A disabled or quarantined tool keeps its status. As `removed` it would come back active with the next listing.
    for (const row of stored.values()) {
      if (seen.has(row.name) || row.status !== 'active') continue;
      saveToolRow(db, { ...row, status: 'removed' });
      counts.removed++;
    }
    if (counts.quarantine > 0)
      store.audit('system', 'tool.quarantine', connectionId, { count: counts.quarantine });
    return counts;
  });
}

function newToolReason(risk: Risk, isFirstListing: boolean): string | null {
  if (risk === 'destructive') return 'Destruktiv — beim ersten Auftauchen gesperrt. Prüfen und freigeben.';
  if (isFirstListing || risk === 'read') return null;
  return 'Neu seit der letzten Aktualisierung und mit Wirkung. Prüfen und freigeben.';
}

/**
 * Returns why a known tool has to go into quarantine, or null. Only a change at the server counts, not a higher risk
 * from our own rules.
 */
function changeReason(known: ToolRow, risk: Risk, schemaHash: string): string | null {
  const hasGrown =
    known.status === 'active' && known.schemaHash !== schemaHash && RANK[risk] > RANK[known.risk];
  return hasGrown ? `Wirkung geändert (${known.risk} → ${risk}). Prüfen und freigeben.` : null;
}

function listedTexts(tool: McpTool) {
  const description = tool.description ?? '';
  const inputSchema = objectJson(tool.inputSchema);
  const annotations = objectJson(tool.annotations);
  const schemaHash = sha256Hex(
    `{"s":${inputSchema},"a":${annotations},"d":${JSON.stringify(description)}}`,
  ).slice(0, 16);
  return {
    title: tool.title ?? tool.annotations?.title ?? null,
    description,
    inputSchema,
    annotations,
    schemaHash,
  };
}

/** Serialises an object. One that is nested too deeply counts as missing. */
function objectJson(value: object | undefined): string {
  try {
    return JSON.stringify(value ?? {});
  } catch {
    return '{}';
  }
}
