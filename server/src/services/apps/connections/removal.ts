/** Removes connections, with every right and every secret that would otherwise outlive them. */

import { errorText } from '@norv/shared/errors';
import { isOwner, memberOf, OWNER_ID } from '@norv/shared/team/people';
import { cut } from '@norv/shared/text';
import { attempt } from '#db/attempt.ts';
import { grantOf } from '#db/grant-keys.ts';
import { statement } from '#db/statements.ts';
import type { Apps } from '../index.ts';
import type { ConnectionRow } from './rows.ts';
import { secretIdsOf } from './secrets.ts';

/**
 * Deletes a connection. When a person asks for this, call `Apps.mustManage` first. A member's secrets go with it unless
 * something else uses them; the workspace's secrets stay in the vault. The sign-in is not revoked at the provider.
 */
export function removeConnection(
  apps: Apps,
  connectionId: string,
  actor: 'human' | 'system' = 'human',
): void {
  const { store, vault, rows } = apps;
  const row = rows.get(connectionId);
  const member = memberOf(row.userId);
  const ownSecrets = member ? secretIdsOf(row).filter((secretId) => vault.visibleTo(secretId, member)) : [];
  apps.pool.closeClient(row.id);
  store.transaction(() => {
    apps.oauth.deleteSession(row.id);
    vault.removeBindings({ type: 'connection', id: row.id });
    // A later connection may get the same slug.
    removeGrants(apps, row);
    rows.delete(row.id);
    for (const secretId of ownSecrets) {
      if (vault.get(secretId)?.usages.length === 0) vault.delete(secretId, 'system');
    }
    store.audit(actor, 'app.removed', row.id, { name: row.name });
  });
  attempt('Karten einer entfernten Verbindung', () => apps.watcher?.removed(row));
}

export async function removeUserConnections(apps: Apps, userId: string): Promise<void> {
  if (isOwner(userId)) return;
  // A revocation needs the refresh token, so it is prepared before the token is deleted.
  const removed = apps.rows
    .list(userId)
    .filter((row) => row.userId === userId)
    .map((row) => ({ row, revoke: prepareRevocation(apps, row) }));
  for (const { row } of removed) removeConnection(apps, row.id, 'system');
  apps.vault.removeOwner(userId);

  await Promise.all(
    removed.map(async ({ row: { id, name }, revoke }) => {
      try {
        await revoke?.();
      } catch (failure) {
        const error = cut(errorText(failure), 200);
        console.warn('[norvd] Widerruf beim Entfernen', name, error);
        apps.store.audit('system', 'oauth.revoke_failed', id, { name, userId, error });
      }
    }),
  );
}

/** A revocation that cannot be prepared fails later, like one that is refused, and does not stop the removal. */
function prepareRevocation({ oauth }: Apps, row: ConnectionRow): (() => Promise<void>) | null {
  try {
    return oauth.revocation(row.id);
  } catch (error) {
    return () => Promise.reject(error);
  }
}

/**
 * Takes back everybody's "always" grants for the connection's tools, and the tools' own "allow" rules. Returns the
 * people who had given any.
 */
export function removeGrants({ store }: Apps, { id, slug, userId }: ConnectionRow): Set<string> {
  const people = new Set<string>();
  const rules = "UPDATE tools SET rule = 'default' WHERE connection_id = ? AND rule = 'allow'";
  if (statement(store.db, rules).run(id).changes > 0) people.add(userId ?? OWNER_ID);
  for (const [agentId, grants] of store.grantsPerAgent()) {
    for (const { key: stored } of grants) {
      const { person, key } = grantOf(stored);
      if (!key.startsWith(`mcp__apps__${slug}__`)) continue;
      store.removeGrant(agentId, stored);
      people.add(person ?? OWNER_ID);
    }
  }
  return people;
}
