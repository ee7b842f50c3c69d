/*
 * Shows a sidebar notice about updates of the app, the server or both, and hides it on request for
 * the browser session. The content is reduced to a key; hiding keeps that key in state and session
 * storage, and the notice stays away while the current key equals it. A folded sidebar gets a
 * single item that unfolds it instead. In full size, the app part follows the state of the
 * download, and the server part offers a command to copy.
 */
import type { AppUpdateState } from '@norv/shared/installation/desktop-bridge';
import { DOWNLOAD_URL } from '@norv/shared/installation/publisher';
import { useState } from 'react';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { Button, IconButton } from '../../ui/controls/button.tsx';
import { StatusDot } from '../../ui/display/badge.tsx';
import { Progress } from '../../ui/display/progress.tsx';
import { CheckIcon, CopyIcon, DownloadIcon, ExternalLinkIcon, RefreshCwIcon, XIcon } from '../../ui/icons.ts';
import { SidebarItem, useSidebar } from '../../ui/layout/sidebar.tsx';
import { useCopy } from '../../widgets/copy.ts';
import type { ServerUpdate } from './server-update.ts';
import { type UpdateState, useUpdateState } from './use-update-state.ts';

const HIDDEN_KEY = 'norv.update.dismissed';

/** A notice in the sidebar about an update of the desktop app or server, until the person hides it. */
export function UpdateNotice() {
  const { app, server, retry } = useUpdateState();
  // The function itself is passed, so the storage is read on the first render only.
  const [hidden, setHidden] = useState(readHidden);
  const sidebar = useSidebar();
  const key = noticeKey({ app, server });
  // Has to stay below the hooks, since React needs them to run in the same order at each render.
  if ((!app && !server) || hidden === key) return null;

  if (sidebar?.folded) {
    return (
      <ul>
        <SidebarItem
          label="Update verfügbar"
          title={app?.state === 'ready' ? 'App-Update bereit' : 'Update verfügbar'}
          icon={
            <span className="relative">
              <DownloadIcon aria-hidden />
              <StatusDot tone="waiting" size="sm" className="absolute -top-0.5 -right-0.5" />
            </span>
          }
          onClick={sidebar.toggle}
        />
      </ul>
    );
  }

  function hide(): void {
    // The state is set before the storage is tried, so the notice disappears even if writing
    // throws.
    setHidden(key);
    try {
      sessionStorage.setItem(HIDDEN_KEY, key);
    } catch {
      // Without storage the notice reappears when the page is reloaded.
    }
  }

  return (
    <section
      aria-live="polite"
      aria-label="Update"
      className="mb-2 grid gap-2 rounded-card border border-line bg-raised p-3 text-label"
    >
      <header className="flex items-start gap-2">
        <DownloadIcon aria-hidden className="mt-px size-4 flex-none text-waiting" />
        <p className="min-w-0 flex-1 text-ui font-medium">
          {app ? appTitle(app) : `Server-Update ${server?.version} verfügbar`}
        </p>
        <IconButton
          size="xs"
          label="Bis zum nächsten Start ausblenden"
          className="-mt-1 -mr-1"
          onClick={hide}
        >
          <XIcon aria-hidden />
        </IconButton>
      </header>
      {app && <AppUpdate app={app} onRetry={retry} />}
      {app && server && <p className="font-semibold">Server-Update {server.version} verfügbar</p>}
      {server && <ServerCommand server={server} />}
    </section>
  );
}

/**
 * Identifies the content of the notice. Changes with another version, and when a download is ready, so that a hidden
 * notice appears again.
 */
function noticeKey({ app, server }: Pick<UpdateState, 'app' | 'server'>): string {
  // App version 1.2.0 alone gives "app:1.2.0|" while it loads and "ready:1.2.0|" when it is ready;
  // server version 0.40.0 alone gives "|0.40.0". The percentage stays out, or each step of
  // progress would bring a hidden notice back.
  const appKey = app ? `${app.state === 'ready' ? 'ready' : 'app'}:${app.version ?? ''}` : '';
  return `${appKey}|${server?.version ?? ''}`;
}

function readHidden(): string {
  try {
    // The empty fallback hides nothing, because each key from noticeKey contains at least the "|".
    return sessionStorage.getItem(HIDDEN_KEY) ?? '';
  } catch {
    return '';
  }
}

function appTitle({ state, version }: AppUpdateState): string {
  // Checked first, as the text below would otherwise call a failed update available.
  if (state === 'error') return 'Update fehlgeschlagen';
  return `Update auf ${version ?? 'neue Version'} ${state === 'ready' ? 'bereit' : 'verfügbar'}`;
}

/**
 * Being ready and having failed have their own views; any other state falls through to the
 * progress bar.
 */
function AppUpdate({ app, onRetry }: { app: AppUpdateState; onRetry: () => void }) {
  if (app.state === 'ready') {
    return (
      <Button
        variant="primary"
        size="sm"
        className="w-full"
        onClick={() =>
          void desktopBridge()
            ?.updateInstall?.()
            .catch(() => {})
        }
      >
        Jetzt aktualisieren
      </Button>
    );
  }
  if (app.state === 'error') {
    // An empty error text also gets the default, which ?? would not do.
    const text = app.error || 'Der Download hat nicht geklappt.';
    return (
      <>
        <p title={text} className="line-clamp-2 text-text-2">
          {text}
        </p>
        <div className="flex flex-wrap gap-2">
          <Button size="sm" onClick={onRetry}>
            <RefreshCwIcon aria-hidden />
            Erneut versuchen
          </Button>
          <Button size="sm" onClick={() => window.open(DOWNLOAD_URL, '_blank', 'noopener')}>
            <ExternalLinkIcon aria-hidden />
            Herunterladen
          </Button>
        </div>
      </>
    );
  }
  // The bar takes a fraction and the text a percentage: 40 gives 0.4 and "40 %". When percent is 0
  // or missing, the bar is empty and the text leaves the number out.
  return (
    <>
      <Progress value={(app.percent ?? 0) / 100} label="Update wird geladen" />
      <p className="text-text-3">Wird geladen{app.percent ? ` · ${app.percent} %` : ''}</p>
    </>
  );
}

/**
 * A long command is cut off on screen, but its title and the copy button give the whole text.
 */
function ServerCommand({ server: { command, docs } }: { server: ServerUpdate }) {
  const { copied, copy } = useCopy();
  return (
    <>
      <div className="flex items-center gap-1 rounded-control bg-quiet py-0.5 pr-0.5 pl-2">
        <code title={command} className="min-w-0 flex-1 truncate font-mono">
          {command}
        </code>
        <IconButton size="xs" label="Befehl kopieren" onClick={() => void copy(command)}>
          {copied ? <CheckIcon aria-hidden /> : <CopyIcon aria-hidden />}
        </IconButton>
      </div>
      <Button asChild variant="link" className="justify-self-start">
        <a href={docs} target="_blank" rel="noreferrer">
          So aktualisierst du <ExternalLinkIcon aria-hidden />
        </a>
      </Button>
    </>
  );
}
