import { useEffect, useState } from 'react';

/** Most requests are answered sooner, and need no words. */
const SLOW_MS = 500;

/** Whether something has been going on for noticeably long. */
export function useSlow(isGoingOn: boolean): boolean {
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    if (!isGoingOn) return;
    const timer = setTimeout(() => setSlow(true), SLOW_MS);
    return () => {
      clearTimeout(timer);
      setSlow(false);
    };
  }, [isGoingOn]);
  return isSlow;
}
