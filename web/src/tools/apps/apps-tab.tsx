/**
 * The tab with apps and their connections. The folders beside this file have its dialogs.
 *
 * Keep in mind:
 * - No event tells of connections, so this folder keeps the answers of its own calls; a step that may end after its
 *   dialog was closed calls `noteChangedConnections`.
 * - For a sign-in, call `openOAuthPopup` in the click itself, before any `await` or import, and pass the window to
 *   `signInConnection`.
 * - A provider can cut the popup off, and then `popup.closed` is true while it is still open: only the daemon's answer
 *   says whether somebody is signed in.
 * - The popup's own pages have this page's origin, so `writePopupPage` builds them from elements.
 */

import type { AppTemplate, CatalogApp } from '@norv/shared/records/apps';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useIsOwner } from '../../client/selectors.ts';
import { lazyView } from '../../shell/lazy-view.tsx';
import { OverlayBoundary } from '../../shell/view-boundary.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { LockIcon, PlusIcon } from '../../ui/icons.ts';
import { toast } from '../../ui/layers/toast.tsx';
import { Alert } from '../../ui/layout/card.tsx';
import { ErrorNote, LoadingSkeleton } from '../../widgets/page.tsx';
import { DashedNote, ToolsIntro, ToolsSection } from '../../widgets/records/tools.tsx';
import { toastError } from '../../widgets/toast-error.ts';
import { CatalogSection } from './catalog/catalog-section.tsx';
import { useConnectionsVersion } from './changes.ts';
import { ConnectionRow } from './connection-row.tsx';

const ConnectAppDialog = lazyView(
  async () => (await import('./connect/connect-app-dialog.tsx')).ConnectAppDialog,
);
const ConnectionDetailDialog = lazyView(
  async () => (await import('./connection/connection-detail-dialog.tsx')).ConnectionDetailDialog,
);

/** The open dialog. A custom app has no `app`, and may have a template. */
type OpenDialog =
  { kind: 'connect'; app?: CatalogApp; template?: AppTemplate } | { kind: 'detail'; connectionId: string };

/** The connected apps, and the catalogue of apps that can be connected. */
export function AppsTab() {
  const isOwner = useIsOwner();
  const { data, error, reload } = useLoaded('apps', api.apps, useConnectionsVersion());
  const [dialog, setDialog] = useState<OpenDialog | null>(null);

  const show = (next: OpenDialog | null) => {
    setDialog(next);
    reload();
  };
  const showDetail = (connectionId: string) => setDialog({ kind: 'detail', connectionId });
  useReturnFromSignIn((connectionId) => show({ kind: 'detail', connectionId }));

  if (!data) return error === null ? <LoadingSkeleton /> : <ErrorNote text={error} />;
  const { catalog, connections } = data;

  function addAccount(appId: string): void {
    const app = catalog.find(({ id }) => id === appId);
    if (app) show({ kind: 'connect', app });
  }

  /** Opens an app of the catalogue. If its sign-in has expired, people mean that account rather than another one. */
  function openApp(app: CatalogApp): void {
    const expired = connections.find(
      ({ appId, health, userId }) =>
        appId === app.id && health === 'sign_in_required' && (isOwner || userId !== null),
    );
    setDialog(expired ? { kind: 'detail', connectionId: expired.id } : { kind: 'connect', app });
  }

  return (
    <>
      <ToolsIntro>
        Apps sind externe Dienste, die deine Agenten benutzen dürfen. Du verbindest sie mit einem Token oder
        meldest dich direkt an — Zugangsdaten liegen verschlüsselt im Tresor, Agenten sehen sie nie. Wann ein
        Agent dich vor einem Aufruf fragt, hängt von seiner Stufe ab.
      </ToolsIntro>
      {!isOwner && (
        <Alert icon={<LockIcon aria-hidden />} className="mb-6">
          Was du hier verbindest, gehört dir: Agenten nutzen es nur in deinen Aufträgen und Chats, und niemand
          sonst sieht es — auch nicht der Besitzer. Verbindungen „für alle“ verwaltet der Besitzer.
        </Alert>
      )}
      <ToolsSection
        title="Verbunden"
        trailing={
          <Button onClick={() => setDialog({ kind: 'connect' })}>
            <PlusIcon aria-hidden />
            Eigene App
          </Button>
        }
      >
        {connections.length === 0 ? (
          <DashedNote>Noch keine App verbunden. Wähl unten eine aus dem Katalog.</DashedNote>
        ) : (
          <div className="grid gap-2">
            {connections.map((connection) => (
              <ConnectionRow
                key={connection.id}
                connection={connection}
                onClick={() => showDetail(connection.id)}
              />
            ))}
          </div>
        )}
      </ToolsSection>
      <CatalogSection
        catalog={catalog}
        onConnect={openApp}
        onDetail={showDetail}
        onCustom={(template) => setDialog({ kind: 'connect', template })}
      />
      <OverlayBoundary>
        {dialog?.kind === 'connect' && (
          <ConnectAppDialog
            app={dialog.app}
            template={dialog.template}
            onClose={() => show(null)}
            onDone={(connectionId) => show(connectionId ? { kind: 'detail', connectionId } : null)}
          />
        )}
        {dialog?.kind === 'detail' && (
          <ConnectionDetailDialog
            key={dialog.connectionId}
            id={dialog.connectionId}
            onClose={() => show(null)}
            onAddAccount={addAccount}
          />
        )}
      </OverlayBoundary>
    </>
  );
}

/**
 * Opens a connection's dialog after a sign-in without a popup, when the provider has redirected back with the
 * connection's id in the query. The id is used in the path of a request, so it is validated: a link from elsewhere
 * must not insert another path.
 */
function useReturnFromSignIn(onShow: (connectionId: string) => void): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the address with which the page was opened counts
  useEffect(() => {
    const connectionId = new URLSearchParams(location.search).get('oauth');
    if (connectionId === null) return;
    history.replaceState(history.state, '', location.pathname + location.hash);
    if (!/^\w+$/.test(connectionId)) return;
    api
      .checkConnection(connectionId)
      .then(({ connection }) => {
        if (connection.health === 'ok') toast.success(`${connection.name} verbunden`);
        onShow(connectionId);
      })
      .catch(toastError);
  }, []);
}
