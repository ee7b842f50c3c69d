import type { IncomingMessage } from 'node:http';
import { CONTAINER_HOST } from '#services/computers/host-gateway.ts';

/**
 * The names under which agents' containers reach the daemon: the gateways of Docker, OrbStack and Podman, and on a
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

/** What proxies add. Such a request never comes from the machine itself, whatever its peer. */
const PROXY_HEADERS = [
  'x-forwarded-for',
  'forwarded',
  'tailscale-user-login',
  'tailscale-funnel-request',
  'x-real-ip',
  'cf-connecting-ip',
];

/** A header as text, empty when it is missing. */
export function header(request: IncomingMessage, name: string): string {
  return String(request.headers[name] ?? '');
}

export function queryOf(request: IncomingMessage): URLSearchParams {
  const target = request.url ?? '';
  const start = target.indexOf('?');
  return new URLSearchParams(start < 0 ? '' : target.slice(start));
}

/** A cookie's value; null also when its escapes are broken. */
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

/** Whether an address is this machine's or one of a private network. */
export function privatePeer(address: string): boolean {
  const bare = address.replace(/^::ffff:/i, '');
  return (
    bare === '::1' ||
    /^(127|10|192\.168|172\.(1[6-9]|2\d|3[01]))\./.test(bare) ||
    /^f[cd][0-9a-f]{2}:/i.test(bare)
  );
}

/** A host without its port and brackets, in lower case. */
export function bareHost(host: string): string {
  const name = host.trim().toLowerCase();
  return /^\[(.*)\](:\d+)?$/.exec(name)?.[1] ?? name.replace(/:\d+$/, '');
}

export function hostName(request: IncomingMessage): string {
  return bareHost(header(request, 'host'));
}

/** Whether the request names this machine itself, so that no foreign page can stand behind the name. */
export function localHost(request: IncomingMessage): boolean {
  const host = hostName(request);
  if (!host) return false;
  return LOCAL_HOSTS.includes(host) || names(process.env.NORV_LOCAL_HOSTS).map(bareHost).includes(host);
}

export function fromContainer(request: IncomingMessage): boolean {
  return CONTAINER_HOSTS.has(hostName(request));
}

/** The last element of a list in a header: the one that the nearest proxy set. Empty without any. */
export function lastValue(value: string | string[] | undefined): string {
  return names(String(value ?? '')).at(-1) ?? '';
}

/** Whether a proxy passed the request on. */
export function forwarded(request: IncomingMessage): boolean {
  return PROXY_HEADERS.some((name) => header(request, name) !== '');
}

/** Whether the browser reached the proxy in front of the daemon over HTTPS. */
export function cameOverHttps(request: IncomingMessage): boolean {
  return (
    header(request, 'x-forwarded-proto').startsWith('https') || header(request, 'tailscale-user-login') !== ''
  );
}

/** Whether a page of another origin sends the request, or one in a sandbox. */
export function foreignOrigin(request: IncomingMessage): boolean {
  const origin = header(request, 'origin');
  if (origin === 'null') return true;
  // Set by the browser, out of reach for scripts, and right behind proxies that change the Host header.
  const site = header(request, 'sec-fetch-site');
  if (site) return site !== 'same-origin' && site !== 'none';
  if (!origin) return false;
  return !URL.canParse(origin) || new URL(origin).host !== request.headers.host;
}

/**
 * How a request is called in the log. The addresses of webhooks, share links and agents' tools are working keys, and
 * so are many queries.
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
