/**
 * Ends the browser sessions of a login that an agent may no longer use.
 *
 * The hosts are first written into a marker in the key-value table, in the same transaction that removes the unlock.
 * A host is removed from the marker only after the browser has wiped it. Therefore no wipe is lost if the computer is
 * stopped or the daemon is killed.
 */

import { parseTexts } from '@norv/shared/json';
import { skipDuringOutage } from '#db/outage.ts';
import type { Store } from '#db/store/index.ts';
import { computerKey } from '#services/computers/keys.ts';
import type { Entry } from './entries.ts';
import { hostOf } from './filler/origin.ts';

/** Wipes the hosts in a computer's browser. Returns whether that was possible. Never rejects. */
type Wipe = (key: string, hosts: readonly string[]) => Promise<boolean>;

interface RunningFlush {
  /** The hosts to remove from the marker if the wipe succeeds. */
  hosts: Set<string>;
  done: Promise<void>;
}

export class SessionWipes {
  readonly #store: Store;
  readonly #wipe: Wipe;
  readonly #running = new Map<string, RunningFlush>();

  constructor(store: Store, wipe: Wipe) {
    this.#store = store;
    this.#wipe = wipe;
  }

  /**
   * Call inside the transaction that removes the login. The wipe starts in the background after the commit. Without
   * `queue`, it is tried only once and leaves no marker.
   */
  wipeSession(agentId: string, entry: Entry, queue = true): void {
    const key = keyOf(agentId, entry.ownerUserId);
    if (!key) return;
    const hosts = hostsOf(entry);
    if (queue) this.#queueWipe(key, hosts);
    this.#store.afterCommit(() => void (queue ? this.flushWipes(key) : this.#wipe(key, hosts)));
  }

  /** Wipes the hosts in the computer's marker. After a failure, the marker is kept for the next call. */
  async flushWipes(key: string): Promise<void> {
    // Run one wipe at a time per computer. A slow one could otherwise delete a session that began after a faster one.
    while (this.#running.has(key)) await this.#running.get(key)?.done;
    const hosts = new Set(this.#pending(key));
    if (hosts.size === 0) return;
    const done = this.#wipe(key, [...hosts])
      .then((isWiped) => {
        const left = () => this.#pending(key).filter((host) => !hosts.has(host));
        if (isWiped) skipDuringOutage(() => this.#setPending(key, left()));
      })
      .catch((error) => console.error('[norvd] Sitzung eines Web-Logins beenden', error))
      .finally(() => this.#running.delete(key));
    this.#running.set(key, { hosts, done });
    await done;
  }

  #queueWipe(key: string, hosts: readonly string[]): void {
    this.#setPending(key, [...new Set([...this.#pending(key), ...hosts])]);
    // A running wipe may already have passed these hosts, so it must not remove them from the marker.
    for (const host of hosts) this.#running.get(key)?.hosts.delete(host);
  }

  #pending(key: string): string[] {
    return parseTexts(this.#store.readSetting(markerOf(key))?.value);
  }

  #setPending(key: string, hosts: readonly string[]): void {
    this.#store.writeSetting(markerOf(key), hosts.length > 0 ? JSON.stringify(hosts) : null);
  }
}

function hostsOf({ domain, extraHosts, loginUrl }: Entry): string[] {
  const address = loginUrl && URL.canParse(loginUrl) ? new URL(loginUrl) : null;
  // Stored data belongs to an origin. If the login address has a port, add the host with that port as well.
  const loginHosts = address ? [hostOf(address), address.host] : [];
  return [...new Set([domain, ...extraHosts, ...loginHosts])];
}

function markerOf(key: string): string {
  return `web-login-wipe:${key}`;
}

function keyOf(agentId: string, userId: string): string | null {
  try {
    return computerKey(agentId, userId);
  } catch {
    return null;
  }
}
