import { readFileSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Pairing, pair } from '@norv/nostr/invitation';
import { expect, onTestFinished } from 'vitest';
import { Bridge } from '../../desktop/src/connection/bridge/index.ts';
import { reservePort } from '../../tools/port.mjs';
import { startWithPage } from '../browser/support/page.ts';
import type { TestDaemon } from '../daemon/start.ts';
import { type FakeRelay, startRelay } from '../fakes/services/relay.ts';
import { startCaddy } from './caddy.ts';

/** The code with which the server's first device pairs. */
export const SETUP_CODE = 'K7Q0-ZM4A-9XSB';

export interface HiddenServer {
  daemon: TestDaemon;
  relay: FakeRelay;
  /** Starts another daemon on the same data folder, after the previous one has ended. */
  restart(): Promise<TestDaemon>;
}

/** Starts a server that devices reach only over its relay. */
export async function startHiddenServer(env: Record<string, string> = {}): Promise<HiddenServer> {
  const dataDir = await mkdtemp(join(tmpdir(), 'norv-hidden-'));
  const relayDir = join(dataDir, 'relay');
  const relay = await startRelay({ settings: join(relayDir, 'settings.yaml') });
  const daemons: TestDaemon[] = [];
  const start = async () => {
    const daemon = await startWithPage({
      dataDir,
      env: {
        NORV_MODE: 'server',
        NORV_SETUP_CODE: SETUP_CODE,
        NORV_NOSTR: 'on',
        NORV_RELAY_URL: relay.url,
        NORV_RELAY_PUBLIC: relay.url,
        NORV_RELAY_DIR: relayDir,
        ...env,
      },
    });
    daemons.push(daemon);
    await expect.poll(() => daemon.log()).toContain('mit Relay');
    return daemon;
  };
  const daemon = await start();
  onTestFinished(async () => {
    await relay.stop();
    // End the daemons first. A running one would create the folder again.
    for (const one of daemons) await one.kill('SIGKILL');
    await rm(dataDir, { recursive: true, force: true, maxRetries: 10 });
  });
  return { daemon, relay, restart: start };
}

/** Starts a hidden server behind the real Caddy, as an installed one runs, and creates an invitation to it. */
export async function startServerBehindCaddy(env: Record<string, string> = {}) {
  const claim = await reservePort();
  onTestFinished(() => claim.release());
  const server = await startHiddenServer({ NORV_PORT: String(claim.port), ...env });
  const { relay } = server;
  // Serves the relay's description. A real relay applies new settings only after a while.
  let pubkey = relay.daemonKey();
  const about = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'application/nostr+json' });
    response.end(JSON.stringify({ pubkey }));
    pubkey = relay.daemonKey();
  });
  await new Promise<void>((resolve) => about.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void about.close().closeAllConnections());
  const { address } = await startCaddy(server.daemon.url, (about.address() as AddressInfo).port);
  // Accept the self-signed certificate. Only this process and its children do so, and they connect to no outside
  // server.
  process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';
  const cli = { 'x-norv-cli': readFileSync(join(server.daemon.dataDir, 'cli.token'), 'utf8').trim() };
  const { body } = await server.daemon.api<{ secret: string }>('POST', '/api/devices/pairing-code', {}, cli);
  const query = new URLSearchParams({
    secret: body.secret,
    directUrl: address,
    relay: relay.url,
    pub: relay.daemonKey(),
  });
  return { ...server, invitation: `norv://pair?${query}` };
}

/** Pairs a desktop over the relay, with the details that an invitation contains. */
export function pairOverRelay(
  relay: FakeRelay,
  code = SETUP_CODE,
  onWaiting: (text: string) => void = () => {},
): Promise<Pairing> {
  const { host } = new URL(relay.url);
  const invitation = { host, code, secret: null, directUrl: null, relay: relay.url, pub: relay.daemonKey() };
  return pair(invitation, { name: 'Mias Mac', platform: 'mac' }, onWaiting);
}

/** Starts a Bridge as the desktop app does, and returns a function that sends requests as its window does. */
export async function startBridge(
  { relay, norvdPub, sk }: Pairing,
  { webDir, address = null }: { webDir: string; address?: string | null },
) {
  const bridge = new Bridge({
    webDir,
    relay: relay ?? '',
    norvdPub: norvdPub ?? '',
    sk,
    port: 0,
    address,
  });
  onTestFinished(() => bridge.stop());
  await bridge.start();
  const headers = { cookie: `norv_bridge=${bridge.secret}` };
  const ask = (path: string, init: RequestInit = {}) =>
    fetch(bridge.origin + path, { ...init, headers: { ...headers, ...init.headers } });
  const call = async <T>(method: string, path: string, body?: unknown): Promise<T> => {
    const response = await ask(path, {
      method,
      headers: { 'content-type': 'application/json' },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    });
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${await response.text()}`);
    return (await response.json()) as T;
  };
  const cookie = {
    name: 'norv_bridge',
    value: bridge.secret,
    url: bridge.origin,
    sameSite: 'Strict',
  } as const;
  return { bridge, ask, call, cookie };
}
