import type { UpdateInfo } from '@norv/shared/records/state';
import { VERSION } from '@norv/shared/version';
import { isServer } from '#base/mode.ts';

/** What the server asks of updates. */
export interface InstallationServices {
  /** Never fails. */
  updateInfo(dataDir: string): Promise<UpdateInfo>;
}

export const noInstallation = (): InstallationServices => ({
  updateInfo: async () => ({
    available: null,
    channel: null,
    checked: null,
    current: VERSION,
    latest: null,
    command: isServer() ? 'sudo norvd update' : 'norvd update',
    docs: '',
  }),
});

/** Takes over settings that still have the names of older versions, in memory; returns what it changed. */
export function migrateProcessEnv(_env: NodeJS.ProcessEnv, _log: (line: string) => void): string[] {
  return [];
}
