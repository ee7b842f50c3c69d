import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testDevice } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { testHub, testMachine } from '../service/testing.ts';
import { mustTakeBack, takeBack } from './take-back.ts';
import { read, runOn, write } from './testing.ts';

test('a revoked laptop deletes what came from the hub, and keeps what exists only there', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { engine } = testEngine();
  const { daemonOptions, projects, store } = engine;
  const device = testDevice(store, 'dev_1');
  write(join(projects.root, 'Maier/steuer.txt'), 'geheim');
  write(join(projects.root, 'Huber/brief.txt'), 'vom Server');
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
  write(here('Huber/brief.txt'), 'vom Agenten ergänzt');

  engine.devices.revoked(device);
  expect(mustTakeBack(engine, device)).toBe(true);
  const further = vi.fn();
  hub.server.on('connection', further);
  await takeBack(engine, connection, true);
  await expect.poll(() => ended.mock.calls.length).toBe(1);
  expect(readdirSync(here(''))).toEqual(['Huber']);
  expect(read(here('Huber/brief.txt'))).toBe('vom Agenten ergänzt');
  expect(existsSync(join(projects.root, 'Maier/steuer.txt'))).toBe(true);
  expect(mustTakeBack(engine, device)).toBe(false);
  expect(further).not.toHaveBeenCalled();
});
