import { errorText } from '@norv/shared/errors';
import { createContext, use, useRef, useState } from 'react';
import { NO_ANSWER } from '../client/http.ts';
import { useActions } from '../widgets/forms/use-actions.ts';

/** The status of the card that surrounds a `useDecision`. */
export const CardStatus = createContext<string | null>(null);

export interface Decision {
  /** A request is running. */
  busy: boolean;
  /** The option that the running request belongs to, for cards with several buttons. */
  choice: string | null;
  /**
   * The error message of the last request. A missing answer is no error any more once the card has changed: the request
   * arrived after all, or somebody else has decided.
   */
  error: string | null;
  /**
   * Runs a request. While another one is running, returns that one's promise instead. Resolves to whether the request
   * succeeded. The card itself changes through the daemon's event.
   */
  decide: (call: () => Promise<unknown>, choice?: string) => Promise<boolean>;
}

/**
 * The requests of a card's buttons, one at a time. Errors are returned as `error`, or passed to `report` when it is
 * given.
 */
export function useDecision(report?: (error: unknown) => void): Decision {
  const status = use(CardStatus);
  const [failure, setFailure] = useState<{ text: string; status: string | null } | null>(null);
  const actions = useActions(report ?? ((error) => setFailure({ text: errorText(error), status })));
  const isOutdated = failure?.text === NO_ANSWER && failure.status !== status;
  const running = useRef<Promise<boolean>>(null);

  function decide(call: () => Promise<unknown>, choice = ''): Promise<boolean> {
    if (running.current) return running.current;
    setFailure(null);
    running.current = actions.run(choice, call).finally(() => {
      running.current = null;
    });
    return running.current;
  }

  return {
    busy: actions.isBusy,
    choice: actions.running || null,
    error: isOutdated ? null : (failure?.text ?? null),
    decide,
  };
}
