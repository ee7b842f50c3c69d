/*
 * Exports a daemon's data, lets the person edit their project folder, imports the older data again
 * and checks that the next sync keeps both the person's edits and the agent's. The command line
 * tool and both daemons share one data folder, while the project folder on the computer lies
 * outside it. The node is away from before the export until after the import, so each side changes
 * without the other.
 */
import { execFile, execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project, ProjectDetails } from '@norv/shared/records/project';
import { expect, onTestFinished, test } from 'vitest';
import { writeFiles } from '../../server/src/services/node/project-folders/testing.ts';
import { isolatedEnv } from './environment.ts';
import { TestMachine } from './node-process.ts';
import { COMMAND_LINE_TOOL, startDaemon } from './start.ts';

test('an import undoes nothing that the person has changed on their computer since the export', async () => {
  const machine = new TestMachine();
  const app = join(machine.code, 'app');
  mkdirSync(app);
  // One file for each case: the person edits `angebot.txt` and deletes `alt.txt`, and the agent
  // edits `agent.txt`.
  writeFiles(app, { 'angebot.txt': 'v0', 'alt.txt': 'v0', 'agent.txt': 'v0' });
  const top = mkdtempSync(join(tmpdir(), 'norv-mirror-'));
  onTestFinished(() => rmSync(top, { recursive: true, force: true, maxRetries: 10 }));
  const dataDir = join(top, 'data');
  const start = () => startDaemon({ dataDir, env: { NORV_COMPUTER: 'on' } });
  const norvd = (command: string) => {
    const env = { ...isolatedEnv(top), NORV_DATA_DIR: dataDir };
    return promisify(execFile)(process.execPath, [COMMAND_LINE_TOOL, command, join(top, 'a.tar.gz')], {
      env,
    });
  };

  let daemon = await start();
  const { code } = (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body;
  const { token, device } = await daemon.pair({ code });
  const node = await machine.startNode(daemon.url, { token });
  await expect.poll(async () => (await daemon.api<unknown[]>('GET', '/api/nodes')).body).toHaveLength(1);
  const values = { macFolder: app, deviceId: device.id };
  const { id } = (await daemon.api<Project>('POST', '/api/projects', values)).body;
  const details = async () => (await daemon.api<ProjectDetails>('GET', `/api/projects/${id}`)).body;
  await expect.poll(async () => (await details()).device?.mirror?.syncedAt).toBeTruthy();
  const { folder } = await details();
  await node.kill();
  // Written after the node has gone, so the agent's version is in the mirror and in the export,
  // but not yet on the computer.
  writeFiles(folder, { 'agent.txt': 'by agent' });
  await norvd('export');
  // A mirror that was read before its state would replace newer files on the computer.
  const packed = execFileSync('tar', ['-tzf', join(top, 'a.tar.gz')], { encoding: 'utf8' }).split('\n');
  const ofMirror = packed.filter((name) => name.includes('/mirror'));
  expect(ofMirror[0]).toBe(`./device-projects/${id}/mirror.json`);
  expect(ofMirror).toHaveLength(5);

  writeFiles(app, { 'angebot.txt': 'v1' });
  rmSync(join(app, 'alt.txt'));
  await daemon.kill();
  await norvd('import');
  daemon = await start();
  await machine.startNode(daemon.url, { token });
  await expect.poll(() => readFileSync(join(app, 'agent.txt'), 'utf8')).toBe('by agent');
  // The arrival of one file does not mean that the sync is over, so the comparison waits for its
  // end.
  await expect.poll(async () => (await details()).device?.mirror?.syncing).toBe(false);
  // With several files, `tail` prints a header with the name before each content. The one string
  // thus shows that the deleted `alt.txt` has not come back, and that `v1` has survived the import
  // of `v0`.
  expect(execFileSync('sh', ['-c', 'tail -n +1 *'], { cwd: app }).toString()).toBe(
    '==> agent.txt <==\nby agent\n==> angebot.txt <==\nv1',
  );
  // `diff` exits with an error when the folders differ, which makes `execFileSync` throw.
  expect(execFileSync('diff', ['-r', app, folder]).toString()).toBe('');
});
