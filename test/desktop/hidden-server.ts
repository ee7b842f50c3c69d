import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Pairing, pair } from '@norv/nostr/invitation';
import { expect, onTestFinished } from 'vitest';
import { Bridge } from '../../desktop/src/connection/bridge/index.ts';
import { startWithPage } from '../browser/page.ts';
import type { TestDaemon } from '../daemon/start.ts';
import { type FakeRelay, startRelay } from '../fakes/relay.ts';

/** The code with which the server's first device pairs. */
export const SETUP_CODE = 'K7Q0-ZM4A-9XSB';

export interface HiddenServer {
  daemon: TestDaemon;
  relay: FakeRelay;
  /** Starts another daemon on the same data, for one that was ended. */
  restart(): Promise<TestDaemon>;
}

/** A server that devices reach only over its relay. */
export async function startHiddenServer(env: Record<string, string> = {}): Promise<HiddenServer> {
  const dataDir = await mkdtemp(join(tmpdir(), 'norv-hidden-'));
  const relayDir = join(dataDir, 'relay');
  const relay = await startRelay({ settings: join(relayDir, 'settings.yaml') });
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
    await expect.poll(() => daemon.log()).toContain('mit Relay');
    return daemon;
  };
  const daemon = await start();
  onTestFinished(async () => {
    await relay.stop();
    await rm(dataDir, { recursive: true, force: true, maxRetries: 10 });
  });
  return { daemon, relay, restart: start };
}

/** Pairs a desktop with the server's relay, as an invitation names it. */
export function pairOverRelay(
  relay: FakeRelay,
  code = SETUP_CODE,
  onWaiting: (text: string) => void = () => {},
): Promise<Pairing> {
  const { host } = new URL(relay.url);
  const invitation = { host, code, secret: null, directUrl: null, relay: relay.url, pub: relay.daemonKey() };
  return pair(invitation, { name: 'Mias Mac', platform: 'mac' }, onWaiting);
}

/** A Bridge as the desktop app starts it, with a way to ask as its window does. */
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
