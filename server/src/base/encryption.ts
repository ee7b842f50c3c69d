/** Encrypts short texts with the daemon's master key, and hashes tokens. */

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { sha256Hex } from './sha256.ts';

/** An encrypted value, which is stored in the database as JSON. */
export interface Material {
  v: 1;
  alg: typeof ALGORITHM;
  /** Identifies the master key that encrypted the value. */
  keyId: string;
  iv: string;
  tag: string;
  ct: string;
}

const ALGORITHM = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export function encrypt(key: Buffer, value: string): Material {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(ALGORITHM, key, nonce, { authTagLength: TAG_BYTES });
  const sealed = Buffer.concat([cipher.update(value, 'utf8'), cipher.final()]);
  return {
    v: 1,
    alg: ALGORITHM,
    keyId: keyId(key),
    iv: nonce.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
    ct: sealed.toString('base64'),
  };
}

/** Decrypts a value. Throws if it was encrypted with another key or has been changed. */
export function decrypt(key: Buffer, material: Material): string {
  if (material.keyId !== keyId(key)) {
    throw new Error('Secret wurde mit einem anderen Master-Key verschlüsselt.');
  }
  const decipher = createDecipheriv(ALGORITHM, key, Buffer.from(material.iv, 'base64'), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAuthTag(Buffer.from(material.tag, 'base64'));
  return Buffer.concat([decipher.update(material.ct, 'base64'), decipher.final()]).toString('utf8');
}

/** The SHA-256 of a token. Tokens are only stored in this form. */
export function tokenHash(token: string): string {
  return sha256Hex(token);
}

/** Identifies a master key without revealing it. */
export function keyId(key: Buffer): string {
  return sha256Hex(key).slice(0, 12);
}
