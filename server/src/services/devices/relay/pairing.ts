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

/** How long a device may take to receive its answer. */
const REPEATED_MS = 10 * 60_000;

interface Paired {
  /** The device's own key. */
  pubkey: string;
  body: unknown;
  until: number;
}

/**
 * The answers to devices that have paired, but were not heard under their own key yet. An invitation is used up by then,
 * so a device whose answer was lost could never pair again.
 */
export class PairingAnswers {
  /** By the one-time key of the invitation. */
  readonly #paired = new Map<string, Paired>();
  readonly #isActive: (pubkey: string) => boolean;

  /** `isActive` tells whether there is a device with this key that was not revoked. */
  constructor(isActive: (pubkey: string) => boolean) {
    this.#isActive = isActive;
  }

  /** The one-time keys that the relay still has to admit. */
  keys(): string[] {
    const now = performance.now();
    for (const [key, { until, pubkey }] of this.#paired) {
      if (until < now || !this.#isActive(pubkey)) this.#paired.delete(key);
    }
    return [...this.#paired.keys()];
  }

  remember(sender: string, message: Fields, { status, body }: NostrResponse): void {
    const pubkey = keyIn(message);
    if (status === 200 && pubkey) {
      this.#paired.set(sender, { pubkey, body, until: performance.now() + REPEATED_MS });
    }
  }

  /** The answer for a device that has asked before. Null for all others. */
  repeated(sender: string, message: Fields): NostrResponse | null {
    if (!this.keys().includes(sender) || typeof message.id !== 'string') return null;
    const paired = this.#paired.get(sender);
    if (!paired || paired.pubkey !== keyIn(message)) return null;
    return { id: message.id, status: 200, body: paired.body };
  }

  /** Call when a device was heard under its own key. Returns whether an answer was waiting for it. */
  forget(pubkey: string): boolean {
    for (const [key, paired] of this.#paired) {
      if (paired.pubkey === pubkey) return this.#paired.delete(key);
    }
    return false;
  }
}

function keyIn({ pubkey }: Fields): string | null {
  return typeof pubkey === 'string' ? pubkey.toLowerCase() : null;
}
