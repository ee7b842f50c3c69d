import { EventEmitter } from 'node:events';
import { normalizeCapabilities } from '@norv/shared/computer-use/capabilities';
import type { ServerEvent } from '@norv/shared/events';
import type { AgentLocation } from '@norv/shared/records/agent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import { ON_SERVER } from '#services/node/last-machines.ts';
import { ComputerDispatcher } from './index.ts';
import { ComputerManager } from './manager/index.ts';
import { MemoryDocker, readyManager } from './manager/testing.ts';

// The spies sit on the prototype because `signInNode` constructs a manager for each node itself,
// so a test could not stub those instances beforehand.
beforeEach(() => {
  vi.spyOn(ComputerManager.prototype, 'cdpOk').mockResolvedValue(true);
  vi.spyOn(ComputerManager.prototype, 'guardCdp').mockResolvedValue();
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Stands in for a node's connection. It emits `docker` and `closed`, to which `signInNode`
 * listens, and keeps its own Docker, so a test can tell on which machine a container was started.
 */
class Node extends EventEmitter {
  readonly deviceId: string;
  readonly dataDir: string;
  readonly docker: MemoryDocker;
  readonly hello;
  closed = false;

  constructor(deviceId: string, dataDir: string, hasDocker = true, docker = new MemoryDocker()) {
    super();
    this.deviceId = deviceId;
    this.dataDir = dataDir;
    this.docker = docker;
    this.docker.local = false;
    const capabilities = normalizeCapabilities({ helper: { running: true } }, 'mac');
    const has = {
      folders: true,
      mirror: true,
      macFiles: true,
      httpParts: true,
      modelCalls: true,
      capabilities,
    };
    // The name equals the device id, so `onNode`, which returns the name, can be compared with
    // ids. The port returns in the address that `norvUrlFor` builds.
    const facts = { name: deviceId, platform: 'mac', version: '1', image: 'norv/x:1', mcpPort: 4338 };
    this.hello = { ...facts, ...has, docker: hasDocker };
  }

  target() {
    return this.docker;
  }

  setDocker(docker: boolean): void {
    // Change the field before the event: the listener computes the availability from
    // `hello.docker` at once and would otherwise announce the old state.
    this.hello.docker = docker;
    this.emit('docker', docker);
  }

  close(): void {
    // A newer sign-in of the same device also calls this, so a repeated call must not emit
    // `closed` twice.
    if (this.closed) return;
    this.closed = true;
    this.emit('closed');
  }
}

/** A device belongs to the person whose name it begins with. Keys are "<agent>" for the owner or "<agent>.<person>". */
async function scene(initial: AgentLocation = 'mac') {
  // An object rather than a string, because `locationOf` reads it at each decision. A test can
  // thus change the workplace while a computer runs.
  const agent = { location: initial };
  const { manager, docker, root } = await readyManager();
  const events: ServerEvent[] = [];
  // Only the first folder fits the shape that a node accepts below its data folder, which is
  // `root` here. The other two must be filtered out of a node's mounts.
  const folders = [`${root}/device-projects/prj_1/mirror`, `${root}/projects-elsewhere/own`, '/srv/own'];
  const computers = new ComputerDispatcher({
    local: manager,
    base: { ...manager.cfg, extraFolders: () => folders },
    locationOf: () => agent.location,
    emit: (event) => events.push(event),
    // "ada" has no second part, so it counts as "owner" and owns "owner-1" but not "usr_mia-1".
    // The key "ada.usr_mia" would own the latter.
    owns: (deviceId, key) => deviceId.startsWith(key.split('.')[1] ?? 'owner'),
  });
  // Pass `presentDocker` to prepare failures, held commands or containers, because the sign-in
  // starts the node's manager immediately.
  const signIn = (deviceId: string, hasDocker?: boolean, presentDocker?: MemoryDocker) => {
    const node = new Node(deviceId, root, hasDocker, presentDocker);
    computers.signInNode(node as unknown as NodeConnection);
    return node;
  };
  return { agent, computers, manager, docker, events, folders, signIn };
}

test("a computer starts on its person's node, and otherwise here", async () => {
  const { computers, docker, signIn, folders } = await scene('auto');
  const foreign = signIn('usr_mia-1');
  await computers.ensure('ada');
  expect([docker.count(/^run/), computers.onNode('ada'), computers.norvUrlFor('ada')]).toEqual([
    1,
    null,
    null,
  ]);
  expect([computers.nextNode('ada'), computers.available]).toEqual([null, true]);

  // A running computer is not moved.
  const own = signIn('owner-1');
  // With `auto` and no machine named, no place is required, so the computer stays here even though
  // it is idle.
  expect(computers.nextNode('ada')).toBeNull();
  await computers.ensure('ada');
  expect(own.docker.containers.size).toBe(0);
  await computers.stop('ada');
  // `ensure` waits for the start-up of the node's manager, which has only begun.
  const late = signIn('owner-1');
  expect(computers.nextNode('ada')).toEqual({ deviceId: 'owner-1', name: 'owner-1' });
  await computers.ensure('ada');
  expect([computers.onNode('ada'), computers.norvUrlFor('ada')]).toEqual([
    'owner-1',
    'http://host.docker.internal:4338',
  ]);
  // The second sign-in of "owner-1" has closed the first connection, and the start went to the new
  // one.
  expect([own.closed, foreign.docker.containers.size, late.docker.containers.size]).toEqual([true, 0, 1]);
  const [container] = late.docker.containers.values();
  expect(container?.image).toBe('norv/x:1');
  expect(container?.mounts.filter((mount) => folders.some((folder) => mount.startsWith(folder)))).toEqual([
    `${folders[0]}:${folders[0]}`,
  ]);
  // One entry per key: if the local manager has a record too, that of the assigned node replaces
  // it.
  expect(computers.status().list).toMatchObject([{ agentId: 'ada', status: 'running' }]);

  late.close();
  // The sign-out drops the assignment, so `info` now asks the local manager, where the computer
  // was stopped.
  expect([computers.onNode('ada'), computers.info('ada').status]).toEqual([null, 'off']);
  expect(computers.nodeList().map(({ deviceId }) => deviceId)).toEqual(['usr_mia-1']);
});

test("a computer that belongs on its person's node leaves this machine as soon as nothing uses it", async () => {
  const { computers, signIn } = await scene('mac');
  // Without a connected node, even `mac` leaves the place open, and the computer starts here.
  await computers.ensure('ada');
  const release = computers.use('ada');
  signIn('owner-1');
  expect(computers.nextNode('ada')).toBeNull();
  release();
  await computers.ensure('ada');
  expect(computers.onNode('ada')).toBe('owner-1');
});

test('an agent that gets the server as its workplace leaves the laptop as soon as nothing uses its computer', async () => {
  const { agent, computers, signIn } = await scene('auto');
  signIn('owner-1');
  await computers.ensure('ada');
  const release = computers.use('ada');
  agent.location = 'server';
  // The server is now required, but the use blocks the move. `isHeld` is true exactly because the
  // required and the next place differ.
  expect([computers.nextNode('ada')?.name, computers.isHeld('ada')]).toEqual(['owner-1', true]);
  release();
  expect([computers.nextNode('ada'), computers.isHeld('ada')]).toEqual([null, false]);
  await computers.ensure('ada');
  expect(computers.onNode('ada')).toBeNull();
});

test("a reset deletes the data on this machine and on all of the person's nodes", async () => {
  const { agent, computers, docker, signIn } = await scene('auto');
  await computers.ensure('ada');
  await computers.stop('ada');
  const [own, foreign] = [signIn('owner-1'), signIn('usr_mia-1')];
  await computers.ensure('ada');
  agent.location = 'server';
  // This third start moves the computer back here, so that both this machine and "owner-1" have
  // its volumes.
  await computers.ensure('ada');
  // Added by hand, because no start of "ada" reaches this node. The reset must spare it, as the
  // node belongs to another person.
  foreign.docker.volumes.add('norv-profile-ada');
  const places = [docker, own.docker, foreign.docker];
  const have = (volume: string) => places.map(({ volumes }) => volumes.has(volume));
  expect(have('norv-profile-ada')).toEqual([true, true, true]);
  await computers.resetProfile('ada');
  expect(have('norv-profile-ada')).toEqual([false, false, true]);
  await computers.resetFiles('ada');
  expect(have('norv-downloads-ada')).toEqual([false, false, false]);
});

test('a computer starts on a node whose Docker has answered too late when the node connected', async () => {
  const { computers, signIn } = await scene();
  const docker = new MemoryDocker();
  const answers = docker.fail(/^version/, 'timeout');
  signIn('owner-1', true, docker);
  // The place is `mac` and the node claims to have Docker, so the start fails there instead of
  // falling back to this machine.
  await expect(computers.ensure('ada')).rejects.toThrow('Docker nicht erreichbar');
  answers();
  await computers.ensure('ada');
  expect(computers.onNode('ada')).toBe('owner-1');
});

test('a computer moves to the machine with the files of its next run as soon as nothing uses it', async () => {
  const { computers, signIn } = await scene('auto');
  await computers.ensure('ada');
  const release = computers.use('ada');
  for (const machine of ['owner-1', 'owner-2']) signIn(machine);
  expect(computers.nextNode('ada', 'owner-2')).toBeNull();
  release();
  // "owner-2" comes first, since the order of sign-in would favour "owner-1". The second round
  // then checks a move between two nodes.
  for (const machine of ['owner-2', 'owner-1']) {
    await computers.ensure('ada', { machine });
    expect(computers.onNode('ada')).toBe(machine);
  }
  await computers.ensure('ada', { machine: ON_SERVER });
  expect(computers.onNode('ada')).toBeNull();
});

test('while a node downloads the image, agents that may work anywhere start here, and then go there', async () => {
  const { computers, signIn } = await scene('auto');
  const docker = new MemoryDocker();
  docker.hasImage = false;
  const download = docker.hold(/^pull/);
  signIn('owner-1', true, docker);
  await download.reached;
  // Naming the node makes no difference: under `auto`, a node that lacks the image is passed over
  // while this machine can start the computer.
  for (const machine of [null, 'owner-1']) {
    await computers.ensure('ada', { machine });
    expect([computers.onNode('ada'), computers.isPreparing('owner-1')]).toEqual([null, true]);
    // A running computer would stay here anyway, so without this stop neither the next round nor
    // the last `ensure` would test the choice.
    await computers.stop('ada');
  }
  download.release();
  await vi.waitUntil(() => !computers.isPreparing('owner-1'));
  await computers.ensure('ada');
  expect(computers.onNode('ada')).toBe('owner-1');
});

test('agents of the server, external runs and pinned runs never use a node', async () => {
  const server = await scene('server');
  const node = server.signIn('owner-1');
  await server.computers.ensure('ada');
  expect(node.docker.containers.size).toBe(0);

  const { computers, docker, signIn } = await scene('auto');
  const mac = signIn('owner-1');
  await computers.ensure('ada');
  const release = computers.use('ada');
  // A use on the node cannot be interrupted, so there is no pin and the result is null.
  expect(await computers.keepLocal('ada')).toBeNull();
  release();
  // A turn that begins while the container on the node stops must not join it.
  const stop = mac.docker.hold(/^stop/);
  const pinning = computers.keepLocal('ada');
  await stop.reached;
  await computers.ensure('ada');
  // `keepLocal` sets the pin before it awaits the stop, so this start goes here although the
  // node's container is still ending.
  expect([computers.onNode('ada'), docker.count(/^run/)]).toEqual([null, 1]);
  stop.release();
  const unpin = await pinning;
  unpin?.();
  // A repeated release has no effect. Otherwise it could take away the pin of another run with the
  // same key.
  unpin?.();
});

test('a computer that kept running while its node was disconnected is operated there', async () => {
  const { computers, signIn } = await scene('auto');
  const before = signIn('owner-1');
  const { docker } = before;
  await computers.ensure('ada');
  before.close();
  // The same Docker returns with its container still running. The new manager reports it, and that
  // event assigns the key to the node again.
  signIn('owner-1', true, docker);
  await vi.waitUntil(() => computers.status().list.some(({ status }) => status === 'running'));
  expect([computers.onNode('ada'), docker.count(/^stop/)]).toEqual(['owner-1', 0]);
  await computers.stop('ada');
  expect([docker.count(/^stop/), computers.status().list[0]?.status]).toEqual([1, 'off']);
});

test("a computer that kept running here while the daemon restarted stays, even if its person's node connects", async () => {
  const { computers, manager, signIn } = await scene('auto');
  // The manager knows the container without a placement by the dispatcher, as after an adoption.
  await manager.ensure('ada');
  const node = signIn('owner-1');
  // The dispatcher has no assignment for the key, but the local manager reports the computer as
  // not `off`, which is enough to keep it here.
  await computers.ensure('ada');
  expect([computers.onNode('ada'), node.docker.containers.size]).toEqual([null, 0]);
});

test('a node without Docker runs nothing until Docker comes', async () => {
  const { computers, manager, events, signIn } = await scene();
  manager.setAvailable(false, 'Docker fehlt');
  const node = signIn('owner-1', false);
  expect([computers.available, computers.neededNode('ada')]).toEqual([false, null]);
  node.setDocker(true);
  // The hint comes from the local manager alone, so it remains although the node has made
  // computers available.
  expect(computers.status()).toMatchObject({ available: true, hint: 'Docker fehlt' });
  expect(events.at(-1)).toMatchObject({ type: 'computer.availability', available: true });
  await computers.ensure('ada');
  expect(computers.onNode('ada')).toBe('owner-1');
  await computers.remove('ada');
  expect(node.docker.containers.size).toBe(0);
  node.close();
  // The sign-out announces the availability last, after the nodes, so the final event is the one
  // to check.
  expect(events.at(-1)).toMatchObject({ type: 'computer.availability', available: false });
});
