import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { MountSourceError } from '../errors.ts';
import { holdComputer } from './idle.ts';
import { removeComputer } from './stop.ts';
import { readyManager } from './testing.ts';

const KEY = 'ada.outside';
const NAME = 'norv-ada.outside';

async function outside() {
  // The manager needs its callback before `root` is known, so the path is filled in afterwards.
  const task = { project: '' };
  const prepareFolders = vi.fn(async () => {});
  const made = await readyManager({ outsideProjects: () => [task.project], prepareFolders });
  const { root, docker, manager } = made;
  for (const name of ['one', 'two']) mkdirSync(join(root, 'projects', name), { recursive: true });
  task.project = join(root, 'projects', 'one');
  return {
    ...made,
    task,
    prepareFolders,
    run: () => manager.ensure(KEY).then(() => holdComputer(manager, KEY)),
    // Releasing a run does not wait for the discard, so this polls until it is done.
    discarded: () => vi.waitFor(() => expect([docker.containers.size, docker.volumes.size]).toEqual([0, 0])),
    swapForLink() {
      rmSync(task.project, { recursive: true });
      symlinkSync(root, task.project);
    },
  };
}

test('overlapping runs share a container, the next sender gets a new one, and nothing is left behind', async () => {
  const { docker, run, discarded, manager } = await outside();
  const releases = await Promise.all([run(), run()]);
  // The second call waits for `state.creating`, then finds the reservation and an equal hash, and
  // so shares the container.
  expect(docker.count(/^run/)).toBe(1);
  const first = docker.container(NAME);
  for (const release of releases) release();

  const release = await run();
  expect(docker.container(NAME)).not.toBe(first);
  // Each unshared claim begins with `removeOutside`: the very first one and this one. That makes
  // two.
  expect(docker.count(/^volume rm -f norv-profile-ada.outside/)).toBe(2);
  release();
  await discarded();
  expect(manager.info(KEY).status).toBe('off');
});

test('a run with another project waits until the first has ended', async () => {
  const { docker, run, task, root } = await outside();
  const release = await run();
  task.project = join(root, 'projects', 'two');
  // Not awaited, because it can only finish after `release`.
  const second = run();
  await new Promise(setImmediate);
  expect(docker.container(NAME).mounts.join()).toContain('projects/one');
  release();
  await second;
  expect(docker.container(NAME).mounts.join()).toContain('projects/two');
});

test('stays reserved between `ensure` and its run, and is discarded after a failed start', async () => {
  const { docker, manager, discarded } = await outside();
  await manager.ensure(KEY);
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(docker.container(NAME).running).toBe(true);
  holdComputer(manager, KEY)();

  // Ports are read after the container was created, so this failure leaves a container that must
  // go.
  docker.fail(/Ports/, 'timeout');
  await expect(manager.ensure(KEY)).rejects.toThrow('timeout');
  await discarded();
});

test("never reuses an earlier sender's container that could not be discarded", async () => {
  const { docker, run, manager } = await outside();
  const release = await run();
  docker.fail(/^rm/, 'device is busy');
  release();
  // No run is active or claimed, so `keepsContainer` says no. The start then tries to remove the
  // container itself, and that error reaches the caller.
  await expect(manager.ensure(KEY)).rejects.toThrow('device is busy');
});

test("is removed together with the person's computer", async () => {
  const { manager, run, discarded } = await outside();
  await run();
  await removeComputer(manager, 'ada');
  await discarded();
  expect(manager.status().list).toEqual([]);
});

test.each([
  ['link', 'ist eine Verknüpfung oder liegt hinter einer'],
  ['link/projects', 'ist eine Verknüpfung oder liegt hinter einer'],
  ['missing', 'fehlt'],
  ['..', 'liegt in keinem Ordner, den Norvd für Aufträge von außen einhängt'],
])('refuses the project %s before granting or mounting it', async (path, problem) => {
  const { manager, docker, task, root, prepareFolders } = await outside();
  symlinkSync(root, join(root, 'link'));
  // `link/projects` is a real folder reached through a link, and `..` becomes the parent of
  // `root`.
  task.project = join(root, path);
  await expect(manager.ensure(KEY)).rejects.toEqual(new MountSourceError(`${task.project} ${problem}`));
  expect([docker.count(/^run/), prepareFolders.mock.calls.length]).toEqual([0, 0]);
});

test('removes a container whose project became a link while it was created', async () => {
  const { manager, docker, swapForLink } = await outside();
  // The swap happens after `checkOutsideSources` has passed, so only `createdSourceProblem` can
  // notice it.
  docker.before(/^run/, swapForLink);
  await expect(manager.ensure(KEY)).rejects.toThrow(MountSourceError);
  expect(docker.containers.size).toBe(0);
});

test('checks the sources again before a second run shares the container', async () => {
  const { manager, run, swapForLink } = await outside();
  await run();
  // The path stays the same, and so does the hash. Only a new look at the disk can refuse the run.
  swapForLink();
  await expect(manager.ensure(KEY)).rejects.toThrow(MountSourceError);
});
