import { useEffect } from 'react';
import { closeSettings, lockSettings } from '../../shell/settings-page.ts';

/**
 * Keeps the settings open during a reset or move, until the person has read the result. The returned function
 * releases and closes them.
 */
export function useLockedSettings(isLocked: boolean): () => void {
  useEffect(() => {
    if (!isLocked) return;
    lockSettings(true);
    return () => lockSettings(false);
  }, [isLocked]);
  return () => {
    lockSettings(false);
    closeSettings();
  };
}
