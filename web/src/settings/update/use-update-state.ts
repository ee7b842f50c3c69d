import type { AppUpdateState } from '@norv/shared/installation/desktop-bridge';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';
import { desktopBridge } from '../../client/desktop-bridge.ts';
import { useLoaded } from '../../client/loading/use-loaded.ts';
import { useToday } from '../../client/use-today.ts';
import { type ServerUpdate, serverUpdate } from './server-update.ts';

export interface UpdateState {
  /** The update of the desktop app, or null if there is none. */
  app: AppUpdateState | null;
  server: ServerUpdate | null;
  /** Downloads the app's update again. */
  retry(): void;
}

/** The available updates. After an error there are none. */
export function useUpdateState(): UpdateState {
  const [app, setApp] = useState<AppUpdateState | null>(null);
  // The page stays open for weeks, and the daemon restarts with each update.
  const { data: info } = useLoaded('update', api.update, useToday());

  useEffect(() => {
    const bridge = desktopBridge();
    bridge?.updateStatus?.().then(setApp, () => {});
    return bridge?.onUpdate?.(setApp);
  }, []);

  return {
    app: app && app.state !== 'none' ? app : null,
    server: serverUpdate(info),
    retry: () =>
      void desktopBridge()
        ?.updateStatus?.({ retry: true })
        .then(setApp, () => {}),
  };
}
