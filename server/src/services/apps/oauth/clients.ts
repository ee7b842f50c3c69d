/** Chooses the OAuth client of a sign-in, registers one where needed, and owns the table `oauth_clients`. */

import { PRODUCT_URL } from '@norv/shared/installation/publisher';
import { type Fields, fields, parseJson } from '@norv/shared/json';
import { cut, singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { statement, valueStatement } from '#db/statements.ts';
import { id, now } from '#db/store/core.ts';
import { tx } from '#db/tx.ts';
import { type DefaultApp, defaultApp } from './defaults.ts';
import { causeOf, nonEmptyText, type ProviderAnswer, send } from './http.ts';
import { decryptColumn, encryptColumn, resolveSecret } from './secrets.ts';
import type { AuthMethod, BrokerContext, Discovery, OAuthClient, OAuthTarget } from './types.ts';

const CLIENT_NAME = 'Norvd';

/** The columns of the unique index. Each member has registrations of their own. */
type ClientKey = { member: string | null; issuer: string; redirectUri: string };

type Credentials = Pick<OAuthClient, 'clientId' | 'clientSecret' | 'method'>;

/** The built-in client that a connection uses. An own OAuth app always takes precedence. */
export function defaultAppOf({ custom, def }: OAuthTarget): DefaultApp | null {
  return custom?.clientId ? null : defaultApp(def?.default);
}

/**
 * Returns the client for a sign-in. The first that exists is used: the connection's own app, the built-in client, a
 * stored registration, or a new one.
 */
export async function chooseClient(
  context: BrokerContext,
  target: OAuthTarget,
  { issuer, authMethods, registrationEndpoint }: Discovery,
  redirectUri: string,
): Promise<OAuthClient> {
  if (target.custom?.clientId) return ownClient(context, target.vid, target.custom, authMethods);

  const key = { member: target.owner, issuer, redirectUri };
  const app = defaultAppOf(target);
  if (app?.flow === 'code') {
    if (issuer !== app.issuer) {
      throw new HttpError(
        502,
        `${target.name} meldet einen unerwarteten Anmeldeserver (${cut(issuer, 120)}) — die mitgelieferte App gilt nur für ${app.issuer}.`,
      );
    }
    return defaultClient(context, app, key, app.clientSecret ? methodFor(authMethods) : 'none');
  }

  const stored = storedClient(context, key);
  if (stored) return stored;
  if (target.def?.dcr === false || !registrationEndpoint) {
    throw new HttpError(
      409,
      `${target.name} erlaubt keine automatische Registrierung. Leg eine eigene OAuth-App an und trag Client-ID und Secret ein.`,
    );
  }
  return register(context, target, registrationEndpoint, key);
}

/** Stores a built-in client as a row, or updates its row, so that renewals find it like a registered one. */
export function defaultClient(
  context: BrokerContext,
  { id: appId, clientId, clientSecret }: DefaultApp,
  key: ClientKey,
  method: AuthMethod,
): OAuthClient {
  return storeClient(
    context,
    key,
    { clientId, clientSecret, method },
    { default: appId, client_id: clientId },
  );
}

export function storedClientSecret({ db, vault }: BrokerContext, rowId: string): string | null {
  const column = valueStatement<string | null>(
    db,
    'SELECT client_secret FROM oauth_clients WHERE id = ?',
  ).get(rowId);
  return column ? decryptColumn(vault, column) : null;
}

/**
 * Deletes a registration that the provider no longer knows, so that the next sign-in registers again. The row of a
 * built-in client stays: each start updates it, and other sessions need its secret.
 */
export function forgetRegistration({ db }: BrokerContext, rowId: string | null): void {
  statement(
    db,
    `DELETE FROM oauth_clients WHERE id = ? AND coalesce(response ->> '$.default', '') NOT IN ('google', 'github')`,
  ).run(rowId);
}

/** Chooses the authentication method. An empty list means `client_secret_basic` (RFC 8414). */
function methodFor(supported: string[]): AuthMethod {
  return supported.length === 0 || supported.includes('client_secret_basic')
    ? 'client_secret_basic'
    : 'client_secret_post';
}

function ownClient(
  { vault }: BrokerContext,
  vid: string,
  { clientId, clientSecretId: secretId }: NonNullable<OAuthTarget['custom']>,
  authMethods: string[],
): OAuthClient {
  if (!secretId) return { clientId, clientSecret: null, method: 'none', rowId: null, secretId: null };
  const clientSecret = resolveSecret(vault, secretId, vid, 'oauth.client_secret', 'human');
  if (!clientSecret) throw new HttpError(409, 'Client-Secret der eigenen OAuth-App fehlt im Tresor.');
  return { clientId, clientSecret, method: methodFor(authMethods), rowId: null, secretId };
}

/** Dynamic client registration (RFC 7591). */
async function register(
  context: BrokerContext,
  { vid, name }: OAuthTarget,
  endpoint: string,
  key: ClientKey,
): Promise<OAuthClient> {
  const answer = await send(context.fetchFor(vid), endpoint, {
    method: 'POST',
    headers: { 'content-type': 'application/json', accept: 'application/json' },
    body: JSON.stringify({
      client_name: CLIENT_NAME,
      redirect_uris: [key.redirectUri],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
      client_uri: PRODUCT_URL,
    }),
  }).catch((error: unknown) => {
    throw new HttpError(502, `Registrierung bei ${name} nicht erreichbar: ${causeOf(error)}`);
  });
  if (!answer.ok) throw registrationRefusal(name, answer, key.redirectUri);

  const { client_secret, registration_access_token: _, ...response } = fields(parseJson(answer.text));
  const clientId = nonEmptyText(response.client_id);
  if (!clientId) throw new HttpError(502, `Registrierung bei ${name}: keine client_id erhalten.`);
  const clientSecret = nonEmptyText(client_secret);
  const method = clientSecret ? registeredMethod(response) : 'none';

  context.assertExists(vid);
  // Another sign-in may have registered a client during the request. Its row is already in use, so use that one.
  return (
    storedClient(context, key) ??
    tx(context.db, () => {
      context.audit('system', 'oauth.registered', vid, { issuer: key.issuer });
      return storeClient(context, key, { clientId, clientSecret, method }, response);
    })
  );
}

function registeredMethod({ token_endpoint_auth_method: method }: Fields): AuthMethod {
  return method === 'client_secret_post' ? method : 'client_secret_basic';
}

function registrationRefusal(name: string, { status, text }: ProviderAnswer, redirectUri: string): HttpError {
  let hint = '';
  if (status === 403) hint = ' Der Anbieter lässt nur freigegebene Clients zu.';
  else if (/redirect/i.test(text)) {
    hint = ` Die Redirect-URI ${redirectUri} wird nicht akzeptiert (meist nur 127.0.0.1/localhost oder https).`;
  }
  const detail = cut(singleLine(text), 200);
  return new HttpError(502, `Registrierung bei ${name} abgelehnt (HTTP ${status}).${hint} ${detail}`.trim());
}

function storedClient(context: BrokerContext, key: ClientKey): OAuthClient | null {
  const row = clientRow(context, key);
  if (!row) return null;
  const { secret, ...client } = row;
  return { ...client, clientSecret: secret && decryptColumn(context.vault, secret), secretId: null };
}

function clientRow({ db, workspaceId }: BrokerContext, key: ClientKey) {
  return statement<{ rowId: string; clientId: string; secret: string | null; method: AuthMethod }>(
    db,
    `SELECT id AS rowId, client_id AS clientId, client_secret AS secret, auth_method AS method FROM oauth_clients
     WHERE workspace_id = @workspaceId AND user_id IS @member AND issuer = @issuer AND redirect_uri = @redirectUri`,
  ).get({ ...key, workspaceId });
}

/** Inserts the row for `key`, or overwrites it and keeps its id. */
function storeClient(
  context: BrokerContext,
  key: ClientKey,
  client: Credentials,
  response: Fields,
): OAuthClient {
  const rowId = clientRow(context, key)?.rowId ?? id('ocl');
  statement(
    context.db,
    `INSERT INTO oauth_clients (id, workspace_id, user_id, issuer, redirect_uri, client_id, client_secret,
                                auth_method, response, created)
     VALUES (@rowId, @workspaceId, @member, @issuer, @redirectUri, @clientId, @secret, @method, @response, @time)
     ON CONFLICT (id) DO UPDATE SET client_id = @clientId, client_secret = @secret, auth_method = @method,
                                    response = @response`,
  ).run({
    ...key,
    rowId,
    workspaceId: context.workspaceId,
    clientId: client.clientId,
    secret: client.clientSecret && encryptColumn(context.vault, client.clientSecret),
    method: client.method,
    response: JSON.stringify(response),
    time: now(),
  });
  return { ...client, rowId, secretId: null };
}
