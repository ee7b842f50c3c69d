import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { inject, onTestFinished } from 'vitest';
import { reservePort } from '../../tools/port.mjs';
import { isolatedEnv } from '../daemon/environment.ts';
import { type PlayedApp, type PlayedOptions, startApp } from './platform.ts';

export interface Computer {
  /** The address of its own daemon, which the app starts when it needs one. */
  url: string;
  home: string;
  /** Starts the app. Its connections are those that earlier apps on this computer have made. */
  openApp(options?: Partial<PlayedOptions>): Promise<PlayedApp>;
}

/** A computer on which the desktop app was just installed. The app brings the daemon along, as a release does. */
export async function newComputer(): Promise<Computer> {
  const home = mkdtempSync(join(tmpdir(), 'norv-computer-'));
  // Use the paths of a Mac's app bundle, in which other parts lie beside the release.
  const rootDir = join(home, 'Norv.app/Contents/Resources/norvd');
  for (const folder of ['runtime', 'server', 'web']) mkdirSync(join(rootDir, folder), { recursive: true });
  symlinkSync(process.execPath, join(rootDir, 'runtime/node'));
  symlinkSync(dirname(process.env.TEST_DAEMON ?? ''), join(rootDir, 'server/dist'));
  symlinkSync(join(inject('installation'), 'web/dist'), join(rootDir, 'web/dist'));
  const claim = await reservePort();
  const own = process.env;
  const { HOME } = own;
  // Set HOME in the real environment of the process, because Node asks the system for the home folder.
  own.HOME = home;
  if (homedir() !== home) throw new Error('The app would use the home folder of whoever runs the tests.');
  // The daemon inherits the app's environment, which here must not be that of whoever runs the tests.
  process.env = {
    ...isolatedEnv(home),
    NORV_ROOT: inject('installation'),
    NORV_RUNTIME: 'mock',
    NORV_COMPUTER: 'off',
    NORV_DOCKER_BIN: '/nonexistent/docker',
    NORV_NOSTR: 'off',
    NORV_PUSH: 'off',
    NORV_PORT: String(claim.port),
    NORV_DATA_DIR: join(home, '.norv'),
    // Needed for daemons that a test starts beside the app.
    TEST_DAEMON: own.TEST_DAEMON,
  };
  const apps: PlayedApp[] = [];
  onTestFinished(async () => {
    for (const app of apps) await app.quit();
    process.env = own;
    process.env.HOME = HOME;
    claim.release();
    rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 500 });
  });
  return {
    url: `http://127.0.0.1:${claim.port}`,
    home,
    async openApp(options = {}) {
      const app = await startApp({ rootDir, appDataDir: join(home, 'apps'), env: process.env, ...options });
      apps.push(app);
      return app;
    },
  };
}
