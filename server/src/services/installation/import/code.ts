/** One-time codes with which an administrator allows a device to replace the data of this server. */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { normalizeCode } from '@norv/shared/installation/pairing-code';
import { isRecord, parseJson } from '@norv/shared/json';
import { tokenHash } from '#base/encryption.ts';
import { replaceFile } from '#base/files/durable-file.ts';
import { safeEqual } from '#base/safe-equal.ts';
import { longCode } from '#services/devices/codes.ts';

const IMPORT_CODE_TTL_MS = 15 * 60_000;
const IMPORT_CODE_MAX_ATTEMPTS = 5;

interface CodeRecord {
  hash: string;
  until: string;
  /** Wrong codes so far. */
  attempts: number;
}

/** Creates a code, which replaces any earlier one. Only its hash is stored. */
export function createImportCode(dataDir: string, now = new Date()): { code: string; until: string } {
  const code = longCode();
  const until = new Date(now.getTime() + IMPORT_CODE_TTL_MS).toISOString();
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  write(dataDir, { hash: hashOf(code), until, attempts: 0 });
  return { code, until };
}

/** Whether the code allows an import. It stays valid, but the last of several wrong attempts removes it. */
export function verifyImportCode(dataDir: string, code: string | null, now = new Date()): boolean {
  const record = code ? read(dataDir) : null;
  if (!code || !record) return false;
  if (!(Date.parse(record.until) > now.getTime())) {
    remove(dataDir);
    return false;
  }
  if (safeEqual(hashOf(code), record.hash)) return true;
  const attempts = record.attempts + 1;
  if (attempts >= IMPORT_CODE_MAX_ATTEMPTS) remove(dataDir);
  else write(dataDir, { ...record, attempts });
  return false;
}

/** Removes the code and returns whether it was right. A code that expired during a long upload still counts. */
export function consumeImportCode(dataDir: string, code: string | null): boolean {
  const record = code ? read(dataDir) : null;
  if (!code || !record || !safeEqual(hashOf(code), record.hash)) return false;
  remove(dataDir);
  return true;
}

function hashOf(code: string): string {
  return tokenHash(normalizeCode(code));
}

function read(dataDir: string): CodeRecord | null {
  let text: string;
  try {
    text = readFileSync(fileOf(dataDir), 'utf8');
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') remove(dataDir);
    return null;
  }
  const value = parseJson(text);
  if (isRecord(value) && typeof value.hash === 'string' && typeof value.until === 'string') {
    const attempts = Number(value.attempts) || 0;
    return { hash: value.hash, until: value.until, attempts };
  }
  remove(dataDir);
  return null;
}

function write(dataDir: string, record: CodeRecord): void {
  const file = fileOf(dataDir);
  replaceFile(file, `${file}.neu`, JSON.stringify(record));
}

function remove(dataDir: string): void {
  rmSync(fileOf(dataDir), { force: true });
}

function fileOf(dataDir: string): string {
  return join(dataDir, 'import-code.json');
}
