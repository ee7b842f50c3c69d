/**
 * The OAuth sign-in of a connection. The broker in `oauth/` does the requests; this file updates the connection's row,
 * vault bindings and pooled client afterwards. Call `Apps.mustManage` before a person signs in or out.
 */
import { messageTimeText } from '@norv/shared/berlin-time';
import { errorText } from '@norv/shared/errors';
import type { Connection, OAuthDeviceCheck, OAuthStartResult } from '@norv/shared/records/apps';
import { isOwner, memberOf, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { memberSlots } from '#base/net-guard/index.ts';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { valueStatement } from '#db/statements.ts';
import { catalogApp, targetOf } from '../catalog/index.ts';
import type { Apps } from '../index.ts';
import { defaultAppOf } from '../oauth/clients.ts';
import { type OAuthReturn, type OAuthTarget, redirectUriOf, type SessionInfo } from '../oauth/index.ts';
import { TOOL_RULE } from './records.ts';
import { removeGrants } from './removal.ts';
import type { ConnectionRow } from './rows.ts';
import { bindingsSync, type OAuthClientInput, readOAuthClient, storeOAuthClient } from './secrets.ts';

/**
 * `base` is the origin of the interface in the browser, and `person` who signs in. A failure is also stored as the
 * connection's health, unless somebody is signed in.
 */
export async function oauthStart(
  apps: Apps,
  connectionId: string,
  base: string,
  options: { desktop?: boolean; person?: string } = {},
): Promise<OAuthStartResult> {
  const target = oauthTarget(apps, connectionId);
  return memberSlots.run(target.owner, async () => {
    try {
      // A built-in client accepts only the real origin, so `NORV_OAUTH_BASE_URL` must not apply to it.
      const redirectUri = redirectUriOf(base, defaultAppOf(target) ? {} : process.env);
      return await apps.oauth.start(target, redirectUri, options);
    } catch (error) {
      // The earlier sign-in goes on working, and agents must not wait for a new one.
      if (!apps.findConnection(connectionId)?.oauth?.signedIn) {
        skipDuringOutage(() => apps.health(connectionId, 'sign_in_required', errorText(error)));
      }
      throw error;
    }
  });
}

/** Asks the provider once whether the device code was confirmed. The record is null until it is. */
export async function oauthDeviceCheck(
  apps: Apps,
  connectionId: string,
): Promise<OAuthDeviceCheck & { connection: Connection | null }> {
  const target = oauthTarget(apps, connectionId);
  const before = apps.oauth.session(connectionId);
  const check = await memberSlots.run(target.owner, () => apps.oauth.checkDevice(target));
  return { ...check, connection: check.status === 'ok' ? afterLogin(apps, connectionId, before) : null };
}

/** Completes a sign-in when the browser returns from the provider. */
export async function oauthCallback(apps: Apps, query: OAuthReturn): Promise<Connection> {
  const before = apps.oauth.session(apps.oauth.connectionOf(query.state ?? null) ?? '');
  const { vid } = await apps.oauth.callback(query, (connectionId) => oauthTarget(apps, connectionId));
  return afterLogin(apps, vid, before);
}

export async function signOutOauth(apps: Apps, connectionId: string): Promise<Connection> {
  oauthRow(apps, connectionId);
  apps.pool.closeClient(connectionId);
  await apps.oauth.signOut(connectionId);
  bindingsSync(apps, apps.rows.get(connectionId));
  // The person may have signed in again while the provider was answering the revocation.
  if (!apps.oauth.session(connectionId)) apps.health(connectionId, 'sign_in_required', 'Abgemeldet');
  return apps.connection(connectionId);
}

/**
 * Sets the connection's own OAuth app. An empty client id removes the app, but keeps its client secret in the vault,
 * unbound.
 */
export function setOauthClient(
  apps: Apps,
  connectionId: string,
  input: OAuthClientInput,
  by: string,
): ConnectionRow {
  const { store, vault, rows } = apps;
  const row = oauthRow(apps, connectionId);
  const client = readOAuthClient(input, by);
  return store.transaction(() => {
    const oauth = client ? storeOAuthClient(vault, row, client, row.config.oauth?.clientSecretId) : undefined;
    const updated = rows.update(row.id, { config: { ...row.config, oauth } });
    bindingsSync(apps, updated);
    store.audit('human', 'oauth.client', row.id, { custom: client !== null });
    return updated;
  });
}

/** Called by the broker when a session has ended and only a new sign-in helps. */
export function reportSignInRequired(apps: Apps, connectionId: string, reason: string): void {
  apps.health(connectionId, 'sign_in_required', reason);
  attempt('Anmelde-Karte', () => apps.watcher?.signInRequired(connectionId, reason));
}

/**
 * Says who has to sign in again: `who` and `tellThem` to an agent, and `request` and `waits` to the person. For a shared
 * connection, only the owner can.
 */
export function signInWords({ userId }: Pick<Connection, 'userId'>, principal: string) {
  return userId || isOwner(principal)
    ? {
        who: 'Der Nutzer',
        tellThem: 'ihm das',
        request: 'Melde dich unter Werkzeuge → Apps neu an',
        waits: 'wartet auf dich',
      }
    : {
        who: 'Der Besitzer',
        tellThem: 'das dem Nutzer',
        request: 'Nur der Besitzer kann sich dort neu anmelden',
        waits: 'wartet auf den Besitzer',
      };
}

function oauthRow({ rows }: Apps, connectionId: string): ConnectionRow {
  const row = rows.get(connectionId);
  if (row.config.auth !== 'oauth') throw new HttpError(409, 'Diese Verbindung nutzt keine OAuth-Anmeldung.');
  return row;
}

function oauthTarget(apps: Apps, connectionId: string): OAuthTarget {
  const { id, slug, name, appId, userId, config } = oauthRow(apps, connectionId);
  const app = catalogApp(appId);
  const url = app ? targetOf(app) : config.url;
  if (!url) throw new HttpError(409, 'Keine MCP-URL.');
  return {
    vid: id,
    slug,
    name,
    url,
    def: app?.oauth ?? null,
    custom: config.oauth ?? null,
    owner: memberOf(userId),
  };
}

/**
 * Updates the connection after a sign-in. The caller or the web interface then starts the connection check. `before` is
 * the sign-in that this one has replaced.
 */
function afterLogin(apps: Apps, connectionId: string, before: SessionInfo | null): Connection {
  bindingsSync(apps, apps.rows.get(connectionId));
  apps.pool.replaceClient(connectionId);
  apps.health(connectionId, 'unchecked', 'Angemeldet — wird getestet');
  attempt('Anmelde-Karte', () => apps.watcher?.signedIn(connectionId));
  apps.accountAttempted.delete(connectionId);
  nameUnknownAccount(apps, connectionId);
  // Not awaited, so that the browser's return does not wait for a slow provider.
  const lookup = apps.resolveAccount(connectionId);
  apps.accountLookups.set(connectionId, lookup);
  void lookup.finally(() => {
    // A newer sign-in has a lookup of its own.
    if (apps.accountLookups.get(connectionId) !== lookup) return;
    apps.accountLookups.delete(connectionId);
    attempt('Beendete Freigaben', () => tellOtherAccount(apps, connectionId, before));
  });
  return apps.connection(connectionId);
}

/** Tells the connection's person if tools that could always run ask again, because another account is signed in now. */
function tellOtherAccount(apps: Apps, connectionId: string, before: SessionInfo | null): void {
  const row = apps.rows.find(connectionId);
  const account = apps.oauth.session(connectionId)?.account;
  if (!row || !account || account === before?.account) return;
  const sql = `SELECT 1 FROM tools t WHERE connection_id = ? AND status = 'active' AND rule <> ${TOOL_RULE}`;
  if (valueStatement(apps.store.db, sql).get(connectionId)) {
    apps.watcher?.grantsEnded(row, [row.userId ?? OWNER_ID]);
  }
}

/**
 * Names an account after the time of its sign-in if the provider does not name it and no built-in server can ask for
 * its name. The next sign-in may be with another account, which cards and remembered permissions must not cover.
 * People who had given such permissions are told that they have ended.
 */
function nameUnknownAccount(apps: Apps, connectionId: string): void {
  const { oauth, rows, store } = apps;
  const session = oauth.session(connectionId);
  const row = rows.get(connectionId);
  const isBuiltIn = catalogApp(row.appId)?.transport.type === 'internal';
  if (!session || session.account || isBuiltIn) return;
  const time = new Date(session.signedIn);
  const seconds = String(time.getSeconds()).padStart(2, '0');
  store.transaction(() => {
    oauth.setAccount(connectionId, `Konto vom ${messageTimeText(time)}:${seconds}`);
    const people = removeGrants(apps, row);
    attempt('Beendete Freigaben', () => apps.watcher?.grantsEnded(row, people));
  });
}
