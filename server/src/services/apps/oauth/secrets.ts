/** The broker's use of the vault: encrypted columns, own apps' client secrets and refresh tokens. */

import { decrypt, encrypt } from '#base/encryption.ts';
import { HttpError } from '#base/http-error.ts';
import type { Vault } from '#services/vault/index.ts';
import { freeKey, keyOfSlug } from '../connections/secrets.ts';
import type { OAuthTarget } from './types.ts';

const REFRESH_VERSIONS = 3;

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
  const key = freeKey(vault, keyOfSlug(slug, 'OAUTH_REFRESH'), owner);
  return vault.create({ key, name: `${name} — Anmeldung (Refresh-Token)`, value, owner }, 'system').id;
}

export function rotateRefreshSecret(vault: Vault, secretId: string, value: string): void {
  vault.setValue(secretId, value, 'system', { keep: REFRESH_VERSIONS, silent: true });
}
