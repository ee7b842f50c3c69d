import { createHash, randomBytes, randomInt } from 'node:crypto';

/** Without I, L, O and U: nothing in it is taken for something else. */
const ALPHABET = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

/** For people to type where guessing must be hopeless: "7KQ0-ZM4A-9XSB". */
export function longCode(): string {
  const characters = Array.from(randomBytes(12), (byte) => ALPHABET.charAt(byte % ALPHABET.length));
  return characters.join('').replace(/.{4}(?=.)/g, '$&-');
}

export function sixDigits(): string {
  return String(randomInt(1_000_000)).padStart(6, '0');
}

/** Opens an invitation from a link. */
export function newSecret(): string {
  return randomBytes(16).toString('base64url');
}

/** The secret that belongs to a setup code. It looks like any other and is the same after every restart. */
export function setupSecret(code: string): string {
  return createHash('sha256').update(`norv-setup:${code}`).digest('base64url').slice(0, 22);
}

export const TOKEN_PREFIX = 'norv_';

/** By this a device is known from its pairing on. Only the hash is ever stored. */
export function newToken(): string {
  return TOKEN_PREFIX + randomBytes(32).toString('base64url');
}
