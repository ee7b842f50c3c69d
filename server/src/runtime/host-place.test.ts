/*
 * Starts real programs through `hostPlace` and checks how they end, which time zone they see and
 * in which folder they run. The tests observe a process from outside, by its output, its `close`
 * event and the files left in temporary folders.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { assertRealFolder, endHostProcesses, hostPlace } from './host-place.ts';
import { SECRET_FILE_ARG } from './secret-file.ts';

afterEach(() => void vi.useRealTimers());

function folder(): string {
  const path = mkdtempSync(join(tmpdir(), 'norvd-place-'));
  onTestFinished(() => rmSync(path, { recursive: true, force: true }));
  return path;
}

test('when the daemon ends, its command lines are terminated and their secret files removed', async () => {
  const home = folder();
  vi.stubEnv('TMPDIR', home);
  onTestFinished(() => void vi.unstubAllEnvs());
  // SIGINT is ignored, so the end of the script shows that `endHostProcesses` sends SIGTERM. The
  // script prints a line once its handler is set, and the test waits for that line.
  const script = 'process.on("SIGINT", () => {}); setInterval(() => {}, 1000); console.log("ready")';
  const args = ['-e', script, SECRET_FILE_ARG];
  const process = hostPlace().start('node', args, { cwd: home, env: {}, secretFile: 'token' });
  await once(process.stdout, 'data');
  expect(readdirSync(home)).toHaveLength(1);
  const ended = new Promise((resolve) => process.on('close', resolve));
  endHostProcesses();
  // The secret file goes in the same call that sends the signal, before `close` is emitted.
  expect(readdirSync(home)).toEqual([]);
  expect(await ended).toBeNull();
});

test('a command line reads the time in Berlin, whatever the zone of this machine', async () => {
  // 23:30 UTC on 30 January is 00:30 on 31 January in Berlin, so a process that kept TZ=UTC would
  // print 30.
  const day = 'console.log(new Date("2031-01-30T23:30:00Z").getDate())';
  const process = hostPlace({ env: { ...globalThis.process.env, TZ: 'UTC' } }).start('node', ['-e', day], {
    cwd: folder(),
    env: {},
  });
  expect(await text(process.stdout)).toBe('31\n');
});

test('a process that has ended is closed, even if another process still holds its output', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  // The shell exits with 3 at once, but `sleep` inherits its output pipes and would delay `close`
  // for 20 seconds.
  const process = hostPlace().start('sh', ['-c', 'sleep 20 & exit 3'], { cwd: folder(), env: {} });
  const closed = new Promise((resolve) => process.on('close', resolve));
  await vi.waitUntil(() => process.exitCode !== null);
  vi.advanceTimersByTime(1000);
  expect(await closed).toBe(3);
});

test('no process is started through a link that an agent created', async () => {
  const root = folder();
  const elsewhere = folder();
  const place = hostPlace({ mountRoots: [root] });
  const workingFolder = (cwd: string) =>
    text(place.start('pwd', ['-P'], { cwd, env: {} }).stdout).then((path) => path.trim());
  expect(await workingFolder(join(root, 'ada/chat'))).toBe(join(root, 'ada/chat'));

  symlinkSync(elsewhere, join(root, 'ada/link'));
  for (const cwd of [join(root, 'ada/link'), join(root, 'ada/link/new')]) {
    expect(() => place.start('pwd', [], { cwd, env: {} })).toThrow('liegt eine Verknüpfung');
    expect(() => assertRealFolder(cwd, [root])).toThrow(`„${cwd}“`);
  }
  // A refused start must not have created `new` behind the link either.
  expect(existsSync(join(elsewhere, 'new'))).toBe(false);
  mkdirSync(join(elsewhere, 'own'));
  // This folder is under no mount root, so it is used without a check for links.
  expect(await workingFolder(join(elsewhere, 'own'))).toBe(join(elsewhere, 'own'));
});
