import { chownSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import { rootPath } from '#base/root.ts';
import { type GuardOptions, writeList } from '#services/devices/relay/guard.ts';

/** The user of the relay's container. */
const RELAY_USER = 1000;

/** Lets only the daemon and the guard write on the relay, until the guard knows the daemon's devices. */
export function admitOnly(options: Pick<GuardOptions, 'relayDir' | 'relayPublic' | 'norvdPub' | 'sk'>): void {
  mkdirSync(options.relayDir, { recursive: true });
  writeList({ ...options, relay: '', template: rootPath('relay', 'settings.yaml') }, []);
  const files = readdirSync(options.relayDir).map((name) => join(options.relayDir, name));
  for (const path of [options.relayDir, ...files]) chownSync(path, RELAY_USER, RELAY_USER);
}

/**
 * Without a settings file the relay admits everybody. The daemon writes its own as soon as it runs. Until then, the file
 * admits only a key that nobody has.
 */
export function lockRelay(relayDir: string): void {
  if (existsSync(join(relayDir, 'settings.yaml'))) return;
  const sk = newSecretKey();
  admitOnly({ relayDir, sk, norvdPub: pubkeyOf(sk) });
}
