/**
 * Real containers for tests, with podman behind `docker.sh`. Wrap tests in `describe.runIf(hasContainers())`, and get
 * a daemon from `startWithComputers`, a manager alone from `startManager`, or names for containers of your own from
 * `testInstance`. Their containers and volumes are removed after the test file, also when it fails. Keep to a few
 * containers at a time: `removeInstances` frees them earlier.
 *
 * Keep in mind:
 * - `docker.sh` makes podman behave like Docker and confines containers to the machine's loopback.
 * - `tools/container-images.mjs` builds the real Dockerfile, and on top of it the default test image, in which the
 *   stand-ins replace the harnesses. The real command lines of the real image may run there too, against the scripted
 *   model and never with a real login.
 */

import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, vi } from 'vitest';
import { grantContainerAccess } from '../../server/src/base/files/container-access.ts';
import { containerName, keyFolder } from '../../server/src/services/computers/keys.ts';
import { ComputerManager } from '../../server/src/services/computers/manager/index.ts';
import type { ComputerConfig } from '../../server/src/services/computers/manager/types.ts';
import { CONTAINER_PROGRAMS } from '../../tools/container-images.mjs';
import { type StartOptions, startDaemon, type TestDaemon } from '../daemon/start.ts';
import { hasPrograms, met } from '../programs.ts';

export const DOCKER_BIN = join(import.meta.dirname, 'docker.sh');

/** The real computer image. Never give its command lines a real login. */
export const COMPUTER_IMAGE = process.env.TEST_COMPUTER_IMAGE ?? '';
/** The same with the stand-ins of `test/fakes` as `claude`, `codex` and `grok`. */
export const STAND_INS_IMAGE = process.env.TEST_STAND_INS_IMAGE ?? '';

/**
 * Docker arguments with which the agents whose names match the pattern get no desktop. Use them wherever a test needs
 * neither screen nor browser: a desktop takes most of the processor time of a container's start.
 */
export const withoutDesktop = (names = '*') => [
  ...['--entrypoint', '/opt/stand-ins/desktop.sh'],
  ...['-e', `FAKE_DESKTOP=${names}`],
];
/** The same as the variable of a daemon, for all its agents. */
export const NO_DESKTOPS = { NORV_COMPUTER_DOCKER_ARGS: withoutDesktop().join(' ') };

/** The Claude login of the daemons from `startWithComputers`. */
export const CLAUDE_LOGIN = `sk-ant-oat01-${'containertest'.repeat(4)}`;

/** A set of containers and volumes that no other test shares. */
export interface TestInstance {
  id: string;
  /** The variables that give a daemon this instance's computers, with the stand-ins in them. */
  env: Record<string, string>;
  containerName(key: string): string;
  /** The names of the instance's containers, running or not. */
  containers(): Promise<string[]>;
  volumes(): Promise<string[]>;
  /** Runs a shell script in the computer of a key and returns its output. Rejects if the script fails. */
  sh(key: string, script: string, ...args: string[]): Promise<string>;
}

const instances: TestInstance[] = [];
const managers: { manager: ComputerManager; root: string }[] = [];

/** Whether this machine can run the containers. Like `hasPrograms`, it throws instead of skipping with `CI=true`. */
export function hasContainers(): boolean {
  return (
    hasPrograms(...CONTAINER_PROGRAMS) &&
    met(STAND_INS_IMAGE !== '', 'containers need root on Linux, and a test file in test/containers')
  );
}

/** Runs a docker command and returns its trimmed output. Rejects with its error output. */
export async function docker(...args: string[]): Promise<string> {
  const options = { env: { PATH: process.env.PATH }, maxBuffer: 2 ** 26 };
  return (await promisify(execFile)(DOCKER_BIN, args, options)).stdout.trim();
}

export function testInstance(): TestInstance {
  const id = `t${randomBytes(5).toString('hex')}`;
  const names = async (...args: string[]) =>
    (await docker(...args)).split('\n').filter((name) => name.includes(id));
  const instance: TestInstance = {
    id,
    env: {
      NORV_COMPUTER: 'on',
      NORV_DOCKER_BIN: DOCKER_BIN,
      NORV_COMPUTER_IMAGE: STAND_INS_IMAGE,
      NORV_INSTANCE: id,
      NORV_RUNTIME: 'claude',
      // A run that falls back to the host must fail, and never find this machine's own command line.
      NORV_CLAUDE_BIN: '/nonexistent/claude',
    },
    containerName: (key) => containerName(key, id),
    containers: () => names('ps', '-a', '--format', '{{.Names}}'),
    volumes: () => names('volume', 'ls', '--quiet'),
    sh: (key, script, ...args) => docker('exec', containerName(key, id), 'sh', '-c', script, 'sh', ...args),
  };
  instances.push(instance);
  return instance;
}

/**
 * Starts a daemon with real computers, waits until they are available, and stores a Claude login, without which
 * Claude would run on the host. Pass `instance` and `dataDir` to restart one.
 */
export async function startWithComputers({
  instance = testInstance(),
  ...options
}: StartOptions & { instance?: TestInstance } = {}): Promise<TestDaemon & { instance: TestInstance }> {
  const daemon = await startDaemon({ ...options, env: { ...instance.env, ...options.env } });
  await expect.poll(daemon.log).toContain('[norvd] Computer: verfügbar');
  const { status } = await daemon.api('POST', '/api/setup/claude-token', { token: CLAUDE_LOGIN });
  expect(status).toBe(200);
  return Object.assign(daemon, { instance });
}

/**
 * Starts a manager of computers in the test's own process, and waits until it is ready. The work folder of a key is
 * `<root>/<key>`.
 */
export async function startManager(config: Partial<ComputerConfig> = {}) {
  const instance = testInstance();
  const root = mkdtempSync(join(tmpdir(), 'norv-manager-'));
  const defaults: ComputerConfig = {
    dockerBin: DOCKER_BIN,
    imageDir: root,
    image: STAND_INS_IMAGE,
    idleMs: 3_600_000,
    instance: instance.id,
    hostGateway: true,
    workDir: (key) => join(root, keyFolder(key)),
    prepareFolders: (folders) => grantContainerAccess(folders),
  };
  const manager = new ComputerManager({ ...defaults, ...config }, () => {});
  managers.push({ manager, root });
  await manager.init();
  return { manager, instance, root };
}

/** Removes the containers and volumes of all instances of this test file. Stop their daemons first. */
export async function removeInstances(): Promise<void> {
  for (const { manager } of managers) manager.shutdown();
  for (const { id, volumes } of instances.splice(0)) {
    const isEmpty = async () => {
      // Some containers have no label, and some no name of the instance.
      const rows = (await docker('ps', '-a', '--format', '{{.Names}} {{.Labels}}')).split('\n');
      const left = rows.filter((row) => row.includes(id)).map((row) => row.split(' ')[0] ?? '');
      if (left.length > 0) await docker('rm', '-f', ...left);
      const leftVolumes = await volumes();
      if (leftVolumes.length > 0) await docker('volume', 'rm', '-f', ...leftVolumes);
      return left.length + leftVolumes.length === 0;
    };
    // A docker client of a killed daemon may still be creating a container, so look again after each removal.
    await vi.waitUntil(() => isEmpty().catch(() => false), { timeout: 120_000, interval: 200 });
  }
  for (const { root } of managers.splice(0)) rmSync(root, { recursive: true, force: true, maxRetries: 10 });
}
