import { useEffect, useState } from 'react';

/** Most requests are answered sooner, and need no words. */
const SLOW_MS = 500;

/** Whether something has been going on for noticeably long, or for this time. */
export function useSlow(isGoingOn: boolean, slowMs = SLOW_MS): boolean {
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    if (!isGoingOn) return;
    const timer = setTimeout(() => setSlow(true), slowMs);
    return () => {
      clearTimeout(timer);
      setSlow(false);
    };
  }, [isGoingOn, slowMs]);
  return isSlow;
}
