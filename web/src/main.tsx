import './styles.css';
import { useCallback, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { preloadChats } from './chat/list/chats-screen.tsx';
import { aborted } from './client/aborted.ts';
import { onServerEvent } from './client/events/dispatch.ts';
import { fetchOnce } from './client/loading/early-answers.ts';
import { allLoaded } from './client/loading/pending-requests.ts';
import { currentRoute } from './client/router.ts';
import { startClient } from './client/start.ts';
import { onUnseenFailure } from './client/wishes/index.ts';
import { AppRoot } from './shell/app-root.tsx';
import { showFailedWish } from './shell/failed-wish.ts';
import { lazyView, loadWithRetry, preloadViews } from './shell/lazy-view.tsx';
import { Loading } from './shell/loading.tsx';
import { showPairingRequest } from './shell/pairing-request.ts';
import { showPushNotice } from './shell/push-notice.ts';
import { showRemovalNotice } from './shell/removal-notice.ts';
import { OverlayBoundary } from './shell/view-boundary.tsx';
import { followKeyboard } from './shell/visible-height.ts';
import { applyTheme } from './ui/theme/theme.ts';
import { applyAppearance } from './widgets/appearance.ts';

const ANSWER_TIMEOUT_MS = 5000;

const Toaster = lazyView(async () => (await import('./ui/layers/toaster.tsx')).Toaster);

applyAppearance();
applyTheme();
followKeyboard();
const element = document.getElementById('root');
if (!element) throw new Error('The page has no element #root');
void start(createRoot(element));

async function start(root: Root): Promise<void> {
  if (location.pathname.startsWith('/computer/')) {
    // The daemon answers these addresses itself, so something in front of it has kept this one.
    root.render(
      <Whole>
        <p className="m-auto max-w-sm p-6 text-center text-ui text-text-2">
          Live-Bildschirm nicht erreichbar — /computer wird nicht an norvd weitergeleitet.
        </p>
      </Whole>,
    );
    return;
  }
  root.render(
    <Whole>
      <Loading />
    </Whole>,
  );
  if (!isPanel()) preloadChats();
  if (await mustPair()) {
    const { PairingScreen } = await loadWithRetry(() => import('./shell/pairing/pairing-screen.tsx'));
    root.render(<PairingScreen />);
    return;
  }
  onServerEvent(showPairingRequest);
  onServerEvent(showPushNotice);
  onServerEvent(showRemovalNotice);
  onUnseenFailure(showFailedWish);
  startClient();
  root.render(<Application />);
}

/** The desktop app's panel shows nothing but quick calls. */
function isPanel(): boolean {
  return currentRoute().section === 'quick-call';
}

/** Loads the parts that the first screen doesn't need after that screen is complete. */
function Application() {
  const [complete, setComplete] = useState(false);
  const loadMore = useCallback(async () => {
    await allLoaded();
    setComplete(true);
    if (!isPanel()) preloadViews();
  }, []);
  return (
    <>
      <AppRoot onDrawn={loadMore} />
      <OverlayBoundary>{complete && <Toaster />}</OverlayBoundary>
    </>
  );
}

/**
 * Whether the daemon refuses this browser. Without an answer the application starts all the same, and says there that the
 * daemon is missing. Not through the client, which loads the page again on a refusal: that would never end.
 */
async function mustPair(): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(ANSWER_TIMEOUT_MS);
    const response = await Promise.race([fetchOnce('/api/devices/me', { signal }), aborted(signal)]);
    // An answer that nobody reads is broken off by the signal, and stands among the failed requests.
    await response.text();
    return response.status === 401;
  } catch {
    return false;
  }
}

function Whole({ children }: { children: React.ReactNode }) {
  return <main className="flex min-h-dvh flex-col">{children}</main>;
}
