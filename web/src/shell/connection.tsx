import { useEffect, useState } from 'react';
import { NO_ANSWER } from '../client/http.ts';
import { useAppStore } from '../client/store.ts';
import { Spinner } from '../ui/display/spinner.tsx';
import { WifiOffIcon } from '../ui/icons.ts';
import { EmptyState } from '../widgets/page.tsx';

/**
 * Interruptions are shown only after this time. It also covers the moment between the first data and the open socket.
 */
const GRACE_MS = 300;

/** A bar above the screen that says that the connection is lost, so the data may be outdated. */
export function Connection() {
  const lost = useAppStore(({ app, connected }) => app !== null && !connected);
  const [shown, setShown] = useState(false);

  useEffect(() => {
    if (!lost) return setShown(false);
    const timer = setTimeout(() => setShown(true), GRACE_MS);
    return () => clearTimeout(timer);
  }, [lost]);

  return (
    <div role="status" className="flex-none">
      {shown && lost && (
        <p className="flex min-h-8 items-center justify-center gap-2 bg-waiting-ground px-4 py-1.5 text-center text-ui text-waiting">
          <Spinner />
          Verbindung zu norvd unterbrochen — verbinde neu…
        </p>
      )}
    </div>
  );
}

/** Shown instead of every screen while the daemon's state could not be loaded. The event socket's code repeats that. */
export function Unreachable({ error }: { error: string }) {
  return (
    <EmptyState
      icon={<WifiOffIcon aria-hidden />}
      title={`norvd nicht erreichbar${error === NO_ANSWER ? '' : ` (${error})`}. Läuft der Daemon?`}
      text={
        <span role="status" className="inline-flex items-center gap-2">
          <Spinner />
          Ich versuche es weiter.
        </span>
      }
    />
  );
}
