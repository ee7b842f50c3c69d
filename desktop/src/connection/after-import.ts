import { setTimeout as wait } from 'node:timers/promises';
import { relayPubkey } from '@norv/nostr/invitation';
import type { Profile, ProfileRecord } from './profiles.ts';

const IDENTITY_MS = 30_000;
const ASK_AGAIN_MS = 1000;

/**
 * Call this once a server has applied the data of this computer. Makes the connection's pending token the valid one,
 * and stores the server's new relay identity, which came with the data.
 */
export async function adoptImport(store: Profile, profile: ProfileRecord): Promise<void> {
  const { id, route, relay } = profile;
  if (route === 'nostr' || relay) {
    const norvdPub = await newIdentity(profile);
    // Without the new identity, a hidden server can't be reached. Keep the import pending, so that the next opening
    // tries again.
    if (!norvdPub && route === 'nostr') return;
    if (norvdPub) store.update(id, { norvdPub });
  }
  store.commitPendingToken(id);
}

/**
 * Waits for the server's new relay identity. The server answers before its relay has read the new settings, and until
 * then the relay reports the old identity. If the server restored its own data, the identity stays the same. Null if
 * the relay reports none.
 */
async function newIdentity({ address, norvdPub }: ProfileRecord): Promise<string | null> {
  let found: string | null = null;
  for (const limit = Date.now() + IDENTITY_MS; Date.now() < limit; await wait(ASK_AGAIN_MS)) {
    found = (await relayPubkey(address)) ?? found;
    if (found && found !== norvdPub) break;
  }
  return found;
}
