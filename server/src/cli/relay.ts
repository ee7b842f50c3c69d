/*
 * Prints two lines about the relay from a single request to the daemon's API; nothing here catches
 * a failed request, so it reaches the caller.
 */
import type { Installation } from '#services/installation/record.ts';
import { Api } from './api.ts';
import { gray, print } from './output.ts';

/** Shows the relay's address and state, and the daemon's public key. */
export async function relay(installation: Installation): Promise<void> {
  const nostr = await new Api(installation).get('/api/nostr');
  const { relayPublic, relayLocal, state, hint, pubkey, devicesOnline } = nostr;
  // The public address wins over the local one, and a dash stands for neither.
  print(`Relay: ${relayPublic || relayLocal || '—'} · ${state}${hint ? ` · ${gray(hint)}` : ''}`);
  print(`norvd-Pubkey: ${pubkey ?? '—'} · Geräte online: ${devicesOnline}`);
}
