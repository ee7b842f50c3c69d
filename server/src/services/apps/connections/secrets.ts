/** Puts the access values of connections into the vault, and keeps the vault's bindings in step with the rows. */
import type { OAuthClient } from '@norv/shared/api/apps';
import type { SecretUsage } from '@norv/shared/records/vault';
import { isOwner, memberOf } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { firstFree } from '#base/files/free-names.ts';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { normalizeKey, type Vault } from '#services/vault/index.ts';
import type { Apps } from '../index.ts';
import { optionalText } from './input.ts';
import type { ConnectionConfig, ConnectionRow, SecretRef } from './rows.ts';

const KEY_MAX = 64;
const CLIENT_ID_MAX = 300;

/** The connection for which a secret is made. Its row may not exist yet. */
type SecretHolder = Pick<ConnectionRow, 'userId' | 'slug' | 'name'>;

export type OAuthClientInput = Unchecked<OAuthClient>;

/** The vault key for a secret named after a slug. A key must begin with a letter, which "1password" does not. */
export function keyOfSlug(slug: string, suffix: string): string {
  return normalizeKey(`${/^\d/.test(slug) ? 'APP_' : ''}${slug}_${suffix}`);
}

/** The path under which a reference is bound and its uses are logged. */
export function pathOf(ref: SecretRef): string {
  return `${ref.location}.${ref.name}`;
}

/** Stores a new secret and returns its id. It belongs to the connection's member, or else to the workspace. */
export function createSecret(
  vault: Vault,
  holder: SecretHolder,
  { key, label }: Pick<SecretRef, 'key' | 'label'>,
  value: string,
): string {
  const owner = memberOf(holder.userId);
  return vault.create({ key: freeKey(vault, key, owner), name: `${holder.name} — ${label}`, value, owner })
    .id;
}

/**
 * The secret that a connection's reference is bound to, if nothing else uses it or is about to (`chosen`). Only then may
 * a new value become its next version: with a shared secret, other connections would start to use the value too.
 */
export function exclusiveSecret(
  vault: Vault,
  connectionId: string | null,
  ref: SecretRef,
  chosen: readonly string[],
): string | null {
  const secret = ref.secretId ? vault.get(ref.secretId) : null;
  if (!secret || chosen.includes(secret.id)) return null;
  const isOwn = ({ targetType, targetId, path }: SecretUsage) =>
    targetType === 'connection' && targetId === connectionId && path === pathOf(ref);
  return secret.usages.every(isOwn) ? secret.id : null;
}

/** The own OAuth app that a person entered; null without a client id. Only the owner may give a client secret. */
export function readOAuthClient(
  input: OAuthClientInput | null | undefined,
  by: string,
): { clientId: string; clientSecret: string | undefined } | null {
  const clientId = optionalText(input?.clientId, 'clientId')?.trim();
  const clientSecret = optionalText(input?.clientSecret, 'clientSecret')?.trim() || undefined;
  if (!clientId) return null;
  if (clientSecret && !isOwner(by)) {
    throw new HttpError(403, 'Eine eigene OAuth-App mit Client-Secret richtet nur der Besitzer ein.');
  }
  return { clientId: cut(clientId, CLIENT_ID_MAX), clientSecret };
}

/** Stores the secret of an own OAuth app, as a new version of the previous one if that exists; returns the settings. */
export function storeOAuthClient(
  vault: Vault,
  holder: SecretHolder,
  { clientId, clientSecret }: { clientId: string; clientSecret: string | undefined },
  previousId: string | null = null,
): ConnectionConfig['oauth'] {
  if (!clientSecret) return { clientId, clientSecretId: previousId };
  if (previousId && vault.get(previousId)) {
    return { clientId, clientSecretId: vault.setValue(previousId, clientSecret).id };
  }
  const naming = { key: keyOfSlug(holder.slug, 'OAUTH_CLIENT_SECRET'), label: 'OAuth-App (Client-Secret)' };
  return { clientId, clientSecretId: createSecret(vault, holder, naming, clientSecret) };
}

/** Rebuilds all vault bindings of a connection. A binding shows as a use and keeps the secret from being deleted. */
export function bindingsSync({ store, vault, oauth }: Apps, row: ConnectionRow): void {
  const target = { type: 'connection', id: row.id } as const;
  const bind = (secretId: string | null | undefined, path: string, required = true) => {
    if (secretId && vault.get(secretId)) vault.bind(secretId, target, path, { required });
  };
  store.transaction(() => {
    vault.removeBindings(target);
    for (const ref of row.secretRefs) bind(ref.secretId, pathOf(ref), !ref.optional);
    bind(row.config.oauth?.clientSecretId, 'oauth.client_secret');
    bind(oauth.secretIds(row.id).refresh, 'oauth.refresh');
  });
}

/** The secrets that a connection's references and its own OAuth app name. */
export function secretIdsOf({ secretRefs, config }: ConnectionRow): string[] {
  const ids = [...secretRefs.map(({ secretId }) => secretId), config.oauth?.clientSecretId];
  return [...new Set(ids.flatMap((secretId) => secretId ?? []))];
}

export function freeKey(vault: Vault, base: string, owner: string | null): string {
  const stem = normalizeKey(base);
  return firstFree(
    stem,
    (key) => Boolean(vault.perKey(key, owner)),
    (number) => {
      const suffix = `_${number}`;
      return stem.slice(0, KEY_MAX - suffix.length) + suffix;
    },
  );
}
