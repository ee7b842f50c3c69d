/*
 * Runs LocalNorvd against a temporary home folder and checks which `launchctl` commands it issues
 * and what it reports when its daemon dies. Each test gets its own home from `startMac`, which
 * puts a fake `launchctl` first in the search path. The fake appends its arguments to a file, and
 * `actions` reads back the first word of each call in order.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { reservePort } from '../../../tools/port.mjs';
import { LocalNorvd } from './local-norvd.ts';

/** Simulates a Mac with an installation in the usual folder, whose `launchctl` only logs its calls. */
async function startMac(dataFolder: string) {
  const home = mkdtempSync(join(tmpdir(), 'norv-mac-'));
  const claim = await reservePort();
  onTestFinished(() => {
    vi.unstubAllEnvs();
    claim.release();
    rmSync(home, { recursive: true });
  });
  // `homedir()` follows HOME, so `.norv` below this folder counts as the usual data folder.
  vi.stubEnv('HOME', home);
  vi.stubEnv('PATH', `${home}:/bin:/usr/bin`);
  const calls = join(home, 'calls');
  // The last command sets the exit code: `print` fails, as for a service that is no longer loaded,
  // and everything else succeeds.
  const script = `#!/bin/sh\necho "$@" >> "${calls}"\n[ "$1" != print ]\n`;
  writeFileSync(join(home, 'launchctl'), script, { mode: 0o755 });
  const agents = join(home, 'Library/LaunchAgents');
  mkdirSync(agents, { recursive: true });
  writeFileSync(join(agents, 'io.ostrel.norvd.plist'), '');
  const dataDir = join(home, dataFolder);
  mkdirSync(dataDir);
  // Without this file `restartLocalNorvd` returns before it loads anything.
  writeFileSync(join(dataDir, 'norv.db'), '');
  const errors: string[] = [];
  const norvd = new LocalNorvd({
    rootDir: home,
    dataDir,
    port: claim.port,
    platform: 'darwin',
    environment: {},
    isQuitting: () => false,
    showError: (_title, text) => errors.push(text),
  });
  const actions = () =>
    existsSync(calls)
      ? readFileSync(calls, 'utf8')
          .trim()
          .split('\n')
          .map((line) => line.split(' ')[0])
      : [];
  return { norvd, home, actions, errors };
}

test('the service of the usual installation is stopped, and loaded again once it has ended', async () => {
  const { norvd, actions } = await startMac('.norv');
  await norvd.stopLocalNorvd();
  expect(actions()).toEqual(['bootout', 'print']);
  await norvd.restartLocalNorvd();
  // The log keeps growing, so the first two entries still belong to the stop.
  expect(actions().slice(2)).toEqual(['bootout', 'print', 'bootstrap']);
});

test('an app with another data folder does not touch the service', async () => {
  const { norvd, actions } = await startMac('.norv-dev');
  await norvd.stopLocalNorvd();
  expect(actions()).toEqual([]);
});

test('a daemon that was killed is reported with the way to start it again', async () => {
  const { norvd, home, errors } = await startMac('.norv');
  mkdirSync(join(home, 'runtime'));
  writeFileSync(join(home, 'runtime/node'), '#!/bin/sh\nkill -9 $$\n', { mode: 0o755 });
  norvd.startNorvd();
  await expect
    .poll(() => errors, { timeout: 10_000 })
    .toEqual([
      'norvd ist unerwartet beendet (SIGKILL). Agenten und Routinen stehen still.\n\n' +
        `Neu starten: Menü „Verbindung“ › „Dieser Mac“.\n\nLog: ${norvd.logFile}`,
    ]);
});
