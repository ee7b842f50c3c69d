/** Finds the authorization server of an MCP server, following the MCP authorization rules of 2025-06-18. */
import { type Fields, fields, parseJson } from '@norv/shared/json';
import { cut, trimTrailing } from '@norv/shared/text';
import { discardBody } from '#base/http-client/response-body.ts';
import { HttpError } from '#base/http-error.ts';
import type { GuardedFetch } from '#base/net-guard/index.ts';
import { parseUrl } from '#base/url.ts';
import type { CatalogOAuthDef } from '../catalog/schema.ts';
import { isLoopbackUrl } from './defaults.ts';
import { nonEmptyText, send, TIME_MS } from './http.ts';
import type { Discovery } from './types.ts';

/** The most characters of a provider's address that a message shows. */
const SHOWN_MAX = 120;

/** An `initialize` without credentials, whose answer shows whether and how a server wants a sign-in. */
export const PROBE_REQUEST = {
  method: 'POST',
  headers: { 'content-type': 'application/json', accept: 'application/json, text/event-stream' },
  body: JSON.stringify({
    jsonrpc: '2.0',
    id: 1,
    method: 'initialize',
    params: {
      protocolVersion: '2025-06-18',
      capabilities: {},
      clientInfo: { name: 'norv', version: '0.8.0' },
    },
  }),
};

/**
 * Discovers the authorization server of an MCP server. Throws 422 when the server offers no sign-in, and 502 when its
 * metadata are incomplete or unsafe.
 */
export async function discoverAuthorizationServer(mcpUrl: string, fetch: GuardedFetch): Promise<Discovery> {
  const url = new URL(mcpUrl);
  const challenge = await probe(mcpUrl, fetch);
  const metadataUrl = parameter(challenge, 'resource_metadata');
  const scopeHint = parameter(challenge, 'scope');

  const resource = await firstDocument(fetch, resourceMetadataUrls(url, metadataUrl), isResourceMetadata);
  const issuer = firstAuthorizationServer(resource) ?? url.origin;
  let server = await firstDocument(fetch, serverMetadataUrls(issuer), isServerMetadata);
  if (!server) {
    if (resource) {
      throw new HttpError(502, `Anmeldeserver ${cut(issuer, SHOWN_MAX)} liefert keine OAuth-Metadaten.`);
    }
    if (!metadataUrl && !scopeHint) {
      throw new HttpError(
        422,
        'Der Server bietet keine OAuth-Anmeldung an (keine Metadaten gefunden). Vielleicht reicht ein Token?',
      );
    }
    server = legacyMetadata(url.origin);
  }

  return {
    authorizationEndpoint: endpointOf(server, 'authorization_endpoint'),
    tokenEndpoint: endpointOf(server, 'token_endpoint'),
    registrationEndpoint: optionalEndpointOf(server, 'registration_endpoint'),
    revocationEndpoint: optionalEndpointOf(server, 'revocation_endpoint'),
    issuer: verifiedIssuer(server, issuer),
    resource: nonEmptyText(resource?.resource) ?? mcpUrl,
    authMethods: scalarTexts(server.token_endpoint_auth_methods_supported),
    scopeHint,
    scopesSupported: scalarTexts(resource?.scopes_supported),
    pkce: scalarTexts(server.code_challenge_methods_supported),
  };
}

/** The endpoints of a catalogue entry that names them itself. */
export function fixedDiscovery(endpoints: NonNullable<CatalogOAuthDef['endpoints']>, url: string): Discovery {
  return {
    resource: url,
    issuer: endpoints.issuer,
    authorizationEndpoint: endpoints.authorization,
    tokenEndpoint: endpoints.token,
    registrationEndpoint: null,
    revocationEndpoint: endpoints.revocation ?? null,
    authMethods: ['client_secret_basic', 'client_secret_post'],
    scopeHint: null,
    scopesSupported: [],
    pkce: ['S256'],
  };
}

/**
 * Throws 502 unless `resource` is the MCP URL or a parent path on its origin. Without this check a server could name
 * another server's resource and would then receive tokens that are valid there.
 */
export function assertOwnResource(resource: string, mcpUrl: string): void {
  const stated = parseUrl(resource);
  const own = new URL(mcpUrl);
  if (
    stated?.origin === own.origin &&
    `${own.pathname}/`.startsWith(`${trimTrailing(stated.pathname, '/')}/`)
  ) {
    return;
  }
  throw new HttpError(
    502,
    `Metadaten nennen eine fremde Ressource (${cut(resource, SHOWN_MAX)}) — Anmeldung abgebrochen.`,
  );
}

/** Whether codes and tokens may be sent to the address: https, or http on this machine. */
export function safeUrl(url: string): boolean {
  return parseUrl(url)?.protocol === 'https:' || isLoopbackUrl(url);
}

/** A parameter of a `WWW-Authenticate` header, quoted or not. */
function parameter(header: string, name: 'resource_metadata' | 'scope'): string | null {
  const match = new RegExp(`\\b${name}=(?:"([^"]*)"|([^,\\s]+))`, 'i').exec(header);
  return match?.[1] || match?.[2] || null;
}

/** The `WWW-Authenticate` header that the server sends to a request without credentials. Empty on any failure. */
async function probe(mcpUrl: string, fetch: GuardedFetch): Promise<string> {
  try {
    const response = await fetch(mcpUrl, { ...PROBE_REQUEST, signal: AbortSignal.timeout(TIME_MS) });
    // Do not read the body: a server without a sign-in may answer with an event stream that never ends.
    discardBody(response);
    return response.headers.get('www-authenticate') ?? '';
  } catch {
    return '';
  }
}

/** The candidates for protected resource metadata (RFC 9728), in order. */
function resourceMetadataUrls(url: URL, announced: string | null): string[] {
  const wellKnown = `${url.origin}/.well-known/oauth-protected-resource`;
  return [...(announced ? [announced] : []), wellKnown + pathOf(url), wellKnown];
}

/** The candidates for server metadata, in order: RFC 8414 first, then OpenID Connect discovery. */
function serverMetadataUrls(issuer: string): string[] {
  const url = parseUrl(issuer);
  if (!url) return [];
  const path = pathOf(url);
  return [
    `${url.origin}/.well-known/oauth-authorization-server${path}`,
    `${url.origin}/.well-known/openid-configuration${path}`,
    `${url.origin}${path}/.well-known/openid-configuration`,
  ];
}

async function firstDocument(
  fetch: GuardedFetch,
  urls: string[],
  isWanted: (document: Fields) => boolean,
): Promise<Fields | null> {
  for (const url of new Set(urls.filter(safeUrl))) {
    const answer = await send(fetch, url, { headers: { accept: 'application/json' } }).catch(() => null);
    const document = answer?.ok ? fields(parseJson(answer.text)) : {};
    if (isWanted(document)) return document;
  }
  return null;
}

function isResourceMetadata(document: Fields): boolean {
  return firstAuthorizationServer(document) !== null || nonEmptyText(document.resource) !== null;
}

function isServerMetadata(document: Fields): boolean {
  return (
    nonEmptyText(document.authorization_endpoint) !== null && nonEmptyText(document.token_endpoint) !== null
  );
}

function firstAuthorizationServer(document: Fields | null): string | null {
  const servers = document?.authorization_servers;
  return Array.isArray(servers) ? nonEmptyText(servers[0]) : null;
}

/**
 * Returns the endpoints of servers that follow the MCP revision 2025-03-26. They publish no metadata and use fixed
 * paths.
 */
function legacyMetadata(origin: string): Fields {
  return {
    authorization_endpoint: `${origin}/authorize`,
    token_endpoint: `${origin}/token`,
    registration_endpoint: `${origin}/register`,
  };
}

function endpointOf(server: Fields, key: string): string {
  const url = nonEmptyText(server[key]);
  if (!url || !safeUrl(url)) throw new HttpError(502, `Unsicherer Endpunkt (${key}): nur https.`);
  return url;
}

function optionalEndpointOf(server: Fields, key: string): string | null {
  return nonEmptyText(server[key]) ? endpointOf(server, key) : null;
}

/**
 * Returns the issuer if it is the queried one, and throws otherwise. A server that posed as another issuer would get
 * the client that is registered there (RFC 8414, 3.3).
 */
function verifiedIssuer(server: Fields, queried: string): string {
  const stated = nonEmptyText(server.issuer) ?? queried;
  if (trimTrailing(stated, '/') === trimTrailing(queried, '/')) return stated;
  throw new HttpError(
    502,
    `Metadaten nennen fremden Aussteller (${cut(stated, SHOWN_MAX)} statt ${cut(queried, SHOWN_MAX)}) — Anmeldung abgebrochen.`,
  );
}

function pathOf({ pathname }: URL): string {
  return pathname.endsWith('/') ? pathname.slice(0, -1) : pathname;
}

/** Returns the scalars in a list as texts. Returns an empty list for any other value. */
function scalarTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry !== 'object').map(String) : [];
}
