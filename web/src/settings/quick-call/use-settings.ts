import type { QuickCallChanges, QuickCallSettings } from '@norv/shared/installation/desktop-bridge';
import { useCallback, useEffect, useState } from 'react';
import { quickCallBridge } from '../../call/quick/settings.ts';
import { bridgeErrorText } from '../../client/desktop.ts';
import { toast } from '../../ui/layers/toast.tsx';

export interface QuickCallSettingsState {
  /** Null until the desktop app has answered. */
  settings: QuickCallSettings | null;
  /** Changes settings. Resolves to the new settings, or to null after an error, which is shown as a notice. */
  update: (changes: QuickCallChanges) => Promise<QuickCallSettings | null>;
  reload: () => void;
}

/** The quick call's settings, which are stored by the desktop app. */
export function useQuickCallSettings(): QuickCallSettingsState {
  const [settings, setSettings] = useState<QuickCallSettings | null>(null);

  const reload = useCallback(() => {
    quickCallBridge()
      .settings?.()
      .then(
        (answer) => answer && setSettings(answer),
        () => {},
      );
  }, []);
  useEffect(reload, [reload]);

  async function update(changes: QuickCallChanges): Promise<QuickCallSettings | null> {
    try {
      const answer = (await quickCallBridge().updateSettings?.(changes)) ?? null;
      if (answer) setSettings(answer);
      if (answer?.error) toast.error(answer.error);
      return answer;
    } catch (error) {
      toast.error(bridgeErrorText(error));
      return null;
    }
  }

  return { settings, update, reload };
}
