import { codeKey, pairingKey } from '@norv/nostr/keys';
import type { NostrResponse } from '@norv/nostr/messages';
import { errorText } from '@norv/shared/errors';
import type { Fields } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import type { Devices } from '../index.ts';

/**
 * Redeems the invitation of a pairing message, and returns the answer. Null if the sender did not use the
 * invitation's own key and so does not know its secret or code. Such messages get no answer.
 */
export function answerPairing(
  devices: Pick<Devices, 'pair'>,
  sender: string,
  message: Fields,
): NostrResponse | null {
  const text = (name: string) => (typeof message[name] === 'string' ? message[name] : null);
  const id = text('id');
  const secret = text('secret') || null;
  const code = secret ? null : text('code');
  if (id === null || sender !== keyOf(secret, code)) return null;
  try {
    const result = devices.pair({
      secret,
      code,
      name: text('deviceName') ?? '',
      platform: text('platform') ?? '',
      pubkey: text('pubkey'),
      pushToken: text('pushToken'),
    });
    return { id, status: 'waiting' in result ? 202 : 200, body: result };
  } catch (error) {
    const status = error instanceof HttpError ? error.status : 500;
    return { id, status, body: { error: errorText(error) || 'Fehler' } };
  }
}

function keyOf(secret: string | null, code: string | null): string | null {
  if (secret) return pairingKey(secret).pubkey;
  return code === null ? null : codeKey(code).pubkey;
}
