/** Which tools an agent sees. Every query here reads the current state, so a withdrawn right ends at once. */
import type { Effect } from '@norv/shared/records/approval';
import type { AccessScope, Connection, Risk, ToolRule, ToolStatus } from '@norv/shared/records/apps';
import { isUserId } from '@norv/shared/team/people';
import { statement, valueStatement } from '#db/statements.ts';
import { TOOL_RULE } from '../connections/records.ts';
import type { Apps } from '../index.ts';
import { gatewayNameOf, slugOf } from './names.ts';

/** A tool that an agent sees, with what a call needs of its connection. */
export interface VisibleTool {
  id: string;
  connectionId: string;
  name: string;
  title: string | null;
  description: string;
  /** JSON texts, as the server listed them. */
  inputSchema: string;
  annotations: string;
  risk: Risk;
  effect: Effect;
  effectManual: 0 | 1;
  rule: ToolRule;
  slug: string;
  appId: string | null;
  connectionName: string;
  /** The address of an own remote server. */
  url: string | null;
  /** The signed-in account, if it is known. */
  account: string | null;
  /** The connection's person; null for a shared connection. */
  userId: string | null;
}

/** The tools that an agent sees of one connection. */
export interface VisibleConnection {
  connectionId: string;
  slug: string;
  name: string;
  appId: string | null;
  account: string | null;
  toolCount: number;
  /** Whether any of the tools changes something. */
  writes: 0 | 1;
}

/** An agent and the principal for whom it works. A round's id matches no person, so it sees only shared connections. */
export interface Viewer {
  agentId: string;
  principal: string;
}

interface NamedTool {
  name: string;
  title: string | null;
  connectionName: string;
}

interface Condition {
  /** An SQL condition on the tool `t`, its connection `c` and the agent's enablement `e`. */
  sql: string;
  reason(tool: NamedTool & { status: ToolStatus }): string;
}

/** A tool's risk. A person who has said whether a tool only reads knows more than its server and its name. */
const RISK = `CASE
  WHEN t.effect_manual = 0 OR t.effect = 'internal' THEN t.risk
  WHEN t.effect = 'read' THEN 'read'
  WHEN t.risk = 'read' THEN 'write'
  ELSE t.risk END`;

/** The conditions in their order. The table gives both the gateway's filter and the reasons shown for sources. */
const VISIBLE: readonly Condition[] = [
  {
    sql: "c.status = 'active'",
    reason: (tool) => `Die Verbindung „${tool.connectionName}“ ist nicht aktiv.`,
  },
  {
    sql: "t.status = 'active'",
    reason: (tool) =>
      tool.status === 'quarantined'
        ? `${toolLabel(tool)} steht in Quarantäne — der Nutzer prüft es unter Werkzeuge → Apps → ${tool.connectionName} und gibt es frei.`
        : `${toolLabel(tool)} ist abgeschaltet.`,
  },
  { sql: "t.rule <> 'block'", reason: (tool) => `${toolLabel(tool)} ist gesperrt.` },
  {
    sql: 'e.scope IS NOT NULL',
    reason: (tool) =>
      `„${tool.connectionName}“ ist für den Pfleger nicht freigeschaltet — der Nutzer schaltet sie im Profil des Agenten frei.`,
  },
  {
    sql: `e.scope = 'all' OR ${RISK} = 'read'`,
    reason: changesReason,
  },
];

/** Says that a tool can be no source because it may change something. People often know better than its name. */
export function changesReason(tool: NamedTool): string {
  return `${toolLabel(tool)} gilt als verändernd — als Quelle gehen nur lesende Werkzeuge. Liest es doch nur, sagt der Nutzer das unter Werkzeuge → Apps mit dem Effekt „Lesen“.`;
}

const ACCOUNT = '(SELECT account FROM oauth_sessions WHERE connection_id = c.id) AS account';
const PRINCIPAL_SEES = 'c.workspace_id = @workspaceId AND (c.user_id IS NULL OR c.user_id = @principal)';

/** The join starts at the enablements, so that an agent without any costs one index lookup. */
const FROM_VISIBLE = `FROM agent_connections e
  CROSS JOIN connections c ON c.id = e.connection_id
  CROSS JOIN tools t ON t.connection_id = c.id
  WHERE e.agent_id = @agentId AND ${PRINCIPAL_SEES} AND ${VISIBLE.map(({ sql }) => `(${sql})`).join(' AND ')}`;

/** Returns the name of a tool for sentences that people read. */
export function toolLabel({ name, title, connectionName }: NamedTool): string {
  return `„${title || name}“ (${connectionName})`;
}

/** Returns the data that a run's tool list needs of every visible tool, ordered by slug and name. */
export function visibleTools({ store: { db }, workspaceId }: Apps, { agentId, principal }: Viewer) {
  return statement<Pick<VisibleTool, 'slug' | 'connectionName' | 'name' | 'description' | 'inputSchema'>>(
    db,
    `SELECT c.slug, c.name AS connectionName, t.name, t.description, t.input_schema AS inputSchema
     ${FROM_VISIBLE} ORDER BY c.slug, t.name`,
  ).all({ workspaceId, agentId, principal });
}

/** The connections of which the agent sees any tool, ordered by slug. */
export function visibleConnections(
  { store: { db }, workspaceId }: Apps,
  { agentId, principal }: Viewer,
): VisibleConnection[] {
  return statement<VisibleConnection>(
    db,
    `SELECT c.id AS connectionId, c.slug, c.name, c.app_id AS appId, ${ACCOUNT}, count(*) AS toolCount,
       max(${RISK} <> 'read') AS writes
     ${FROM_VISIBLE} GROUP BY e.connection_id ORDER BY c.slug`,
  ).all({ workspaceId, agentId, principal });
}

/** The first visible tool with this gateway name, in the order of tool names. */
export function gatewayTarget(
  { store: { db }, workspaceId }: Apps,
  { agentId, principal }: Viewer,
  gatewayName: string,
): VisibleTool | null {
  const slug = slugOf(gatewayName);
  const found = statement<{ id: string; name: string }>(
    db,
    `SELECT t.id, t.name ${FROM_VISIBLE} AND c.slug = @slug ORDER BY t.name`,
  )
    .all({ workspaceId, agentId, principal, slug })
    .find(({ name }) => gatewayNameOf(slug, name) === gatewayName);
  if (!found) return null;
  const tool = statement<VisibleTool>(
    db,
    `SELECT t.id, t.connection_id AS connectionId, t.name, t.title, t.description,
       t.input_schema AS inputSchema, t.annotations,
       ${RISK} AS risk, t.effect, t.effect_manual AS effectManual, ${TOOL_RULE} AS rule, c.slug, c.app_id AS appId,
       c.name AS connectionName, c.config ->> 'url' AS url, c.user_id AS userId, ${ACCOUNT}
     FROM tools t JOIN connections c ON c.id = t.connection_id WHERE t.id = ?`,
  ).get(found.id);
  return tool ?? null;
}

/**
 * Whether the connection of this gateway name belongs to somebody else than the principal, and isn't shared. A removed
 * one no longer tells whose it was, so in a round with other people it counts as somebody else's.
 */
export function isOfOthers(
  { store: { db }, workspaceId }: Apps,
  principal: string,
  gatewayName: string,
): boolean {
  const sql = `SELECT ${PRINCIPAL_SEES} FROM connections c
    WHERE c.workspace_id = @workspaceId AND c.slug = @slug`;
  const values = { workspaceId, principal, slug: slugOf(gatewayName) };
  return !(valueStatement<number>(db, sql).get(values) ?? isUserId(principal));
}

/** The connection of this gateway name, if it is known to need a new sign-in. */
export function lacksSignIn(
  { store: { db }, workspaceId }: Apps,
  gatewayName: string,
): Pick<Connection, 'name' | 'userId'> | null {
  const sql = `SELECT name, user_id AS userId FROM connections
    WHERE workspace_id = ? AND slug = ? AND health = 'sign_in_required'`;
  return (
    statement<Pick<Connection, 'name' | 'userId'>>(db, sql).get(workspaceId, slugOf(gatewayName)) ?? null
  );
}

/** The account that is signed in to the connection of this gateway name; null if there is none or if it is unknown. */
export function accountOf({ store: { db }, workspaceId }: Apps, gatewayName: string): string | null {
  const sql = `SELECT ${ACCOUNT} FROM connections c WHERE c.workspace_id = ? AND c.slug = ?`;
  return (
    statement<{ account: string | null }>(db, sql).get(workspaceId, slugOf(gatewayName))?.account ?? null
  );
}

/** Why the agent does not see a tool; null if none of the principal's connections has a tool with this name. */
export function hiddenReason(
  { store: { db }, workspaceId }: Apps,
  { agentId, principal }: Viewer,
  gatewayName: string,
): string | null {
  const slug = slugOf(gatewayName);
  const firstFailed = VISIBLE.map(({ sql }, index) => `WHEN (${sql}) IS NOT TRUE THEN ${index}`).join(' ');
  const tool = statement<NamedTool & { status: ToolStatus; failed: number }>(
    db,
    `SELECT t.name, t.title, t.status, c.name AS connectionName, CASE ${firstFailed} ELSE -1 END AS failed
     FROM connections c JOIN tools t ON t.connection_id = c.id
       LEFT JOIN agent_connections e ON e.connection_id = c.id AND e.agent_id = @agentId
     WHERE c.slug = @slug AND ${PRINCIPAL_SEES} AND t.status <> 'removed' ORDER BY t.name`,
  )
    .all({ workspaceId, agentId, principal, slug })
    .find(({ name }) => gatewayNameOf(slug, name) === gatewayName);
  if (!tool) return null;
  return VISIBLE[tool.failed]?.reason(tool) ?? `${toolLabel(tool)} ist für den Pfleger nicht aufrufbar.`;
}

/** The agent's scope on every connection that the principal sees, oldest connection first. */
export function enablements({ store: { db }, workspaceId }: Apps, { agentId, principal }: Viewer) {
  return statement<{ connectionId: string; scope: AccessScope | null }>(
    db,
    `SELECT c.id AS connectionId, e.scope FROM connections c
       LEFT JOIN agent_connections e ON e.connection_id = c.id AND e.agent_id = @agentId
     WHERE ${PRINCIPAL_SEES} ORDER BY c.created, c.rowid`,
  ).all({ workspaceId, agentId, principal });
}
