/*
 * Runs real syncs between a test hub and a machine with its own file mirror, then ends the pairing
 * and checks which files survive on either side. The first sync stores what both sides have, and
 * takeBack later deletes by that record, so each scenario has to sync before it revokes. Writes
 * made after the sync stand for work that the hub doesn't know. The last test needs no machine,
 * because it writes the stored state directly. A refusal is remembered per device id in
 * take-back.ts for ten minutes, across the tests here.
 */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testAgent, testDevice } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { testHub, testMachine } from '../service/testing.ts';
import { runBegins } from './run-files.ts';
import { stateFile } from './sync/state.ts';
import { mustTakeBack, takeBack } from './take-back.ts';
import { read, runOn, write } from './testing.ts';

test('a revoked laptop deletes what came from the hub, and keeps what exists only there', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { engine } = testEngine();
  const { daemonOptions, projects, store } = engine;
  const device = testDevice(store, 'dev_1');
  write(join(projects.root, 'Maier/steuer.txt'), 'geheim');
  write(join(projects.root, 'Huber/brief.txt'), 'vom Server');
  // Nothing was synced yet, so no state file exists for this device and there is nothing to clean
  // up.
  expect(mustTakeBack(engine, device)).toBe(false);

  const hub = await testHub();
  const machine = testMachine();
  const accepted = hub.accept(daemonOptions.dataDir);
  const ended = vi.fn();
  await machine.start(hub.url, { onEnded: ended });
  const connection = await accepted;
  await runOn(connection, [projects.root]);
  const here = (path: string) => join(machine.mirror, projects.root, path);
  expect(read(here('Maier/steuer.txt'))).toBe('geheim');
  // Changed after the sync, so it no longer matches the stored state and must survive the
  // deletion.
  write(here('Huber/brief.txt'), 'vom Agenten ergänzt');

  engine.devices.revoked(device);
  expect(mustTakeBack(engine, device)).toBe(true);
  // Counts connections from here on. The one already open isn't included, so a single call would
  // mean that the machine came back after its pairing ended.
  const further = vi.fn();
  hub.server.on('connection', further);
  await takeBack(engine, connection, true);
  // takeBack returns once it has closed its own side. The machine learns of that later, so the
  // result has to be polled.
  await expect.poll(() => ended.mock.calls.length).toBe(1);
  // Maier held only the unchanged file from the hub, so the emptied folder goes as well.
  expect(readdirSync(here(''))).toEqual(['Huber']);
  expect(read(here('Huber/brief.txt'))).toBe('vom Agenten ergänzt');
  expect(existsSync(join(projects.root, 'Maier/steuer.txt'))).toBe(true);
  expect(mustTakeBack(engine, device)).toBe(false);
  expect(further).not.toHaveBeenCalled();
});

test('a revoked laptop that is paired again brings what exists only there, and gets back what it has deleted', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { engine } = testEngine();
  const { daemonOptions, devices, projects, store } = engine;
  for (const id of ['dev_1', 'dev_2', 'dev_3']) testDevice(store, id);
  const names = ['Maier/steuer.txt', 'Huber/brief.txt'];
  // Maier/alt.txt is left out of names because the server deletes it later, and it must not be
  // expected at the end.
  for (const name of [...names, 'Maier/alt.txt']) write(join(projects.root, name), 'vom Server');
  const hub = await testHub();
  const machine = testMachine();
  const here = (path: string) => join(machine.mirror, projects.root, path);
  const connect = async (deviceId: string) => {
    // Starts waiting before the machine connects, so that its connection isn't missed.
    const accepted = hub.accept(daemonOptions.dataDir, { deviceId });
    const node = await machine.start(hub.url);
    return { node, connection: await accepted };
  };
  const first = await connect('dev_1');
  await runOn(first.connection, [projects.root]);
  write(here('Huber/notiz.txt'), 'nur hier');
  rmSync(join(projects.root, 'Maier/alt.txt'));

  // The connection breaks when the laptop has deleted some of the files.
  devices.revoked('dev_1');
  // Stands for a deletion that stopped halfway: steuer.txt is gone, while brief.txt is still
  // there.
  rmSync(here(names[0] ?? ''));
  await first.node.stop();
  const second = await connect('dev_2');
  await runOn(second.connection, [projects.root]);
  const all = [...names, 'Huber/notiz.txt'];
  const content = ['vom Server', 'vom Server', 'nur hier'];
  // The missing steuer.txt must not count as a deletion by the laptop, or the sync would remove it
  // from the server too.
  expect(all.map((name) => read(join(projects.root, name)))).toEqual(content);
  expect(all.map((name) => read(here(name)))).toEqual(content);
  // The server has deleted this file meanwhile.
  expect([here(''), projects.root].map((top) => read(join(top, 'Maier/alt.txt')))).toEqual([null, null]);

  // The laptop now deletes all files that came from the server.
  write(here('Huber/zweite.txt'), 'nur hier');
  devices.revoked('dev_2');
  // As the machine is revoked, zweite.txt isn't fetched first. It reaches the server only with the
  // sync as dev_3.
  await takeBack(engine, second.connection, true);
  await expect.poll(() => existsSync(here('Maier'))).toBe(false);
  expect(read(here('Huber/zweite.txt'))).toBe('nur hier');
  await second.node.stop();
  await runOn((await connect('dev_3')).connection, [projects.root]);
  expect(read(join(projects.root, 'Huber/zweite.txt'))).toBe('nur hier');
  expect(all.map((name) => read(join(projects.root, name)))).toEqual(content);
});

test('nothing waits for a laptop that its person has disconnected', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { engine } = testEngine();
  const device = testDevice(engine.store, 'dev_1');
  const hub = await testHub();
  const accepted = hub.accept(engine.daemonOptions.dataDir);
  const ended = vi.fn();
  const node = await testMachine().start(hub.url, { leaves: true, onEnded: ended });
  expect(engine.machineState(device)).toBe('away');
  // With false, files left from runs are fetched first, and the device is revoked at the end. No
  // folder was synced, so there is nothing to delete.
  await takeBack(engine, await accepted, false);
  expect(engine.machineState(device)).toBe('gone');
  await expect.poll(() => ended.mock.calls.length).toBe(1);
  expect(node.reached).toBe(true);
});

test('a laptop that is paired again keeps what it has not returned, and a revoked one is named in the chat', () => {
  const { engine } = testEngine();
  const { store, devices, daemonOptions, projects } = engine;
  const { agent, chat } = testAgent(store);
  for (const id of ['dev_1', 'dev_2']) testDevice(store, id);
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  runBegins(store, 'dev_1', runId, [projects.root]);
  // mustTakeBack looks only for the name of this file, so an empty list of files is enough.
  write(stateFile(daemonOptions.dataDir, 'dev_1', projects.root), '{"files":{}}');

  devices.onReplaced('dev_1', 'dev_2');
  devices.revoked('dev_1');
  // The state file now belongs to dev_2. Revoking dev_1 therefore finds nothing to take back and,
  // as checked next, reports no lost run.
  expect(['dev_1', 'dev_2'].map((id) => mustTakeBack(engine, id))).toEqual([false, true]);
  expect(store.messages(chat.id)).toEqual([]);
  devices.revoked('dev_2');
  expect(store.messages(chat.id).map(({ text }) => text)).toEqual([
    expect.stringMatching(
      /^MacBook gehört nicht mehr dazu\. Was der Agent dort zuletzt geschrieben hat, fehlt/,
    ),
  ]);
});
