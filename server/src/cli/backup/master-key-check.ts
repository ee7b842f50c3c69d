import { copyFileSync, existsSync, readFileSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fields, parseJson } from '@norv/shared/json';
import Database from 'better-sqlite3';
import { keyId } from '#base/encryption.ts';
import { MASTER_KEY_VARIABLE } from '#base/processes/child-env.ts';
import { lastImport } from '#services/installation/import/index.ts';
import type { Installation } from '#services/installation/record.ts';
import { decodeMasterKey } from '#services/vault/material.ts';
import { BACKED_UP_MARKER } from '../master-key.ts';
import { CliError } from '../output.ts';

const FILE_VARIABLE = 'NORV_SECRETS_MASTER_KEY_FILE';

/**
 * Throws when the restored data were encrypted with another master key than the one that the daemon would use. A daemon
 * that starts nevertheless cannot open the vault, and replaces the key by which devices know the server.
 */
export function assertKeyFits(installation: Installation): void {
  const { dataDir } = installation;
  const used = usedKeyIds(join(dataDir, 'norv.db'));
  if (used.length === 0) return;
  const { key, place } = daemonKey(installation);
  if (key && used.includes(keyId(key))) return;
  // People now overwrite the key in the data folder, and the replaced data are closed without it. If the package has
  // brought a wrong key, the import has already kept theirs.
  const archive = lastImport(dataDir)?.archive;
  const kept = archive && join(archive, 'master.key');
  if (kept && key && place === join(dataDir, 'master.key') && !existsSync(kept)) copyFileSync(place, kept);
  // The marker says that the other key was backed up, so it is no longer valid.
  rmSync(join(dataDir, BACKED_UP_MARKER), { force: true });
  throw new CliError(
    `Die gespeicherten Zugänge gehören zu einem anderen Master-Key. Läuft Norvd noch dort, woher das Backup kommt, halte es an. Sonst gehen Mails zweimal hinaus. Schreib den gesicherten Schlüssel nach ${place}, dann: norvd start`,
  );
}

/**
 * Tells what is wrong with the daemon's master key, for example that it can't open the values of a backup from another
 * server. Null if it opens all stored values, or if that can't be determined.
 */
export function describeWrongKey(installation: Installation): string | null {
  const { exists, key, place } = daemonKey(installation);
  if (exists && !key) return `Der Master-Key in ${place} ist ungültig. Vergleich ihn mit dem gesicherten.`;
  const count = key ? unreadableValues(join(installation.dataDir, 'norv.db'), keyId(key)) : 0;
  if (count === 0) return null;
  const values = count === 1 ? 'Ein gespeicherter Zugang gehört' : `${count} gespeicherte Zugänge gehören`;
  return `${values} zu einem anderen Master-Key. Schreib den gesicherten Schlüssel nach ${place}, dann: norvd restart`;
}

function unreadableValues(file: string, present: string): number {
  try {
    const db = new Database(file, { readonly: true });
    try {
      const query = `SELECT count(*) FROM secrets s
        JOIN secret_versions v ON v.secret_id = s.id AND v.version = s.current_version
        WHERE s.deleted IS NULL AND json_extract(v.material, '$.keyId') <> ?`;
      return Number(db.prepare(query).pluck().get(present));
    } finally {
      db.close();
    }
  } catch {
    return 0;
  }
}

/** Whether the daemon will find a master key. */
export function hasMasterKey(installation: Installation): boolean {
  return daemonKey(installation).exists;
}

/** The master key that the daemon uses, and where it lies. The key is null if there is none or an invalid one. */
export function daemonKey({ env, dataDir, configFile }: Installation) {
  const setting = (name: string) => env[name]?.trim() || process.env[name]?.trim();
  const value = setting(MASTER_KEY_VARIABLE);
  if (value) {
    const place = configFile ? `${MASTER_KEY_VARIABLE} in ${configFile}` : MASTER_KEY_VARIABLE;
    return { exists: true, key: decodeMasterKey(value), place };
  }
  const place = resolve(setting(FILE_VARIABLE) || join(dataDir, 'master.key'));
  const exists = existsSync(place);
  return { exists, key: exists ? decodeMasterKey(readFileSync(place, 'utf8')) : null, place };
}

/** The ids of all keys with which the vault's values are encrypted. Deleted values leave an entry without a key. */
function usedKeyIds(file: string): unknown[] {
  const db = new Database(file, { readonly: true });
  try {
    // If the package is from an earlier release, the table still has its old name until the daemon's next start.
    const tables = db
      .prepare(
        "SELECT name FROM sqlite_master WHERE type = 'table' AND name IN ('secret_versions', 'secret_versionen')",
      )
      .pluck()
      .all();
    const materials = tables.flatMap((table) => db.prepare(`SELECT material FROM ${table}`).pluck().all());
    const ids = materials.map((material) => fields(parseJson(String(material))).keyId);
    return [...new Set(ids.filter((id) => id !== undefined))];
  } finally {
    db.close();
  }
}
