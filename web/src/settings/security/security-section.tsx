/*
 * Shows where the master key is kept, a short list of secrets and the logins for websites. One
 * request feeds the first two groups, which only display data; for each secret they show its name
 * and hint. To work with the secrets, the person is sent to the vault's own screen.
 */
import type { VaultListing } from '@norv/shared/api/vault';
import { counted } from '@norv/shared/text';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { navigate } from '../../client/router.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { closeSettings } from '../../shell/settings-page.ts';
import { Button } from '../../ui/controls/button.tsx';
import { KeyRoundIcon, LockIcon } from '../../ui/icons.ts';
import { SettingsGroup, SettingsList, SettingsRow } from '../../widgets/records/settings.tsx';
import { WebLoginsGroup } from './web-logins/web-logins-group.tsx';

/**
 * The number of rows before the rest is summed up. With 9 secrets, six are listed and a button
 * says „und 3 weitere…“; with 6 there is no button.
 */
const SHOWN_SECRETS = 6;

/**
 * Typed by the sources in the listing, so an additional one needs a label before this compiles.
 */
const KEY_SOURCES: Record<VaultListing['key']['source'], string> = {
  env: 'Umgebungsvariable NORV_SECRETS_MASTER_KEY',
  file: 'Datei',
};

/** The settings page about the vault's master key, a summary of its secrets, and the logins for websites. */
export function SecuritySection() {
  // Changes only the description. Whether the path is shown depends on the answer containing one.
  const isOwner = useIsOwner();
  const { data, error } = useLoaded('vault', api.vault);
  // Before the data arrives, the list is empty and the key undefined, which is shown as a dash.
  // The vault's description checks `data` itself, so that loading doesn't read as having no
  // secrets.
  const { secrets = [], key } = data ?? {};
  // Negative if there are fewer secrets than rows, -6 while loading, hence the check for more than
  // 0 below.
  const hidden = secrets.length - SHOWN_SECRETS;
  return (
    <>
      <SettingsGroup
        title="Master-Key"
        description={
          isOwner
            ? 'Alle Secrets sind mit AES-256-GCM verschlüsselt. Ohne diesen Schlüssel sind sie verloren — sichere ihn getrennt von der Datenbank.'
            : 'Alle Secrets sind verschlüsselt. Den Schlüssel verwahrt der Besitzer.'
        }
      >
        <SettingsList>
          <SettingsRow label="Quelle">{key ? KEY_SOURCES[key.source] : '–'}</SettingsRow>
          {key?.path && (
            <SettingsRow label="Pfad">
              <span title={key.path} className="font-mono text-label">
                {key.path}
              </span>
            </SettingsRow>
          )}
        </SettingsList>
      </SettingsGroup>
      <SettingsGroup
        title="Tresor"
        description={
          data
            ? `${counted(secrets.length, 'Secret', 'Secrets')} hinterlegt — API-Keys, Tokens, OAuth-Anmeldungen.`
            : 'Lädt…'
        }
        action={
          <Button size="sm" onClick={openVault}>
            <LockIcon aria-hidden />
            Öffnen
          </Button>
        }
      >
        {secrets.length > 0 && (
          <SettingsList>
            {secrets.slice(0, SHOWN_SECRETS).map(({ id, name, hint }) => (
              <div key={id} className="ui-row min-h-10 items-center gap-x-2.5 px-4 py-2">
                <KeyRoundIcon aria-hidden className="flex-none text-text-3" />
                <span className="ui-row-text truncate" title={name}>
                  {name}
                </span>
                <span className="flex-none font-mono text-label text-text-3">{hint}</span>
              </div>
            ))}
            {hidden > 0 && (
              <button
                type="button"
                onClick={openVault}
                className="min-h-10 w-full rounded-card px-4 py-2 text-left text-text-3 outline-none hover:bg-quiet focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus"
              >
                und {hidden} weitere…
              </button>
            )}
          </SettingsList>
        )}
        {error && (
          <p role="alert" className="mt-2 text-ui text-blocked">
            {error}
          </p>
        )}
      </SettingsGroup>
      <WebLoginsGroup />
    </>
  );
}

/**
 * Shared by the button of the group and the row for the remaining secrets. The vault isn't part of
 * the settings, so they are closed first.
 */
function openVault(): void {
  closeSettings();
  navigate({ section: 'tools', id: 'vault' });
}
