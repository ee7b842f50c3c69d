import type { InstalledApp } from '@norv/shared/computer-use/settings';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';

export interface InstalledApps {
  /**
   * Where the list comes from: the helper on `device`, or the daemon's own Mac. With null there is no list, and the
   * person types the names.
   */
  source: 'helper' | 'local' | null;
  device?: string | null;
  apps: readonly InstalledApp[];
}

const NO_APPS: InstalledApps = { source: null, apps: [] };

/** Loads the apps on the person's computer when `needed` is first true. Null until they have loaded. */
export function useInstalledApps(needed: boolean): InstalledApps | null {
  const [installed, setInstalled] = useState<InstalledApps | null>(null);
  const missing = needed && installed === null;
  useEffect(() => {
    if (!missing) return;
    let current = true;
    api
      .computerUseApps()
      .catch(() => NO_APPS)
      .then((answer) => current && setInstalled(answer));
    return () => {
      current = false;
    };
  }, [missing]);
  return installed;
}

/** Normalises an app's name for comparisons, which ignore upper and lower case. */
export function appKey(name: string): string {
  return name.trim().toLowerCase();
}
