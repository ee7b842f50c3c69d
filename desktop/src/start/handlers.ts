import { DOCS_URL } from '@norv/shared/installation/publisher';
import { push } from '../channels/index.ts';
import type { LocalNorvd } from '../children/local-norvd.ts';
import type { Profile, ProfileRecord } from '../connection/profiles.ts';
import { type Opener, WINDOWS_INSTALL } from '../opener.ts';
import type { Page } from '../platform/index.ts';
import { profileKind } from '../services.ts';
import type { Shell } from '../shell.ts';

/** Handles the channels of the start page, and the interface's request to return to it. */
export class StartPage {
  readonly #opener: Opener;
  /** The connection that was made on the page, and that its last step opens. */
  #done: ProfileRecord | null = null;

  constructor(shell: Shell, opener: Opener, profiles: () => Profile, daemon: LocalNorvd) {
    this.#opener = opener;
    const { channels, platform, settings } = shell;
    const isWindows = platform.name === 'win32';
    const guide = `${DOCS_URL}/getting-started/${isWindows ? 'windows' : 'server'}`;

    channels.handle('norv:start-info', () => ({
      platform: platform.name,
      invitation: opener.pendingInvitation,
      hasProfiles: hasProfiles(profiles),
    }));
    channels.handle('norv:start-guide', () => platform.system.openOutside(guide));
    channels.handle('norv:start-local', async (sender) => {
      if (isWindows && !(await daemon.responds(`${settings.localUrl}/api/health`))) {
        platform.system.openOutside(guide);
        throw new Error(`Auf diesem PC läuft Norvd noch nicht. In PowerShell einrichten: ${WINDOWS_INSTALL}`);
      }
      const store = profiles();
      const existing = store.list().find(({ kind }) => kind === 'local');
      if (existing) store.activate(existing.id);
      const profile = existing ?? opener.createLocalProfile();
      opener.buildMenu();
      this.startDone(sender.page, profile);
    });
    channels.handle('norv:start-open', async () => {
      const done = this.#done;
      this.#done = null;
      // Don't wait for the opening, because the window shows its own progress.
      void (done ? opener.openProfile(done) : opener.openActive());
    });
    channels.handle('norv:connection-switch', () => void opener.showStart());
    channels.handle('norv:profile-kind', () => {
      const active = settings.developmentUrl ? null : profiles().active();
      return active ? profileKind(active) : null;
    });
    channels.handle('norv:migration-open', (_sender, id) => {
      const profile = profiles()
        .list()
        .find((one) => one.id === id && one.kind === 'server');
      if (!profile) throw new Error('Server-Verbindung nicht gefunden — bitte neu koppeln.');
      void opener.activate(profile);
    });
  }

  /** Call when a connection was made on the start page. The page shows that, and opens it on a click. */
  startDone(page: Page, profile: ProfileRecord): void {
    if (page.isDestroyed()) {
      void this.#opener.openProfile(profile);
      return;
    }
    this.#done = profile;
    push(page, 'norv:start-done', { name: profile.name, kind: profile.kind });
  }
}

/** Whether there are connections. False if they can't be read, so that the page begins with its first step. */
function hasProfiles(profiles: () => Profile): boolean {
  try {
    return profiles().list().length > 0;
  } catch {
    return false;
  }
}
