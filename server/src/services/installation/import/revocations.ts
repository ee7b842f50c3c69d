/**
 * Keeps revoked devices out after an import on the command line. The package has the devices as they were when it was
 * written, and among them may be a phone that was stolen since.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { readFormerDatabase, replacedStates } from './former-database.ts';

export interface KnownDevice {
  id: string;
  name: string;
  /** The device's relay key. */
  pubkey: string | null;
  lastSeen: string | null;
  /** The time of the revocation; null for an active device. */
  revoked: string | null;
}

const DATABASE = 'norv.db';

/**
 * Revokes all devices in the folder's database that have been revoked since the package was written. The newest replaced
 * state that knows a device decides: somebody may have tried a backup first that is older than the device.
 */
export function keepRevocations(dataDir: string, archive: string): void {
  /** When a device was revoked, by its id and its relay key; null while it is active. */
  const revocations = new Map<string, string | null>();
  for (const state of replacedStates(archive)) {
    const devices = formerDevices(state) ?? [];
    // A computer that was only paired again has a revoked entry beside the active one, which has the same relay key.
    const activeLast = devices.toSorted((a, b) => Number(a.revoked === null) - Number(b.revoked === null));
    for (const { id, pubkey, revoked } of activeLast) {
      revocations.set(id, revoked);
      if (pubkey) revocations.set(pubkey, revoked);
    }
  }
  const db = new Database(join(dataDir, DATABASE));
  try {
    const names = namesIn(db);
    if (!names) return;
    const revoke = db.prepare(
      `UPDATE ${names.table} SET ${names.revoked} = ?, push_token = NULL WHERE id = ?`,
    );
    db.transaction(() => {
      for (const { id, pubkey, revoked } of devicesIn(db)) {
        const known = pubkey && revocations.has(pubkey) ? pubkey : id;
        const time = revocations.get(known);
        if (time && !revoked) revoke.run(time, id);
      }
    })();
  } finally {
    db.close();
  }
}

/**
 * Returns the active devices that the replaced data did not know, or all if these can't be read. Nobody has decided yet
 * whether they may still be let in.
 */
export function returningDevices(dataDir: string, archive: string): KnownDevice[] {
  const known = new Set(formerDevices(archive)?.map(({ id }) => id));
  const db = new Database(join(dataDir, DATABASE), { readonly: true });
  try {
    return devicesIn(db).filter(({ id, revoked }) => !revoked && !known.has(id));
  } finally {
    db.close();
  }
}

/**
 * Returns the names of the members who had been removed from the team since the package was written. They belong to it
 * again, because people also restore a backup when they have removed somebody by mistake.
 */
export function returningMembers(dataDir: string, archive: string): string[] {
  const removed = new Set(
    replacedStates(archive).flatMap(
      (state) =>
        readFormerDatabase(state, (db) =>
          db.prepare('SELECT id FROM users WHERE removed IS NOT NULL').pluck().all(),
        ) ?? [],
    ),
  );
  const db = new Database(join(dataDir, DATABASE), { readonly: true });
  try {
    const query = 'SELECT id, name FROM users WHERE removed IS NULL';
    const members = db.prepare<[], { id: string; name: string }>(query).all();
    return members.filter(({ id }) => removed.has(id)).map(({ name }) => name);
  } catch {
    // A package of an early release has no such table.
    return [];
  } finally {
    db.close();
  }
}

/** The devices of the replaced data. Null if these can't be read. */
function formerDevices(archive: string): KnownDevice[] | null {
  return readFormerDatabase(archive, devicesIn);
}

function devicesIn(db: Database.Database): KnownDevice[] {
  const names = namesIn(db);
  if (!names) return [];
  const { table, revoked, lastSeen } = names;
  const query = `SELECT id, name, pubkey, ${lastSeen} AS lastSeen, ${revoked} AS revoked FROM ${table} ORDER BY ${lastSeen} DESC`;
  return db.prepare<[], KnownDevice>(query).all();
}

/** The names of table and columns. A database of an earlier release keeps its own until the daemon's next start. */
function namesIn(db: Database.Database) {
  const all = [
    { table: 'devices', revoked: 'revoked', lastSeen: 'last_seen' },
    { table: 'geraete', revoked: 'widerrufen', lastSeen: 'zuletzt' },
  ];
  const isTable = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?");
  return all.find(({ table }) => isTable.get(table) !== undefined);
}
