/**
 * The app's stored connections: the daemon on this computer and any number of paired servers. They lie in one file in
 * the app's data folder, in which device tokens and secret keys are sealed by the system's key store.
 *
 * Keep in mind:
 * - Secrets get into the file only through `Sealing`.
 * - A link that the person hasn't typed needs their yes in a native dialog first (`invitations.ts`).
 */

import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFile } from '@norv/server/base/files/durable-file';
import { fields, isRecord, parseJson } from '@norv/shared/json';

export interface ProfileFields {
  name: string;
  kind: 'local' | 'server';
  /**
   * The address of the daemon on this computer, or the one at which the server was paired. It is unique among the
   * connections.
   */
  address: string;
  route: 'direct' | 'nostr';
  /** The WebSocket address of the server's relay. */
  relay: string | null;
  /** The server's public key on its relay. */
  norvdPub: string | null;
  /** The server's id of this device. */
  deviceId: string | null;
  /** When the connection was made, as an ISO time. */
  pairedAt: string;
  /** Null when the server was paired over its relay. */
  serverVersion?: string | null;
}

export interface ProfileRecord extends ProfileFields {
  id: string;
  tokenSecret: string | null;
  skSecret: string | null;
  /** The token that becomes valid once the server has applied a data import. */
  pendingTokenSecret?: string | null;
  pendingImportId?: string | null;
  /** The connection to the same server that this one replaces as soon as it is activated. */
  replaced?: ProfileRecord;
}

/** Turns secrets into text for the file and back. `decrypt` throws when the key store can't open the value. */
export interface Sealing {
  encrypt(text: string): string;
  decrypt(sealed: string): string;
}

interface KeyStore {
  canEncrypt(): boolean;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

interface Content {
  activeId: string | null;
  profiles: ProfileRecord[];
}

/** Marks a value that was stored while the system had no key store. */
const PLAIN_PREFIX = 'plain:';

/** Seals with the key store if it works, which is checked once. Existing values can be opened in both cases. */
export function sealedBy(keyStore: KeyStore): Sealing {
  const canEncrypt = keyStore.canEncrypt();
  return {
    encrypt: (text) =>
      canEncrypt
        ? Buffer.from(keyStore.encrypt(text)).toString('base64')
        : PLAIN_PREFIX + Buffer.from(text).toString('base64'),
    decrypt: (sealed) =>
      sealed.startsWith(PLAIN_PREFIX)
        ? Buffer.from(sealed.slice(PLAIN_PREFIX.length), 'base64').toString()
        : keyStore.decrypt(Buffer.from(sealed, 'base64')),
  };
}

/**
 * The list of connections. Every change is stored on disk before its method returns. The returned records are the
 * list's own objects, so they reflect later changes.
 */
export class Profile {
  readonly #file: string;
  readonly #sealing: Sealing;
  readonly #content: Content;

  constructor(file: string, sealing: Sealing) {
    this.#file = file;
    this.#sealing = sealing;
    this.#content = read(file);
  }

  list(): ProfileRecord[] {
    return this.#content.profiles;
  }

  active(): ProfileRecord | null {
    return this.#find(this.#content.activeId) ?? null;
  }

  /** The connection to the server at this address, whatever path the address has. */
  withAddress(address: string): ProfileRecord | undefined {
    return this.#content.profiles.find((profile) => originOf(profile.address) === originOf(address));
  }

  activate(id: string): void {
    const profile = this.#find(id);
    if (!profile) throw new Error('Profil nicht gefunden');
    this.#content.activeId = id;
    delete profile.replaced;
    this.save();
  }

  /**
   * Adds a connection in place of an earlier one to the same address. With `activate: false` the earlier one is kept
   * until the new one is activated, and `restoreReplaced` brings it back.
   */
  create(
    { token, sk, ...values }: ProfileFields & { token: string | null; sk: string | null },
    { activate = true } = {},
  ): ProfileRecord {
    const earlier = this.withAddress(values.address);
    // If the earlier connection was itself never activated, keep the one that it would have replaced.
    const replaced = activate ? undefined : (earlier?.replaced ?? earlier);
    const profile: ProfileRecord = {
      ...values,
      id: this.#newId(),
      tokenSecret: this.#seal(token),
      skSecret: this.#seal(sk),
      ...(replaced && { replaced }),
    };
    this.#content.profiles = [
      ...this.#content.profiles.filter(({ address }) => originOf(address) !== originOf(values.address)),
      profile,
    ];
    if (activate) this.#content.activeId = profile.id;
    this.save();
    return profile;
  }

  /** Removes a connection. If it was the active one, the first remaining one becomes active. */
  remove(id: string): void {
    this.#content.profiles = this.#content.profiles.filter((profile) => profile.id !== id);
    if (this.#content.activeId === id) this.#content.activeId = this.#content.profiles[0]?.id ?? null;
    this.save();
  }

  /**
   * Removes a connection that was created with `activate: false`, and restores the one that it replaced. Returns the
   * restored one, or null if there was none.
   */
  restoreReplaced(id: string): ProfileRecord | null {
    const replaced = this.#find(id)?.replaced;
    if (!replaced) {
      this.remove(id);
      return null;
    }
    this.#content.profiles = this.#content.profiles.map((profile) =>
      profile.id === id ? replaced : profile,
    );
    if (this.#content.activeId === id) this.#content.activeId = replaced.id;
    this.save();
    return replaced;
  }

  /** Changes fields of a connection. Does nothing for an unknown id. */
  update(id: string, patch: Partial<Omit<ProfileRecord, 'id'>>): void {
    const profile = this.#find(id);
    if (!profile) return;
    Object.assign(profile, patch);
    this.save();
  }

  /** Stores the token that becomes valid with a data import, so that it is available after a restart of the app. */
  setPendingToken(id: string, token: string, importId: string): void {
    this.update(id, { pendingTokenSecret: this.#seal(token), pendingImportId: importId });
  }

  pendingToken(profile: Pick<ProfileRecord, 'id'>): string | null {
    return this.#open(this.#find(profile.id)?.pendingTokenSecret);
  }

  /** Call when the server has applied the import. From then on, only the pending token is valid. */
  commitPendingToken(id: string): void {
    const tokenSecret = this.#find(id)?.pendingTokenSecret;
    if (tokenSecret) this.update(id, { tokenSecret, pendingTokenSecret: null, pendingImportId: null });
  }

  clearPendingToken(id: string): void {
    this.update(id, { pendingTokenSecret: null, pendingImportId: null });
  }

  token(profile: Pick<ProfileRecord, 'id'>): string | null {
    return this.#open(this.#find(profile.id)?.tokenSecret);
  }

  /** The secret key with which this device talks to the server's relay. */
  sk(profile: Pick<ProfileRecord, 'id'>): string | null {
    return this.#open(this.#find(profile.id)?.skSecret);
  }

  save(): void {
    mkdirSync(dirname(this.#file), { recursive: true });
    replaceFile(this.#file, `${this.#file}.new`, JSON.stringify(this.#content, null, 2));
  }

  #find(id: string | null): ProfileRecord | undefined {
    return this.#content.profiles.find((profile) => profile.id === id);
  }

  #newId(): string {
    for (let time = Date.now(); ; time++) {
      const id = `p_${time.toString(36)}`;
      const isTaken = this.#content.profiles.some(
        (profile) => profile.id === id || profile.replaced?.id === id,
      );
      if (!isTaken) return id;
    }
  }

  #seal(secret: string | null): string | null {
    return secret ? this.#sealing.encrypt(secret) : null;
  }

  #open(sealed: string | null | undefined): string | null {
    return sealed ? this.#sealing.decrypt(sealed) : null;
  }
}

/** Reads the file. A missing or damaged one gives no connections. Unknown fields are kept in the file. */
function read(file: string): Content {
  const content = fields(parseJson(readText(file)));
  const { activeId, profiles } = content;
  return {
    ...content,
    activeId: typeof activeId === 'string' ? activeId : null,
    profiles: Array.isArray(profiles) ? profiles.filter(isProfile) : [],
  };
}

function originOf(address: string): string {
  return URL.canParse(address) ? new URL(address).origin : address;
}

function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}

function isProfile(value: unknown): value is ProfileRecord {
  return isRecord(value) && typeof value.id === 'string' && typeof value.address === 'string';
}
