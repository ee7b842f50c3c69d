import { createHmac, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { MASTER_KEY_VARIABLE } from '#base/processes/child-env.ts';
import { createPrivate, makePrivate } from './private-file.ts';

export interface MasterKey {
  /** 32 bytes. */
  key: Buffer;
  source: 'env' | 'file';
  /** Path of the key file; null for a key from the environment. */
  path: string | null;
}

/** A master key exists but cannot be used. A person has to correct it before the daemon can start. */
export class MasterKeyError extends Error {}

const KEY_BYTES = 32;

/**
 * Returns the master key of this installation, and creates it on the first start. Throws `MasterKeyError` if there is
 * one that cannot be read.
 */
export function loadMasterKey(dataDir: string, env: NodeJS.ProcessEnv = process.env): MasterKey {
  const given = env[MASTER_KEY_VARIABLE]?.trim();
  if (given) {
    const key = decodeMasterKey(given);
    if (!key) {
      throw new MasterKeyError(
        `${MASTER_KEY_VARIABLE} ist ungültig (erwartet: 32 Byte als base64 oder 64 Hex-Zeichen).`,
      );
    }
    return { key, source: 'env', path: null };
  }

  const path = resolve(env.NORV_SECRETS_MASTER_KEY_FILE?.trim() || join(dataDir, 'master.key'));
  if (!existsSync(path)) {
    mkdirSync(dirname(path), { recursive: true });
    const key = randomBytes(KEY_BYTES);
    if (createPrivate(path, `${key.toString('base64')}\n`)) return { key, source: 'file', path };
  }
  makePrivate(path);
  const key = decodeMasterKey(readFileSync(path, 'utf8'));
  if (!key) throw new MasterKeyError(`Master-Key in ${path} ist ungültig.`);
  return { key, source: 'file', path };
}

/** Reads a key that is written in hexadecimal digits or base64. Returns null if the text is not a key. */
export function decodeMasterKey(text: string): Buffer | null {
  const trimmed = text.trim();
  const key = Buffer.from(trimmed, /^[0-9a-f]{64}$/i.test(trimmed) ? 'hex' : 'base64');
  return key.length === KEY_BYTES ? key : null;
}

/**
 * Returns a hash that identifies a value. Without the master key, a copy of the database cannot be used to test
 * guesses.
 */
export function fingerprintOf(key: Buffer, value: string): string {
  return createHmac('sha256', key).update(value, 'utf8').digest('hex');
}

export const HIDDEN_HINT = '…';

/** The part of a value that people may see: its last four characters, or nothing of a short value. */
export function hintOf(value: string): string {
  if (value.length <= 8) return HIDDEN_HINT;
  // The cut may have split a surrogate pair.
  return HIDDEN_HINT + value.slice(-4).replace(/^[\udc00-\udfff]/, '');
}
