import type { QuickCallBridge, QuickCallSettings } from '@norv/shared/installation/desktop-bridge';
import { useCallback, useEffect, useState } from 'react';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { keepEqual } from '../../client/loading/keep-equal.ts';
import { isMacPlatform } from '../../ui/keys.ts';

/** The quick-call settings that the panel uses. */
export type PanelSettings = Pick<
  QuickCallSettings,
  'shortcut' | 'agent' | 'corner' | 'followUpSeconds' | 'lastAgentId' | 'wakeword' | 'listenPaused'
>;

/** The settings that apply until the desktop app has sent its own. */
const QUICK_CALL_DEFAULTS: PanelSettings = {
  shortcut: isMacPlatform() ? 'Alt+Space' : 'Control+Alt+Space',
  agent: 'last',
  corner: 'right',
  followUpSeconds: 8,
  lastAgentId: null,
  wakeword: { enabled: false, sensitivity: 'normal', templates: [], pauseOnBattery: true },
  listenPaused: null,
};

/** The desktop app's functions for quick calls. All are missing in a browser, and some in an older desktop app. */
export function quickCallBridge(): Partial<QuickCallBridge> {
  return desktopBridge()?.quickCall ?? {};
}

export interface PanelSettingsState {
  settings: PanelSettings;
  /** Requests the current settings from the desktop app. */
  refresh: () => Promise<PanelSettings>;
  rememberAgent: (agentId: string) => void;
}

/** The current settings of the quick call. A value that didn't change keeps its object identity. */
export function usePanelSettings(): PanelSettingsState {
  const [settings, setSettings] = useState(QUICK_CALL_DEFAULTS);
  const take = useCallback((next: PanelSettings) => setSettings((before) => keepEqual(before, next)), []);

  async function refresh(): Promise<PanelSettings> {
    const next = await quickCallBridge()
      .settings?.()
      .catch(() => null);
    if (next) take(next);
    return next ?? settings;
  }

  useEffect(() => {
    const bridge = quickCallBridge();
    bridge.settings?.().then(
      (next) => next && take(next),
      () => {},
    );
    return bridge.onState?.(take);
  }, [take]);

  function rememberAgent(agentId: string): void {
    setSettings((before) => ({ ...before, lastAgentId: agentId }));
    quickCallBridge().rememberAgent?.(agentId);
  }

  return { settings, refresh, rememberAgent };
}
