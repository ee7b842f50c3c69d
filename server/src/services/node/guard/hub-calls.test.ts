/** Checks that the allow list accepts all docker calls of the hub's computer manager. */

import { type PassThrough, Readable } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { clipboardText } from '#services/computers/control/clipboard.ts';
import { handBackComputer, takeOverComputer } from '#services/computers/control/takeover.ts';
import { legacyVolumeName } from '#services/computers/keys.ts';
import { ensureImage } from '#services/computers/manager/image.ts';
import type { ComputerManager } from '#services/computers/manager/index.ts';
import {
  removeComputer,
  resetComputerFiles,
  resetComputerProfile,
  stopComputer,
} from '#services/computers/manager/stop.ts';
import { type MemoryDocker, testManager } from '#services/computers/manager/testing.ts';
import { computerExecution } from '#services/computers/run/execution.ts';
import { oneTimeOnNode } from '#services/computers/run/one-time.ts';
import { scratchFolder } from '../../../../../test/scratch-folder.ts';
import { type DockerChannel, guardDocker } from './index.ts';

const KEY = 'ada';
/**
 * The manager and the guard must get the same name, or the guard would refuse the pull and the
 * start as a foreign image.
 */
const IMAGE = 'norv/computer:1';

/** Checks each call with the guard before it runs. Returns the commands with their channels, and the refusals. */
function guarded(docker: MemoryDocker): Set<string> {
  const commands = new Set<string>();
  const check = (channel: DockerChannel, args: string[]) => {
    try {
      // Folders are returned unchanged, so this test covers options and arguments but not the
      // rules for folders.
      const { command } = guardDocker(channel, args, { image: IMAGE, bind: (folder) => folder });
      commands.add(`${channel}: ${command}`);
    } catch (error) {
      // Record the error, because the manager handles many failures itself.
      commands.add(String(error));
    }
  };
  // Keeps the original methods before the spies replace them; otherwise the replacements would
  // call themselves without end.
  const exec = docker.exec.bind(docker);
  const start = docker.start.bind(docker);
  docker.local = false;
  // The call goes on even after a refusal, so a single run collects the refusals of the whole
  // scenario.
  vi.spyOn(docker, 'exec').mockImplementation(async (args) => {
    check('docker', args);
    return await exec(args);
  });
  vi.spyOn(docker, 'start').mockImplementation((args, env) => {
    check('start', args);
    return start(args, env);
  });
  return commands;
}

/**
 * Failures of the paste and the clipboard are ignored, because just the docker calls matter here
 * and the guard has recorded them before they ran.
 */
async function paste(manager: ComputerManager): Promise<void> {
  takeOverComputer(manager, KEY);
  await manager.paste(KEY, 'file', 'a b.txt', Readable.from(['x']), 1).catch(() => {});
  await clipboardText(manager, KEY, 'text').catch(() => {});
  handBackComputer(manager, KEY);
}

test("the guard accepts the hub's calls for starts, runs, pastes, resets and migrations", async () => {
  // Read anew through `identity`, so the later change to `Zahlen` gives the manager a different
  // identity at its next start.
  let role = 'Texte';
  const { manager, docker, root, restarted } = testManager({
    ...{ image: IMAGE, hostGateway: true, projectsFolder: scratchFolder('norv-hub-') },
    identity: () => ({ name: 'Ada', role, color: '#123456' }),
  });
  // Has to come before `init`, or the first calls would run unchecked.
  const commands = guarded(docker);
  // Keeps the output quiet and records the warnings, which the end of the test expects to be none.
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Makes `ensureImage` pull the image, so that `docker: pull` gets into the list.
  docker.hasImage = false;
  // A volume under the old name gives the manager something to migrate.
  docker.volumes.add(legacyVolumeName(KEY));
  await manager.init();
  await ensureImage(manager);
  await manager.ensure(KEY);

  const run = computerExecution(manager, KEY, { CLAUDE_CODE_OAUTH_TOKEN: 'login' }).start('claude', ['-p'], {
    cwd: `${root}/work/${KEY}`,
    env: {},
    secretFile: 'secret',
  });
  (run.stdin as PassThrough).end();
  run.cancel();
  await oneTimeOnNode(manager, ['sh', '-c', 'codex login status']);
  await paste(manager);

  await stopComputer(manager, KEY);
  await manager.ensure(KEY);
  role = 'Zahlen';
  // An old container has its downloads in its own file system instead of a volume.
  docker.container('norv-ada').mounts = [];
  // Stopping and starting with the mounts emptied leads through the copy from a snapshot, which
  // needs `commit` and `rmi`.
  await stopComputer(manager, KEY);
  await manager.ensure(KEY);
  await resetComputerFiles(manager, KEY);
  await manager.ensure(KEY);
  await resetComputerProfile(manager, KEY);
  await manager.ensure(KEY);
  // A second manager meets the containers that the first one left, as after a restart of the hub.
  await restarted().init();
  await removeComputer(manager, KEY);

  expect(warnings.mock.calls).toEqual([]);
  // The exact list works both ways: a refusal appears as an extra entry with its message, and a
  // command that the scenario no longer reaches is missing. A new docker call of the hub needs an
  // entry here and in the allow list.
  expect([...commands].sort()).toEqual([
    ...['docker: commit', 'docker: exec', 'docker: image inspect', 'docker: inspect', 'docker: ps'],
    ...['docker: pull', 'docker: rm', 'docker: rmi', 'docker: run', 'docker: start', 'docker: stop'],
    ...['docker: version', 'docker: volume inspect', 'docker: volume rm', 'start: exec', 'start: run'],
  ]);
});
