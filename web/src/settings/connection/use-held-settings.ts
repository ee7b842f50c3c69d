import { useEffect } from 'react';
import { closeSettings, holdSettings } from '../../shell/settings-page.ts';

/**
 * Keeps the settings open during a reset or move, until the person has read the result. The returned function
 * releases and closes them.
 */
export function useHeldSettings(isHeld: boolean): () => void {
  useEffect(() => {
    if (!isHeld) return;
    holdSettings(true);
    return () => holdSettings(false);
  }, [isHeld]);
  return () => {
    holdSettings(false);
    closeSettings();
  };
}
