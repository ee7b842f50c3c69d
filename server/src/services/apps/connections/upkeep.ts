/**
 * Repairs stored connections at start-up, and regularly checks their sign-ins, so that an expired one is found before
 * an agent needs it.
 */
import { errorText } from '@norv/shared/errors';
import { statement } from '#db/statements.ts';
import { builtinServerOf } from '../builtin/index.ts';
import { catalogApp } from '../catalog/index.ts';
import type { Apps } from '../index.ts';
import { syncCatalog } from '../tools/listing.ts';
import { reclassifyTools } from '../tools/reclassify.ts';
import type { ConnectionRow } from './rows.ts';

/** Brings stored connections in line with this version of the daemon. Makes no request. */
export function repairAtStart(apps: Apps): void {
  const rows = apps.rows.list();
  for (const row of rows) fixedEndpointSession(apps, row);
  reclassifyTools(apps);
  for (const row of rows) refreshInternalSchemas(apps, row);
}

/**
 * Renews or marks the expired sessions of active connections, and fills in missing account names. A timer calls this
 * every half hour.
 */
export async function provisionSignIns(apps: Apps, nowMs = Date.now()): Promise<void> {
  const ids = apps.rows
    .list()
    .filter(({ status, config }) => status === 'active' && config.auth === 'oauth')
    .map(({ id }) => id);
  await apps.oauth.provision(ids, nowMs);
  for (const connectionId of ids) {
    const session = apps.oauth.session(connectionId);
    if (!session || session.error || session.account || apps.accountAttempted.has(connectionId)) continue;
    apps.accountAttempted.add(connectionId);
    await apps.resolveAccount(connectionId);
  }
}

/**
 * Changes a session that was stored before its app got fixed endpoints. The session must be renewed at these, and
 * without a `resource`.
 */
function fixedEndpointSession({ store }: Apps, { id, appId }: ConnectionRow): void {
  const endpoints = catalogApp(appId)?.oauth?.endpoints;
  if (!endpoints) return;
  const { issuer, token, revocation = null } = endpoints;
  statement(
    store.db,
    `UPDATE oauth_sessions SET issuer = @issuer, token_endpoint = @token, revocation_endpoint = @revocation,
       resource = NULL
     WHERE connection_id = @id AND (token_endpoint != @token OR resource IS NOT NULL)`,
  ).run({ id, issuer, token, revocation });
}

/** Updates the tools of a built-in server after an update of the daemon. The usual quarantine rules apply. */
function refreshInternalSchemas(apps: Apps, { id, appId, status }: ConnectionRow): void {
  const server = builtinServerOf(appId);
  if (!server || status !== 'active') return;
  try {
    syncCatalog(apps, id, server.tools);
  } catch (error) {
    console.warn('[norvd] Werkzeuge abgleichen', appId, errorText(error));
  }
}
