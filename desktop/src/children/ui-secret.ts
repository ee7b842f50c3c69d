import { execFileSync } from 'node:child_process';
import { readUiSecret } from '@norv/server/services/computer-use/key-chain';

const PAUSE_MS = 5000;
const LIMIT_MS = 3000;

/**
 * Returns a function that reads the secret with which the interface proves to the local daemon that it runs in this
 * app. The daemon stores it in the key chain at its first start. Each request of a page needs it, so until it exists
 * the key chain is read at most every 5 s. `keyChain` is the system's program for the key chain.
 */
export function uiSecretReader(dataDir: string, keyChain = '/usr/bin/security'): () => string {
  let secret = '';
  let lastLook = Number.NEGATIVE_INFINITY;
  return () => {
    if (secret || Date.now() - lastLook < PAUSE_MS) return secret;
    lastLook = Date.now();
    const run = (_program: string, args: readonly string[]) =>
      execFileSync(keyChain, args, {
        encoding: 'utf8',
        timeout: LIMIT_MS,
        stdio: ['ignore', 'pipe', 'ignore'],
      });
    secret = readUiSecret(dataDir, run) ?? '';
    return secret;
  };
}
