import { createHash, randomBytes } from 'node:crypto';
import { normalizeCode } from '@norv/shared/installation/pairing-code';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';

/** A secp256k1 key pair, both halves as 64 lower-case hexadecimal characters. */
export interface KeyPair {
  secret: string;
  pubkey: string;
}

/** Never change these two prefixes: devices of all versions have to derive the same keys from them. */
const PAIRING_PREFIX = 'norv-pair:';
/** Keeps the keys of codes and secrets apart, because secrets never contain a colon. */
const CODE_PREFIX = 'code:';

export function newSecretKey(): string {
  return Buffer.from(generateSecretKey()).toString('hex');
}

export function pubkeyOf(secret: string): string {
  return getPublicKey(keyBytes(secret));
}

export function keyBytes(secret: string): Uint8Array {
  return Uint8Array.from(Buffer.from(secret, 'hex'));
}

/** Returns a new id for a message or request. */
export function randomId(): string {
  return randomBytes(8).toString('hex');
}

/**
 * Returns the one-time key with which a device redeems an invitation. Only a holder of the invitation's secret can
 * derive it.
 */
export function pairingKey(invitationSecret: string): KeyPair {
  const secret = createHash('sha256').update(`${PAIRING_PREFIX}${invitationSecret}`).digest('hex');
  return { secret, pubkey: pubkeyOf(secret) };
}

/** Returns the one-time key for an invitation whose code was typed in. */
export function codeKey(code: string): KeyPair {
  return pairingKey(`${CODE_PREFIX}${normalizeCode(code)}`);
}
