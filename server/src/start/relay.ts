/*
 * Builds the bridge between the engine and the relay, keeps it in the engine so that the shutdown
 * can stop it, and starts it. A public address missing from the settings is looked up through
 * tailscale first, and engine.nostr stays unset until that has finished.
 */
import type { Server } from 'node:http';
import { VERSION } from '@norv/shared/version';
import { rootPath } from '#base/root.ts';
import { parseUrl } from '#base/url.ts';
import { eventFor } from '#engine/events/filter.ts';
import type { Engine } from '#engine/index.ts';
import { NostrBridge } from '#services/devices/relay/index.ts';
import { DEFAULT_RELAY_PORT } from '#services/installation/record.ts';
import { relayViaFunnel } from '#services/installation/tailscale.ts';
import { localHost, type Settings } from './env.ts';

/** Connects the daemon to its relay, unless the relay is switched off. Call it when the server is listening. */
export async function startNostr(
  engine: Engine,
  server: Server,
  { relay, host, port }: Pick<Settings, 'relay' | 'host' | 'port'>,
): Promise<void> {
  if (!relay) return;
  const bridge = new NostrBridge(engine, {
    relayLocal: relay.local,
    relayPublic: relay.public ?? (await publicAddress(relay.local)),
    relayDir: relay.dir,
    template: rootPath('relay', 'settings.yaml'),
    // Asks the server at each call, because with port 0 the system chooses the real one. The
    // configured port is used while the server has no address or listens on a pipe.
    port: () => {
      const address = server.address();
      return typeof address === 'object' && address ? address.port : port;
    },
    host: localHost(host),
    version: VERSION,
    guard: relay.guard,
    eventFor: (event, person) => eventFor(engine.store, event, person),
  });
  engine.nostr = bridge;
  bridge.start();
}

async function publicAddress(local: string): Promise<string | null> {
  // Without a port in the address, Number gives 0 or NaN, and both lead to the default port.
  const port = Number(parseUrl(local)?.port) || DEFAULT_RELAY_PORT;
  const address = await relayViaFunnel(port);
  if (address) console.log(`[norvd] Nostr: öffentliche Relay-Adresse aus tailscale funnel: ${address}`);
  return address;
}
