import { publicPathsOf, VISIBILITIES, type Visibility } from '#base/mode.ts';
import type { EnvEntries } from '#services/installation/env-file.ts';
import {
  DEFAULT_PORT,
  DEFAULT_RELAY_PORT,
  domainOf,
  hostAndPort,
  reachableHost,
} from '#services/installation/record.ts';

export interface StackValues {
  /** Null for plain HTTP on port 80 with any host name. */
  domain: string | null;
  visibility: Visibility;
  /** The daemon's address as Caddy sees it. */
  norvdHost: string;
  port: number;
  relayPort: number;
  /** The ids of webhooks that are reachable although the server is hidden. */
  hooks: string[];
  /** Whether the OAuth callback is reachable although the server is hidden. */
  oauthOpen: boolean;
}

/** The address of Docker's bridge, on which a server's daemon listens. */
const BRIDGE_ADDRESS = '172.17.0.1';
const HOOK_ID = /^[\w-]+$/;

/** The values for the Caddy file of a server, from the entries of its environment file. */
export function stackValues(entries: EnvEntries): StackValues {
  const publicPaths = publicPathsOf(entries);
  return {
    domain: domainOf(entries),
    visibility: visibilityOf(entries),
    norvdHost: reachableHost(entries.NORV_HOST, BRIDGE_ADDRESS),
    port: Number(entries.NORV_PORT) || DEFAULT_PORT,
    relayPort: Number(entries.NORV_RELAY_PORT) || DEFAULT_RELAY_PORT,
    hooks: publicPaths.filter((path) => path.startsWith('hook:')).map((path) => path.slice(5)),
    oauthOpen: publicPaths.includes('oauth'),
  };
}

export function visibilityOf(entries: EnvEntries): Visibility {
  return VISIBILITIES.find((level) => level === entries.NORV_VISIBILITY) ?? 'hidden';
}

/** The Caddy file of a server. It is also created for an invisible server, which doesn't run Caddy. */
export function caddyfile(values: StackValues): string {
  const { domain, visibility, norvdHost, port, relayPort } = values;
  const norvd = `reverse_proxy ${hostAndPort(norvdHost, port)}`;
  const routes = visibility === 'open' ? [`handle {`, `\t${norvd}`, '}'] : hiddenRoutes(values, norvd);
  return [
    `# Von norvd erzeugt, Sichtbarkeit „${visibility}“. Ändern mit norvd visibility, nicht von Hand.`,
    ...globalOptions(LOG),
    `${domain ?? ':80'} {`,
    '\tencode zstd gzip',
    '\theader -Server',
    '\tlog',
    ...indented(relayRoute(relayPort)),
    ...indented(routes),
    '}',
    '',
  ].join('\n');
}

/** The Caddy file of a server that has only the relay. */
export function caddyfileRelay(domain: string, relayPort = DEFAULT_RELAY_PORT): string {
  return [
    '# Von norvd setup --relay-only erzeugt.',
    ...globalOptions(),
    `${domain} {`,
    '\theader -Server',
    ...indented(relayRoute(relayPort)),
    ...indented(NOTHING_ELSE),
    '}',
    '',
  ].join('\n');
}

/**
 * Converts a path that a person entered, such as a webhook's whole address, to the form in which it is stored. The
 * token in a webhook's address is removed: it must not be stored here, and the daemon checks it anyway.
 */
export function publicPathFromInput(raw: string | undefined): string | null {
  const text = raw?.trim();
  if (!text) return null;
  const address = /\/hook\/([\w-]+)(?:[/?#]|$)/.exec(text);
  if (address) return `hook:${address[1]}`;
  return /^(hook:[\w-]+)[/?#]/.exec(text)?.[1] ?? text;
}

/**
 * Matches addresses that may contain a token, a ticket or a code. Only their beginning is logged. All queries are
 * removed, because devices' WebSocket addresses contain their token there.
 */
const SECRET_ADDRESSES = '^(/+(?:hook|share|share-page|mcp|llm|oauth)/|[^?]*\\?).*';
/**
 * The log settings. Caddy logs each request, and again with an error if the daemon doesn't answer. Headers are removed
 * from both, because webhooks and the command line send secrets in their own headers.
 */
const LOG = [
  'log {',
  '\toutput stdout',
  '\tformat filter {',
  '\t\twrap console',
  '\t\tfields {',
  `\t\t\trequest>uri regexp ${SECRET_ADDRESSES} "$1…"`,
  '\t\t\trequest>headers delete',
  '\t\t\tresp_headers delete',
  '\t\t}',
  '\t}',
  '}',
];
const NOTHING_ELSE = ['handle {', '\trespond 404', '}'];

function globalOptions(more: readonly string[] = []): string[] {
  return ['{', '\tadmin localhost:2019', ...indented(more), '}', ''];
}

function relayRoute(port: number): string[] {
  return ['handle_path /relay* {', `\treverse_proxy 127.0.0.1:${port}`, '}'];
}

/**
 * The routes of a hidden server. They match the address exactly as it was sent. Caddy's path matcher ignores case and
 * merges slashes, but the daemon doesn't, so it would answer `//file/api/…` as if the server were open.
 */
function hiddenRoutes({ hooks, oauthOpen }: StackValues, norvd: string): string[] {
  const route = (name: string, pattern: string, maxSize?: string) => [
    `@${name} vars_regexp {http.request.uri} ${pattern}`,
    `handle @${name} {`,
    ...(maxSize ? ['\trequest_body {', `\t\tmax_size ${maxSize}`, '\t}'] : []),
    `\t${norvd}`,
    '}',
  ];
  const ids = hooks.filter((id) => HOOK_ID.test(id));
  const open = [
    ...(ids.length > 0 ? [`/hook/(${ids.join('|')})/[\\w-]+/?`] : []),
    ...(oauthOpen ? ['/oauth/callback'] : []),
  ];
  return [
    ...route('import', '^/file/api/data/import(\\?|$)', '5GiB'),
    ...route('file', '^/file/', '200MB'),
    ...(open.length > 0 ? route('allowed', `^(${open.join('|')})(\\?|$)`) : []),
    ...NOTHING_ELSE,
  ];
}

function indented(lines: readonly string[]): string[] {
  return lines.map((line) => `\t${line}`);
}
