/*
 * Loads the vault listing and shows its secrets as rows of which one can be unfolded. The tab
 * holds the state that the rows and the dialog share: which row is open, whether a secret is being
 * added, and the `reload` that each change ends with. The owner role selects the texts and decides
 * whether the button for adding and the note on the master key appear.
 */
import type { VaultListing } from '@norv/shared/api/vault';
import { useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { KeyRoundIcon, LockIcon, PlusIcon } from '../../ui/icons.ts';
import { Alert } from '../../ui/layout/card.tsx';
import { EmptyState, ErrorNote, LoadingSkeleton } from '../../widgets/page.tsx';
import { ToolsIntro, ToolsSection } from '../../widgets/records/tools.tsx';
import { NewSecretDialog } from './new-secret-dialog.tsx';
import { SecretRow } from './secret-row.tsx';

/** The secrets of the vault, with their users and last access. Only the owner can renew, delete and add them. */
export function VaultTab() {
  const isOwner = useIsOwner();
  const { data, error, reload } = useLoaded('vault', api.vault);
  // One id for the whole list, so opening a row closes the one before it. That unmounts its
  // fields, and a value typed there but not yet sent is lost. An id that is no longer in the list
  // matches no row and does no harm.
  const [openId, setOpenId] = useState<string | null>(null);
  const [isAdding, setIsAdding] = useState(false);
  // Only a failed first load replaces the tab. With data present, a later error is shown below the
  // list, which stays usable.
  if (!data) return error === null ? <LoadingSkeleton /> : <ErrorNote text={error} />;

  // `key` describes where the master key is kept. It is passed on only to `MasterKeyNote`, which
  // is rendered for the owner alone.
  const { secrets, key } = data;
  return (
    <>
      <ToolsIntro>
        {isOwner
          ? 'Zugangsdaten, AES-256-verschlüsselt in der Datenbank. Werte lassen sich nur setzen, nie wieder anzeigen. Jede Nutzung steht beim Secret unter „Zugriffe“.'
          : 'Zugangsdaten, AES-256-verschlüsselt in der Datenbank. Den gemeinsamen Tresor verwaltet der Besitzer — du siehst hier nur deine eigenen Secrets.'}
      </ToolsIntro>
      {isOwner && <MasterKeyNote masterKey={key} />}
      <ToolsSection
        title="Secrets"
        trailing={
          isOwner && (
            <Button onClick={() => setIsAdding(true)}>
              <PlusIcon aria-hidden />
              Neu
            </Button>
          )
        }
      >
        {secrets.length === 0 ? (
          <EmptyState
            icon={<KeyRoundIcon aria-hidden />}
            title={isOwner ? 'Tresor ist leer' : 'Keine eigenen Secrets'}
            text={
              isOwner
                ? 'Secrets entstehen meist automatisch, wenn du eine App verbindest.'
                : 'Die gemeinsamen Zugangsdaten verwaltet der Besitzer.'
            }
            className="rounded-card border border-dashed border-line-strong"
          />
        ) : (
          <ul className="divide-y divide-line rounded-card border border-line bg-raised">
            {secrets.map((secret) => (
              <SecretRow
                key={secret.id}
                secret={secret}
                open={secret.id === openId}
                onToggle={() => setOpenId(secret.id === openId ? null : secret.id)}
                reload={reload}
              />
            ))}
          </ul>
        )}
      </ToolsSection>
      <ErrorNote text={error} />
      <OverlayBoundary>
        {isAdding && (
          <NewSecretDialog
            onClose={() => setIsAdding(false)}
            onDone={() => {
              // Unmounts the dialog and with it the typed value. The stored secret is not added to
              // the list here; it appears with the answer to `reload`. Cancelling skips the
              // reload, since nothing was stored.
              setIsAdding(false);
              reload();
            }}
          />
        )}
      </OverlayBoundary>
    </>
  );
}

/** Shows where the vault's master key is stored, so that the owner can back it up separately. */
function MasterKeyNote({ masterKey }: { masterKey: VaultListing['key'] }) {
  // For the source "env" the note names the environment variable, as in "aus
  // NORV_SECRETS_MASTER_KEY". For any other source it shows `path` without "aus". The key itself
  // is not part of what is displayed.
  const { source, path } = masterKey;
  return (
    <Alert icon={<LockIcon aria-hidden />} className="mb-6">
      Master-Key: {source === 'env' && 'aus '}
      <code className="font-mono text-label wrap-anywhere">
        {source === 'env' ? 'NORV_SECRETS_MASTER_KEY' : path}
      </code>
      . Sichere ihn getrennt von der Datenbank. Ohne ihn sind die Secrets nach einer Wiederherstellung nicht
      lesbar.
    </Alert>
  );
}
