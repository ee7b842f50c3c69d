import { adoptImport } from '../connection/after-import.ts';
import { fetchSummary, importStatus, importTarget } from '../connection/move-client.ts';
import type { Profile, ProfileRecord } from '../connection/profiles.ts';
import type { Shell } from '../shell.ts';

const SUMMARY_MS = 5000;

/**
 * Completes a data move during which the app was closed. The import gives the device a new token, which is valid only
 * once the server has applied it. If the server doesn't report a result yet, nothing changes, and the next opening
 * asks again. Returns the connection as it is stored afterwards. Never rejects.
 */
export async function resolvePendingImport(
  shell: Pick<Shell, 'ask'>,
  store: Profile,
  profile: ProfileRecord,
): Promise<ProfileRecord> {
  try {
    await settle(shell, store, profile);
  } catch (error) {
    console.warn('[norv-app] Vorgemerkter Import', error instanceof Error ? error.message : error);
  }
  return store.list().find(({ id }) => id === profile.id) ?? profile;
}

async function settle(shell: Pick<Shell, 'ask'>, store: Profile, profile: ProfileRecord): Promise<void> {
  const { id, address, route, pendingImportId } = profile;
  const sk = store.sk(profile);
  const withPending = importTarget({ address, route, sk, token: store.pendingToken(profile) });
  const withCurrent = importTarget({ address, route, sk, token: store.token(profile) });
  if (!withPending || !withCurrent || !pendingImportId) return;

  const sources = [withPending, withCurrent].map((target) => () => fetchSummary(target, SUMMARY_MS));
  const result = await importStatus(sources, pendingImportId);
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
  await adoptImport(store, profile);
  // The app ended before it could move the local installation aside.
  const local = store.list().find(({ kind }) => kind === 'local');
  if (!local || store.pendingToken(profile)) return;
  void shell.ask({
    kind: 'info',
    message: 'Der Datenumzug ist fertig',
    detail: `Der Server hat die Daten übernommen. Auf „${local.name}“ läuft die bisherige Installation aber weiter, auch ihre Routinen. Wer sie nicht mehr braucht, wechselt dorthin und setzt sie unter Einstellungen › Verbindung & Daten zurück.`,
    buttons: ['OK'],
    defaultButton: 0,
    cancelButton: 0,
  });
}
