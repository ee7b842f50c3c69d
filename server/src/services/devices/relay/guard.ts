/**
 * The guard of a relay that runs on another server, where the daemon can't write the relay's settings file. The
 * daemon publishes the list of allowed keys on the relay, signed by the daemon and readable only by the guard. The
 * guard writes the list into the file. Until the first list arrives, only daemon and guard may write on the relay.
 */

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Keyring } from '@norv/nostr/envelope';
import { RelayLink } from '@norv/nostr/link';
import { D_RELAY_LIST, KIND_RELAY_LIST, readRelayList } from '@norv/nostr/relay-list';
import { errorText } from '@norv/shared/errors';
import { relaySettings, replaceSettings } from './settings-file.ts';

export interface GuardOptions {
  /** The WebSocket address to which the guard connects. */
  relay: string;
  /** The relay's address for devices. Both the daemon and the guard name it when they authenticate. */
  relayPublic?: string;
  /** The guard's secret key. */
  sk: string;
  /** The daemon's public key. */
  norvdPub: string;
  /** The folder of the relay's settings file. */
  relayDir: string;
  /** The path of the settings file's template. */
  template: string;
  /** Receives each list that was written. */
  onList?: (keys: string[]) => void;
}

const CHALLENGE_MS = 3_000;
const RETRY_MS = 5_000;
const HEADING = '# Vom Norvd-Relay-Wächter geschrieben — Liste kommt von norvd.';

/** Writes the settings file. Returns all keys that may write on the relay, with those of daemon and guard. */
export function writeList(options: GuardOptions, keys: readonly string[]): string[] {
  const { template, relayPublic: url, norvdPub: pubkey, relayDir, sk } = options;
  const allowed = [...new Set([pubkey, new Keyring(sk).pubkey, ...keys])].sort();
  const text = relaySettings({ template, heading: HEADING, url, pubkey, keys: allowed });
  replaceSettings(relayDir, text, 'settings.yaml.neu');
  return allowed;
}

/**
 * Keeps the settings file up to date until the returned function is called. Resolves after the first attempt to connect,
 * whether it succeeded or not, and fails only when the first file can't be written.
 */
export async function startGuard(options: GuardOptions): Promise<() => void> {
  if (!existsSync(join(options.relayDir, 'settings.yaml'))) writeList(options, []);
  const guard = new RelayGuard(options);
  await guard.connect();
  return () => guard.stop();
}

/** Has at most one connection, and at most one planned attempt. */
class RelayGuard {
  readonly #options: GuardOptions;
  readonly #keyring: Keyring;
  #link: RelayLink | null = null;
  #retry: NodeJS.Timeout | undefined;
  /** When the last list was made, in Unix seconds. */
  #listCreated = 0;

  constructor(options: GuardOptions) {
    this.#options = options;
    this.#keyring = new Keyring(options.sk);
  }

  async connect(): Promise<void> {
    const { relay, relayPublic, norvdPub } = this.#options;
    const link = new RelayLink(relay);
    this.#link = link;
    link.onLost = (reason) => this.#lose(link, reason);
    try {
      await link.open();
      const challenge = await link.challenge(CHALLENGE_MS).catch(() => null);
      if (challenge !== null) {
        await link.authenticate(challenge, relayPublic ?? relay, (template) => this.#keyring.sign(template));
      }
    } catch (error) {
      this.#lose(link, errorText(error));
    }
    if (this.#link !== link) return;
    const filter = { kinds: [KIND_RELAY_LIST], authors: [norvdPub], '#d': [D_RELAY_LIST] };
    link.subscribe(filter, (event) => {
      if (event.kind !== KIND_RELAY_LIST || event.pubkey !== norvdPub) return;
      if (event.created_at < this.#listCreated) return;
      const keys = readRelayList(this.#options.sk, event);
      if (keys) this.#takeOver(link, keys, event.created_at);
    });
    console.log(`[waechter] verbunden mit ${relay}, wartet auf die Liste von ${norvdPub.slice(0, 12)}…`);
  }

  stop(): void {
    clearTimeout(this.#retry);
    this.#link?.close();
    this.#link = null;
  }

  #takeOver(link: RelayLink, keys: string[], created: number): void {
    try {
      const written = writeList(this.#options, keys);
      this.#listCreated = created;
      console.log(`[waechter] Relay-Liste übernommen: ${written.length} Schlüssel`);
      this.#options.onList?.(written);
    } catch (error) {
      // The relay sends its latest list again after the next connection.
      this.#lose(link, errorText(error));
    }
  }

  #lose(link: RelayLink, message: string): void {
    if (this.#link !== link) return;
    link.close();
    this.#link = null;
    console.warn(`[waechter] ${this.#options.relay}: ${message} — neuer Versuch in 5 s`);
    this.#retry = setTimeout(() => void this.connect(), RETRY_MS);
  }
}
