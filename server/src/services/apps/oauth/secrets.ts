/** The broker's use of the vault: encrypted columns, own apps' client secrets and refresh tokens. */
import { HttpError } from '#base/http-error.ts';
import { decrypt, encrypt, normalizeKey, type Vault } from '#services/vault/index.ts';
import type { OAuthTarget } from './types.ts';

const REFRESH_VERSIONS = 3;
/** Leaves room for prefix and suffixes within the 64 characters of a vault key. */
const KEY_SLUG_MAX = 40;

export type Actor = 'human' | 'system';

export function encryptColumn(vault: Vault, value: string): string {
  return JSON.stringify(encrypt(vault.key, value));
}

export function decryptColumn(vault: Vault, column: string): string {
  return decrypt(vault.key, JSON.parse(column));
}

/**
 * A connection's secret, or null if the vault has none. Throws 503 when the value exists but the vault cannot log the
 * access, so that a full or locked disk is never taken for a lost secret.
 */
export function resolveSecret(
  vault: Vault,
  secretId: string,
  vid: string,
  path: 'oauth.refresh' | 'oauth.client_secret',
  actorType: Actor,
): string | null {
  const value = vault.resolve(secretId, { consumerType: 'connection', consumerId: vid, path, actorType });
  if (value === null && vault.peek(secretId) !== null) {
    throw new HttpError(
      503,
      'Der Tresor kann den Zugriff gerade nicht protokollieren (Platte voll oder Datenbank gesperrt). Versuch es später noch einmal.',
    );
  }
  return value;
}

/** Stores a connection's first refresh token under a free key, and returns the secret's id. */
export function createRefreshSecret(vault: Vault, { slug, name, owner }: OAuthTarget, value: string): string {
  const stem = `${slug.slice(0, KEY_SLUG_MAX).toUpperCase()}_OAUTH_REFRESH`.replace(/[^A-Z0-9]+/g, '_');
  // A vault key must begin with a letter.
  const base = normalizeKey(/^_?\d/.test(stem) ? `APP_${stem}` : stem);
  let key = base;
  for (let suffix = 2; vault.perKey(key, owner); suffix++) key = `${base}_${suffix}`;
  return vault.create({ key, name: `${name} — Anmeldung (Refresh-Token)`, value, owner }, 'system').id;
}

export function rotateRefreshSecret(vault: Vault, secretId: string, value: string): void {
  vault.setValue(secretId, value, 'system', { keep: REFRESH_VERSIONS, silent: true });
}
