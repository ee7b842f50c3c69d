/*
 * Lists the person's own website logins and those of other people, and lets the person add, change
 * and remove their own. One load supplies both lists; after a deletion or a change stored by the
 * dialog, reload fetches them again, so neither list is edited locally. A single state value
 * decides whether the dialog is closed, open for a new login or open for an existing one. Agent
 * ids are turned into names through the agents in the app state.
 */
import type { Agent } from '@norv/shared/records/agent';
import { counted } from '@norv/shared/text';
import { WEB_LOGIN_LEVEL_LABEL, type WebLogin, type WebLoginMeta } from '@norv/shared/web-logins/records';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { useLoaded } from '../../../client/loading/use-loaded.ts';
import { Button, IconButton } from '../../../ui/controls/button.tsx';
import { Badge } from '../../../ui/display/badge.tsx';
import { PencilIcon, PlusIcon, Trash2Icon } from '../../../ui/icons.ts';
import { ConfirmButton } from '../../../widgets/forms/confirm-button.tsx';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { SettingsGroup, SettingsList } from '../../../widgets/records/settings.tsx';
import { useLoginAgents } from './agents.ts';
import { formatLoginTime } from './format.ts';
import { WebLoginDialog } from './web-login-dialog.tsx';
import { WebLoginRisk } from './web-login-risk.tsx';

/**
 * The logins for websites that certain agents may use. The owner also sees the domains of the members' logins and when
 * they were last used.
 */
export function WebLoginsGroup() {
  // Until data is there, neither the lists nor the text for an empty list appears, so a load in
  // progress doesn't look like having no logins.
  const { data, error, reload } = useLoaded('web logins', api.webLogins);
  const agents = useLoginAgents();
  const actions = useActions();
  /** The login that is open in the dialog, or "new". */
  const [edited, setEdited] = useState<WebLogin | 'new' | null>(null);

  // The login's id serves as the name of the action. The row asks for its button state under the
  // same id, so the two must stay equal for the right row to show the deletion.
  const remove = (id: string) =>
    actions.run(id, async () => {
      // A rejected deletion skips the reload and leaves the list as it was.
      await api.deleteWebLogin(id);
      reload();
    });

  // The dialog is mounted only while edited is set. Its inputs copy the login on mounting, so this
  // is what gives them fresh values at each opening.
  return (
    <SettingsGroup
      title="Web-Logins"
      description="Gib einzelnen Agenten Zugang zu Webseiten wie Canva oder Adobe. Das Passwort bleibt im Tresor: Norvd tippt es in den Browser des Agenten, der Agent sieht es nie."
      action={
        <Button size="sm" onClick={() => setEdited('new')}>
          <PlusIcon aria-hidden />
          Login hinzufügen
        </Button>
      }
    >
      <div className="grid gap-3">
        <WebLoginRisk />
        {data?.mine.length === 0 && <p className="text-ui text-text-3">Noch kein Web-Login.</p>}
        {data && data.mine.length > 0 && (
          <SettingsList>
            {data.mine.map((login) => (
              <LoginRow
                key={login.id}
                login={login}
                agents={agents}
                button={actions.button(login.id)}
                onEdit={() => setEdited(login)}
                onRemove={() => void remove(login.id)}
              />
            ))}
          </SettingsList>
        )}
        {data && data.others.length > 0 && <OthersLogins logins={data.others} />}
        {error && (
          <p role="alert" className="text-ui text-blocked">
            {error}
          </p>
        )}
      </div>
      {edited && (
        <WebLoginDialog
          login={edited === 'new' ? null : edited}
          onClose={() => setEdited(null)}
          onChanged={reload}
        />
      )}
    </SettingsGroup>
  );
}

interface LoginRowProps {
  login: WebLogin;
  /**
   * Used only to look up names for the login's agent ids.
   */
  agents: readonly Agent[];
  /**
   * The state of this login's deletion. It is spread onto the delete button alone, so editing
   * isn't disabled by it.
   */
  button: { busy: boolean; disabled: boolean };
  onEdit: () => void;
  /**
   * Called after the person has confirmed, not on the first click.
   */
  onRemove: () => void;
}

function LoginRow({ login, agents, button, onEdit, onRemove }: LoginRowProps) {
  const { domain, level, username, agentIds, lastUsed } = login;
  // An id that isn't among the agents still counts and is shown as "Agent". If a1 is Mia and a9 is
  // unknown, the row reads "Frei für Mia, Agent".
  const names = agentIds.map((agentId) => agents.find(({ id }) => id === agentId)?.name ?? 'Agent');
  return (
    <div className="ui-row items-start gap-1 py-2.5 pr-2 pl-4">
      <div className="ui-row-text grid gap-0.5">
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <span className="font-semibold wrap-anywhere">{domain}</span>
          <Badge>{WEB_LOGIN_LEVEL_LABEL[level]}</Badge>
        </p>
        <p className="text-text-2 wrap-anywhere">{username}</p>
        <p className="text-label text-text-3 wrap-anywhere">
          {names.length > 0 ? `Frei für ${names.join(', ')}` : 'Für keinen Agenten freigeschaltet'} · zuletzt
          genutzt: {formatLoginTime(lastUsed)}
        </p>
      </div>
      <div className="ml-auto flex flex-none gap-1">
        <IconButton size="sm" label={`${domain} bearbeiten`} onClick={onEdit}>
          <PencilIcon aria-hidden />
        </IconButton>
        <ConfirmButton
          title={`${domain} löschen?`}
          text="Eintrag und Passwort werden aus dem Tresor gelöscht."
          confirmLabel="Löschen"
          destructive
          onConfirm={onRemove}
        >
          <IconButton size="sm" label={`${domain} löschen`} {...button}>
            <Trash2Icon aria-hidden />
          </IconButton>
        </ConfirmButton>
      </div>
    </div>
  );
}

/** Other people's logins, for which the daemon sends neither usernames nor agents. */
function OthersLogins({ logins }: { logins: readonly WebLoginMeta[] }) {
  // These rows have no buttons, as other people's logins can't be changed from here. A login
  // without an owner name is attributed to "Mitglied", and one that was never used shows "noch
  // nie".
  return (
    <section className="mt-2 grid gap-2">
      <p className="text-label text-pretty text-text-3">
        Web-Logins der Mitglieder — du siehst nur Domain, Stufe und Nutzung, nie Benutzername oder Passwort.
      </p>
      <SettingsList>
        {logins.map(({ id, domain, ownerName, level, agentCount, lastUsed }) => (
          <div
            key={id}
            className="flex flex-wrap items-baseline justify-between gap-x-4 gap-y-0.5 px-4 py-2.5"
          >
            <span className="min-w-0 wrap-anywhere">
              <span className="font-medium">{domain}</span>{' '}
              <span className="text-text-3">· {ownerName ?? 'Mitglied'}</span>
            </span>
            <span className="text-label text-text-3">
              {WEB_LOGIN_LEVEL_LABEL[level]} · {counted(agentCount, 'Agent', 'Agenten')} ·{' '}
              {formatLoginTime(lastUsed)}
            </span>
          </div>
        ))}
      </SettingsList>
    </section>
  );
}
