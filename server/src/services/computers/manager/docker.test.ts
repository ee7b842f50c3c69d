/*
 * Checks how docker commands are run and how their failures are reported, then how a folder probe
 * interprets them. The first tests start real processes, with `sh` or a path that does not exist
 * in place of docker, so the working folder, environment, signals and error output are genuine.
 * The probe tests use the manager and the replaceable docker from `readyManager`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { MASTER_KEY_VARIABLE } from '#base/processes/child-env.ts';
import { DockerError, dockerWithEnv, localTarget } from './docker.ts';
import { readyManager } from './testing.ts';

afterEach(() => vi.unstubAllEnvs());

const shell = localTarget('sh');
const CALLS = [
  ['exec', (script: string, ms = 60_000) => shell.exec(['-c', script], ms)],
  ['dockerWithEnv', (script: string, ms = 60_000) => dockerWithEnv(shell, ['-c', script], {}, ms)],
] as const;

test.each(CALLS)(
  '%s runs in / without the master key, and fails with the last two lines',
  async (_, call) => {
    vi.stubEnv(MASTER_KEY_VARIABLE, 'secret');
    // The shell expands the variable itself, so the empty brackets show that the stubbed key did
    // not reach the child.
    expect(await call(`echo "$PWD [$${MASTER_KEY_VARIABLE}]"`)).toBe('/ []\n');
    await expect(call('printf "a\\nb\\nc\\n" >&2; exit 1')).rejects.toThrow(/^b c$/);
    // `exec` keeps TERM ignored for `sleep`, so only SIGKILL can end it after 50 ms. The message
    // names the first argument, here `-c`.
    await expect(call('trap "" TERM; exec sleep 60', 50)).rejects.toThrow('docker -c: keine Antwort');
  },
);

test('a missing docker command is an ordinary failure', async () => {
  const target = localTarget('/nonexistent/docker');
  // Nothing ran, so there is no error output, and the message comes from Node's own spawn error.
  await expect(target.exec(['version'], 60_000)).rejects.toThrow('ENOENT');
  await expect(dockerWithEnv(target, ['run'], {}, 60_000)).rejects.toThrow('ENOENT');
});

test.each([
  [
    { timedOut: true, exitCode: null },
    { readable: false, waiting: true, detail: expect.any(String) },
  ],
  [{ exitCode: 125 }, null],
  [{ stderr: 'Cannot connect to the Docker daemon' }, null],
  [{ stderr: 'ls: Operation not permitted\n' }, { readable: false, detail: 'ls: Operation not permitted' }],
])('a folder probe that ends with %o answers %o', async (end, answer) => {
  const { manager, docker } = await readyManager();
  expect(await manager.probeReadable('/Users/me/Downloads')).toEqual({ readable: true });
  // `end` comes last and overrides the defaults, so a row lists only what matters to it. Null
  // means that the failure says nothing about the folder, as with 125, docker's own exit code for
  // a failed `docker run`.
  docker.fail(/^run/, new DockerError('failed', { stderr: '', exitCode: 2, timedOut: false, ...end }));
  expect(await manager.probeReadable('/Users/me/Downloads')).toEqual(answer);
});

test('a folder probe starts no container without the image, or while an earlier one hangs', async () => {
  const { manager, docker } = await readyManager();
  docker.hasImage = false;
  expect(await manager.probeReadable('/Users/me/Downloads')).toBeNull();
  const exec = vi.spyOn(docker, 'exec').mockResolvedValue('0123abcd\n');
  expect(await manager.probeReadable('/Users/me/Downloads')).toMatchObject({ waiting: true });
  // The spy was installed after the first probe, so the single call belongs to the second, which
  // stops at the container id it got back.
  expect([docker.count(/^run/), exec.mock.calls.length]).toEqual([0, 1]);
});
