import type { IncomingMessage } from 'node:http';
import { CONTAINER_HOST } from '#services/computers/host-gateway.ts';

/**
 * The host names with which agents' containers reach the daemon: the gateways of Docker, OrbStack and Podman, and on a
 * server the daemon's name in the containers' own network.
 */
const CONTAINER_HOSTS: ReadonlySet<string> = new Set([
  CONTAINER_HOST,
  'gateway.docker.internal',
  'docker.for.mac.host.internal',
  'docker.for.mac.localhost',
  'host.orb.internal',
  'host.internal',
  'host.containers.internal',
  ...names(process.env.NORV_CONTAINER_HOSTS).map((name) => name.toLowerCase()),
]);

const LOCAL_HOSTS = ['127.0.0.1', 'localhost', '::1'];

/** Headers that proxies add. A request with one of them did not come from this machine, even over loopback. */
const PROXY_HEADERS = [
  'x-forwarded-for',
  'forwarded',
  'tailscale-user-login',
  'tailscale-funnel-request',
  'x-real-ip',
  'cf-connecting-ip',
];

/** The value of a header; empty if it is missing. */
export function header(request: IncomingMessage, name: string): string {
  return String(request.headers[name] ?? '');
}

export function queryOf(request: IncomingMessage): URLSearchParams {
  const target = request.url ?? '';
  const start = target.indexOf('?');
  return new URLSearchParams(start < 0 ? '' : target.slice(start));
}

/** The value of a cookie; null if it is missing or can't be decoded. */
export function cookieValue(request: IncomingMessage, name: string): string | null {
  const start = `${name}=`;
  const cookie = header(request, 'cookie')
    .split(';')
    .map((part) => part.trimStart())
    .find((part) => part.startsWith(start) && part !== start);
  if (!cookie) return null;
  try {
    return decodeURIComponent(cookie.slice(start.length));
  } catch {
    return null;
  }
}

export function isLoopback(request: IncomingMessage): boolean {
  return ['127.0.0.1', '::1', '::ffff:127.0.0.1'].includes(request.socket.remoteAddress ?? '');
}

/** Whether an address belongs to this machine or to a private network. */
export function privatePeer(address: string): boolean {
  const bare = address.replace(/^::ffff:/i, '');
  return (
    bare === '::1' ||
    /^(127|10|192\.168|172\.(1[6-9]|2\d|3[01]))\./.test(bare) ||
    /^f[cd][0-9a-f]{2}:/i.test(bare)
  );
}

/** Removes port and brackets from a host and converts it to lower case. */
function bareHost(host: string): string {
  const name = host.trim().toLowerCase();
  return /^\[(.*)\](:\d+)?$/.exec(name)?.[1] ?? name.replace(/:\d+$/, '');
}

function hostName(request: IncomingMessage): string {
  return bareHost(header(request, 'host'));
}

/** Whether the request names a local host. The name of a page on the internet never counts as one. */
export function localHost(request: IncomingMessage): boolean {
  const host = hostName(request);
  if (!host) return false;
  return LOCAL_HOSTS.includes(host) || names(process.env.NORV_LOCAL_HOSTS).map(bareHost).includes(host);
}

export function fromContainer(request: IncomingMessage): boolean {
  return CONTAINER_HOSTS.has(hostName(request));
}

/** The last entry of a comma-separated header, which the nearest proxy has added. Empty if there is none. */
export function lastValue(value: string | string[] | undefined): string {
  return names(String(value ?? '')).at(-1) ?? '';
}

/** Whether the request came through a proxy. */
export function forwarded(request: IncomingMessage): boolean {
  return PROXY_HEADERS.some((name) => header(request, name) !== '');
}

/** Whether a long answer should be compressed. Within this machine, that would only take time. */
export function wantsGzip(request: IncomingMessage): boolean {
  const isRemote = !isLoopback(request) || forwarded(request);
  return isRemote && /\bgzip\b(?!\s*;\s*q=0)/.test(header(request, 'accept-encoding'));
}

/** Whether the browser used HTTPS to reach the proxy in front of the daemon. */
export function cameOverHttps(request: IncomingMessage): boolean {
  return (
    header(request, 'x-forwarded-proto').startsWith('https') || header(request, 'tailscale-user-login') !== ''
  );
}

/** Whether a page of another origin, or a sandboxed page, sent the request. */
export function foreignOrigin(request: IncomingMessage): boolean {
  const origin = header(request, 'origin');
  if (origin === 'null') return true;
  // Browsers set this header and scripts can't. It is also correct behind proxies that change the `Host` header.
  const site = header(request, 'sec-fetch-site');
  if (site) return site !== 'same-origin' && site !== 'none';
  if (!origin) return false;
  return !URL.canParse(origin) || new URL(origin).host !== request.headers.host;
}

/**
 * The path of a request for the log. The addresses of webhooks, share links and agents' tools are left out, because
 * whoever reads them could use them. So is the query.
 */
export function loggedTarget(path: string): string {
  return path.replace(/^(\/(?:hook|share)\/[^/]*\/|\/(?:share-page|mcp)\/).+/, '$1…').slice(0, 200);
}

function names(list: string | undefined): string[] {
  return (list ?? '')
    .split(',')
    .map((name) => name.trim())
    .filter((name) => name !== '');
}
