/**
 * Messages between a daemon and its devices as Nostr events. A message is encrypted for its recipient, signed by its
 * sender and cut into several events when it is large. All kinds are ephemeral: a relay passes them on and keeps
 * nothing.
 */
import { isRecord, parseJson } from '@norv/shared/json';
import { v2 } from 'nostr-tools/nip44';
import { type EventTemplate, finalizeEvent, type NostrEvent, verifyEvent } from 'nostr-tools/pure';
import { b64 } from './base64.ts';
import { keyBytes, pubkeyOf, randomId } from './keys.ts';
import { decrypt, encrypt } from './nip44.ts';

export const KIND = { request: 21317, response: 21318, event: 21319, hello: 21320, pair: 21321 } as const;
export type KindName = keyof typeof KIND;

export const ALL_KINDS: readonly KindName[] = ['request', 'response', 'event', 'hello', 'pair'];

/** The largest payload that fits into one event, in bytes of its JSON text. */
const SINGLE_MAX = 60_000;
/** The number of payload bytes in each event of a larger message. */
export const PART_BYTES = 45_000;
export const PARTS_MAX = 400;
/** Events with longer contents can't be messages of Norvd and are ignored without decrypting them. */
const CONTENT_MAX = 200_000;
const CONVERSATION_KEYS_MAX = 200;

/**
 * The content of an event: a whole payload (`p`), or part `t` of `n` with its bytes in base64 (`d`). Its fields are
 * only validated by the `Unpacker`.
 */
export interface Envelope {
  i: string;
  n: number;
  p?: unknown;
  t?: unknown;
  d?: unknown;
}

export interface Unpacked {
  kind: KindName;
  /** The public key that signed the event. */
  sender: string;
  envelope: Envelope;
}

/** A payload that is already JSON text, for large files, whose serialisation takes long. */
export class JsonText {
  readonly bytes: Buffer;

  constructor(bytes: Buffer) {
    this.bytes = bytes;
  }
}

/** Signs, encrypts and decrypts with one secret key. */
export class Keyring {
  readonly pubkey: string;
  readonly #secret: Uint8Array;
  readonly #conversationKeys = new Map<string, Uint8Array>();

  constructor(secret: string) {
    this.#secret = keyBytes(secret);
    this.pubkey = pubkeyOf(secret);
  }

  /**
   * Returns the signed events of one message in order. Each is encrypted and signed only when the caller requests it,
   * so other work can run between the parts of a large message. Throws immediately if the payload is too large.
   */
  pack(kind: KindName, to: string, payload: unknown, id = randomId()): Iterable<NostrEvent> {
    const envelopes = envelopesOf(payload, id);
    const created_at = Math.floor(Date.now() / 1000);
    const sealed = (envelope: string) =>
      this.sign({
        kind: KIND[kind],
        created_at,
        tags: [['p', to]],
        content: encrypt(envelope, this.conversationKey(to)),
      });
    return (function* () {
      for (const envelope of envelopes) yield sealed(envelope);
    })();
  }

  /**
   * Decrypts an event. Returns undefined if the event is addressed to another key, can't be read or is no message.
   * Never throws.
   */
  unpack(event: NostrEvent, { verified = false } = {}): Unpacked | undefined {
    const kind = ALL_KINDS.find((name) => KIND[name] === event.kind);
    if (!kind || !event.tags.some(([name, value]) => name === 'p' && value === this.pubkey)) return undefined;
    if (event.content.length > CONTENT_MAX || !(verified || verifyEvent(event))) return undefined;
    const envelope = parseJson(this.decrypt(event));
    return isEnvelope(envelope) ? { kind, sender: event.pubkey, envelope } : undefined;
  }

  /** Returns the text that the event's author encrypted for this key, or undefined if it can't be decrypted. */
  decrypt({ content, pubkey }: Pick<NostrEvent, 'content' | 'pubkey'>): string | undefined {
    try {
      return decrypt(content, this.conversationKey(pubkey));
    } catch {
      return undefined;
    }
  }

  sign(template: EventTemplate): NostrEvent {
    return finalizeEvent(template, this.#secret);
  }

  /**
   * Returns the shared key for encrypting messages between this key and another one. Throws if the other key is not a
   * point of the curve.
   */
  conversationKey(peer: string): Uint8Array {
    const known = this.#conversationKeys.get(peer);
    if (known) return known;
    if (this.#conversationKeys.size > CONVERSATION_KEYS_MAX) this.#conversationKeys.clear();
    const key = v2.utils.getConversationKey(this.#secret, peer);
    this.#conversationKeys.set(peer, key);
    return key;
  }
}

function envelopesOf(payload: unknown, id: string): Iterable<string> {
  const bytes = payload instanceof JsonText ? payload.bytes : Buffer.from(JSON.stringify(payload) ?? 'null');
  if (bytes.length <= SINGLE_MAX) return [`{"i":${JSON.stringify(id)},"n":1,"p":${bytes}}`];
  const n = Math.ceil(bytes.length / PART_BYTES);
  if (n > PARTS_MAX) {
    throw new Error(`Nachricht zu groß für Nostr (${Math.round(bytes.length / 1_000_000)} MB)`);
  }
  return (function* () {
    for (let t = 0; t < n; t++) {
      yield JSON.stringify({ i: id, t, n, d: b64(bytes.subarray(t * PART_BYTES, (t + 1) * PART_BYTES)) });
    }
  })();
}

function isEnvelope(value: unknown): value is Envelope {
  return isRecord(value) && typeof value.i === 'string' && typeof value.n === 'number';
}
