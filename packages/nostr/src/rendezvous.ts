/**
 * Lets a phone pass an invitation to a new desktop. The desktop shows a link with a new key and listens on public
 * relays, and the phone sends the invitation to that key.
 */
import { parseJson } from '@norv/shared/json';
import { Keyring } from './envelope.ts';
import { newSecretKey } from './keys.ts';
import { RelayLink } from './link.ts';
import { ReceivedEvents } from './received-events.ts';

export const KIND_RENDEZVOUS = 21322;

/** Public relays that deliver ephemeral events without authentication. */
export const RENDEZVOUS_RELAYS: readonly string[] = [
  'wss://relay.damus.io',
  'wss://nos.lol',
  'wss://relay.primal.net',
];

/** A new secret key for one rendezvous. It becomes the desktop's device key. */
export const rendezvousKey = newSecretKey;

export function rendezvousLink(
  pub: string,
  name: string,
  platform: string,
  relays: readonly string[],
): string {
  return `norv://add-device?${new URLSearchParams({ pub, name, platform, t: relays.join(',') })}`;
}

export interface RendezvousOptions {
  relays: readonly string[];
  /** The rendezvous key. */
  sk: string;
  /** Receives the messages that were sent to the key. Anybody can send one, so validate them. */
  onMessage: (message: unknown) => void;
}

/** Listens on all reachable relays and rejects if there is none. Returns a function that stops listening. */
export async function receiveRendezvous({ relays, sk, onMessage }: RendezvousOptions): Promise<() => void> {
  const keyring = new Keyring(sk);
  const received = new ReceivedEvents();

  async function listen(url: string): Promise<RelayLink> {
    const link = new RelayLink(url);
    await link.open();
    const filter = { kinds: [KIND_RENDEZVOUS], '#p': [keyring.pubkey] };
    link.subscribe(filter, (event) => {
      if (event.kind !== KIND_RENDEZVOUS || !received.add(event)) return;
      const message = parseJson(keyring.decrypt(event));
      if (message !== undefined) onMessage(message);
    });
    return link;
  }

  const tries = await Promise.allSettled(relays.map(listen));
  const links = tries.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
  if (links.length === 0) throw new Error('Keiner der Treffpunkt-Relays ist erreichbar.');
  return () => {
    for (const link of links) link.close();
  };
}
