/** Removes connections, with every right and every secret that would otherwise outlive them. */
import { isOwner, memberOf } from '@norv/shared/people';
import { attempt } from '#db/attempt.ts';
import { grantOf } from '#db/grant-keys.ts';
import type { Apps } from '../index.ts';
import type { ConnectionRow } from './rows.ts';
import { secretIdsOf } from './secrets.ts';

/**
 * Deletes a connection. A member's secrets go with it unless something else uses them; the workspace's secrets stay
 * in the vault. The sign-in is not revoked at the provider.
 */
export function removeNow(apps: Apps, connectionId: string, actor: 'human' | 'system'): void {
  const { store, vault, rows } = apps;
  const row = rows.get(connectionId);
  const member = memberOf(row.userId);
  const ownSecrets = member ? secretIdsOf(row).filter((secretId) => vault.visibleTo(secretId, member)) : [];
  apps.pool.closeClient(row.id);
  store.transaction(() => {
    vault.removeBindings({ type: 'connection', id: row.id });
    removeGrants(apps, row);
    rows.delete(row.id);
    for (const secretId of ownSecrets) {
      if (vault.get(secretId)?.usages.length === 0) vault.delete(secretId, 'system');
    }
    store.audit(actor, 'app.removed', row.id, { name: row.name });
  });
  attempt('Karten einer entfernten Verbindung', () => apps.watcher?.removed(row.id, row.appId));
}

/** Deletes a member's connections and secrets before the first `await`. */
export async function removeUserConnections(apps: Apps, userId: string): Promise<void> {
  if (isOwner(userId)) return;
  for (const row of apps.rows.list(userId).filter((row) => row.userId === userId)) {
    removeNow(apps, row.id, 'system');
  }
  apps.vault.removeOwner(userId);
}

/** Takes back everybody's "always" grants for the connection's tools, since a later connection may get its slug. */
function removeGrants({ store }: Apps, { slug }: ConnectionRow): void {
  for (const [agentId, grants] of store.grantsPerAgent()) {
    for (const { key } of grants) {
      if (grantOf(key).key.startsWith(`mcp__apps__${slug}__`)) store.removeGrant(agentId, key);
    }
  }
}
