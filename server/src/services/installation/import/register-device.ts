/*
 * Rewrites the devices of the database at the given path so that the uploading device takes over
 * from those already in it. Revocation, pairing and the audit entry share one `tx` call and one
 * timestamp, and the connection is closed even when a step throws.
 */
import { randomBytes } from 'node:crypto';
import { cut } from '@norv/shared/text';
import { openDb } from '#db/open.ts';
import { tx } from '#db/tx.ts';
import type { ImportingDevice, ImportMarker } from './marker.ts';

const NAME_MAX = 80;
const PLATFORM_MAX = 20;

/**
 * Pairs the device that uploaded the package with the imported data, and revokes all devices that came with these data.
 */
export function registerImportingDevice(
  databasePath: string,
  device: ImportingDevice,
  { id: importId, packageVersion: version }: ImportMarker,
): void {
  const db = openDb(databasePath);
  try {
    tx(db, () => {
      const time = new Date().toISOString();
      // Has to precede the insert, which sets no `revoked`: run afterwards, the update could hit
      // the new device too. Devices that were already revoked keep their earlier time.
      db.prepare('UPDATE devices SET revoked = ?, push_token = NULL WHERE revoked IS NULL').run(time);
      const workspace = db.prepare('SELECT id FROM workspaces ORDER BY rowid LIMIT 1').pluck().get();
      if (!workspace) throw new Error('Paket ohne Workspace');

      const deviceId = `dev_${randomBytes(8).toString('hex')}`;
      const name = cut(device.name, NAME_MAX);
      // Only the hash from the marker is stored; the token itself was returned when the package
      // was staged.
      db.prepare(
        `INSERT INTO devices (id, workspace_id, name, platform, pubkey, token_hash, created, last_seen)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        deviceId,
        workspace,
        name,
        cut(device.platform, PLATFORM_MAX),
        device.pubkey,
        device.tokenHash,
        time,
        time,
      );
      db.prepare('INSERT INTO audit (id, actor, action, object, time, data) VALUES (?, ?, ?, ?, ?, ?)').run(
        `aud_${randomBytes(8).toString('hex')}`,
        'system',
        'data.import_applied',
        deviceId,
        time,
        JSON.stringify({ importId, version, device: name }),
      );
    });
  } finally {
    db.close();
  }
}
