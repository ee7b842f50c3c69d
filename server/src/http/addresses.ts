import type { IncomingMessage } from 'node:http';
import { networkInterfaces } from 'node:os';
import { trimTrailing } from '@norv/shared/text';
import type { MeshName } from '#services/installation/tailscale.ts';
import { forwarded, header, lastValue } from './request.ts';

const DEFAULT_PORT = 4317;
const MESH_CACHE_MS = 60_000;

/** The names that the mesh VPN gives to its machines. */
const MESH_SUFFIX = '.ts.net';

const LOCAL_HINT =
  'Diese Adresse erreichen nur Geräte in deinem Netz bzw. Tailnet. Für GitHub, Stripe & Co. brauchst du eine öffentliche Adresse (z. B. über tailscale funnel) und setzt NORV_WEBHOOK_BASE_URL.';

const BRACKETED = /^\[[0-9a-f:.]+\](:\d{1,5})?$/i;
const NAMED = /^[a-z\d](?:[a-z\d.-]{0,251}[a-z\d])?(:\d{1,5})?$/i;

export interface WebhookAddress {
  base: string;
  /** Only the own network reaches it: show `localHint`. */
  local: boolean;
  localHint: string;
}

/** This machine's addresses according to the mesh VPN. */
export interface MeshVpn {
  tailscaleSelf(): Promise<MeshName | null>;
  /** The https address that is forwarded to a local port. */
  norvdViaServe(port: number): Promise<string | null>;
}

type MeshInfo = MeshName & { serve: string | null };

/**
 * Where this server is reached. A base is an origin without a trailing slash. The daemon learns its public name only
 * from how a request came, from its settings and from the mesh VPN.
 */
export class Addresses {
  readonly #vpn: MeshVpn | null;
  readonly #now: () => number;
  #mesh: { info: Promise<MeshInfo | null>; time: number } | null = null;

  constructor(vpn: MeshVpn | null, now: () => number = Date.now) {
    this.#vpn = vpn;
    this.#now = now;
  }

  webhookAddress(request: IncomingMessage): WebhookAddress {
    const base = webhookBase(request);
    return { base, local: privateBase(base), localHint: LOCAL_HINT };
  }

  /** What a phone should try, the most likely address first. */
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
    add(mesh?.dns && `https://${mesh.dns}`);
    if (mesh?.ip && (everywhere || bound === mesh.ip)) add(`http://${mesh.ip}:${port}`);
    if (everywhere) for (const address of lanAddresses()) add(`http://${address}:${port}`);
    return [...found];
  }

  /** Asking takes a program of its own, so an answer holds for a minute, and so does having none. */
  tailscaleInfo(): Promise<MeshInfo | null> {
    if (!this.#mesh || this.#now() - this.#mesh.time >= MESH_CACHE_MS) {
      this.#mesh = { info: this.#askMesh(), time: this.#now() };
    }
    return this.#mesh.info;
  }

  async #askMesh(): Promise<MeshInfo | null> {
    const self = await this.#vpn?.tailscaleSelf().catch(() => null);
    if (!this.#vpn || !self) return null;
    const port = Number(setting('NORV_PORT')) || DEFAULT_PORT;
    return { ...self, serve: await this.#vpn.norvdViaServe(port).catch(() => null) };
  }
}

/** How this request reached the server. Only a proxy is believed about the scheme and the name it was called by. */
export function requestBase(request: IncomingMessage): { base: string; host: string } {
  const proxied = forwarded(request);
  const told = proxied ? lastValue(request.headers['x-forwarded-proto']).toLowerCase() : '';
  const scheme = told || (header(request, 'tailscale-user-login') ? 'https' : 'http');
  const called = (proxied && lastValue(request.headers['x-forwarded-host'])) || header(request, 'host');
  const host = BRACKETED.test(called) || NAMED.test(called) ? called : `127.0.0.1:${localPort(request)}`;
  return { base: `${scheme === 'https' ? 'https' : 'http'}://${host}`, host };
}

/** Where outside services call. */
export function webhookBase(request: IncomingMessage): string {
  const configured = setting('NORV_WEBHOOK_BASE_URL') ?? setting('NORV_OAUTH_BASE_URL');
  return configured ? withoutSlashes(configured) : requestBase(request).base;
}

/** Whether only the own network or the mesh VPN reaches a base. */
export function privateBase(base: string): boolean {
  const { hostname, protocol } = new URL(base);
  return (
    /^(localhost|127\.|10\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.|100\.|\[?::1)/.test(hostname) ||
    hostname.endsWith('.local') ||
    // With https the mesh VPN may publish the name.
    (hostname.endsWith(MESH_SUFFIX) && protocol === 'http:')
  );
}

function lanAddresses(): string[] {
  return Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal, address }) => family === 'IPv4' && !internal && !address.startsWith('100.'))
    .map(({ address }) => address);
}

/** The port on which the request arrived. */
export function localPort(request: IncomingMessage): number {
  return request.socket.localPort ?? DEFAULT_PORT;
}

function setting(name: string): string | undefined {
  return process.env[name]?.trim() || undefined;
}

function withoutSlashes(base: string): string {
  return trimTrailing(base, '/');
}
