/** The desktop app and the daemon of its computer, with the real daemon in a folder like that of a release. */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { VERSION } from '@norv/shared/version';
import { expect, inject, onTestFinished, test, vi } from 'vitest';
import { LocalNorvd } from '../../desktop/src/children/local-norvd.ts';
import { reservePort } from '../../tools/port.mjs';
import { isolatedEnv } from '../daemon/environment.ts';

/** Creates a computer without Node. All its apps share the data folder and the port. */
async function startComputer() {
  const home = mkdtempSync(join(tmpdir(), 'norv-desktop-'));
  const rootDir = join(home, 'app');
  mkdirSync(join(rootDir, 'runtime'), { recursive: true });
  mkdirSync(join(rootDir, 'server'));
  // The runtime is the Node that runs the tests, linked to the place where the app expects its
  // own.
  symlinkSync(process.execPath, join(rootDir, 'runtime/node'));
  symlinkSync(dirname(process.env.TEST_DAEMON ?? ''), join(rootDir, 'server/dist'));
  // Kept so that the cleanup can put it back, because the tests replace the environment of the
  // whole process.
  const own = process.env;
  // The daemon inherits the app's environment, which here must not be that of whoever runs the tests.
  process.env = { ...isolatedEnv(home), PATH: '/nonexistent' };
  const claim = await reservePort();
  const apps: LocalNorvd[] = [];
  // The order matters. The daemon must have stopped answering before its port is released and its
  // folder deleted, since a running one would still use both.
  onTestFinished(async () => {
    for (const app of apps) app.stopNorvd();
    await vi.waitFor(async () => expect(await apps[0]?.responds(health)).toBe(false), 60_000);
    process.env = own;
    claim.release();
    rmSync(home, { recursive: true, force: true, maxRetries: 10 });
  });
  const health = `http://127.0.0.1:${claim.port}/api/health`;
  const dataDir = join(home, 'data');
  // Each call is a further app on the same computer: its errors are its own, but data folder, port
  // and log are shared.
  const openApp = () => {
    const errors: string[] = [];
    const norvd = new LocalNorvd({
      rootDir,
      dataDir,
      port: claim.port,
      platform: 'linux',
      environment: {
        NORV_ROOT: inject('installation'),
        NORV_RUNTIME: 'mock',
        NORV_COMPUTER: 'off',
        NORV_NOSTR: 'off',
        NORV_PUSH: 'off',
      },
      isQuitting: () => false,
      showError: (_title, text) => errors.push(text),
    });
    apps.push(norvd);
    return { norvd, errors };
  };
  return {
    openApp,
    rootDir,
    dataDir,
    port: claim.port,
    health,
    log: () => readFileSync(join(dataDir, 'norvd-app.log'), 'utf8'),
  };
}

test('the daemon starts without Node on the search path, and ends with the app', async () => {
  const { openApp, health, log } = await startComputer();
  const { norvd, errors } = openApp();
  norvd.startNorvd();
  expect(await norvd.waitFor(health, 60)).toBe(true);
  // Without the multiline flag, the pattern is anchored to the start of the file, so the app's own
  // line must precede all output of the daemon.
  expect(log()).toMatch(/^\n── .* Norvd-App startet norvd ──\n/);
  expect(log()).toContain('läuft auf');
  norvd.stopNorvd();
  await expect.poll(() => norvd.responds(health)).toBe(false);
  expect(errors).toEqual([]);
});

test('an app that meets a starting daemon uses it, and leaves it running', async () => {
  const { openApp, dataDir, health, log } = await startComputer();
  const [service, app] = [openApp(), openApp()];
  service.norvd.startNorvd();
  // The short interval catches the moment in which the daemon holds its lock but may not answer
  // yet. The second app has to start within it.
  await expect.poll(() => existsSync(join(dataDir, 'norvd.lock')), { interval: 5 }).toBe(true);
  app.norvd.startNorvd();
  expect(await app.norvd.waitFor(health, 60)).toBe(true);
  await expect.poll(log).toMatch(/PID \d/);
  // This app did not start the daemon that answers, so its stop must not end it.
  app.norvd.stopNorvd();
  expect(await app.norvd.responds(health)).toBe(true);
  expect([...service.errors, ...app.errors]).toEqual([]);
});

test('the daemon of a killed app is used by the next one, which can stop it, but not by another version', async () => {
  const { openApp, rootDir, dataDir, port, health } = await startComputer();
  const { norvd, errors } = openApp();
  // The shell below has to be found, which the path set by `startComputer` prevents. It must
  // change before `env` copies it. The cleanup restores the environment.
  process.env.PATH = '/usr/bin:/bin';
  const env = {
    ...process.env,
    NORV_ROOT: inject('installation'),
    NORV_RUNTIME: 'mock',
    NORV_COMPUTER: 'off',
  };
  const own = { NORV_NOSTR: 'off', NORV_PUSH: 'off', NORV_PORT: String(port), NORV_DATA_DIR: dataDir };
  // Start the daemon from a shell that ends at once, so that it has lost its parent, as after a killed app.
  const command = `'${join(rootDir, 'runtime/node')}' '${join(rootDir, 'server/dist/main.mjs')}' > /dev/null 2>&1 &`;
  const leaveDaemon = async () => {
    // The call returns once the shell has ended and its output is closed. That is why the command
    // sends the daemon to the background and its output to `/dev/null`; otherwise the call would
    // last as long as the daemon.
    execFileSync('sh', ['-c', command], { env: { ...env, ...own } });
    expect(await norvd.waitFor(health, 60)).toBe(true);
  };
  await leaveDaemon();
  // Neither call may end this daemon: the app did not start it, and its version is the expected
  // one. Only the explicit stop afterwards does.
  norvd.stopNorvd();
  await norvd.stopOutdated(VERSION);
  expect(await norvd.responds(health)).toBe(true);
  await norvd.stopLocalNorvd();
  expect([await norvd.responds(health), errors]).toEqual([false, []]);

  // The daemon stops answering before its lock is gone. A new one started in between could meet
  // the old lock.
  await vi.waitFor(() => expect(existsSync(join(dataDir, 'norvd.lock'))).toBe(false), 60_000);
  await leaveDaemon();
  // Any version other than the daemon's own will do here.
  await norvd.stopOutdated('99.0.0');
  expect(await norvd.responds(health)).toBe(false);
});
