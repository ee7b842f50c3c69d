import { useCallback, useEffect, useRef } from 'react';
import { quickCallBridge } from '../../call/quick/settings.ts';

/**
 * Keeps the quick call from reacting to the wake word while the person says it in the settings. Answers a function that
 * begins a hold and returns its end. `onRelease` is called after the last one.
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
