import { useEffect, useEffectEvent, useRef, useState } from 'react';

const TICK_MS = 100;
const QUICK_CALL_IDLE_CLOSE_MS = 9000;
const FOLLOW_UP_MIN_S = 3;
/**
 * Upper limit for the time that one tick adds. While the page was blocked, messages may have been waiting, so that
 * time doesn't count as quiet.
 */
const LONGEST_TICK_MS = 1000;
/** Number of steps of the visible countdown. */
const STEPS = 50;

export interface QuietEndOptions {
  isBusy: () => boolean;
  hasExchanged: boolean;
  followUpSeconds: number;
  onEnd: () => void;
}

/**
 * Ends the quick call after a quiet time. Returns the remaining share of the time for a follow-up question, or null
 * while something is going on or nothing was asked yet.
 */
export function useQuietEnd({
  isBusy,
  hasExchanged,
  followUpSeconds,
  onEnd,
}: QuietEndOptions): number | null {
  const [left, setLeft] = useState<number | null>(null);
  const quietMs = useRef(0);
  const lastTick = useRef(0);

  /** Updates the countdown, and returns true when the time is up. */
  const tick = useEffectEvent((): boolean => {
    const now = performance.now();
    quietMs.current += Math.min(LONGEST_TICK_MS, now - lastTick.current);
    lastTick.current = now;
    if (isBusy()) {
      quietMs.current = 0;
      setLeft(null);
      return false;
    }
    const span = hasExchanged ? Math.max(FOLLOW_UP_MIN_S, followUpSeconds) * 1000 : QUICK_CALL_IDLE_CLOSE_MS;
    const remaining = 1 - quietMs.current / span;
    setLeft(hasExchanged ? Math.round(remaining * STEPS) / STEPS : null);
    if (remaining <= 0) onEnd();
    return remaining <= 0;
  });

  useEffect(() => {
    quietMs.current = 0;
    lastTick.current = performance.now();
    const timer = setInterval(() => {
      if (tick()) clearInterval(timer);
    }, TICK_MS);
    return () => clearInterval(timer);
  }, []);

  return left;
}
