import type { ProfileKind } from '@norv/shared/desktop-bridge';
import { UPDATE_GUIDE_URL } from '@norv/shared/makers';
import type { UpdateInfo } from '@norv/shared/records/state';
import { compareVersions } from '@norv/shared/version';

export interface ServerUpdate {
  version: string;
  /** What to type on the server. */
  command: string;
  docs: string;
}

/** The newer version that a server could be updated to; null when it has the newest. */
export function serverUpdateVersion(info: Partial<UpdateInfo> | null | undefined): string | null {
  if (!info) return null;
  const { latest, current, available } = info;
  if (latest && current) return compareVersions(latest, current) > 0 ? latest : null;
  return available ?? null;
}

/**
 * The update that the person would install on their server. `kind` is the desktop app's connection: its local daemon is
 * updated with the app, and while the kind is not known yet, nothing is offered.
 */
export function serverUpdate(
  info: Partial<UpdateInfo> | null | undefined,
  kind: ProfileKind | null | undefined,
): ServerUpdate | null {
  const version = serverUpdateVersion(info);
  if (!version || kind === undefined || kind === 'local') return null;
  return {
    version,
    command: info?.command || 'sudo norvd update',
    docs: info?.docs || UPDATE_GUIDE_URL,
  };
}
