import { newSecretKey } from '@norv/nostr/keys';
import type { Engine } from '#engine/index.ts';

const TARGET = 'nostr';
const KEY = 'NORV_NOSTR_KEY';

/**
 * The daemon's secret key on the relay, from the vault; a new one at the first start. Throws while the stored key can't
 * be used, for example because a full disk keeps the vault from recording the access.
 */
export function relayKey({ vault, store }: Pick<Engine, 'vault' | 'store'>): string {
  const stored = vault.systemResolve(TARGET, KEY);
  if (isKey(stored)) return stored;
  const binding = vault.binding({ type: 'system', id: TARGET }, `env.${KEY}`);
  if (isKey(binding && vault.peek(binding.secretId)))
    throw new Error('Der Tresor gibt ihn gerade nicht heraus');
  const key = newSecretKey();
  store.transaction(() => {
    vault.setSystem(TARGET, KEY, key, 'Nostr-Schlüssel von norvd');
    store.audit('system', 'nostr.key_generated', null);
  });
  return key;
}

function isKey(value: string | null): value is string {
  return value !== null && /^[0-9a-f]{64}$/.test(value);
}
