import { errorText } from '@norv/shared/errors';
import { createContext, use, useRef, useState } from 'react';
import { NO_ANSWER } from '../client/http.ts';
import { reconsider, useWish, WishError } from '../client/wishes/index.ts';

/** The card that surrounds a `useDecision`: the key of people's wishes about it, and its status. */
export const CardContext = createContext<{ about: string; status: string | null }>({
  about: '',
  status: null,
});

export interface Decision {
  /** A request is running, and nobody can change their mind at the moment. */
  busy: boolean;
  /** The option that the running request belongs to, for cards with several buttons. */
  choice: string | null;
  /**
   * The error message of the last request. That of a decision stands on the card already (`WishNote`). A missing answer is
   * no error any more once the card has changed: the request arrived after all, or somebody else has decided.
   */
  error: string | null;
  /**
   * Runs a request. While the same choice is running, returns its promise instead. Another decision takes the place of one
   * that hasn't arrived yet. Resolves to whether the request succeeded. The card itself changes
   * through the daemon's event.
   */
  decide: (call: () => Promise<unknown>, choice?: string) => Promise<boolean>;
  /** Whether a decision is on its way that can still take effect. Then it is too late for `reconsider`. */
  isUnderWay: boolean;
  /**
   * Takes back a decision that still waits for the connection. Call before each change of the proposal or of the reason
   * for a rejection, because the earlier decision could arrive meanwhile. Returns false if it is too late: then leave
   * everything as it is.
   */
  reconsider: () => boolean;
}

/** The requests of a card's buttons. Errors are returned as `error`, or passed to `report` when it is given. */
export function useDecision(report?: (error: unknown) => void): Decision {
  const { about, status } = use(CardContext);
  const wish = useWish(about);
  const isWaiting = wish?.state === 'waiting';
  const [failure, setFailure] = useState<{ text: string; status: string | null } | null>(null);
  const [choice, setChoice] = useState<string | null>(null);
  const running = useRef<{ choice: string; end: Promise<boolean> }>(null);
  const isOutdated = failure?.text === NO_ANSWER && failure.status !== status;

  function decide(call: () => Promise<unknown>, chosen = ''): Promise<boolean> {
    if (running.current?.choice === chosen && !isWaiting) return running.current.end;
    setFailure(null);
    setChoice(chosen);
    const end = call().then(
      () => true,
      (error: unknown) => {
        if (error instanceof WishError) return false;
        if (report) report(error);
        else setFailure({ text: errorText(error), status });
        return false;
      },
    );
    const own = { choice: chosen, end };
    running.current = own;
    void end.then(() => {
      if (running.current !== own) return;
      running.current = null;
      setChoice(null);
    });
    return end;
  }

  return {
    busy: choice !== null && !isWaiting,
    choice: isWaiting ? null : choice || null,
    error: isOutdated ? null : (failure?.text ?? null),
    decide,
    isUnderWay: wish?.isUnderWay === true,
    reconsider: () => reconsider(about),
  };
}
