/** Which connections an agent may use, and the overview of them in its system prompt. */
import { ACCESS_SCOPES, type AccessScope, type AgentTools } from '@norv/shared/records/apps';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { now } from '#db/store/core.ts';
import { inertSingleLine } from '#services/text.ts';
import type { Apps } from '../index.ts';
import { toolNamesText } from './names.ts';
import { enablements, type Viewer, visibleConnections } from './visibility.ts';

const SEPARATE_ACCOUNTS =
  'Mehrere Einträge derselben App sind getrennte Konten — nimm das, das zur Aufgabe passt (am Namen und Werkzeug-Präfix zu erkennen). Ist unklar, welches gemeint ist, frag nach, statt zu raten.';

/** Sets the agent's scope for a connection. Null removes the connection from the agent. */
export function setAgentConnection(
  apps: Apps,
  agentId: string,
  connectionId: string,
  scope: AccessScope | null,
): void {
  const { store, rows } = apps;
  const { db } = store;
  // Throws 404 for an unknown connection.
  rows.get(connectionId);
  if (scope !== null && !ACCESS_SCOPES.includes(scope)) throw new HttpError(400, 'Umfang: read oder all');
  store.transaction(() => {
    if (scope === null) {
      statement(db, 'DELETE FROM agent_connections WHERE agent_id = ? AND connection_id = ?').run(
        agentId,
        connectionId,
      );
    } else {
      statement(
        db,
        `INSERT INTO agent_connections (agent_id, connection_id, scope, created) VALUES (?, ?, ?, ?)
         ON CONFLICT (agent_id, connection_id) DO UPDATE SET scope = excluded.scope`,
      ).run(agentId, connectionId, scope, now());
    }
    store.audit('human', 'app.agent', connectionId, { agentId, scope });
  });
}

/** The agent's scope and its number of visible tools, for each connection that the person sees. */
export function agentConnections(apps: Apps, viewer: Viewer): AgentTools['connections'] {
  const toolCounts = new Map(
    visibleConnections(apps, viewer).map((row) => [row.connectionId, row.toolCount]),
  );
  return enablements(apps, viewer).map((row) => ({ ...row, visible: toolCounts.get(row.connectionId) ?? 0 }));
}

export function agentAppsText(apps: Apps, viewer: Viewer): string | null {
  const connections = visibleConnections(apps, viewer);
  if (connections.length === 0) return null;
  const lines = connections.map(({ name, account, slug, toolCount, writes }) => {
    const details = [
      account && `Konto ${account}`,
      `Werkzeuge ${toolNamesText(slug)}`,
      toolCount,
      !writes && 'nur lesen',
    ];
    // The account's name comes from the provider and may contain line breaks.
    return inertSingleLine(`- ${name} (${details.filter(Boolean).join(', ')})`);
  });
  const appIds = connections.flatMap(({ appId }) => appId ?? []);
  if (new Set(appIds).size < appIds.length) lines.push(SEPARATE_ACCOUNTS);
  return lines.join('\n');
}
