import type { IncomingMessage } from 'node:http';
import { networkInterfaces } from 'node:os';
import { trimTrailing } from '@norv/shared/text';
import { isServer, publicPathsOf, visibility } from '#base/mode.ts';
import { domainOf } from '#services/installation/record.ts';
import type { MeshName } from '#services/installation/tailscale.ts';
import { forwarded, header, lastValue } from '../request.ts';

const DEFAULT_PORT = 4317;
const MESH_CACHE_MS = 60_000;

/** The domain that Tailscale gives to the machines of its network. */
const MESH_SUFFIX = '.ts.net';

const PUBLIC_HINT =
  'Für GitHub, Stripe & Co. brauchst du eine öffentliche Adresse (z. B. über tailscale funnel) und setzt NORV_WEBHOOK_BASE_URL.';
const NETWORK_HINT = `Diese Adresse erreichen nur Geräte in deinem Netz bzw. Tailnet. ${PUBLIC_HINT}`;
const MACHINE_HINT = `Diese Adresse geht nur an diesem Rechner. Andere Geräte in deinem Netz brauchen die, unter der sie Norvd öffnen. ${PUBLIC_HINT}`;

const BRACKETED = /^\[[0-9a-f:.]+\](:\d{1,5})?$/i;
const NAMED = /^[a-z\d](?:[a-z\d.-]{0,251}[a-z\d])?(:\d{1,5})?$/i;

export interface WebhookAddress {
  base: string;
  /** Whether only the local network reaches the address. */
  local: boolean;
  /** Why other services can't call the webhook, and what helps. Null if they can. */
  problem: string | null;
}

/** Asks Tailscale for this machine's addresses. */
export interface MeshVpn {
  tailscaleSelf(): Promise<MeshName | null>;
  /** The HTTPS address that Tailscale forwards to a local port; null if there is none. */
  norvdViaServe(port: number): Promise<string | null>;
}

type MeshInfo = MeshName & { serve: string | null };

/**
 * The addresses of this server. A base is an origin without a trailing slash. The daemon learns its public name only
 * from requests, from its settings and from Tailscale.
 */
export class Addresses {
  readonly #vpn: MeshVpn | null;
  readonly #now: () => number;
  #tailscaleCache: { info: Promise<MeshInfo | null>; time: number } | null = null;

  constructor(vpn: MeshVpn | null, now: () => number = Date.now) {
    this.#vpn = vpn;
    this.#now = now;
  }

  /** The address of the webhook with this id, without its path. */
  webhookAddress(request: IncomingMessage, id: string): WebhookAddress {
    const base = webhookBase(request);
    const local = privateBase(base);
    const localHint = isOwnMachine(base) ? MACHINE_HINT : NETWORK_HINT;
    return { base, local, problem: local ? localHint : blockedText(base, id) };
  }

  /** The addresses that a phone should try, the most likely one first. */
  async directSuggestions(request: IncomingMessage): Promise<string[]> {
    const port = localPort(request);
    const found = new Set<string>();
    const add = (base: string | null | undefined) => base && found.add(withoutSlashes(base));

    add(setting('NORV_DIRECT_BASE_URL'));
    const { base, host } = requestBase(request);
    if (!/^(127\.|localhost|\[?::1)/.test(host)) add(base);

    const mesh = await this.tailscaleInfo();
    const bound = setting('NORV_HOST') ?? '127.0.0.1';
    const everywhere = bound === '0.0.0.0' || bound === '::';
    add(mesh?.serve);
    if (mesh?.ip && (everywhere || bound === mesh.ip)) add(`http://${mesh.ip}:${port}`);
    if (everywhere) for (const address of lanAddresses()) add(`http://${address}:${port}`);
    return [...found];
  }

  /** Tailscale's information about this machine. Cached for a minute, because each query starts a program. */
  tailscaleInfo(): Promise<MeshInfo | null> {
    if (!this.#tailscaleCache || this.#now() - this.#tailscaleCache.time >= MESH_CACHE_MS) {
      this.#tailscaleCache = { info: this.#askMesh(), time: this.#now() };
    }
    return this.#tailscaleCache.info;
  }

  async #askMesh(): Promise<MeshInfo | null> {
    const self = await this.#vpn?.tailscaleSelf().catch(() => null);
    if (!this.#vpn || !self) return null;
    const port = Number(setting('NORV_PORT')) || DEFAULT_PORT;
    return { ...self, serve: await this.#vpn.norvdViaServe(port).catch(() => null) };
  }
}

/** The address at which this request reached the server. Trusts the forwarded scheme and host only from a proxy. */
export function requestBase(request: IncomingMessage): { base: string; host: string } {
  const proxied = forwarded(request);
  const told = proxied ? lastValue(request.headers['x-forwarded-proto']).toLowerCase() : '';
  const scheme = told || (header(request, 'tailscale-user-login') ? 'https' : 'http');
  const called = (proxied && lastValue(request.headers['x-forwarded-host'])) || header(request, 'host');
  const host = BRACKETED.test(called) || NAMED.test(called) ? called : `127.0.0.1:${localPort(request)}`;
  return { base: `${scheme === 'https' ? 'https' : 'http'}://${host}`, host };
}

/** The base of the addresses that outside services call. */
function webhookBase(request: IncomingMessage): string {
  const configured = setting('NORV_WEBHOOK_BASE_URL') ?? setting('NORV_OAUTH_BASE_URL');
  return configured ? withoutSlashes(configured) : requestBase(request).base;
}

/** Explains that this server lets no calls of the webhook through, because it is hidden. Null if it does. */
function blockedText(base: string, id: string): string | null {
  // The address of a tunnel doesn't lead through the server's own proxy.
  const isOwnDomain = isServer() && new URL(base).hostname === domainOf(process.env)?.toLowerCase();
  if (!isOwnDomain || visibility() === 'open') return null;
  if (visibility() === 'invisible') {
    return 'Dein Server ist unsichtbar: Von außen kommt hier kein Aufruf an.';
  }
  if (publicPathsOf().includes(`hook:${id}`)) return null;
  return `Dein Server ist verborgen: Von außen kommt hier kein Aufruf an, bis dieser Webhook auf dem Server freigeschaltet ist, mit: sudo norvd visibility --open hook:${id}`;
}

/** Whether a base means the machine itself, on whichever device it is opened. */
export function isOwnMachine(base: string): boolean {
  return /^(localhost|127\.|\[::1\]$)/.test(new URL(base).hostname);
}

/** Whether a base can be reached only from the local network or the Tailscale network. */
export function privateBase(base: string): boolean {
  const { hostname, protocol } = new URL(base);
  return (
    /^(localhost|127\.|10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.|100\.|\[?::1)/.test(hostname) ||
    hostname.endsWith('.local') ||
    // An HTTPS address may be public, because Tailscale can publish it.
    (hostname.endsWith(MESH_SUFFIX) && protocol === 'http:')
  );
}

function lanAddresses(): string[] {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('100.'))
    .map(({ address }) => address);
}

/** The local port on which the request arrived. */
export function localPort(request: IncomingMessage): number {
  return request.socket.localPort ?? DEFAULT_PORT;
}

function setting(name: string): string | undefined {
  return process.env[name]?.trim() || undefined;
}

function withoutSlashes(base: string): string {
  return trimTrailing(base, '/');
}
