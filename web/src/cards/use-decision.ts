import { errorText } from '@norv/shared/errors';
import { useRef, useState } from 'react';

export interface Decision {
  /** A call is on its way. */
  busy: boolean;
  /** What the person chose with it, where a card has several choices. */
  choice: string | null;
  /** Why the last call failed, in the daemon's words. */
  error: string | null;
  /**
   * Makes a call, unless one is running: then it waits for that one. Resolves to whether the call went through; the card
   * itself changes by its event.
   */
  decide: (call: () => Promise<unknown>, choice?: string) => Promise<boolean>;
}

/** The calls of a card. Its errors stand on the card, or go to `report` where they are shown elsewhere. */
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
