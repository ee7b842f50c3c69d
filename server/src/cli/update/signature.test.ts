/*
 * Takes a key, a list and a signature that belong together and changes an input in each further
 * call, where the answer must be false and not an exception.
 */
import { expect, test } from 'vitest';
import { isSignedBy } from './signature.ts';

// These keys and signatures were created with minisign 0.11.
const KEY = 'RWTy+Ts4dba3GUFuaGOnPGQCIFES0G5YaQ2IwGedsf6DDlkWVQDjPoIw';
const OTHER_KEY = 'RWQf6LRCGA9i53mlYecO4IzT51TGPpvWucNSCh1CBM0QTaLn73Y7GFO3';
const LIST = Buffer.from('abc  norvd.tar.gz\n');
const SIGNATURE = `untrusted comment: signature from minisign secret key
RUTy+Ts4dba3GTHDbhlaiaF36pvMVYW6eHlsmBgp/YuQ0DJP8VTraC66luAhnBRnZnGQXKfjgx7DP8IUSFbdoueUCfVQ9JNoLQI=
trusted comment: norvd 0.40.0
82w7P9xE+QlRLhe/GK9AjRMqjUyJsuU53n6b09x/3QCFEuIoAkClbfuu8nV8ywat7qpcE285u6xpxdzl7oD6DA==
`;

test('a signature is valid only for the unchanged list and comment, and only with its key', () => {
  expect(isSignedBy(KEY, LIST, SIGNATURE)).toBe(true);
  expect(isSignedBy(KEY, Buffer.from('abd  norvd.tar.gz\n'), SIGNATURE)).toBe(false);
  // The list itself still verifies. The second signature fails, because it covers the first
  // signature's bytes together with the trusted comment.
  expect(isSignedBy(KEY, LIST, SIGNATURE.replace('0.40.0', '0.41.0'))).toBe(false);
  expect(isSignedBy(OTHER_KEY, LIST, SIGNATURE)).toBe(false);
  // The same signature, but with the id of another key.
  const keyId = KEY.slice(3, 13);
  expect(isSignedBy(OTHER_KEY.replace(OTHER_KEY.slice(3, 13), keyId), LIST, SIGNATURE)).toBe(false);
  expect(isSignedBy('', LIST, SIGNATURE)).toBe(false);
  // With a single line, the signature text defaults to empty and decodes to 0 bytes instead of 74.
  expect(isSignedBy(KEY, LIST, '<html>')).toBe(false);
});
