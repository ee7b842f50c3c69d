import { errorText } from '@norv/shared/errors';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useAppStore } from '../store.ts';

export interface Loaded<T> {
  /** The newest answer for the current key. It stays during a reload and after a failed one. */
  data: T | undefined;
  /** The error of the last request, or null if it succeeded. */
  error: string | null;
  isLoading: boolean;
  /** Loads again, for a button such as "Noch einmal". */
  reload(): void;
  /** Sets newer data, for example the answer of a change. Answers to earlier requests are then ignored. */
  replace(data: T): void;
}

interface Answer<T> {
  key: string | null;
  data?: T;
  error: string | null;
  isLoading: boolean;
}

/**
 * Loads data that only one screen needs. `key` identifies the request, for example by folder and search text: a new key
 * discards the old data at once, and null loads nothing. The request is repeated when `version` changes, such as
 * `memoryVersion` of the store, and after each reconnect.
 */
export function useLoaded<T>(key: string | null, request: () => Promise<T>, version: unknown = 0): Loaded<T> {
  const reconnects = useAppStore((state) => state.reconnects);
  const [attempt, setAttempt] = useState(0);
  const [answer, setAnswer] = useState<Answer<T>>({ key: null, error: null, isLoading: false });
  /** The current key, and the numbers of the newest request and of the newest request that was applied. */
  const order = useRef<{ key: string | null; begun: number; applied: number }>({ key, begun: 0, applied: 0 });
  const ask = useEffectEvent(request);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another version, reconnect or attempt asks the same again
  useEffect(() => {
    const now = order.current;
    now.key = key;
    now.begun += 1;
    if (key === null) return;
    const number = now.begun;
    const settle = (change: Pick<Answer<T>, 'data' | 'error'>) => {
      // The answer of an earlier request may be shown until a later one arrives, but must never replace it.
      if (now.key !== key || number < now.applied) return;
      now.applied = number;
      setAnswer((old) => ({ ...(old.key === key && old), ...change, key, isLoading: number < now.begun }));
    };
    setAnswer((old) =>
      old.key === key ? { ...old, isLoading: true } : { key, error: null, isLoading: true },
    );
    ask().then(
      (data) => settle({ data, error: null }),
      (error) => settle({ error: errorText(error) }),
    );
  }, [key, version, reconnects, attempt]);

  const isCurrent = key !== null && answer.key === key;
  return {
    data: isCurrent ? answer.data : undefined,
    error: isCurrent ? answer.error : null,
    isLoading: key !== null && (!isCurrent || answer.isLoading),
    reload: () => setAttempt((number) => number + 1),
    replace(data) {
      order.current.applied = order.current.begun + 1;
      order.current.begun += 1;
      setAnswer({ key, data, error: null, isLoading: false });
    },
  };
}
