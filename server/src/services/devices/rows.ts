import type { Device, PushSettings } from '@norv/shared/records/devices';
import { OWNER_ID } from '@norv/shared/team/people';
import type { DB } from '#db/open.ts';
import { type SqlParams, statement, valueStatement } from '#db/statements.ts';
import { readPushSettings } from './push-settings.ts';

export type DeviceRoute = 'direct' | 'nostr';

/** A device with the person it belongs to. */
export type OwnedDevice = Device & { userId: string };

interface Row extends Omit<Device, 'push' | 'pushSettings' | 'userId' | 'thisDevice'> {
  pushToken: string | null;
  pushSettings: string | null;
  userId: string | null;
}

export interface NewDevice {
  id: string;
  name: string;
  platform: string;
  pubkey: string | null;
  tokenHash: string;
  pushToken: string | null;
  created: string;
  userId: string;
}

const SELECT = `
  SELECT id, name, platform, pubkey, created, revoked, last_seen AS lastSeen, last_route AS lastRoute,
         push_token AS pushToken, push_settings AS pushSettings, user_id AS userId
  FROM devices`;

/** The table `devices`. Rows are never deleted, so revoked devices stay on record. */
export class DeviceRows {
  readonly #db: DB;
  readonly #workspaceId: string;

  constructor(db: DB, workspaceId: string) {
    this.#db = db;
    this.#workspaceId = workspaceId;
  }

  /** Returns revoked devices too. */
  byId(deviceId: string): OwnedDevice | null {
    return this.#all('WHERE id = ?', deviceId)[0] ?? null;
  }

  /** Finds only active devices, like the methods below. */
  byTokenHash(hash: string): OwnedDevice | null {
    return this.#all('WHERE token_hash = ? AND revoked IS NULL', hash)[0] ?? null;
  }

  /** Returns a device that was revoked. */
  revokedByTokenHash(hash: string): OwnedDevice | null {
    return this.#all('WHERE token_hash = ? AND revoked IS NOT NULL', hash)[0] ?? null;
  }

  /** Returns the device that had this key last. Each new pairing of a machine revokes the former one. */
  revokedByPubkey(pubkey: string): OwnedDevice | null {
    return (
      this.#all('WHERE pubkey = ? AND revoked IS NOT NULL ORDER BY revoked DESC, rowid DESC', pubkey)[0] ??
      null
    );
  }

  /** A unique index guarantees that at most one active device has a key. */
  byPubkey(pubkey: string): OwnedDevice | null {
    return this.#all('WHERE pubkey = ? AND revoked IS NULL', pubkey)[0] ?? null;
  }

  byPushToken(token: string): OwnedDevice | null {
    return this.#all('WHERE push_token = ? AND revoked IS NULL', token)[0] ?? null;
  }

  /**
   * The devices of a person or (null) of everybody: first the active ones, then the revoked ones, each sorted by the
   * last contact.
   */
  listed(userId: string | null, revokedSince: string): OwnedDevice[] {
    return this.#all(
      `WHERE (revoked IS NULL OR revoked >= ?) AND (? IS NULL OR user_id = ?)
       ORDER BY revoked IS NOT NULL, coalesce(last_seen, created) DESC, rowid`,
      revokedSince,
      userId,
      userId,
    );
  }

  withPush(): { device: OwnedDevice; token: string; settings: PushSettings }[] {
    const sql = `${SELECT} WHERE push_token IS NOT NULL AND revoked IS NULL ORDER BY created, rowid`;
    return statement<Row & { pushToken: string }>(this.#db, sql)
      .all()
      .map((row) => {
        const device = toDevice(row);
        return { device, token: row.pushToken, settings: device.pushSettings };
      });
  }

  activeIdsOf(userId: string): string[] {
    const sql = 'SELECT id FROM devices WHERE user_id = ? AND revoked IS NULL ORDER BY rowid';
    return valueStatement<string>(this.#db, sql).all(userId);
  }

  activeCount(): number {
    const sql = 'SELECT count(*) FROM devices WHERE revoked IS NULL';
    return valueStatement<number>(this.#db, sql).get() ?? 0;
  }

  countsPerUser(): Map<string, number> {
    const sql =
      'SELECT user_id AS userId, count(*) AS count FROM devices WHERE revoked IS NULL GROUP BY user_id';
    const counts = statement<{ userId: string; count: number }>(this.#db, sql).all();
    return new Map(counts.map(({ userId, count }) => [userId, count]));
  }

  pubkeys(): string[] {
    const sql = 'SELECT pubkey FROM devices WHERE pubkey IS NOT NULL AND revoked IS NULL';
    return valueStatement<string>(this.#db, sql).all();
  }

  add(device: NewDevice): void {
    statement(
      this.#db,
      `INSERT INTO devices (id, workspace_id, name, platform, pubkey, token_hash, push_token, created, last_seen,
                            user_id)
       VALUES (@id, @workspaceId, @name, @platform, @pubkey, @tokenHash, @pushToken, @created, @created, @userId)`,
    ).run({ ...device, workspaceId: this.#workspaceId });
  }

  rename(deviceId: string, name: string): void {
    statement(this.#db, 'UPDATE devices SET name = ? WHERE id = ?').run(name, deviceId);
  }

  setTokenHash(deviceId: string, hash: string): void {
    statement(this.#db, 'UPDATE devices SET token_hash = ? WHERE id = ?').run(hash, deviceId);
  }

  setPubkey(deviceId: string, pubkey: string | null): void {
    statement(this.#db, 'UPDATE devices SET pubkey = ? WHERE id = ?').run(pubkey, deviceId);
  }

  setPushToken(deviceId: string, token: string | null): void {
    statement(this.#db, 'UPDATE devices SET push_token = ? WHERE id = ?').run(token, deviceId);
  }

  /** Removes the push token from all other devices, and returns their number. */
  takePushToken(token: string, deviceId: string): number {
    const sql = 'UPDATE devices SET push_token = NULL WHERE push_token = ? AND id <> ?';
    return statement(this.#db, sql).run(token, deviceId).changes;
  }

  setPushSettings(deviceId: string, settings: PushSettings): void {
    const sql = 'UPDATE devices SET push_settings = ? WHERE id = ?';
    statement(this.#db, sql).run(JSON.stringify(settings), deviceId);
  }

  setSeen(deviceId: string, route: DeviceRoute, time: string): void {
    const sql = 'UPDATE devices SET last_seen = ?, last_route = ? WHERE id = ?';
    statement(this.#db, sql).run(time, route, deviceId);
  }

  revoke(deviceId: string, time: string): void {
    statement(this.#db, 'UPDATE devices SET revoked = ?, push_token = NULL WHERE id = ?').run(time, deviceId);
  }

  /** Whether the person exists and was not removed. */
  hasPerson(userId: string): boolean {
    const sql = 'SELECT 1 FROM users WHERE id = ? AND removed IS NULL';
    return valueStatement(this.#db, sql).get(userId) !== undefined;
  }

  /**
   * The audit entry of a pairing. The log has no index for it and grows for years, so the search starts at its end. Call
   * this only for new devices.
   */
  pairingRecord(deviceId: string): { time: string; data: string | null } | null {
    const sql = `SELECT time, data FROM audit WHERE action = 'device.paired' AND object = ?
                 ORDER BY rowid DESC LIMIT 1`;
    return statement<{ time: string; data: string | null }>(this.#db, sql).get(deviceId) ?? null;
  }

  #all(rest: string, ...params: SqlParams): OwnedDevice[] {
    return statement<Row>(this.#db, `${SELECT} ${rest}`)
      .all(...params)
      .map(toDevice);
  }
}

function toDevice({ pushToken, pushSettings, userId, ...row }: Row): OwnedDevice {
  return {
    ...row,
    push: pushToken !== null,
    pushSettings: readPushSettings(pushSettings),
    userId: userId || OWNER_ID,
  };
}
