import type { InstalledApps } from '@norv/shared/api/computers';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';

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
