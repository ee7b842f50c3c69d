import { API_VERSION, type VersionInfo, versionGap } from '@norv/shared/version';
import type { Profile, ProfileRecord } from '../connection/profiles.ts';
import type { Question } from '../platform/index.ts';

import type { Shell } from '../shell.ts';
import type { Updates } from './index.ts';

/**
 * Compares the versions of the app and of the server that is being opened, and tells the person which one needs an
 * update. The connection opens in any case.
 */
export function checkVersion(
  shell: Shell,
  store: Profile,
  updates: Updates,
  profile: ProfileRecord,
  server: VersionInfo,
): void {
  store.update(profile.id, { serverVersion: server.version ?? null });
  const app = { version: shell.platform.app.version, api: API_VERSION };
  const question = versionQuestion(app, server);
  if (!question) return;
  if (versionGap(app, server)?.clientOlder) void updates.autoUpdate(true);
  void shell.ask(question);
}

/** The question for the person; null if the versions are compatible. */
export function versionQuestion(app: VersionInfo, server: VersionInfo): Question | null {
  const gap = versionGap(app, server);
  if (!gap) return null;
  const isApi = gap.kind === 'api';
  const api = ({ api }: VersionInfo) => (isApi ? ` (API ${api})` : '');
  const versions = `Server ${server.version}${api(server)}, App ${app.version}${api(app)}`;
  const next = gap.clientOlder
    ? 'Die App lädt das Update und startet danach neu.'
    : 'Auf dem Server: sudo norvd update';
  return {
    kind: isApi ? 'warning' : 'info',
    message: MESSAGES[gap.kind][gap.clientOlder ? 'app' : 'server'],
    detail: isApi
      ? `${versions}. Bis dahin funktioniert die Verbindung nicht. ${next}`
      : `${versions}. ${next}`,
    buttons: ['OK'],
    defaultButton: 0,
    cancelButton: 0,
  };
}

/** The texts by the kind of difference and by the side that is older. */
const MESSAGES = {
  api: {
    app: 'App aktualisieren — sie passt nicht mehr zu norvd',
    server: 'norvd aktualisieren — der Server passt nicht mehr zur App',
  },
  minor: { app: 'Die App ist älter als der Server', server: 'Server-Update verfügbar' },
};
