import { createHash, createPublicKey, verify } from 'node:crypto';

const ALGORITHM_BYTES = 2;
const ID_END = 10;
const KEY_BYTES = 42;
const SIGNATURE_BYTES = 74;
const TRUSTED_COMMENT = 'trusted comment: ';

/**
 * Verifies a signature file of minisign for `data`. `key` is the public key as minisign prints it, with 56 characters.
 * Only hashed signatures are accepted, which minisign creates by default.
 */
export function isSignedBy(key: string, data: Buffer, signature: string): boolean {
  const [, signed = '', comment = '', signedComment = ''] = signature.split(/\r?\n/);
  const publicKey = Buffer.from(key.trim(), 'base64');
  const made = Buffer.from(signed, 'base64');
  if (publicKey.length !== KEY_BYTES || made.length !== SIGNATURE_BYTES) return false;
  if (publicKey.toString('latin1', 0, ALGORITHM_BYTES) !== 'Ed') return false;
  if (made.toString('latin1', 0, ALGORITHM_BYTES) !== 'ED') return false;
  const sameKey = publicKey.subarray(ALGORITHM_BYTES, ID_END).equals(made.subarray(ALGORITHM_BYTES, ID_END));
  if (!sameKey || !comment.startsWith(TRUSTED_COMMENT)) return false;

  const x = publicKey.subarray(ID_END).toString('base64url');
  const ed25519 = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
  const ofData = made.subarray(ID_END);
  const withComment = Buffer.concat([ofData, Buffer.from(comment.slice(TRUSTED_COMMENT.length))]);
  return (
    verify(null, createHash('blake2b512').update(data).digest(), ed25519, ofData) &&
    verify(null, withComment, ed25519, Buffer.from(signedComment, 'base64'))
  );
}
