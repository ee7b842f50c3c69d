import { useCallback, useEffect, useRef } from 'react';
import { quickCallBridge } from '../../call/quick/settings.ts';

/**
 * Prevents the quick call from reacting while the person says the wake word in the settings. Returns a function that
 * pauses listening and returns another one that resumes it. Pauses may overlap; `onRelease` is called when the last
 * one ends.
 */
export function useListeningHold(onRelease: () => void): () => () => void {
  const count = useRef(0);

  useEffect(() => () => quickCallBridge().holdListening?.('settings', false), []);

  return useCallback(() => {
    count.current++;
    if (count.current === 1) quickCallBridge().holdListening?.('settings', true);
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      count.current--;
      if (count.current > 0) return;
      quickCallBridge().holdListening?.('settings', false);
      onRelease();
    };
  }, [onRelease]);
}
