import { useEffect } from 'react';
import { closeSettings, holdSettings } from '../../shell/settings-page.ts';

/**
 * Keeps the settings open while a data action runs, and until the person has read its result. The returned function
 * ends that and closes them.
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
