import { randomBytes } from 'node:crypto';
import { resolve } from 'node:path';
import type { RunProgram } from './run-program.ts';

const SECURITY = '/usr/bin/security';
const LIMIT_MS = 5000;

const SERVICE = 'aa.gvydoo.jksy.qr';

/**
 * The secret with which the desktop app proves that a request comes from it. It is made at the first start and kept in
 * the macOS key chain, because an agent could read a file through a browser. Throws if no entry can be made.
 */
export function uiSecretFromKeychain(dataDir: string, run: RunProgram): string {
  const account = resolve(dataDir);
  const known = readUiSecret(account, run);
  if (known) return known;

  const secret = randomBytes(24).toString('base64url');
  // Quotes and line ends would end the argument or the command.
  const quoted = `"${account.replace(/["\r\n]/g, '')}"`;
  const command = `add-generic-password -U -a ${quoted} -s ${SERVICE} -w ${secret}\n`;
  try {
    // As input, because every process of the machine can read arguments.
    run(SECURITY, ['-i'], { limitMs: LIMIT_MS, input: command });
  } catch {
    // The entry decides: this mode reports success even when its command has failed.
  }
  if (readUiSecret(account, run) !== secret) {
    throw new Error('Schlüsselbund-Eintrag ließ sich nicht anlegen');
  }
  return secret;
}

/** Null without an entry. Drops the program's error, which may contain the secret. */
export function readUiSecret(dataDir: string, run: RunProgram): string | null {
  const args = ['find-generic-password', '-a', resolve(dataDir), '-s', SERVICE, '-w'];
  try {
    return run(SECURITY, args, { limitMs: LIMIT_MS }).trim() || null;
  } catch {
    return null;
  }
}
