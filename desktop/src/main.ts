/**
 * Starts the desktop app. This file lists the steps.
 *
 * Keep in mind:
 * - `opener.ts` opens connections: the latest opening aborts all earlier ones.
 * - Add a handler with `shell.channels.handle(…)`. The guard in `channels/table.ts` has run by then, but the arguments
 *   still come from a page.
 * - `Platform` only translates, because Electron can't run in the tests: keep every decision outside it.
 *   `test/desktop/platform.ts` plays it with Chromium and runs the real main process; `newComputer()` gives a test a
 *   computer with the app.
 * - Nothing below `desktop/src` may import the database, or the build fails.
 */

import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { MacChildren } from './children/index.ts';
import { LocalNorvd } from './children/local-norvd.ts';
import { readClaudeDesktopConfig } from './connection/claude-config.ts';
import { Invitations } from './connection/invitations.ts';
import { Profile, sealedBy } from './connection/profiles.ts';
import { migrateUserData } from './connection/user-data.ts';
import { DataActions } from './data-actions/index.ts';
import { applicationMenu } from './menu.ts';
import { Opener } from './opener.ts';
import type { Platform } from './platform/index.ts';
import { QuickCallPanel } from './quick-call/index.ts';
import { Shell } from './shell.ts';
import { StartPage } from './start/handlers.ts';
import { Updates } from './updates/index.ts';
import { resolvePendingImport } from './updates/pending-import.ts';
import { checkVersion } from './updates/version-check.ts';
import { waitForNorv } from './wait-for-window.ts';
import { handleKeyCapture } from './window/key-capture.ts';
import { buildMainWindow } from './window/main-window.ts';
import { PageRules } from './window/page-rules.ts';

/** Runs the desktop app: it shows the interface of one daemon, or the start page while there is no connection. */
export async function startDesktop(platform: Platform, env: NodeJS.ProcessEnv): Promise<void> {
  const { app } = platform;
  const shell = new Shell(platform, env);
  const { settings } = shell;

  app.setName(settings.appName);
  // Development builds have their own connections and lock.
  if (settings.isDevelopment) app.setUserDataDir(join(app.appDataDir, settings.appName));
  if (!app.lockInstance()) return app.quit();
  // Only the installed app registers for pairing links.
  if (app.packaged) app.registerScheme('norv');

  let store: Profile | undefined;
  const profiles = () => {
    store ??= new Profile(join(app.userDataDir(), 'connections.json'), sealedBy(platform.keyStore));
    return store;
  };
  const daemon = new LocalNorvd({
    rootDir: app.rootDir,
    dataDir: settings.dataDir,
    port: settings.port,
    platform: platform.name,
    environment: settings.daemonEnvironment,
    isQuitting: () => shell.isQuitting,
    showError: (title, text) => platform.dialogs.showError(title, text),
  });
  const children = new MacChildren(shell, env);
  shell.isLocalActive = () => store?.active()?.kind === 'local';

  const rules = new PageRules(shell);
  const updates = new Updates(shell);
  const opener: Opener = new Opener(shell, {
    profiles,
    daemon,
    children,
    buildWindow: () => buildMainWindow(shell, rules),
    buildMenu: () => platform.setMenu(applicationMenu(shell, opener, profiles())),
    resolvePendingImport: (profile) => resolvePendingImport(shell, profiles(), profile),
    checkVersion: (profile, info) => checkVersion(shell, profiles(), updates, profile, info),
  });
  const startPage = new StartPage(shell, opener, profiles, daemon);
  const invitations = new Invitations(shell, { opener, startPage, profiles });
  shell.channels.handle('norv:claude-mcp-available', () => true);
  shell.channels.handle('norv:claude-mcp-config', () =>
    readClaudeDesktopConfig({ home: homedir(), pathEnv: process.env.PATH }),
  );
  handleKeyCapture(shell);
  new DataActions(shell, { opener, profiles, daemon });

  app.onQuit(() => {
    shell.isQuitting = true;
    shell.quickCall?.stop();
    shell.quickCall?.destroy();
    opener.stop();
    invitations.stopPhone();
    children.stopHelper();
    children.stopNode();
    daemon.stopNorvd();
  });
  app.onAllWindowsClosed(() => {
    if (platform.name !== 'darwin' || settings.developmentUrl) app.quit();
  });

  await app.ready();
  renameUserData(shell);
  daemon.fixPath();
  updates.watch();
  const icon = shell.file('icon.png');
  if (platform.name === 'darwin' && existsSync(icon)) app.setDockIcon(icon);
  platform.setMenu(applicationMenu(shell, opener, null));
  rules.guardSession(children.uiSecret);
  children.startHelper();
  shell.quickCall = new QuickCallPanel(shell, {
    connectionId: () => (settings.developmentUrl ? 'dev' : (profiles().active()?.id ?? 'none')),
    openMain: () => {
      const hasWindow = shell.mainPage() !== null;
      const window = opener.window();
      if (!hasWindow) void opener.openNorv();
      return waitForNorv(shell, window);
    },
  });
  // A Mac also sends this event while the app starts, when no window can be created and no connection may be read
  // yet. So add the listener only now.
  app.onActivate(() => {
    if (!shell.mainPage()) void opener.openNorv();
  });
  await invitations.acceptStartLink();
  await opener.openNorv();
}

/** Converts the files of earlier versions. Call this before anything reads the connections or settings. */
function renameUserData({ platform, settings }: Shell): void {
  const { dataDir, stashDir } = settings;
  const changes = migrateUserData({ userData: platform.app.userDataDir(), dataDir, stashDir });
  for (const change of changes) console.log(`[norv-app] Migration: ${change}`);
}
