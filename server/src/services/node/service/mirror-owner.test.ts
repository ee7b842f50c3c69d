import { mkdtempSync, readdirSync, realpathSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { read, runOn, write } from '../hub/testing.ts';
import { useMirrorOf } from './mirror-owner.ts';
import { testHub, testMachine } from './testing.ts';

function tempFolder(): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'norv-owner-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** A laptop on which two servers, whose data folders have the same path, let agents work in turn. */
async function sharedLaptop() {
  const top = tempFolder();
  const dataDir = join(top, 'data');
  const projects = join(dataDir, 'projects');
  const hub = await testHub();
  const machine = testMachine();
  /** Lets an agent of this server work on the laptop, and returns the server's files afterwards. */
  const workFor = async (serverId: string, file: string) => {
    const own = join(top, serverId);
    write(join(own, 'projects', `${serverId}.txt`), serverId);
    renameSync(own, dataDir);
    const accepted = hub.accept(dataDir, { deviceId: `dev_${serverId}`, serverId });
    const pin = { file: join(machine.folder, 'hub.json'), pairing: serverId };
    const node = await machine.start(hub.url, { pin });
    const connection = await accepted;
    await runOn(connection, [projects]);
    // The server gets this file with the next run.
    write(join(machine.mirror, projects, file), 'by an agent');
    await node.stop();
    connection.close();
    renameSync(dataDir, own);
    return readdirSync(join(own, 'projects')).sort();
  };
  return { machine, workFor };
}

test('two servers whose data folders have the same path get none of each other’s files', async () => {
  const { workFor } = await sharedLaptop();
  expect(await workFor('ws_a', 'first')).toEqual(['ws_a.txt']);
  expect(await workFor('ws_b', 'second')).toEqual(['ws_b.txt']);
  expect(await workFor('ws_a', 'third')).toEqual(['first', 'ws_a.txt']);
  expect(await workFor('ws_b', 'fourth')).toEqual(['second', 'ws_b.txt']);
});

test('after the update from version 0.40, only the server that was connected last gets the copies', async () => {
  for (const next of ['ws_a', 'ws_b']) {
    const { machine, workFor } = await sharedLaptop();
    await workFor('ws_a', 'first');
    // Version 0.40 did not store to which server the copies belong.
    rmSync(join(machine.folder, 'mirror-owner'));
    expect(await workFor(next, 'second')).toEqual(next === 'ws_a' ? ['first', 'ws_a.txt'] : ['ws_b.txt']);
  }
});

test('an exchange that was killed halfway is completed for either server', () => {
  for (const next of ['ws_a', 'ws_b']) {
    const mirror = join(tempFolder(), 'mirror');
    for (const server of ['ws_a', 'ws_b']) {
      useMirrorOf(server, mirror);
      write(join(mirror, 'file'), server);
    }
    // The node program was killed after the folder of the second server was put aside.
    renameSync(mirror, `${mirror}-ws_b`);
    useMirrorOf(next, mirror);
    expect(read(join(mirror, 'file'))).toBe(next);
  }
});
