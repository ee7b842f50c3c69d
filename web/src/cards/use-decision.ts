import { errorText } from '@norv/shared/errors';
import { useRef, useState } from 'react';
import { useActions } from '../widgets/forms/use-actions.ts';

export interface Decision {
  /** A request is running. */
  busy: boolean;
  /** The option that the running request belongs to, for cards with several buttons. */
  choice: string | null;
  /** The error message of the last request. */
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
  const [error, setError] = useState<string | null>(null);
  const actions = useActions(report ?? ((failure) => setError(errorText(failure))));
  const running = useRef<Promise<boolean>>(null);

  function decide(call: () => Promise<unknown>, choice = ''): Promise<boolean> {
    if (running.current) return running.current;
    setError(null);
    running.current = actions.run(choice, call).finally(() => {
      running.current = null;
    });
    return running.current;
  }

  return { busy: actions.isBusy, choice: actions.running || null, error, decide };
}
