import type { InstalledApp } from '@norv/shared/computer-use/settings';
import { useEffect, useState } from 'react';
import { api } from '../../client/api/index.ts';

export interface InstalledApps {
  /** The helper on `device`, the daemon's own Mac, or nobody: then the person types the names. */
  source: 'helper' | 'local' | null;
  device?: string | null;
  apps: readonly InstalledApp[];
}

const NO_APPS: InstalledApps = { source: null, apps: [] };

/** The apps on the person's computer, asked for once when they are first needed. Null until the answer is there. */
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

/** An app's name without regard to case, as lists of apps are compared. */
export function appKey(name: string): string {
  return name.trim().toLowerCase();
}
