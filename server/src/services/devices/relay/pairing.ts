import { codeKey, pairingKey } from '@norv/nostr/keys';
import type { NostrResponse } from '@norv/nostr/messages';
import { errorText } from '@norv/shared/errors';
import { type Fields, fields } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import type { Devices } from '../index.ts';

/**
 * Redeems the invitation of a pairing message, and returns the answer. Null if the sender did not use the
 * invitation's own key and so does not know its secret or code. Such messages get no answer. `onStored` is called in
 * the transaction that stores the device.
 */
export function answerPairing(
  devices: Pick<Devices, 'pair'>,
  sender: string,
  message: Fields,
  onStored: () => void,
): NostrResponse | null {
  const text = (name: string) => (typeof message[name] === 'string' ? message[name] : null);
  const id = text('id');
  const secret = text('secret') || null;
  const code = secret ? null : text('code');
  if (id === null || sender !== keyOf(secret, code)) return null;
  return respond(id, () =>
    devices.pair(
      {
        secret,
        code,
        name: text('deviceName') ?? '',
        platform: text('platform') ?? '',
        pubkey: text('pubkey'),
        pushToken: text('pushToken'),
      },
      onStored,
    ),
  );
}

/** Answers with the result, or with the error that `pair` throws. */
function respond(id: string, pair: () => object): NostrResponse {
  try {
    const result = pair();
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
/** The entries of the key-value table end with the one-time key, and contain the device's own key. */
const STORED = 'relay-pairing:';

interface Paired {
  /** The device's own key. */
  pubkey: string;
  /** Null after a restart, because the device's token is stored only as a hash. */
  body: object | null;
  until: number;
}

/**
 * The answers to devices that have paired, but were not heard under their own key yet. An invitation is used up by
 * then, so a device whose answer was lost could never pair again. The keys of these devices are stored, because a
 * restart also loses answers.
 */
export class PairingAnswers {
  /** By the one-time key of the invitation. */
  readonly #paired = new Map<string, Paired>();
  readonly #engine: Pick<Engine, 'devices' | 'store'>;

  constructor(engine: Pick<Engine, 'devices' | 'store'>) {
    this.#engine = engine;
    const { store } = engine;
    for (const key of store.heartbeatKeys(STORED)) {
      const entry = store.readSetting(key);
      if (!entry) continue;
      const ageMs = Math.max(0, Date.now() - Date.parse(entry.time));
      const until = performance.now() + REPEATED_MS - ageMs;
      this.#paired.set(key.slice(STORED.length), { pubkey: entry.value ?? '', body: null, until });
    }
  }

  /** The one-time keys that the relay still has to admit. */
  keys(): string[] {
    const now = performance.now();
    for (const [key, { until, pubkey }] of this.#paired) {
      if (until < now || !this.#engine.devices.perPubkey(pubkey)) this.#remove(key);
    }
    return [...this.#paired.keys()];
  }

  /** Call this in the transaction that stores the device. */
  store(sender: string, message: Fields): void {
    const pubkey = keyIn(message);
    if (pubkey) this.#engine.store.writeSetting(STORED + sender, pubkey);
  }

  remember(sender: string, message: Fields, { status, body }: NostrResponse): void {
    const pubkey = keyIn(message);
    if (status === 200 && pubkey) {
      this.#paired.set(sender, { pubkey, body: fields(body), until: performance.now() + REPEATED_MS });
    }
  }

  /** The answer for a device that has asked before. Null for all others. */
  repeated(sender: string, message: Fields): NostrResponse | null {
    if (!this.keys().includes(sender) || typeof message.id !== 'string') return null;
    const paired = this.#paired.get(sender);
    if (!paired || paired.pubkey !== keyIn(message)) return null;
    return respond(message.id, () => {
      paired.body ??= this.#engine.devices.renewToken(paired.pubkey);
      return paired.body;
    });
  }

  /** Call when a device was heard under its own key. Returns whether an answer was waiting for it. */
  forget(pubkey: string): boolean {
    for (const [key, paired] of this.#paired) {
      if (paired.pubkey !== pubkey) continue;
      this.#remove(key);
      return true;
    }
    return false;
  }

  #remove(key: string): void {
    this.#paired.delete(key);
    skipDuringOutage(() => this.#engine.store.deleteSetting(STORED + key));
  }
}

function keyIn({ pubkey }: Fields): string | null {
  return typeof pubkey === 'string' ? pubkey.toLowerCase() : null;
}
