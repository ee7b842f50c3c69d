/*
 * Checks the commands that runs, one-time containers and stdio targets hand to docker, and the
 * shell scripts around a run. The command tests use a manager with an in-memory Docker and inspect
 * the recorded calls or the spied `start`. The script tests run the real constants with `sh` in
 * the test's temporary folder. `setUp` stubs the daemon's environment before it creates the
 * manager, and the stubs and fake timers are undone after each test.
 */
import { execFileSync } from 'node:child_process';
import { lstatSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { MASTER_KEY_VARIABLE } from '#base/processes/child-env.ts';
import { readyManager } from '../manager/testing.ts';
import { computerExecution } from './execution.ts';
import { oneTimeProcess, stdioTarget } from './one-time.ts';
import { CLEAR_LOGIN_FOLDERS, ENTER_FOLDER } from './scripts.ts';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

/**
 * The order matters: `setUp` passes through everything after the first five entries, which concern
 * the docker client. The values to forward end in `-value`, so that one search finds any that
 * became an argument.
 */
const DAEMON_ENV = {
  PATH: '/bin',
  HOME: '/home/daemon',
  DOCKER_HOST: '',
  DOCKER_CONTEXT: 'remote',
  DOCKER_CONFIG: '/docker',
  HTTPS_PROXY: 'proxy-value',
  ANTHROPIC_BASE_URL: 'base-value',
  CLAUDE_CODE_OAUTH_TOKEN: 'daemon-value',
  PLAYWRIGHT_MCP_CONFIG: 'config-value',
  [MASTER_KEY_VARIABLE]: 'master-value',
};

async function setUp() {
  for (const [name, value] of Object.entries(DAEMON_ENV)) vi.stubEnv(name, value);
  // `NOT_SET` has no value, and `constructor` is a property that plain objects inherit. Neither
  // may reach the container.
  const passThrough = [...Object.keys(DAEMON_ENV).slice(5), 'NOT_SET', 'constructor'];
  const made = await readyManager({ passThrough });
  return { ...made, start: vi.spyOn(made.docker, 'start'), cwd: join(made.root, 'work', 'ada') };
}

// Without a forwarded login, the daemon's value replaces the run's own. With one, the daemon's
// login and model address are left out, and the run's value wins over `login-value`.
test.each([
  [false, { CLAUDE_CODE_OAUTH_TOKEN: 'daemon-value', ANTHROPIC_BASE_URL: 'base-value' }],
  [true, { CLAUDE_CODE_OAUTH_TOKEN: 'run-value' }],
])('with forwardedLogin %s a run gets only the allowed variables, by name', async (forwardedLogin, login) => {
  const { manager, start, cwd } = await setUp();
  computerExecution(manager, 'ada', { CLAUDE_CODE_OAUTH_TOKEN: 'login-value' }, { forwardedLogin }).start(
    'claude',
    [],
    { cwd, env: { CLAUDE_CODE_OAUTH_TOKEN: 'run-value' }, secretFile: 'secret-value' },
  );

  const [args, env] = start.mock.calls[0]!;
  const variables = { ...login, HTTPS_PROXY: 'proxy-value', NORV_RUN_SECRET: 'secret-value' };
  // An exact comparison, so it also shows what is missing: the empty `DOCKER_HOST`,
  // `DOCKER_CONFIG`, the browser tool's setting and the master key.
  expect(env).toEqual({ PATH: '/bin', HOME: '/home/daemon', DOCKER_CONTEXT: 'remote', ...variables });
  // Flags with a value, such as `HOME=/home/norv`, are constants and are left out of the
  // comparison.
  const named = args.filter((arg, index) => args[index - 1] === '-e' && !arg.includes('='));
  expect(named.sort()).toEqual(Object.keys(variables).sort());
  expect(args.join(' ')).not.toContain('-value');
});

test('a process that only reads leaves the files of the run beside it on the node', async () => {
  const { manager, start, cwd } = await setUp();
  const execution = computerExecution(manager, 'ada', {});
  // Must come before `start`, which reads the run's id at the moment of the call.
  execution.serves?.('run_1');
  const exchanged = (readsOnly: boolean) => {
    execution.start('python3', [], { cwd, env: {}, readsOnly });
    // Widened to `unknown[]`, because the in-memory `start` declares two parameters, while the
    // files are passed as a third.
    const call: readonly unknown[] = start.mock.lastCall ?? [];
    return call[2];
  };
  expect(exchanged(false)).toMatchObject({ folder: expect.any(Array), runId: 'run_1' });
  expect(exchanged(true)).toEqual({});
});

test('a run on a node does not follow links in the place of its configuration', async () => {
  const { root } = await setUp();
  const enter = (folder: string) => {
    mkdirSync(join(root, 'hooks'), { recursive: true });
    mkdirSync(join(folder, '.norv-skills/skills'), { recursive: true });
    for (const link of ['.claude', '.norv-skills/hooks', 'data'])
      symlinkSync(join(root, 'hooks'), join(folder, link));
    return execFileSync('sh', ['-c', ENTER_FOLDER, folder, 'find', '.', '-type', 'l'], {
      encoding: 'utf8',
      env: { PATH: '/usr/bin:/bin' },
    });
  };
  // In the task's folder, the two links in the place of configuration are gone, and only the
  // ordinary `data` link is left.
  expect(enter(join(root, 'tasks/tsk_1'))).toBe('./data\n');
  // Three links and the empty part after the last line break make four, so in this folder every
  // link stays.
  expect(enter(join(root, 'chat')).split('\n')).toHaveLength(4);
});

test('what an agent left in a shared login folder is gone before the next start, and the login stays', async () => {
  const { root } = await setUp();
  const codex = join(root, '.codex');
  const left = ['AGENTS.md', 'skills/a/SKILL.md', 'rules/all.rules', 'own.config.toml', '.env'];
  const kept = ['auth.json', 'sessions/2026/a.jsonl', 'state.sqlite'];
  for (const name of [...left, ...kept]) {
    mkdirSync(dirname(join(codex, name)), { recursive: true });
    writeFileSync(join(codex, name), name);
  }
  // Emptying the configuration through this link would destroy the login, so the content of
  // `auth.json` is checked below.
  symlinkSync('auth.json', join(codex, 'config.toml'));
  // Here a folder that is not empty stands where the configuration file belongs. It must become an
  // empty file, too.
  mkdirSync(join(root, '.grok/config.toml/x'), { recursive: true });
  const run = () =>
    execFileSync('sh', ['-c', CLEAR_LOGIN_FOLDERS, 'sh', 'echo', 'a b'], {
      encoding: 'utf8',
      env: { HOME: root, PATH: '/usr/bin:/bin' },
    });
  // The second round starts from the result of the first. The space in `a b` shows that the
  // command's arguments arrive unsplit.
  for (const round of [1, 2]) expect([round, run()]).toEqual([round, 'a b\n']);
  expect(readdirSync(codex).sort()).toEqual(['auth.json', 'config.toml', 'sessions', 'state.sqlite']);
  expect(readFileSync(join(codex, 'auth.json'), 'utf8')).toBe('auth.json');
  for (const folder of ['.codex', '.grok']) {
    const config = lstatSync(join(root, folder, 'config.toml'));
    expect([folder, config.isFile(), config.size]).toEqual([folder, true, 0]);
  }
});

test('cancelling removes a one-time container that no signal could end', async () => {
  const { manager, docker } = await setUp();
  // Never released, so the client does not end by itself and `cancel` has to go through all its
  // steps.
  docker.hold(/^run /);
  const process = await oneTimeProcess(manager, ['codex', 'login']);
  const name = /--name (\S+)/.exec(docker.calls[0] ?? '')?.[1];
  // Switched on only after the set-up, but before `cancel`, so that the waits between its steps
  // use the fake clock.
  vi.useFakeTimers();
  process.cancel();
  // The second call must add no commands to the exact list below.
  process.cancel();
  await vi.advanceTimersByTimeAsync(5000);
  expect(docker.calls.slice(1)).toEqual([`kill --signal INT ${name}`, `kill ${name}`, `rm -f ${name}`]);
});

test('a stdio target runs in the run folder, and not on a node', async () => {
  const { manager, docker } = await setUp();
  // A function, so that the same target can be requested again after `local` has changed, and its
  // error can be caught.
  const target = () => stdioTarget(manager, 'ada', 'playwright-mcp', ['--x'], '/run');
  expect(target()).toEqual({
    transport: 'stdio',
    command: 'docker',
    args: ['exec', '-i', '-w', '/run', 'norv-ada', 'playwright-mcp', '--x'],
    env: { PATH: '/bin', HOME: '/home/daemon', DOCKER_CONTEXT: 'remote', DOCKER_CONFIG: '/docker' },
  });
  docker.local = false;
  expect(target).toThrow('geht auf dem Mac-Knoten noch nicht');
});
