import { errorText } from '@norv/shared/errors';
import { useState } from 'react';

export interface Requests<Name extends string> {
  /** Whether this request is still waiting for its answer. */
  isRunning: (name: Name) => boolean;
  /** The error message of the last request. */
  error: string | null;
  /** Runs a request. Resolves to whether it succeeded. Each request clears the last error. */
  run: (name: Name, call: () => Promise<unknown>) => Promise<boolean>;
}

/**
 * The state of a view's requests. Different requests may run at the same time, because stopping must not wait for a
 * slow start.
 */
export function useRequests<Name extends string>(): Requests<Name> {
  const [running, setRunning] = useState<readonly Name[]>([]);
  const [error, setError] = useState<string | null>(null);

  async function run(name: Name, call: () => Promise<unknown>): Promise<boolean> {
    setError(null);
    setRunning((names) => [...names, name]);
    try {
      await call();
      return true;
    } catch (failure) {
      setError(errorText(failure));
      return false;
    } finally {
      setRunning((names) => names.toSpliced(names.indexOf(name), 1));
    }
  }

  return { isRunning: (name) => running.includes(name), error, run };
}
