import { newSecretKey } from '@norv/nostr/keys';
import type { Engine } from '#engine/index.ts';

const TARGET = 'nostr';
const KEY = 'NORV_NOSTR_KEY';

/**
 * The daemon's secret key on the relay, from the vault; a new one at the first start. Throws while the stored key can't
 * be used, for example because a full disk keeps the vault from recording the access.
 *
 * A daemon with a wrong master key, as after a restore on a new server, gets a new relay key. Once the right master key is
 * back, the earlier relay key is used again, because the paired devices know only that one.
 */
export function relayKey({ vault, store }: Pick<Engine, 'vault' | 'store'>): string {
  const stored = vault.systemResolve(TARGET, KEY);
  if (isKey(stored)) return stored;
  const binding = vault.binding({ type: 'system', id: TARGET }, `env.${KEY}`);
  if (isKey(binding && vault.peek(binding.secretId)))
    throw new Error('Der Tresor gibt ihn gerade nicht heraus');
  const earlier = binding && earlierKey(vault, binding.secretId);
  const key = earlier ?? newSecretKey();
  store.transaction(() => {
    vault.setSystem(TARGET, KEY, key, 'Nostr-Schlüssel von norvd');
    if (!earlier) store.audit('system', 'nostr.key_generated', null);
  });
  return key;
}

/** The newest earlier version that the present master key opens. */
function earlierKey(vault: Engine['vault'], secretId: string): string | null {
  const current = vault.get(secretId)?.version ?? 0;
  for (let version = current - 1; version > 0; version--) {
    const key = vault.resolve(secretId, { consumerType: 'system', consumerId: TARGET }, version);
    if (isKey(key)) return key;
  }
  return null;
}

function isKey(value: string | null): value is string {
  return value !== null && /^[0-9a-f]{64}$/.test(value);
}
