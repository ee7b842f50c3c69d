/** Changes a connection's name, status, options and secrets, and whether it is shared. */

import type { ConnectionChanges } from '@norv/shared/api/apps';
import { CONNECTION_STATUSES, type ConnectionStatus } from '@norv/shared/records/apps';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { catalogApp } from '../catalog/index.ts';
import type { Apps } from '../index.ts';
import { optionalRecord, readName, readOptions, readSecret, type SecretInput } from './input.ts';
import { mustBeOwnerForLocal } from './local.ts';
import { nameTaken } from './names.ts';
import type { ConnectionRow, SecretRef } from './rows.ts';
import { bindingsSync, createSecret, exclusiveSecret } from './secrets.ts';

/** The values to change, as they were sent. */
export type ConnectionPatch = Unchecked<ConnectionChanges>;

const STATUS_ACTIONS: Record<ConnectionStatus, string> = {
  active: 'app.activated',
  disabled: 'app.deactivated',
  draft: 'app.changed',
};

/** Checks all values, and then writes the secrets and the row in one transaction. A refusal changes nothing. */
export function changeConnection(
  apps: Apps,
  connectionId: string,
  patch: ConnectionPatch,
  by: string,
): ConnectionRow {
  const { store, vault, rows } = apps;
  const row = rows.get(connectionId);
  if (row.config.stdio) mustBeOwnerForLocal(by);

  const givenOptions = readOptions(catalogApp(row.appId), patch.options);
  // An unchanged configuration keeps the running client.
  const config =
    Object.keys(givenOptions).length > 0
      ? { ...row.config, options: { ...row.config.options, ...givenOptions } }
      : row.config;
  const given = optionalRecord(patch.secrets, 'secrets');
  const secrets = row.secretRefs.map((ref) => {
    const input = readSecret(given, ref.key, ref);
    if (input?.secretId) vault.mustSee(input.secretId, by);
    return { ref, input };
  });
  const status = readStatus(patch.status ?? row.status);
  if (status === 'active' && row.status !== 'active' && row.health !== 'ok') {
    throw new HttpError(409, 'Erst erfolgreich testen, dann aktivieren.');
  }
  const name = readName(patch.name) || row.name;
  if (name !== row.name && nameTaken(rows, name, row.userId, row.id)) {
    throw new HttpError(409, `„${name}“ heißt schon eine andere Verbindung.`);
  }

  const chosen = secrets.flatMap(({ input }) => input?.secretId ?? []);
  const changed = store.transaction(() => {
    const storeValue = (ref: SecretRef, value: string) => {
      const secretId = exclusiveSecret(vault, row.id, ref, chosen);
      return secretId && vault.visibleTo(secretId, by)
        ? vault.setValue(secretId, value).id
        : createSecret(vault, row, ref, value);
    };
    const secretRefs = secrets.map(({ ref, input }) =>
      input ? { ...ref, secretId: boundSecret(ref, input, storeValue) } : ref,
    );
    const updated = rows.update(row.id, { name, status, config, secretRefs });
    bindingsSync(apps, updated);
    // The last check concerned the old key.
    if (secrets.some(({ input }) => input)) apps.health(row.id, 'unchecked', null);
    if (name !== row.name) store.audit('human', 'app.renamed', row.id, { from: row.name, to: name });
    if (status !== row.status) store.audit('human', STATUS_ACTIONS[status], row.id);
    return rows.get(row.id);
  });
  if (status !== row.status && status !== 'active') apps.pool.closeClient(row.id);
  else apps.pool.replaceOutdated(changed);
  return changed;
}

/**
 * Shares one of the owner's connections with everybody, or ends that. Its secrets stay where they are, because the
 * owner's connections use workspace secrets anyway.
 */
export function setShared(
  { store, rows }: Apps,
  connectionId: string,
  shared: boolean,
  by: string,
): ConnectionRow {
  if (!isOwner(by)) throw new HttpError(403, 'Für alle freigeben darf nur der Besitzer.');
  const { id, name, userId } = rows.getFor(connectionId, by);
  const wasShared = userId === null;
  if (shared && !wasShared && nameTaken(rows, name, null, id)) {
    throw new HttpError(
      409,
      `„${name}“ heißt schon eine Verbindung eines anderen Menschen im Team — erst umbenennen, dann für alle freigeben.`,
    );
  }
  return store.transaction(() => {
    if (shared !== wasShared) store.audit('human', shared ? 'app.shared' : 'app.private', id, { name });
    return rows.update(id, { userId: shared ? null : OWNER_ID });
  });
}

function readStatus(value: unknown): ConnectionStatus {
  const status = CONNECTION_STATUSES.find((known) => known === value);
  if (!status) throw new HttpError(400, 'Status: draft, active oder disabled');
  return status;
}

/** Stores a new value if there is one, and returns the secret that the reference is bound to afterwards. */
function boundSecret(
  ref: SecretRef,
  { secretId, value }: SecretInput,
  storeValue: (ref: SecretRef, value: string) => string,
): string | null {
  if (secretId) return secretId;
  if (value) return storeValue(ref, value);
  return secretId === null && ref.optional ? null : ref.secretId;
}
