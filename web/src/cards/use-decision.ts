import { errorText } from '@norv/shared/errors';
import { useRef, useState } from 'react';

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
  const [busy, setBusy] = useState(false);
  const [choice, setChoice] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const running = useRef<Promise<boolean>>(null);

  async function run(call: () => Promise<unknown>): Promise<boolean> {
    setBusy(true);
    setError(null);
    try {
      await call();
      return true;
    } catch (failure) {
      if (report) report(failure);
      else setError(errorText(failure));
      return false;
    }
  }

  function decide(call: () => Promise<unknown>, chosen?: string): Promise<boolean> {
    if (running.current) return running.current;
    setChoice(chosen ?? null);
    running.current = run(call).finally(() => {
      running.current = null;
      setBusy(false);
      setChoice(null);
    });
    return running.current;
  }

  return { busy, choice, error, decide };
}
