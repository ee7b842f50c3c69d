/*
 * Checks how the master key is found, created, decoded and refused, and what `encrypt`, `decrypt`
 * and `hintOf` guarantee. The key tests use real files in a temporary folder that is new for each
 * test, and pass the environment as an argument, so `process.env` plays no part.
 */
import { randomBytes } from 'node:crypto';
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { decrypt, encrypt } from '#base/encryption.ts';
import { decodeMasterKey, hintOf, loadMasterKey } from './material.ts';

let dataDir: string;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'norv-key-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
});

/**
 * Cuts off the file type bits of the mode, so that only the permissions are compared.
 */
const mode = (path: string) => statSync(path).mode & 0o777;

describe('the master key', () => {
  it('is created on the first start, readable only by the owner of the file, and reused later', () => {
    const first = loadMasterKey(dataDir, {});
    const path = join(dataDir, 'master.key');
    expect(first).toMatchObject({ source: 'file', path });
    expect(readdirSync(dataDir)).toEqual(['master.key']);
    expect(readFileSync(path, 'utf8')).toMatch(/^[A-Za-z0-9+/]{43}=\n$/);
    expect(mode(path)).toBe(0o600);

    // 0o644 & 0o077 is 0o044, not zero, so `makePrivate` sets the mode back to 0o600 before the
    // key is read.
    chmodSync(path, 0o644);
    expect(loadMasterKey(dataDir, {})).toEqual(first);
    expect(mode(path)).toBe(0o600);
  });

  it('is read from the environment first, and then no file is created', () => {
    const key = randomBytes(32);
    const env = { NORV_SECRETS_MASTER_KEY: ` ${key.toString('hex').toUpperCase()}\n` };
    expect(loadMasterKey(dataDir, env)).toEqual({ key, source: 'env', path: null });
    expect(readdirSync(dataDir)).toEqual([]);
  });

  it('is stored at the configured path', () => {
    const path = join(dataDir, 'deep', 'er', 'key');
    // The blank variable is trimmed to an empty text and counts as not set, so the file is used
    // and its missing folders are created.
    expect(
      loadMasterKey(dataDir, { NORV_SECRETS_MASTER_KEY: ' ', NORV_SECRETS_MASTER_KEY_FILE: path }).path,
    ).toBe(path);
    expect(mode(path)).toBe(0o600);
  });

  it('prevents the start when its file is invalid, and the file stays unchanged', () => {
    const path = join(dataDir, 'master.key');
    // `kaputt` decodes as base64 to 4 bytes instead of 32. Overwriting the file with a new key
    // would make existing encrypted values unreadable.
    writeFileSync(path, 'kaputt');
    expect(() => loadMasterKey(dataDir, {})).toThrow(`Master-Key in ${path} ist ungültig.`);
    expect(readFileSync(path, 'utf8')).toBe('kaputt');
    expect(() => loadMasterKey(dataDir, { NORV_SECRETS_MASTER_KEY: 'kaputt' })).toThrow(
      'NORV_SECRETS_MASTER_KEY ist ungültig (erwartet: 32 Byte als base64 oder 64 Hex-Zeichen).',
    );
  });

  it('can be written in hexadecimal, base64 or base64url', () => {
    // Bytes of 0xfb give `+/v7` in base64 but `-_v7` in base64url, so the two alphabets really
    // differ here.
    const key = Buffer.alloc(32, 0xfb);
    for (const text of [key.toString('hex'), ` ${key.toString('base64')}\n`, key.toString('base64url')]) {
      expect(decodeMasterKey(text)).toEqual(key);
    }
    for (const length of [0, 31, 33])
      expect(decodeMasterKey(randomBytes(length).toString('base64'))).toBeNull();
  });
});

describe('encrypted values', () => {
  const key = randomBytes(32);

  it('can be decrypted only with their key, and only unchanged', () => {
    const sealed = encrypt(key, 'größe "1"');
    expect(Object.keys(sealed)).toEqual(['v', 'alg', 'keyId', 'iv', 'tag', 'ct']);
    expect(decrypt(key, JSON.parse(JSON.stringify(sealed)))).toBe('größe "1"');
    expect(encrypt(key, 'größe "1"').ct).not.toBe(sealed.ct);

    expect(() => decrypt(randomBytes(32), sealed)).toThrow('mit einem anderen Master-Key');
    expect(() => decrypt(key, JSON.parse('{}'))).toThrow('mit einem anderen Master-Key');
    // One flipped bit leaves the length and the key id as they were, so only a check of the
    // content can notice it.
    const changed = Buffer.from(sealed.ct, 'base64');
    changed.writeUInt8(changed.readUInt8(0) ^ 1, 0);
    expect(() => decrypt(key, { ...sealed, ct: changed.toString('base64') })).toThrow();
    // The first four bytes of the tag are still correct, so it has to be refused for its length.
    const shortTag = Buffer.from(sealed.tag, 'base64').subarray(0, 4).toString('base64');
    expect(() => decrypt(key, { ...sealed, tag: shortTag })).toThrow();
  });

  // Eight characters show nothing, nine show the last four. The fox takes two UTF-16 units, so the
  // last four units begin with half of it, which is dropped and leaves `abc`.
  it.each([
    ['12345678', '…'],
    ['123456789', '…6789'],
    ['lang genug🦊abc', '…abc'],
  ])('%s shows as %s', (value, hint) => expect(hintOf(value)).toBe(hint));
});
