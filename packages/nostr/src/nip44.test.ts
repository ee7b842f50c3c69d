/*
 * Checks `encrypt` and `decrypt` against nostr-tools as the reference, with one conversation key
 * derived from two fixed secret keys and shared by all tests.
 */
import { v2 } from 'nostr-tools/nip44';
import { expect, test } from 'vitest';
import { pubkeyOf } from './keys.ts';
import { decrypt, encrypt } from './nip44.ts';

const ONE = '01'.padStart(64, '0');
const TWO = '02'.padStart(64, '0');
const key = v2.utils.getConversationKey(Uint8Array.from(Buffer.from(ONE, 'hex')), pubkeyOf(TWO));

test('the conversation key of two secret keys matches the published example', () => {
  expect(Buffer.from(key).toString('hex')).toBe(
    'c41c775356fd92eadc63ff5a0dc1da211b268cbea22316767095b2871ea1412d',
  );
});

test.each([1, 32, 33, 257, 65_535])(
  'a text of %i bytes is read by nostr-tools and the other way round',
  (size) => {
    // The "ü" takes two bytes in UTF-8, so one character fewer gives the size: for 33, "ü" and 31
    // "x" are 32 characters.
    const text = `${size > 1 ? 'ü' : ''}${'x'.repeat(size)}`.slice(0, size > 1 ? size - 1 : 1);
    expect(Buffer.byteLength(text)).toBe(size);
    expect(v2.decrypt(encrypt(text, key), key)).toBe(text);
    expect(decrypt(v2.encrypt(text, key), key)).toBe(text);
    // Both sides need the same nonce here, because random ones would make the outputs differ.
    const nonce = Buffer.alloc(32, size);
    expect(encrypt(text, key, nonce)).toBe(v2.encrypt(text, key, nonce));
  },
);

test('refuses texts that are empty or too long, and contents that were changed', () => {
  expect(() => encrypt('', key)).toThrow();
  expect(() => encrypt('x'.repeat(65_536), key)).toThrow();
  const bytes = Buffer.from(encrypt('geheim', key), 'base64');
  // A changed first byte fails the version check, any other the authentication code.
  for (let at = 0; at < bytes.length; at++) {
    const changed = Buffer.from(bytes);
    changed[at]! ^= 1;
    expect(() => decrypt(changed.toString('base64'), key)).toThrow();
  }
  // The shortest valid message has 99 bytes, so 98 is just too short.
  for (const length of [0, 1, 98]) {
    expect(() => decrypt(bytes.subarray(0, length).toString('base64'), key)).toThrow();
  }
});
