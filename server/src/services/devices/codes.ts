import { createHash, randomBytes, randomInt } from 'node:crypto';

/** Crockford's base 32: without I, L, O and U, which people mistake for other characters. */
const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

/** A code for people to type that is too long to be guessed, such as "7KQ0-ZM4A-9XSB". */
export function longCode(): string {
  const characters = Array.from(randomBytes(12), (byte) => ALPHABET.charAt(byte % ALPHABET.length));
  return characters.join('').replace(/.{4}(?=.)/g, '$&-');
}

export function sixDigits(): string {
  return String(randomInt(1_000_000)).padStart(6, '0');
}

/** The secret of an invitation, which its link carries. */
export function newSecret(): string {
  return randomBytes(16).toString('base64url');
}

/** The secret of a setup code's invitation. It is derived from the code, so that links stay valid after a restart. */
export function setupSecret(code: string): string {
  return createHash('sha256').update(`norv-setup:${code}`).digest('base64url').slice(0, 22);
}

export const TOKEN_PREFIX = 'norv_';

/** A new token, with which a paired device signs in. Only its hash is ever stored. */
export function newToken(): string {
  return TOKEN_PREFIX + randomBytes(32).toString('base64url');
}
