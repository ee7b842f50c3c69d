/*
 * Polls the health endpoint and keeps the latest result as state, scheduling each request only
 * after the one before has settled.
 */
import { useEffect, useState } from 'react';

export type Daemon = { state: 'asking' } | { state: 'answers'; version: string } | { state: 'silent' };

const AGAIN_AFTER_MS = 2000;

/** Whether the daemon answers, asked again every two seconds while the page is open. */
export function useDaemon(): Daemon {
  const [daemon, setDaemon] = useState<Daemon>({ state: 'asking' });
  useEffect(() => {
    const leaving = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const ask = async () => {
      const answer = await askHealth(leaving.signal);
      // An aborted fetch arrives here as `silent`. Without this return, a new timer would start
      // after the cleanup had already cleared the old one.
      if (leaving.signal.aborted) return;
      setDaemon(answer);
      timer = setTimeout(ask, AGAIN_AFTER_MS);
    };
    void ask();
    return () => {
      leaving.abort();
      clearTimeout(timer);
    };
  }, []);
  return daemon;
}

async function askHealth(signal: AbortSignal): Promise<Daemon> {
  try {
    const response = await fetch('/api/health', { signal });
    // A body that isn't JSON throws here and counts as `silent`, whatever the status.
    const body: { version: string } = await response.json();
    return response.ok ? { state: 'answers', version: body.version } : { state: 'silent' };
  } catch {
    return { state: 'silent' };
  }
}
