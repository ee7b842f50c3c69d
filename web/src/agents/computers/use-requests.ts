import { errorText } from '@norv/shared/errors';
import { useState } from 'react';

export interface Requests<Name extends string> {
  /** Whether this request is still waiting for its answer. */
  isRunning: (name: Name) => boolean;
  /** Why the last request failed, in the daemon's words. */
  error: string | null;
  /** Resolves to whether the call worked. Each request clears the last error. */
  run: (name: Name, call: () => Promise<unknown>) => Promise<boolean>;
}

/** The requests of one view. Different ones may overlap: stopping must not wait for a slow start. */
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
