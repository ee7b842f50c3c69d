import { b64 } from './base64.ts';
import { Keyring } from './envelope.ts';
import { randomId } from './keys.ts';
import { serverNow } from './server-time.ts';

const HTTP_AUTH = 27235;

/**
 * Returns the `Authorization` header for one HTTP request (NIP-98). It can be used once and expires after a minute. If
 * the server refuses it, call `adoptServerTime`.
 */
export function nip98Header(secretKey: string, url: string, method: string): string {
  const event = new Keyring(secretKey).sign({
    kind: HTTP_AUTH,
    created_at: Math.floor(serverNow(url) / 1000),
    tags: [
      ['u', url],
      ['method', method.toUpperCase()],
      ['nonce', randomId()],
    ],
    content: '',
  });
  return `Nostr ${b64(Buffer.from(JSON.stringify(event)))}`;
}
