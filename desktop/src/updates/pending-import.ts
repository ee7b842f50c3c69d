import { fields } from '@norv/shared/json';
import type { ConnectionProfile, ImportClient, ProfileStore } from '../services.ts';
import type { Shell } from '../shell.ts';

const SUMMARY_MS = 5000;

type Result = { state: 'done' | 'unknown' } | { state: 'failed'; error: string };

/**
 * Settles a data move whose end the app hasn't seen. The import brings a new token, which is valid only once the server
 * has applied it. While the server's answer is open, everything stays as it is, and the next opening asks again.
 * Returns the connection as it is stored afterwards, and never rejects.
 */
export async function resolvePendingImport(
  shell: Shell,
  store: ProfileStore,
  client: ImportClient,
  profile: ConnectionProfile,
): Promise<ConnectionProfile> {
  try {
    await settle(shell, store, client, profile);
  } catch (error) {
    console.warn('[norv-app] Vorgemerkter Import', error instanceof Error ? error.message : error);
  }
  return store.list().find(({ id }) => id === profile.id) ?? profile;
}

async function settle(
  shell: Shell,
  store: ProfileStore,
  client: ImportClient,
  profile: ConnectionProfile,
): Promise<void> {
  const { id, address, route, relay, pendingImportId } = profile;
  const sk = store.sk(profile);
  const withPending = client.target({ address, route, sk, token: store.pendingToken(profile) });
  const withCurrent = client.target({ address, route, sk, token: store.token(profile) });
  if (!withPending || !withCurrent) return;

  const summary = await client
    .summary(withPending, SUMMARY_MS)
    .catch(() => client.summary(withCurrent, SUMMARY_MS))
    .catch(() => null);
  const result = readResult(summary, pendingImportId);
  if (result.state === 'failed') {
    store.clearPendingToken(id);
    void shell.ask({
      kind: 'warning',
      message: 'Der Datenumzug ist gescheitert',
      detail: `${result.error}\n\nDer Server-Stand ist unverändert.`,
      buttons: ['OK'],
      defaultButton: 0,
      cancelButton: 0,
    });
  }
  if (result.state !== 'done') return;
  store.commitPendingToken(id);
  if (route !== 'nostr' && !relay) return;
  // The server has taken over the relay identity of the moved installation.
  const norvdPub = await client.relayKey(address);
  if (norvdPub) store.update(id, { norvdPub });
}

function readResult(summary: unknown, importId: string | null | undefined): Result {
  const last = fields(fields(summary).lastImport);
  if (!importId || last.id !== importId) return { state: 'unknown' };
  return last.error ? { state: 'failed', error: String(last.error) } : { state: 'done' };
}
