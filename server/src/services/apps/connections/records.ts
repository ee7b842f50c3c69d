/** Builds the `Connection` and `Tool` records that callers and clients get. They never hold an access value. */

import { fields, parseJson } from '@norv/shared/json';
import type { AccessScope, Connection, ConnectionOAuth, Tool } from '@norv/shared/records/apps';
import { isOwner } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { statement } from '#db/statements.ts';
import { maskArgs, maskText, scrubHead, secretArgValues } from '../access-values.ts';
import { catalogApp, logoForConnection, targetOf } from '../catalog/index.ts';
import { readAnnotations } from '../client/messages.ts';
import type { Apps } from '../index.ts';
import type { SessionInfo } from '../oauth/index.ts';
import { TOOL_ACCOUNT } from '../oauth/session-rows.ts';
import { isUnclearTool } from '../tools/classification.ts';
import type { ConnectionRow } from './rows.ts';

const SHOWN_ARG_MAX = 80;
const IN_IDS = 'connection_id IN (SELECT value FROM json_each(?))';

/** The rule of the tool `t`. "allow" holds only for the account that was signed in when a person chose it. */
export const TOOL_RULE = `
  CASE WHEN t.rule = 'allow' AND t.rule_account IS NOT ${TOOL_ACCOUNT} THEN 'default' ELSE t.rule END`;

/** The columns of the table `tools`, as `t`, under the names that `toTool` reads. */
export const TOOL_COLUMNS = `
  id, connection_id AS connectionId, name, title, description, risk, effect, effect_manual AS effectManual,
  ${TOOL_RULE} AS rule,
  status, quarantine_reason AS quarantineReason, first_seen AS firstSeen, last_seen AS lastSeen`;

export type StoredTool = Omit<Tool, 'effectManual' | 'isUnclear'> & { effectManual: number };

/** The records of these rows, with the same four queries however many rows there are. */
export function toConnections({ store, vault, oauth }: Apps, rows: ConnectionRow[]): Connection[] {
  if (rows.length === 0) return [];
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const counts = statement<{ id: string; active: number; quarantined: number }>(
    store.db,
    `SELECT connection_id AS id, sum(status = 'active') AS active, sum(status = 'quarantined') AS quarantined
     FROM tools WHERE ${IN_IDS} GROUP BY connection_id`,
  ).all(ids);
  const sessions = oauth.sessions();
  const enablements = statement<{ id: string; agentId: string; scope: AccessScope }>(
    store.db,
    `SELECT connection_id AS id, agent_id AS agentId, scope FROM agent_connections WHERE ${IN_IDS} ORDER BY rowid`,
  ).all(ids);
  const secrets = vault.labels(rows.flatMap((row) => row.secretRefs.flatMap((ref) => ref.secretId ?? [])));

  return rows.map((row) => {
    const { config, secretRefs, ...columns } = row;
    const app = catalogApp(row.appId);
    const count = counts.find(({ id }) => id === row.id);
    return {
      ...columns,
      appName: app?.name ?? null,
      logo: logoForConnection(app, row.name, config.url),
      auth: config.auth ?? (secretRefs.length > 0 ? 'token' : 'none'),
      oauth: config.auth ? toOAuth(row, sessions.get(row.id)) : null,
      target: targetText(row),
      env: Object.keys(config.stdio?.env ?? {}),
      options: config.options ?? {},
      secrets: secretRefs.map(({ key, label, secretId, optional }) => {
        const secret = secrets.get(secretId ?? '');
        const { id = null, name = null, hint = null } = secret ?? {};
        return { key, label, secretId: id, secretName: name, hint, optional };
      }),
      healthMessage: row.healthMessage && scrubHead(row.healthMessage, inlineSecrets(row)),
      toolCount: count?.active ?? 0,
      quarantinedCount: count?.quarantined ?? 0,
      agents: enablements.filter(({ id }) => id === row.id).map(({ agentId, scope }) => ({ agentId, scope })),
    };
  });
}

export function toConnection(apps: Apps, row: ConnectionRow): Connection {
  const [connection] = toConnections(apps, [row]);
  if (!connection) throw new Error('A row has no record');
  return connection;
}

/**
 * The record as this person may see it: without the names and hints of secrets if a member looks at a shared
 * connection.
 */
export function connectionViewFor(connection: Connection, userId: string): Connection {
  if (isOwner(userId) || connection.userId === userId) return connection;
  const secrets = connection.secrets.map((secret) => ({ ...secret, secretName: null, hint: null }));
  return { ...connection, secrets };
}

/** A connection's tools without the removed ones: quarantined first, then those with an effect, then by name. */
export function listConnectionTools({ store, rows }: Apps, connectionId: string): Tool[] {
  const connection = rows.get(connectionId);
  const app = catalogApp(connection.appId);
  return statement<StoredTool & { hints: string }>(
    store.db,
    `SELECT ${TOOL_COLUMNS}, annotations AS hints FROM tools t WHERE connection_id = ? AND status != 'removed'
     ORDER BY status = 'quarantined' DESC, risk = 'read', name`,
  )
    .all(connection.id)
    .map(({ hints, ...row }) => {
      const tool = toTool(row);
      const annotations = readAnnotations(fields(parseJson(hints)));
      const isUnclear =
        tool.status === 'active' && !tool.effectManual && isUnclearTool(app, { ...tool, annotations });
      return { ...tool, ...(isUnclear && { isUnclear }) };
    });
}

export function toTool(row: StoredTool): Tool {
  return { ...row, effectManual: row.effectManual === 1 };
}

/** The access values that are written into the arguments of an own command or into an own address. */
export function inlineSecrets(row: ConnectionRow | null): string[] {
  return secretArgValues(row?.config.stdio?.args ?? [row?.config.url ?? '']);
}

/** A command line with its access values masked, for display, the audit log and comparing commands. */
export function commandTarget({ command, args }: { command: string; args: readonly string[] }): string {
  const shown = maskArgs(args)
    .map((arg) => (/[\s"']/.test(arg) ? JSON.stringify(arg) : arg))
    .map((arg) => (arg.length > SHOWN_ARG_MAX ? `${cut(arg, SHOWN_ARG_MAX - 3)}…` : arg));
  // When somebody pasted `TOKEN=… npx x`, the first word was stored as the command, so it is masked like an argument.
  const program = command.includes('=') ? maskArgs([command]) : [command];
  return [...program, ...shown].join(' ');
}

/** The address or command line of a connection, with its access values masked. */
export function targetText({ appId, config }: ConnectionRow): string {
  const app = catalogApp(appId);
  if (app) return targetOf(app);
  return config.stdio ? commandTarget(config.stdio) : maskText(config.url ?? '');
}

function toOAuth(row: ConnectionRow, session: SessionInfo | undefined): ConnectionOAuth {
  return {
    signedIn: session !== undefined && session.error === null,
    since: session?.signedIn ?? null,
    renewed: session?.renewed ?? null,
    expires: session?.expiry ?? null,
    refresh: session?.refresh ?? false,
    account: session?.account ?? null,
    scope: session?.scope ?? null,
    error: session?.error ?? null,
    clientId: row.config.oauth?.clientId ?? null,
  };
}
