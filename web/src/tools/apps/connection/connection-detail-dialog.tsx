/*
 * Shows one connection and lets the person rename, test, disable, share or remove it, and change
 * its tools. The data comes from the actions hook, and most changes go through its `act`; removal
 * calls the API directly and closes the dialog on success. Who is looking and what kind of
 * connection it is decide which sections appear. Errors from the sections and the footer meet in
 * the hook's one error, which is shown at the top ahead of the connection's own health message.
 */
import type { ConnectionCheck, ToolChanges } from '@norv/shared/api/apps';
import { errorText } from '@norv/shared/errors';
import { formatShortDate } from '@norv/shared/local-time';
import type { Connection, Tool } from '@norv/shared/records/apps';
import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { byId } from '../../../client/lookup.ts';
import { navigate } from '../../../client/router.ts';
import { useIsOwner } from '../../../client/selectors.ts';
import { useAppStore } from '../../../client/store.ts';
import { ClickGuard } from '../../../ui/click-guard.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { Field, Input } from '../../../ui/controls/field.tsx';
import { Badge } from '../../../ui/display/badge.tsx';
import { PlusIcon, RotateCwIcon, Trash2Icon, UsersIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { Alert } from '../../../ui/layout/card.tsx';
import { BrandLogo } from '../../../widgets/brand-logo.tsx';
import { ConfirmButton } from '../../../widgets/forms/confirm-button.tsx';
import { DialogError, ToolDialog } from '../../tool-dialog.tsx';
import { ConnectionStatusBadge, SharedBadge } from '../badges.tsx';
import { ConnectionEnvSection } from './connection-env-section.tsx';
import { ConnectionSecrets } from './connection-secrets.tsx';
import { ConnectionSignIn } from './connection-sign-in.tsx';
import { ConnectionShareSwitch } from './share-switch.tsx';
import { ToolList } from './tool-list.tsx';
import { UnclearTools } from './unclear-tools.tsx';
import { type ConnectionActions, useConnectionActions } from './use-actions.ts';

export interface ConnectionDetailDialogProps {
  id: string;
  /**
   * Called by the dialog itself and also after the connection was removed.
   */
  onClose: () => void;
  /** Called to connect another account of an app from the catalogue. */
  onAddAccount?: (appId: string) => void;
}

/** The dialog for one connection. The daemon enforces the rights; this dialog only hides what is not allowed. */
export function ConnectionDetailDialog({ id, onClose, onAddAccount }: ConnectionDetailDialogProps) {
  const isOwner = useIsOwner();
  const actions = useConnectionActions(id, onClose);
  const { data, act } = actions;
  // Lets `changeTool` do without dependencies and still reach the `act` of the latest render
  // instead of the one from the first.
  const latestAct = useRef(act);
  // Has no dependency list, so it runs after each render of this component. A layout effect fills
  // the ref before the browser paints, and so before the person can click in the new view.
  useLayoutEffect(() => {
    latestAct.current = act;
  });
  // Must keep its identity, because hundreds of memoised rows get it.
  const changeTool = useCallback((tool: Tool, changes: ToolChanges) => {
    void latestAct.current(() => api.updateTool(tool.id, changes));
  }, []);
  // Must stay below the hooks, because React needs them to run in the same order in every render,
  // with or without data.
  if (!data) return null;

  const { connection, tools } = data;
  const { name, oauth, health, healthMessage } = connection;
  // A `userId` of null means shared with the whole team. For anyone but the owner this hides the
  // footer and the editing sections and leaves the tool list without a change handler. An
  // undefined `userId` is not read-only, so the comparison has to be strict.
  const isReadOnly = !isOwner && connection.userId === null;
  // Decides between two sections: a local server that isn't from the catalogue gets the editor for
  // its environment variables, other connections get the list of secrets if they have some. A
  // catalogue app over stdio has an `appId` and therefore falls into the second group.
  const isOwnLocal = isOwner && connection.transport === 'stdio' && !connection.appId;
  // A sign-in that is merely due gives no error text at the top; it needs an `oauth.error` for
  // that. With health 'error' the message is shown regardless.
  const showsHealth = health === 'error' || (health === 'sign_in_required' && Boolean(oauth?.error));
  return (
    <ToolDialog
      wide
      onClose={onClose}
      title={
        <span className="flex items-start gap-2.5">
          <span aria-hidden className="contents">
            <BrandLogo name={name} logo={connection.logo} size="sm" />
          </span>
          <span className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-1 self-center">
            <span className="min-w-0 wrap-anywhere max-xs:line-clamp-2">{name}</span>
            <ConnectionStatusBadge connection={connection} />
            <SharedBadge connection={connection} />
          </span>
        </span>
      }
      subtitle={
        <span className="font-mono text-label wrap-anywhere text-text-3">{subtitleOf(connection)}</span>
      }
      footer={!isReadOnly && <Footer connection={connection} actions={actions} onClose={onClose} />}
    >
      <div className="flex flex-col gap-6">
        <DialogError text={actions.error ?? (showsHealth ? healthMessage : null)} />
        {isReadOnly && (
          <Alert icon={<UsersIcon aria-hidden />}>
            Der Besitzer hat {name} für alle freigegeben und verwaltet es — Anmeldung, Werkzeuge und welche
            Agenten es nutzen.{oauth?.account && ` Es läuft über ${oauth.account}.`} Ein eigenes Konto
            verbindest du im Katalog.
          </Alert>
        )}
        {!isReadOnly && <UnclearTools tools={tools} onChange={changeTool} />}
        {isOwner && connection.userId !== undefined && (
          <ConnectionShareSwitch connection={connection} act={act} />
        )}
        {!isReadOnly && <Name connection={connection} act={act} onAddAccount={onAddAccount} />}
        {!isReadOnly && connection.auth === 'oauth' && (
          <ConnectionSignIn connection={connection} actions={actions} secretAllowed={isOwner} />
        )}
        {isOwnLocal && <ConnectionEnvSection id={id} actions={actions} />}
        {!isReadOnly && !isOwnLocal && connection.secrets.length > 0 && (
          <ConnectionSecrets connection={connection} act={act} />
        )}
        <Agents connection={connection} />
        <ToolList
          tools={tools}
          quarantinedCount={connection.quarantinedCount}
          onChange={isReadOnly ? undefined : changeTool}
        />
      </div>
    </ToolDialog>
  );
}

/**
 * For a custom stdio server with the target "npx wetter" and the variables A and B, this gives
 * "lokal: npx wetter · A, B", followed by the date of the last check if there was one.
 */
function subtitleOf(connection: Connection): string {
  // Without the default, `join` would fail on a connection that has no `env`. The empty list
  // becomes an empty string, which the filter drops.
  const { transport, appId, target, env = [], healthTime } = connection;
  return [
    `${transport === 'stdio' && !appId ? 'lokal: ' : ''}${target}`,
    env.join(', '),
    healthTime && `geprüft ${formatShortDate(healthTime)}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

interface FooterProps {
  connection: Connection;
  actions: ConnectionActions;
  onClose: () => void;
}

function Footer({ connection, actions, onClose }: FooterProps) {
  const isOwner = useIsOwner();
  const [isTesting, setTesting] = useState(false);
  const { id, name, status, health } = connection;
  const { act, setError } = actions;

  // Clears the old error first, so that a message seen afterwards belongs to this attempt. On
  // failure the dialog stays open and shows the reason.
  function remove(): void {
    setError(null);
    api.removeConnection(id).then(onClose, (error: unknown) => setError(errorText(error)));
  }

  // Two kinds of failure are kept apart: a rejected request is left to `act`, while a check that
  // answers with bad health counts as a completed step and is reported here.
  async function test(): Promise<void> {
    setTesting(true);
    // Kept outside the callback so that the message can be set after `act` has finished. It stays
    // null if the health is ok or the request itself rejects.
    let failure: string | null = null;
    await act(async () => {
      const check = await api.checkConnection(id);
      const now = check.connection;
      if (now.health === 'ok') toast.success(testSummary(check));
      else failure = now.healthMessage ?? 'Test fehlgeschlagen';
    });
    // The condition matters: setting null here would wipe an error that `act` may have reported
    // for a rejected request.
    if (failure) setError(failure);
    setTesting(false);
  }

  return (
    <ClickGuard className="contents">
      <ConfirmButton
        title={`${name} entfernen?`}
        text={removalText(connection, isOwner)}
        confirmLabel="Entfernen"
        destructive
        onConfirm={remove}
      >
        <Button variant="danger-ghost" className="mr-auto">
          <Trash2Icon aria-hidden />
          <span className="max-xs:sr-only">Entfernen</span>
        </Button>
      </ConfirmButton>
      {status === 'active' ? (
        <Button
          onClick={() =>
            void act(
              () => api.updateConnection(id, { status: 'disabled' }),
              'Deaktiviert — kein Agent kann die App gerade nutzen.',
            )
          }
        >
          Deaktivieren
        </Button>
      ) : (
        <Button
          disabled={health !== 'ok'}
          onClick={() => void act(() => api.updateConnection(id, { status: 'active' }), 'Aktiviert.')}
        >
          Aktivieren
        </Button>
      )}
      <Button busy={isTesting} onClick={() => void test()}>
        {!isTesting && <RotateCwIcon aria-hidden />}
        <span className="max-xs:sr-only">Testen & aktualisieren</span>
      </Button>
    </ClickGuard>
  );
}

/** Says what ends with a connection, and which smaller step may be enough. */
function removalText({ userId, auth }: Connection, isOwner: boolean): string {
  // OAuth changes two sentences: what happens to the owner's access, and the closing hint that
  // signing in again may be enough.
  const isOAuth = auth === 'oauth';
  // Used for the owner only; others read that their own credentials are deleted. An owner removing
  // a shared token connection is told that the agents of the whole team lose access, that the tool
  // rules are lost and that the secrets stay in the vault.
  const ownersAccess = isOAuth ? 'Die Anmeldung wird gelöscht.' : 'Die Secrets bleiben im Tresor.';
  return [
    userId === null ? 'Die Agenten aller im Team verlieren den Zugriff.' : 'Agenten verlieren den Zugriff.',
    'Deine Regeln für die Werkzeuge gehen verloren, und Live-Seiten bekommen von hier keine neuen Daten mehr.',
    isOwner ? ownersAccess : 'Deine Zugangsdaten dazu werden gelöscht.',
    isOAuth && 'Ist nur die Anmeldung abgelaufen, melde dich hier neu an, statt die App zu entfernen.',
  ]
    .filter(Boolean)
    .join(' ');
}

/**
 * The parts bring their own commas and are joined without a separator. With 2 new, 1 in quarantine
 * and 0 removed, the result is "Verbindung ok. 2 neu, 1 in Quarantäne."
 */
function testSummary(check: ConnectionCheck): string {
  return [
    `Verbindung ok. ${check.new > 0 ? `${check.new} neu` : 'Keine neuen Werkzeuge'}`,
    check.quarantine > 0 && `, ${check.quarantine} in Quarantäne`,
    check.removed > 0 && `, ${check.removed} entfernt`,
    '.',
  ]
    .filter(Boolean)
    .join('');
}

interface NameProps {
  connection: Connection;
  act: ConnectionActions['act'];
  /**
   * The button for another account needs both this callback and an `appId`, so custom servers
   * don't get it.
   */
  onAddAccount: ((appId: string) => void) | undefined;
}

/**
 * Keeps a draft of the name apart from the stored one. While the draft is null, the input follows
 * the connection, including a name that changes elsewhere; an empty draft is different and leaves
 * the input empty.
 */
function Name({ connection, act, onAddAccount }: NameProps) {
  const { id, appId, appName, name } = connection;
  /** Null until the person has typed something. */
  const [typed, setTyped] = useState<string | null>(null);
  // Compared after trimming, so " Mail " is no change for a connection called "Mail". An empty
  // draft or one made of spaces can't be saved either.
  const wanted = typed?.trim() ?? '';
  const isNew = wanted !== '' && wanted !== name;

  async function rename(): Promise<void> {
    const isSaved = await act(() => api.updateConnection(id, { name: wanted }), 'Umbenannt.');
    // `typed` is the draft from the moment of submitting. If the person has gone on typing during
    // the save, `now` differs and the newer draft stays; otherwise null hands the input back to
    // the stored name. After a failed save the draft is left alone.
    if (isSaved) setTyped((now) => (now === typed ? null : now));
  }

  // For the app "Kalender" and the name "Arbeit" the hint speaks of "dieses Kalender-Konto". If
  // the app's name is missing or equals the connection's name, it says "die Verbindung".
  const called = appName && appName !== name ? `dieses ${appName}-Konto` : 'die Verbindung';
  return (
    <form
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        if (isNew) void rename();
      }}
    >
      <Field label="Name" hint={`So heißt ${called} in Listen, in Freigaben und für die Agenten.`}>
        <div className="flex flex-wrap gap-2">
          <Input
            maxLength={80}
            aria-label="Name der Verbindung"
            autoComplete="off"
            value={typed ?? name}
            onChange={(event) => setTyped(event.target.value)}
            className="flex-[1_1_12rem]"
          />
          <Button type="submit" disabled={!isNew}>
            Umbenennen
          </Button>
          {appId && onAddAccount && (
            <Button variant="ghost" onClick={() => onAddAccount(appId)}>
              <PlusIcon aria-hidden />
              Weiteres Konto
            </Button>
          )}
        </div>
      </Field>
    </form>
  );
}

/** Which agents may use the connection. */
function Agents({ connection }: { connection: Connection }) {
  const known = useAppStore(({ app }) => app?.agents);
  // Archived agents keep their access, in case they come back, but the page doesn't know them.
  const agents = connection.agents.flatMap(({ agentId, scope }) => {
    // An agent that isn't found yields an empty array, which `flatMap` removes, so the list below
    // can rely on a name. The connection's own list of agents isn't changed by this.
    const agent = byId(known, agentId);
    return agent ? [{ agentId, scope, name: agent.name }] : [];
  });
  return (
    <section className="grid gap-2">
      <h3 className="text-ui font-medium">Agenten</h3>
      {agents.length === 0 ? (
        <p className="text-label text-text-3">
          Noch kein Agent darf {connection.name} nutzen. Freischalten im Agent-Profil unter <em>Werkzeuge</em>
          .
        </p>
      ) : (
        <ul className="flex flex-wrap gap-1.5">
          {agents.map(({ agentId, scope, name }) => (
            <li key={agentId} className="max-w-full">
              <button
                type="button"
                onClick={() => navigate({ section: 'agents', id: agentId })}
                className="flex max-w-full rounded-full outline-none focus-visible:outline-2 focus-visible:outline-focus"
              >
                <Badge outline>
                  <span className="truncate">{name}</span> · {scope === 'read' ? 'nur lesen' : 'alles'}
                </Badge>
              </button>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
