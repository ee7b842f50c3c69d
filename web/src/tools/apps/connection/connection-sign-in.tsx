/*
 * Shows whether a connection is signed in with OAuth, and lets a person sign in, sign out or
 * change the OAuth app. Signing in leads from the popup through `signInConnection` to a check of
 * the connection, whose result decides between an error in the dialog and a toast. Signing out and
 * saving the OAuth app run through `act`, which handles the error, the toast and the reload. Edits
 * of the OAuth app stay in local state until they are saved.
 */
import { errorText } from '@norv/shared/errors';
import { formatShortDate } from '@norv/shared/local-time';
import type { Connection, ConnectionOAuth } from '@norv/shared/records/apps';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { KeyRoundIcon, LogOutIcon } from '../../../ui/icons.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { ConfirmButton } from '../../../widgets/forms/confirm-button.tsx';
import { noteChangedConnections } from '../changes.ts';
import type { OAuthClientEntry } from '../connect/form.ts';
import { OAuthClientFields } from '../sign-in/oauth-client-fields.tsx';
import { openOAuthPopup } from '../sign-in/popup.ts';
import { accountChange, signInConnection } from '../sign-in/sign-in.ts';
import type { ConnectionActions } from './use-actions.ts';

/**
 * Characters of a client ID that are shown before it is cut. An ID of 40 characters shows its
 * first 28 and an ellipsis, one of exactly 28 is shown whole. The tooltip has the full ID.
 */
const SHOWN_CLIENT_ID = 28;

export interface ConnectionSignInProps {
  connection: Connection;
  actions: ConnectionActions;
  /** Only the owner may set a client secret. */
  secretAllowed: boolean;
}

/** The signed-in account, the buttons to sign in and out, and the OAuth app that is used. */
export function ConnectionSignIn({ connection, actions, secretAllowed }: ConnectionSignInProps) {
  const { id, name, oauth } = connection;
  const { setError, reload } = actions;
  const [isWaiting, setWaiting] = useState(false);
  // False also when `oauth` is null. The comparison lets TypeScript narrow `oauth` as well, so the
  // markup can read its fields without another null check wherever this is true.
  const isSignedIn = oauth?.signedIn === true;

  // Doesn't use `act`, because the message depends on what the check returns and the reload has to
  // follow a failure too. Errors are caught here, so the click handler can ignore the promise.
  async function signIn(popup: Window | null): Promise<void> {
    setWaiting(true);
    // Removes the message of an earlier attempt, which would otherwise stay visible during the new
    // one.
    setError(null);
    try {
      // The result has to be kept across the check, because `accountChange` compares it with the
      // connection as it is afterwards.
      const before = await signInConnection(id, popup);
      const { connection: now } = await api.checkConnection(id);
      const change = accountChange(before, now);
      // A failed check comes first: even if the account changed, the person sees the error and no
      // toast. Only with good health does a changed account replace the plain success message.
      if (now.health !== 'ok') setError(now.healthMessage ?? 'Test fehlgeschlagen');
      else if (change) toast(change);
      else toast.success(`Bei ${name} angemeldet.`);
    } catch (failure) {
      setError(errorText(failure));
    } finally {
      // Runs after a failure too. The sign-in may have worked and only the check failed, so the
      // reload has to fetch the state that the server has now.
      setWaiting(false);
      reload();
      // Update the list of connections, because the dialog may have been closed meanwhile.
      noteChangedConnections();
    }
  }

  async function signOut(): Promise<void> {
    const isDone = await actions.act(() => api.oauthSignOut(id), 'Abgemeldet.');
    // `act` loads the connection again only after a success. After a failed sign-out this does it,
    // so that the account shown matches the server.
    if (!isDone) reload();
  }

  return (
    <section className="grid gap-2">
      <h3 className="text-ui font-medium">Anmeldung</h3>
      <div className="divide-y divide-line rounded-card border border-line">
        <div className="flex flex-wrap items-center gap-3 p-3">
          <KeyRoundIcon aria-hidden />
          <div className="grid min-w-0 flex-[1_1_12rem]">
            <span className="text-ui wrap-anywhere">
              {isSignedIn ? `Angemeldet${oauth.account ? ` als ${oauth.account}` : ''}` : 'Nicht angemeldet'}
            </span>
            <span className="text-label text-pretty wrap-anywhere text-text-3">
              {isSignedIn
                ? validity(oauth)
                : (oauth?.error ?? 'Melde dich an, damit Agenten die App nutzen können.')}
            </span>
          </div>
          <div className="ml-auto flex flex-wrap gap-2">
            {isSignedIn && (
              <ConfirmButton
                title={`Bei ${name} abmelden?`}
                text="Norvd löscht das Token und widerruft es beim Anbieter, falls das möglich ist und dabei keine andere App abgemeldet wird. Agenten können die App erst nach einer neuen Anmeldung wieder nutzen."
                confirmLabel="Abmelden"
                destructive
                onConfirm={() => void signOut()}
              >
                <Button variant="ghost" disabled={isWaiting}>
                  <LogOutIcon aria-hidden />
                  Abmelden
                </Button>
              </ConfirmButton>
            )}
            <Button
              variant={isSignedIn ? 'outline' : 'primary'}
              busy={isWaiting}
              // Open the popup directly in the click handler, or the browser blocks it.
              onClick={() => void signIn(openOAuthPopup())}
            >
              {!isWaiting && <KeyRoundIcon aria-hidden />}
              {isWaiting ? 'Warte auf Anmeldung…' : isSignedIn ? 'Neu anmelden' : 'Anmelden'}
            </Button>
          </div>
        </div>
        <OAuthApp connectionId={id} oauth={oauth} act={actions.act} secretAllowed={secretAllowed} />
      </div>
    </section>
  );
}

/**
 * Builds the line below the account. A token that renews itself hides the expiry date, because the
 * person needn't do anything then. Without renewal the line names the date after which a new
 * sign-in is needed.
 */
function validity({ since, refresh, expires }: ConnectionOAuth): string {
  const parts = [
    since && `seit ${formatShortDate(since)}`,
    refresh
      ? 'Token erneuert sich automatisch'
      : expires && `gilt bis ${formatShortDate(expires)}, danach neu anmelden`,
  ];
  // Leaves out the parts that have no value, so that no separator stands alone. If only `expires`
  // is set, the result is just the part with that date, and if nothing is set, it is an empty
  // string.
  return parts.filter(Boolean).join(' · ');
}

interface OAuthAppProps {
  connectionId: string;
  oauth: ConnectionOAuth | null;
  act: ConnectionActions['act'];
  secretAllowed: boolean;
}

/** The OAuth app that the sign-in uses: registered by the daemon, or the person's own. */
function OAuthApp({ connectionId, oauth, act, secretAllowed }: OAuthAppProps) {
  // Empty when the connection has no client ID of its own. The row then says that the app was
  // registered automatically, and the button to clear the fields is left out.
  const clientId = oauth?.clientId ?? '';
  /** Null while the fields are hidden. */
  const [client, setClient] = useState<OAuthClientEntry | null>(null);

  async function save({ clientId: id, clientSecret }: OAuthClientEntry): Promise<void> {
    // Blank fields become null: ` abc ` is sent as `abc`, and three spaces as null. The secret
    // field starts empty whenever the fields are opened, so saving without typing a secret sends
    // null for it.
    const values = { clientId: id.trim() || null, clientSecret: clientSecret.trim() || null };
    const isSaved = await act(
      () => api.oauthClient(connectionId, values),
      'OAuth-App gespeichert — jetzt neu anmelden.',
    );
    // After a failure the fields stay open with the typed text, so that the person can correct it
    // and save again.
    if (isSaved) setClient(null);
  }

  // Opening the fields copies the saved client ID into them, and closing them drops unsaved edits.
  // The button to clear only empties the fields, nothing reaches the server before saving.
  return (
    <div className="grid gap-3 p-3">
      <div className="ui-row items-center gap-x-3 gap-y-1">
        <KeyRoundIcon aria-hidden className="text-text-3" />
        <span className="ui-row-text text-label wrap-anywhere text-text-2">
          {clientId ? (
            <>
              Eigene OAuth-App{' '}
              <code className="font-mono" title={clientId}>
                {clientId.length > SHOWN_CLIENT_ID ? `${clientId.slice(0, SHOWN_CLIENT_ID)}…` : clientId}
              </code>
            </>
          ) : (
            'Automatisch registriert'
          )}
        </span>
        <Button
          variant="ghost"
          size="sm"
          aria-expanded={client !== null}
          onClick={() => setClient(client ? null : { clientId, clientSecret: '' })}
        >
          {client ? 'Schließen' : 'Ändern'}
        </Button>
      </div>
      {client && (
        <>
          <OAuthClientFields value={client} onChange={setClient} noSecret={!secretAllowed} />
          <div className="flex justify-end gap-2">
            {clientId && (
              <Button variant="ghost" onClick={() => setClient({ clientId: '', clientSecret: '' })}>
                Leeren
              </Button>
            )}
            <Button onClick={() => void save(client)}>Speichern</Button>
          </div>
        </>
      )}
    </div>
  );
}
