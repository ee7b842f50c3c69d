import { setTimeout as wait } from 'node:timers/promises';
import { relayPubkey } from '@norv/nostr/invitation';
import type { Profile, ProfileRecord } from './profiles.ts';

const IDENTITY_MS = 30_000;
const ASK_AGAIN_MS = 1000;

/**
 * Call this once a server has applied the data of this computer. From then on the connection's pending token is its token,
 * and the server has the relay identity that came with the data.
 */
export async function adoptImport(store: Profile, profile: ProfileRecord): Promise<void> {
  const { id, route, relay } = profile;
  if (route === 'nostr' || relay) {
    const norvdPub = await newIdentity(profile);
    // Without the identity nothing reaches a hidden server. The import stays pending, so the next opening asks again.
    if (!norvdPub && route === 'nostr') return;
    if (norvdPub) store.update(id, { norvdPub });
  }
  store.commitPendingToken(id);
}

/**
 * The server answers before its relay has read the new settings, and until then the relay tells the old identity. After a
 * restore of the server's own data it stays the old one. Null when the relay tells none.
 */
async function newIdentity({ address, norvdPub }: ProfileRecord): Promise<string | null> {
  let found: string | null = null;
  for (const limit = Date.now() + IDENTITY_MS; Date.now() < limit; await wait(ASK_AGAIN_MS)) {
    found = (await relayPubkey(address)) ?? found;
    if (found && found !== norvdPub) break;
  }
  return found;
}
