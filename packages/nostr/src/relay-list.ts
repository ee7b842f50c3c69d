import { parseJson } from '@norv/shared/json';
import type { NostrEvent } from 'nostr-tools/pure';
import { Keyring } from './envelope.ts';
import { encrypt } from './nip44.ts';

/** Application data (NIP-78). Relays keep the latest event of each author and `d` tag. */
export const KIND_RELAY_LIST = 30078;
export const D_RELAY_LIST = 'norv-relay-list';

/**
 * Returns the event with the keys that may write on a relay, for the guard that runs beside the relay. `createdAt`
 * (Unix seconds) has to be later than in the previous list, because a relay may drop one of two lists with the same
 * time.
 */
export function relayListEvent(
  sk: string,
  guard: string,
  keys: readonly string[],
  createdAt: number,
): NostrEvent {
  const keyring = new Keyring(sk);
  return keyring.sign({
    kind: KIND_RELAY_LIST,
    created_at: createdAt,
    tags: [['d', D_RELAY_LIST]],
    content: encrypt(JSON.stringify([...keys].sort()), keyring.conversationKey(guard)),
  });
}

/**
 * Returns the keys in such an event, or undefined if the guard's key can't decrypt it. The caller has to check who
 * signed the event.
 */
export function readRelayList(sk: string, event: NostrEvent): string[] | undefined {
  const keys = parseJson(new Keyring(sk).decrypt(event));
  return Array.isArray(keys) && keys.every(isPublicKey) ? keys : undefined;
}

function isPublicKey(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}
