/*
 * Pins down the arguments that `runArgs` and `runCommand` build, for the owner's computer and for
 * an outside one. `CONFIG` feeds most tests through `testManager`, and single tests override parts
 * of it. The order matters as much as the content, since the configuration hash covers the
 * argument list as it stands.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { mountFolders } from './mounts.ts';
import { currentHash, identityEnv, runArgs, runCommand } from './run-args.ts';
import { testManager } from './testing.ts';
import type { ComputerConfig } from './types.ts';

afterEach(() => vi.restoreAllMocks());

const CONFIG: Partial<ComputerConfig> = {
  image: 'image:1',
  instance: 'dev',
  workDir: () => '/data/work/ada',
  sharedReadFolder: () => '/data/work',
  privateDir: () => '/data/private/ada',
  projectsFolder: '/data/projects',
  // Deliberately unsorted: the expected command lists `/own/a` first.
  extraFolders: () => ['/own/b', '/own/a'],
  macFolders: () => [{ id: 'downloads', host: '/Users/me/Downloads', mount: '/mac/Downloads' }],
  outsideRunDirs: () => ['/data/outside/ada/tasks/t1'],
  outsideProjects: () => ['/data/projects/p'],
  identity: () => ({ name: 'Ada', role: 'Recherche', color: '#AA00FF' }),
  hostGateway: true,
  extraArgs: ['--network', 'norv'],
};

/**
 * Returns the arguments that directly follow `option`, such as the mounts after each `-v`.
 */
const valuesOf = (option: string, args: string[]) => args.filter((_, index) => args[index - 1] === option);

test("the owner's computer is created with exactly these arguments", () => {
  const { manager } = testManager(CONFIG);
  // The hash is computed instead of written out, so this string checks the arguments and their
  // order, not the digest.
  expect(runCommand(manager, 'ada', runArgs(manager, 'ada')).join(' ')).toBe(
    [
      'run -d -e NORV_VNC_SECRET --name norv-dev-ada',
      `--label norv.agent=ada --label norv.config=${currentHash(manager, 'ada')} --label norv.instance=dev`,
      '-p 127.0.0.1::6080 -p 127.0.0.1::9223',
      '-v norv-dev-profile-ada:/home/norv/profile -v norv-dev-claude-ada:/home/norv/.claude',
      '-v norv-dev-downloads-ada:/home/norv/Downloads -v norv-dev-desktop-ada:/home/norv/Schreibtisch',
      '-v norv-dev-codex-login:/home/norv/.codex -v norv-dev-grok-login:/home/norv/.grok',
      '-v /data/work:/data/work:ro -v /Users/me/Downloads:/mac/Downloads:ro',
      '-v /data/work/ada:/data/work/ada -v /data/private/ada:/data/private/ada',
      '-v /data/projects:/data/projects -v /own/a:/own/a -v /own/b:/own/b',
      '-e NORV_DOWNLOADS=/data/work/ada/Downloads',
      '--add-host host.docker.internal:host-gateway',
      '-e NORV_AGENT_NAME=Ada -e NORV_AGENT_ROLE=Recherche -e NORV_AGENT_COLOR=#aa00ff',
      '--shm-size=1g --memory=2g --cpus=2 --restart=no --network norv image:1',
    ].join(' '),
  );
});

// The names of the login volumes contain the instance but no key, so every computer that mounted
// them would share the same logins.
test.each(['ada.usr_1', 'ada.round:cht_1', 'ada.outside'])('%s gets no login volume', (key) => {
  expect(runArgs(testManager(CONFIG).manager, key).join()).not.toContain('login');
});

test('an outside computer mounts only its run folder and its project, and the browser flag comes last', () => {
  const args = runArgs(testManager(CONFIG).manager, 'ada.outside');
  // Named volumes do not start with a slash, so the filter leaves only folders of the host.
  expect(valuesOf('-v', args).filter((mount) => mount.startsWith('/'))).toEqual([
    '/data/outside/ada/tasks/t1:/data/outside/ada/tasks/t1',
    '/data/projects/p:/data/projects/p:ro',
  ]);
  expect(args.at(-1)).toBe('CHROMIUM_FLAGS=--js-flags=--jitless');
});

test.each(['ada', 'ada.outside'])('the hash of %s does not depend on the order of its folders', (key) => {
  const hashWith = (...folders: string[]) => {
    const list = () => folders;
    // The owner's key uses the first list and the outside key the second, so one body covers both.
    const lists = { extraFolders: list, outsideProjects: list };
    return currentHash(testManager({ ...CONFIG, ...lists }).manager, key);
  };
  expect(hashWith('/b', '/a', '/b')).toBe(hashWith('/a', '/b'));
  // Without this check, a hash that ignored folders would pass too.
  expect(hashWith('/a')).not.toBe(hashWith('/a', '/b'));
});

test('leaves out a folder with a colon, and logs that only once', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { manager } = testManager({ extraFolders: () => ['/own/Angebot 03:2026', '/own/a'] });
  expect([...runArgs(manager, 'ada'), ...mountFolders(manager, 'bea')].join()).not.toContain('Angebot');
  expect(runArgs(manager, 'ada')).toContain('/own/a:/own/a');
  // The folder was met three times, for two different keys, but is reported once.
  expect(warn).toHaveBeenCalledOnce();
});

test('puts theme texts on one line and drops an invalid colour', () => {
  const identity = { name: ` A\r\n\0da ${'x'.repeat(80)}`, role: '\n', color: 'red' };
  // The three control characters become one space and the outer space goes. `A da ` takes 5 of the
  // 60 characters, which leaves 55 for the x's. The role is empty after trimming, so its variable
  // is missing.
  expect(identityEnv(identity)).toEqual(['-e', `NORV_AGENT_NAME=A da ${'x'.repeat(55)}`]);
});
