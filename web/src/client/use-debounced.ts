import { useEffect, useState } from 'react';

/**
 * Returns a value that follows `value` after it has not changed for `pauseMs`, for example so that a search starts
 * after a pause in typing. Until the first pause it is `initial`.
 */
export function useDebounced<T extends string | null>(value: T, pauseMs: number, initial = value): T {
  const [debounced, setDebounced] = useState(initial);
  useEffect(() => {
    const timer = setTimeout(() => setDebounced(value), pauseMs);
    return () => clearTimeout(timer);
  }, [value, pauseMs]);
  return debounced;
}
