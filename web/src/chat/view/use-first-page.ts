import { useEffect, useState } from 'react';
import { RequestError } from '../../client/http.ts';
import { loadMessages } from '../../client/loading/loaders.ts';

export interface FirstPage {
  /** The first request has ended, successfully or not. */
  ended: boolean;
  loading: boolean;
  /** Why the last request failed. */
  error: string | null;
  retry: () => void;
}

/** Loads the newest messages when a chat is opened. After a lost connection, the page itself reloads them. */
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

  return {
    ended: outcome !== undefined,
    loading: outcome?.attempt !== attempt,
    error: outcome?.error ?? null,
    retry: () => setAttempt(attempt + 1),
  };
}

const UNREACHABLE =
  'norvd antwortet gerade nicht. Sobald es wieder da ist, erscheinen die Nachrichten von selbst.';
