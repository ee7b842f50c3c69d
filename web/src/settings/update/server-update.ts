import { UPDATE_GUIDE_URL } from '@norv/shared/installation/publisher';
import type { UpdateInfo } from '@norv/shared/records/state';
import { compareVersions } from '@norv/shared/version';

export interface ServerUpdate {
  version: string;
  /** The command to run on the server. */
  command: string;
  docs: string;
}

/** The version to which the server can be updated, or null if it is up to date. */
export function serverUpdateVersion(info: Partial<UpdateInfo> | null | undefined): string | null {
  if (!info) return null;
  const { latest, current, available } = info;
  if (latest && current) return compareVersions(latest, current) > 0 ? latest : null;
  return available ?? null;
}

/** The available update of the daemon. One that is updated together with the desktop app reports none. */
export function serverUpdate(info: Partial<UpdateInfo> | null | undefined): ServerUpdate | null {
  const version = serverUpdateVersion(info);
  if (!version) return null;
  return {
    version,
    command: info?.command || 'sudo norvd update',
    docs: info?.docs || UPDATE_GUIDE_URL,
  };
}
