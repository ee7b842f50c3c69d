import { createHash, randomBytes } from 'node:crypto';
import { normalizeCode } from '@norv/shared/pairing-code';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';

/** A secp256k1 key pair, both halves as 64 lower-case hexadecimal characters. */
export interface KeyPair {
  secret: string;
  pubkey: string;
}

/** Devices of all versions derive the same keys from these two, so they never change. */
const PAIRING_PREFIX = 'norv-pair:';
/** Invitation secrets contain no colon, so no secret has the key of a code. */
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

/** The id of a message or request. */
export function randomId(): string {
  return randomBytes(8).toString('hex');
}

/** The one-time key with which a device redeems an invitation. Only holders of the invitation's secret can make it. */
export function pairingKey(invitationSecret: string): KeyPair {
  const secret = createHash('sha256').update(`${PAIRING_PREFIX}${invitationSecret}`).digest('hex');
  return { secret, pubkey: pubkeyOf(secret) };
}

/** The same for an invitation whose code was typed in. */
export function codeKey(code: string): KeyPair {
  return pairingKey(`${CODE_PREFIX}${normalizeCode(code)}`);
}
