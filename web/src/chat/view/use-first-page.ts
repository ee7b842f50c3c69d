import { useEffect, useState } from 'react';
import { RequestError } from '../../client/http.ts';
import { loadMessages } from '../../client/loading/loaders.ts';
import { usePoll } from '../../client/loading/polling.ts';

export interface FirstPage {
  /** The first request has ended, successfully or not. */
  ended: boolean;
  loading: boolean;
  /** Why the last request failed. */
  error: string | null;
  retry: () => void;
}

const RETRY_MS = 5000;

/**
 * Loads the newest messages when a chat is opened, and tries again while the daemon doesn't answer. The event socket can
 * survive a line that stood still, and then no reconnect loads them.
 */
export function useFirstPage(chatId: string): FirstPage {
  const [attempt, setAttempt] = useState(0);
  const [outcome, setOutcome] = useState<{ attempt: number; error: string | null }>();

  useEffect(() => {
    let isCancelled = false;
    const end = (error: string | null) => {
      if (!isCancelled) setOutcome({ attempt, error });
    };
    loadMessages(chatId).then(
      () => end(null),
      (error: unknown) => end(error instanceof RequestError ? error.message : UNREACHABLE),
    );
    return () => {
      isCancelled = true;
    };
  }, [chatId, attempt]);

  const loading = outcome?.attempt !== attempt;
  const retry = () => setAttempt(attempt + 1);
  usePoll(async () => loading || retry(), { everyMs: RETRY_MS, isActive: outcome?.error === UNREACHABLE });

  return { ended: outcome !== undefined, loading, error: outcome?.error ?? null, retry };
}

const UNREACHABLE =
  'norvd antwortet gerade nicht. Sobald es wieder da ist, erscheinen die Nachrichten von selbst.';
