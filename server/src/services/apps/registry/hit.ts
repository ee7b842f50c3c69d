import type { CatalogApp, Connection, RegistryHit } from '@norv/shared/records/apps';
import { cut } from '@norv/shared/text';
import { parseUrl } from '#base/url.ts';
import { logoForUrl } from '../catalog/logos.ts';
import { capitalise } from '../import/names.ts';
import type { RegistryHeader, RegistryRemote, RegistryServer } from './answer.ts';
import { packageCommand } from './package-command.ts';

/** The asking person's view of the catalogue, and their connections. */
export interface RegistryContext {
  catalog: readonly Pick<CatalogApp, 'id' | 'transport' | 'target'>[];
  connections: readonly Pick<Connection, 'id' | 'transport' | 'target'>[];
}

const GENERIC_NAME = /^(?:mcp|server|mcp-server|remote|api)$/i;

/** Converts a registry entry to a hit, which says whether and how the daemon can connect the server. */
export function toRegistryHit(server: RegistryServer, context: RegistryContext): RegistryHit {
  const http = server.remotes?.find(({ type }) => type === 'streamable-http');
  const sse = server.remotes?.find(({ type }) => type === 'sse');
  const url = (http ?? sse)?.url ?? null;
  const address = parseUrl(url);
  const name = cut(displayName(server), 80);
  const headers = http?.headers?.filter(({ isSecret, isRequired }) => isSecret || isRequired) ?? [];
  const local = http ? null : packageCommand(server.packages ?? []);
  const command = local?.command ?? null;

  let reason: string | null = null;
  if (http) reason = remoteObstacle(http, headers);
  else if (!command && sse) reason = 'Nur SSE (alter Transport) — Norvd spricht Streamable HTTP.';
  else if (!command) reason = local?.reason ?? 'Keine Remote-Adresse.';

  const idAt = (known: RegistryContext['catalog']) =>
    known.find(({ transport, target }) => transport === 'http' && sameUrl(parseUrl(target), address))?.id ??
    null;
  const otherTransport = sse && !command ? 'sse' : 'package';
  return {
    id: server.name,
    name,
    description: cut(server.description ?? '', 300),
    version: server.version ?? null,
    url,
    transport: http ? 'streamable-http' : otherTransport,
    header: tokenHeader(headers),
    website: safeUrl(server.websiteUrl),
    repo: safeUrl(server.repository?.url),
    verified: matchesDomain(address?.hostname.toLowerCase(), namespaceDomain(server.name)),
    appId: idAt(context.catalog),
    connectionId: idAt(context.connections),
    connectable: reason === null,
    reason,
    logo: logoForUrl(name, url),
    command,
  };
}

/** The domain behind a name such as `com.example/notes`. A code host's users are no providers, and have none. */
function namespaceDomain(name: string): string | null {
  const [namespace = ''] = name.toLowerCase().split('/', 1);
  if (!namespace.includes('.') || /^(?:io|com)\.github\./.test(namespace)) return null;
  return namespace.split('.').reverse().join('.');
}

/** Why a Streamable HTTP remote cannot be connected, or null. */
function remoteObstacle({ url, variables }: RegistryRemote, headers: RegistryHeader[]): string | null {
  if (!safeUrl(url)) return 'Nur https-Adressen.';
  if (hasPlaceholder(url) || Object.keys(variables ?? {}).length > 0)
    return 'Die URL braucht eigene Angaben — über „Eigene App (MCP-URL)“ eintragen.';
  if (headers.length < 2) return null;
  const names = headers.map(({ name }) => name).join(', ');
  return `Braucht ${headers.length} Header (${names}) — Norvd unterstützt einen.`;
}

function hasPlaceholder(url: string): boolean {
  return url.includes('{') && url.indexOf('{') < url.lastIndexOf('}');
}

function tokenHeader([header, ...others]: RegistryHeader[]): RegistryHit['header'] {
  if (!header || others.length > 0) return null;
  return {
    name: header.name,
    prefix: prefixOf(header),
    description: header.description ? cut(header.description, 200) : null,
    required: header.isRequired ?? false,
  };
}

/** The text in front of the token in a header's value, such as `Token {key}`. By default only `Authorization` has one. */
function prefixOf({ name, value }: RegistryHeader): string {
  if (value?.includes('{')) return value.slice(0, value.indexOf('{'));
  return name.toLowerCase() === 'authorization' ? 'Bearer ' : '';
}

function displayName({ name, title }: RegistryServer): string {
  if (title?.trim()) return title.trim();
  const last = name.slice(name.lastIndexOf('/') + 1) || name;
  const provider = GENERIC_NAME.test(last) && namespaceDomain(name)?.split('.').at(-2);
  return provider ? capitalise(provider) : last;
}

function matchesDomain(host: string | undefined, domain: string | null): boolean {
  return !!host && !!domain && (host === domain || host.endsWith(`.${domain}`));
}

function safeUrl(url: string | null | undefined): string | null {
  return url && /^https:\/\//i.test(url) ? url : null;
}

/** Whether two addresses have the same host and path. Scheme, query and a trailing slash do not count. */
function sameUrl(a: URL | null, b: URL | null): boolean {
  return !!a && !!b && a.host === b.host && a.pathname.replace(/\/$/, '') === b.pathname.replace(/\/$/, '');
}
