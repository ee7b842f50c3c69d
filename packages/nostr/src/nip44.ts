/**
 * Encryption between two keys (NIP-44, version 2). nostr-tools has the same functions, but they encode base64 in
 * JavaScript, which takes 45 ms for a large message part instead of 1 ms.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { chacha20 } from '@noble/ciphers/chacha.js';
import { v2 } from 'nostr-tools/nip44';

const VERSION = 2;
const NONCE_BYTES = 32;
const MAC_BYTES = 32;
/** The length field has two bytes. */
const TEXT_MAX_BYTES = 65_535;
/**
 * Lengths of the shortest and longest message: version, nonce, padded text with its length field, and authentication
 * code.
 */
const SHORTEST = 1 + NONCE_BYTES + 2 + 32 + MAC_BYTES;
const LONGEST = 1 + NONCE_BYTES + 2 + 65_536 + MAC_BYTES;

/** Encrypts a text. Throws if it is empty or longer than 65,535 bytes. */
export function encrypt(text: string, conversationKey: Uint8Array, nonce = randomBytes(NONCE_BYTES)): string {
  const bytes = Buffer.from(text);
  if (bytes.length === 0 || bytes.length > TEXT_MAX_BYTES) throw new Error('Text zu lang oder leer');
  const padded = Buffer.alloc(2 + v2.utils.calcPaddedLen(bytes.length));
  padded.writeUInt16BE(bytes.length);
  bytes.copy(padded, 2);
  const keys = messageKeys(conversationKey, nonce);
  const cipher = chacha20(keys.cipher, keys.cipherNonce, padded);
  const mac = authenticate(keys.mac, nonce, cipher);
  return Buffer.concat([Uint8Array.of(VERSION), nonce, cipher, mac]).toString('base64');
}

/** Decrypts a text. Throws if it was encrypted with another key or has been changed. */
export function decrypt(content: string, conversationKey: Uint8Array): string {
  const data = Buffer.from(content, 'base64');
  if (data.length < SHORTEST || data.length > LONGEST || data[0] !== VERSION) {
    throw new Error('Unbekannte Verschlüsselung');
  }
  const nonce = data.subarray(1, 1 + NONCE_BYTES);
  const cipher = data.subarray(1 + NONCE_BYTES, -MAC_BYTES);
  const keys = messageKeys(conversationKey, nonce);
  if (!timingSafeEqual(authenticate(keys.mac, nonce, cipher), data.subarray(-MAC_BYTES))) {
    throw new Error('Nachricht verändert oder für jemand anderen');
  }
  const padded = Buffer.from(chacha20(keys.cipher, keys.cipherNonce, cipher));
  const length = padded.readUInt16BE();
  if (length === 0 || padded.length !== 2 + v2.utils.calcPaddedLen(length))
    throw new Error('Falsche Auffüllung');
  return padded.toString('utf8', 2, 2 + length);
}

/** Expands the conversation key (HKDF) into three keys that are used for one message only. */
function messageKeys(conversationKey: Uint8Array, nonce: Uint8Array) {
  let block = Buffer.alloc(0);
  const blocks = [1, 2, 3].map((counter) => {
    block = createHmac('sha256', conversationKey)
      .update(block)
      .update(nonce)
      .update(Uint8Array.of(counter))
      .digest();
    return block;
  });
  const bytes = Buffer.concat(blocks);
  return { cipher: bytes.subarray(0, 32), cipherNonce: bytes.subarray(32, 44), mac: bytes.subarray(44, 76) };
}

function authenticate(key: Uint8Array, nonce: Uint8Array, cipher: Uint8Array): Buffer {
  return createHmac('sha256', key).update(nonce).update(cipher).digest();
}
