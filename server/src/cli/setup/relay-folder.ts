import { chownSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import { rootPath } from '#base/root.ts';
import { type GuardOptions, writeList } from '#services/devices/relay/guard.ts';

/** The id of the user in the relay's container. */
const RELAY_USER = 1000;

/** Configures the relay so that only the daemon and the guard can write, until the guard knows the daemon's devices. */
export function writeInitialAllowList(
  options: Pick<GuardOptions, 'relayDir' | 'relayPublic' | 'norvdPub' | 'sk'>,
): void {
  mkdirSync(options.relayDir, { recursive: true });
  writeList({ ...options, relay: '', template: rootPath('relay', 'settings.yaml') }, []);
  const files = readdirSync(options.relayDir).map((name) => join(options.relayDir, name));
  for (const path of [options.relayDir, ...files]) chownSync(path, RELAY_USER, RELAY_USER);
}

/**
 * Writes a settings file that admits only a key that nobody has, if there is no file yet. Without a file, the relay
 * would admit everybody. The daemon replaces the file as soon as it runs.
 */
export function writeClosedSettings(relayDir: string): void {
  if (existsSync(join(relayDir, 'settings.yaml'))) return;
  const sk = newSecretKey();
  writeInitialAllowList({ relayDir, sk, norvdPub: pubkeyOf(sk) });
}
