import { randomBytes } from 'node:crypto';
import { resolve } from 'node:path';
import type { RunProgram } from './run-program.ts';

const SECURITY = '/usr/bin/security';
const LIMIT_MS = 5000;

const SERVICE = 'aa.gvydoo.jksy.qr';

/**
 * Returns the secret with which the desktop app proves that a request comes from it. The secret is created at the
 * first start and stored in the macOS key chain, because an agent could read a file through a browser. Throws if no
 * entry can be created.
 */
export function uiSecretFromKeychain(dataDir: string, run: RunProgram): string {
  const account = resolve(dataDir);
  const known = readUiSecret(account, run);
  if (known) return known;

  const secret = randomBytes(24).toString('base64url');
  // Remove quotes and line ends, which would end the argument or the command.
  const quoted = `"${account.replace(/["\r\n]/g, '')}"`;
  const command = `add-generic-password -U -a ${quoted} -s ${SERVICE} -w ${secret}\n`;
  try {
    // Pass the command as input, because every process on the machine can read arguments.
    run(SECURITY, ['-i'], { limitMs: LIMIT_MS, input: command });
  } catch {
    // Check the entry below instead: in this mode, the program reports success even if its command has failed.
  }
  if (readUiSecret(account, run) !== secret) {
    throw new Error('Schlüsselbund-Eintrag ließ sich nicht anlegen');
  }
  return secret;
}

/** Reads the secret. Null if there is no entry. Does not pass on the program's error, which may contain the secret. */
export function readUiSecret(dataDir: string, run: RunProgram): string | null {
  const args = ['find-generic-password', '-a', resolve(dataDir), '-s', SERVICE, '-w'];
  try {
    return run(SECURITY, args, { limitMs: LIMIT_MS }).trim() || null;
  } catch {
    return null;
  }
}
