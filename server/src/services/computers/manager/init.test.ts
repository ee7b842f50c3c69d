/*
 * Runs the start-up of a computer manager against a simulated Docker and checks which containers,
 * volumes and images remain. Each test builds a manager, bends the simulated state by hand, and
 * often calls `restarted` for a second manager over the same Docker, as after a restart of the
 * daemon. `docker.fail` makes matching commands fail until the function it returns is called, and
 * `docker.hold` keeps them pending until `release`. Expectations read the recorded commands, so
 * several tests empty `docker.calls` before the part that counts.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { DOCKER_APP } from '#base/machine-name.ts';
import { ensureImage, imageHash } from './image.ts';
import { removeComputer, stopComputer } from './stop.ts';
import { readyManager, testManager } from './testing.ts';

// Fake timers would otherwise stay in force for the next test, whose real waits would then hang.
afterEach(() => vi.useRealTimers());

const NO_DOCKER = `Docker nicht erreichbar. Starte ${DOCKER_APP} (Hilfe: D101).`;

test('asks a silent Docker again every 30 seconds, until it answers or the daemon ends', async () => {
  vi.useFakeTimers();
  const onInit = vi.fn();
  const { manager, docker, events, restarted } = testManager({ onInit });
  const repair = docker.fail(/^version/, 'Cannot connect');
  // Not awaited: the test goes on from `ready`, which has to settle even though Docker does not
  // answer.
  void manager.init();
  await manager.ready;
  await expect(manager.ensure('ada')).rejects.toThrow(NO_DOCKER);
  // `onInit` is taken out, so that the spy counts the first manager alone.
  const ended = restarted({ onInit: undefined });
  await ended.init();
  ended.shutdown();

  // Two intervals pass. One `version` call per manager at its start plus two repeats by the first
  // make 4; a repeat after `shutdown` would raise that. The equal total shows that no other
  // command was tried.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([docker.calls.length, docker.count(/^version/), onInit.mock.calls.length]).toEqual([4, 4, 1]);
  expect(events).toHaveLength(2);

  repair();
  // Three intervals would fit, but the first one succeeds and ends the repeats: 4 + 1 = 5.
  await vi.advanceTimersByTimeAsync(90_000);
  expect([manager.available, docker.count(/^version/), onInit.mock.calls.length]).toEqual([true, 5, 2]);
});

test('a start by a person tries Docker and a failed image build again, one by a run does not', async () => {
  const { manager, docker } = testManager();
  const startDocker = docker.fail(/^version/, 'Cannot connect');
  const repairBuild = docker.fail(/^build/, 'no space left');
  docker.hasImage = false;
  await manager.init();
  // Docker answers again from here, yet the plain `ensure` below still reports the earlier result.
  // With `retry` the manager gets as far as the build, which fails next.
  startDocker();
  await expect(manager.ensure('ada')).rejects.toThrow(NO_DOCKER);
  await expect(manager.ensure('ada', { retry: true })).rejects.toThrow('no space left');

  repairBuild();
  // The build would work by now. A call without `retry` repeats the remembered failure instead of
  // building.
  await expect(manager.ensure('ada')).rejects.toThrow(
    'Computer-Image konnte nicht gebaut werden: no space left',
  );
  expect(await manager.ensure('ada', { retry: true })).toMatchObject({ status: 'running' });
  expect(manager.status()).toMatchObject({ available: true, hint: null });
});

test('an image that could not be loaded is loaded some minutes later, without a person or a restart', async () => {
  vi.useFakeTimers();
  const { manager, docker } = testManager({ image: 'x/norv-computer:1' });
  const reconnect = docker.fail(/^pull/, 'no such host');
  docker.hasImage = false;
  await manager.init();
  // The pull at the start and one repeat within six minutes make 2.
  await vi.advanceTimersByTimeAsync(6 * 60_000);
  expect([manager.available, docker.count(/^pull/)]).toEqual([false, 2]);
  reconnect();
  // The third pull hangs here, so that `ensure` can be seen to refuse at once during a download
  // instead of waiting for it.
  const download = docker.hold(/^pull/);
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  await expect(manager.ensure('ada')).rejects.toThrow('Computer wird eingerichtet');
  download.release();
  // Long enough for further repeats; the count staying at 3 shows that success ends them.
  await vi.advanceTimersByTimeAsync(20 * 60_000);
  expect([manager.available, docker.count(/^pull/)]).toEqual([true, 3]);
});

test('adopts current containers, stops outdated ones and removes what must not survive a restart', async () => {
  const { manager, docker, restarted } = await readyManager();
  for (const key of ['current', 'awaited', 'old', 'stopped', 'foreign', 'legacy']) await manager.ensure(key);
  await manager.ensure('ada.outside');
  const old = docker.container('norv-old');
  old.image = 'norv-computer:older';
  // As outdated as `old`, but `isPageNeeded` names this key below, so it has to keep running.
  docker.container('norv-awaited').image = old.image;
  docker.container('norv-stopped').running = false;
  Object.assign(docker.container('norv-foreign').labels, { 'norv.instance': 'dev', 'norv.config': 'x' });
  // This instance label counts as the manager's own, unlike `dev` above.
  docker.container('norv-legacy').labels['norv.instance'] = 'standard';
  for (const [name, instance] of [
    ['norv-helper-1', 'default'],
    ['norv-dev-helper-1', 'dev'],
    ['norvprobe-downloads-1', 'default'],
  ] as const) {
    // The copy is running and has no key label. Of the three, just `norv-helper-1` has to go: the
    // second belongs to another instance, and the third differs from it in its name alone.
    docker.containers.set(name, { ...old, labels: { 'norv.helper': '1', 'norv.instance': instance } });
  }

  docker.hasImage = false;
  // With stop and build both pending, `init` must still return. `old` is missing from the list
  // although its container has not stopped yet.
  const slow = docker.hold(/^(stop|build)/);
  const next = restarted({ isPageNeeded: (key) => key === 'awaited' });
  await next.init();
  expect(next.status().list.map(({ agentId, status }) => `${agentId} ${status}`)).toEqual([
    'current running',
    'awaited running',
    'legacy running',
  ]);
  // An adopted container keeps its secret; a new one would not match what already runs inside.
  expect(next.runtime('current').vncSecret).toBe(manager.runtime('current').vncSecret);
  expect([...docker.volumes].filter((volume) => volume.includes('outside'))).toEqual([]);

  slow.release();
  // Waits for the stop that was queued during `init`. The container is stopped, not removed.
  await next.endings.get('old');
  const names = (running: boolean) => [...docker.containers].filter(([, it]) => it.running === running);
  expect(names(false).map(([name]) => name)).toEqual(['norv-old', 'norv-stopped']);
  expect(names(true).map(([name]) => name)).toEqual([
    'norv-current',
    'norv-awaited',
    'norv-foreign',
    'norv-legacy',
    'norv-dev-helper-1',
    'norvprobe-downloads-1',
  ]);
});

test('adopts eight containers at a time, and lets no run start before leftover runs have ended', async () => {
  const { manager, docker, restarted } = await readyManager();
  for (let index = 0; index < 10; index++) await manager.ensure(`agent${index}`);
  docker.calls.length = 0;
  const sweep = docker.hold(/^exec/);
  const next = restarted();
  void next.init();
  await sweep.reached;
  const settled = vi.fn();
  // `agent9` is the tenth container and outside the first eight, so its `ensure` has to wait for
  // its turn.
  const waits = [next.ready.then(settled), next.ensure('agent9').then(settled)];
  // Lets promises that are already resolved run their callbacks, so that a wait that ended too
  // early would show up.
  await new Promise(setImmediate);
  expect([docker.count(/^exec/), settled.mock.calls.length]).toEqual([8, 0]);

  sweep.release();
  await Promise.all(waits);
  await next.init();
  // Ten sweeps and no `run`: every container was adopted, none created anew.
  expect([docker.count(/^exec/), docker.count(/^run/)]).toEqual([10, 0]);
});

test("a node removes other people's containers, spares helpers and pulls the image", async () => {
  const { manager, docker, restarted } = await readyManager();
  await Promise.all([manager.ensure('ada'), manager.ensure('ada.usr_1')]);
  Object.assign(docker, { local: false, hasImage: false }).calls.length = 0;
  const node = restarted({ ownsKey: (key) => key === 'ada.usr_1' });
  await node.init();
  await ensureImage(node);
  expect([...docker.containers.keys()]).toEqual(['norv-ada.usr_1']);
  // Just the container goes; the profile volume outlives it.
  expect(docker.volumes).toContain('norv-profile-ada');
  expect([docker.count(/norv\.helper/), docker.count(/^pull/)]).toEqual([0, 1]);
});

test('a node leaves the computers of a daemon on the same machine alone', async () => {
  const { manager, docker, restarted } = await readyManager();
  await Promise.all([manager.ensure('ada'), manager.ensure('ben')]);
  // Both computers have a person of the same name.
  const projectsFolder = '/home/mia/.norv/projects';
  // The source is the projects folder itself, as a daemon mounts it. The other container has a
  // mirrored copy whose path merely ends in the same folder. `ownsKey` denies both keys, so the
  // mount alone decides.
  docker.container('norv-ada').mounts.push(`${projectsFolder}:${projectsFolder}`);
  docker.container('norv-ben').mounts.push(`/home/mia/.norv-node/mirror${projectsFolder}:${projectsFolder}`);
  docker.local = false;
  await restarted({ ownsKey: () => false, projectsFolder }).init();
  expect([...docker.containers.keys()]).toEqual(['norv-ada']);
});

test('containers of deleted agents are removed at the start', async () => {
  const { manager, docker, restarted } = await readyManager();
  await Promise.all([manager.ensure('ada'), manager.ensure('ben')]);
  await restarted({ keyExists: (key) => key !== 'ada' }).init();
  expect([...docker.containers.keys()]).toEqual(['norv-ben']);
});

test('the volumes of removed people and deleted rounds go, at once and at the next start', async () => {
  const gone = new Set<string>();
  const { manager, docker, restarted } = await readyManager({ isAbandoned: (key) => gone.has(key) });
  const keys = ['agt_1', 'agt_1.usr_2', 'agt_1.usr_3', 'agt_1.round:chat_4'];
  for (const key of keys) await manager.ensure(key);
  // Several volumes belong to one key, hence the set. The colon of a round's key does not appear
  // in volume names.
  const owners = () => new Set([...docker.volumes].flatMap((name) => /agt_.*$/.exec(name) ?? []));
  gone.add('agt_1.usr_2');
  // Both computers are removed, but `agt_1` is not abandoned and keeps its volumes.
  for (const key of keys.slice(0, 2)) await removeComputer(manager, key);
  expect([...owners()]).toEqual(['agt_1', 'agt_1.usr_3', 'agt_1.roundchat_4']);
  gone.add('agt_1.round:chat_4');
  await restarted().init();
  // The volumes may still be going when `init` returns.
  await vi.waitUntil(() => owners().size === 2);
  expect([...owners()]).toEqual(['agt_1', 'agt_1.usr_3']);
});

test('of the earlier images, only the one before stays, and resting computers keep their files', async () => {
  const { docker, manager, restarted } = await readyManager({ image: 'x/norv-computer:1' });
  for (const key of ['ada', 'ben', 'eva']) await manager.ensure(key);
  for (const key of ['ada', 'ben']) await stopComputer(manager, key);
  docker.container('norv-ben').image = 'x/norv-computer:2';
  const images = ['x/norv-computer:3', 'x/norv-computer:2', 'x/norv-computer:1', 'x/norv-computer:0'];
  docker.olderImages = [...images, 'x/norv-computer:<none>'];
  // Version 3 failed to start, so version 2 has been in use until now.
  const next = restarted({ image: 'x/norv-computer:4', imageBefore: () => 'x/norv-computer:2' });
  // Keeps `eva` running on version 1, so that this image stays in use and its removal is refused.
  const renewed = docker.hold(/^stop .*eva/);
  await next.init();
  await ensureImage(next);
  // Versions 3 and 0 go, 5 - 2 = 3. Version 2 stays as the one before, although 3 is newer. `ada`
  // rested on version 1, so its container goes and its downloads volume stays.
  await vi.waitUntil(() => docker.olderImages.length === 3);
  expect([...docker.containers.keys()]).toEqual(['norv-ben', 'norv-eva']);
  expect(docker.olderImages).toEqual([images[1], images[2], 'x/norv-computer:<none>']);
  expect(docker.volumes).toContain('norv-downloads-ada');
  // With force, the image that `eva` uses could be lost.
  expect(docker.count(/^image rm (-f|.* -f)/)).toBe(0);
  renewed.release();
});

test('the image hash follows every file of the folder', () => {
  const { root } = testManager();
  expect(imageHash(join(root, 'missing'))).toBe('dev');
  mkdirSync(join(root, 'lib'));
  // Writing `a` again must give the first hash, so the content counts and not the time of writing.
  // The file lies in a subfolder to cover nested ones.
  const hashes = ['a', 'b', 'a'].map((content) => {
    writeFileSync(join(root, 'lib', 'start.sh'), content);
    return imageHash(root);
  });
  expect(hashes[0]).toMatch(/^[0-9a-f]{12}$/);
  expect(hashes.map((hash) => hash === hashes[0])).toEqual([true, false, true]);
});
