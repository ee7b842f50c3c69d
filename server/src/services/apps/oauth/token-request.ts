/** Requests to a provider's token and revocation endpoints, with the client's authentication. */
import { type Fields, fields, parseJson } from '@norv/shared/json';
import { discardBody } from '#base/http-client/response-body.ts';
import type { GuardedFetch } from '#base/net-guard/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { TokenError } from './errors.ts';
import {
  answerFields,
  causeOf,
  FORM_TYPE,
  nonEmptyText,
  type ProviderRequest,
  positiveOf,
  providerText,
  SHORT_TIME_MS,
  send,
} from './http.ts';
import type { OAuthClient } from './types.ts';

export interface Tokens {
  accessToken: string;
  refreshToken: string | null;
  /** ISO time. Null for a token that does not expire. */
  expires: string | null;
  scope: string | null;
  /**
   * The account that the answer names, or a short form of the account's id. Neither is verified: they only tell a
   * person's accounts apart.
   */
  account: string | null;
}

const FINAL_CODES = ['invalid_grant', 'invalid_client', 'unauthorized_client'];

/** Exchanges a code, a device code or a refresh token. Every failure is a `TokenError` that holds no secret. */
export async function tokenRequest(
  fetch: GuardedFetch,
  endpoint: string,
  client: OAuthClient,
  form: Record<string, string>,
): Promise<Tokens> {
  const request = formRequest(client, form);
  request.headers.accept = 'application/json';
  const { ok, status, text } = await send(fetch, endpoint, request).catch((error: unknown) => {
    throw new TokenError(`Token-Endpunkt nicht erreichbar: ${causeOf(error)}`, 'network', false);
  });

  const answer = answerFields(text);
  const accessToken = nonEmptyText(answer.access_token);
  const refreshToken = nonEmptyText(answer.refresh_token);
  const sent = [form.code, form.code_verifier, form.device_code, form.refresh_token, client.clientSecret];
  const secrets = [...sent, basicCredentials(client), accessToken, refreshToken];

  const error = nonEmptyText(answer.error);
  if (!ok || error || !accessToken) {
    const code = error ? providerText(error, secrets) : `HTTP ${status}`;
    const description = nonEmptyText(answer.error_description);
    const detail = description ? ` — ${providerText(description, secrets)}` : '';
    throw new TokenError(
      `Token abgelehnt: ${code}${detail}`,
      code,
      FINAL_CODES.includes(code) || status === 401,
    );
  }
  const type = nonEmptyText(answer.token_type);
  if (type && type.toLowerCase() !== 'bearer') {
    throw new TokenError(`Unbekannter Token-Typ ${providerText(type, secrets)}`, 'token_type', true);
  }
  return {
    accessToken,
    refreshToken,
    expires: expiryOf(answer),
    scope: nonEmptyText(answer.scope),
    account: accountOf(answer),
  };
}

/** Revokes a refresh token (RFC 7009). Throws when the provider refuses or cannot be reached. */
export async function revokeToken(
  fetch: GuardedFetch,
  endpoint: string,
  client: OAuthClient,
  token: string,
): Promise<void> {
  const request = formRequest(client, { token, token_type_hint: 'refresh_token' });
  const response = await fetch(endpoint, { ...request, signal: AbortSignal.timeout(SHORT_TIME_MS) });
  discardBody(response);
  if (!response.ok) throw new Error(`Widerruf abgelehnt (HTTP ${response.status})`);
}

function formRequest(client: OAuthClient, form: Record<string, string>): ProviderRequest {
  const headers: Record<string, string> = { 'content-type': FORM_TYPE };
  const body = new URLSearchParams(form);
  const basic = basicCredentials(client);
  if (basic) headers.authorization = `Basic ${basic}`;
  else {
    body.set('client_id', client.clientId);
    if (client.clientSecret) body.set('client_secret', client.clientSecret);
  }
  return { method: 'POST', headers, body: body.toString() };
}

function basicCredentials({ clientId, clientSecret, method }: OAuthClient): string | null {
  if (!clientSecret || method !== 'client_secret_basic') return null;
  return btoa(`${encodeURIComponent(clientId)}:${encodeURIComponent(clientSecret)}`);
}

function expiryOf(answer: Fields): string | null {
  const seconds = positiveOf(answer.expires_in);
  if (!seconds) return null;
  const expiry = new Date(Date.now() + seconds * 1000);
  return Number.isNaN(expiry.getTime()) ? null : expiry.toISOString();
}

function accountOf(answer: Fields): string | null {
  const claims = claimsOf(answer.id_token);
  const user = fields(answer.user);
  const candidates = [
    claims.email,
    claims.preferred_username,
    claims.name,
    answer.workspace_name,
    fields(answer.team).name,
    user.email,
    user.name,
    fields(answer.authed_user).id,
  ];
  const named = nonEmptyText(candidates.find(nonEmptyText));
  const subject = nonEmptyText(claims.sub) ?? nonEmptyText(claimsOf(answer.access_token).sub);
  return named ?? (subject && `Konto ${sha256Hex(subject).slice(0, 6)}`);
}

/** The claims of a token that is a JWT, without checking its signature. Empty for any other token. */
function claimsOf(token: unknown): Fields {
  const payload = nonEmptyText(token)?.split('.')[1] ?? '';
  return fields(parseJson(Buffer.from(payload, 'base64url').toString()));
}
