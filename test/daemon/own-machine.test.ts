/** A person's own machine as a node: the real service, connected to a running daemon. */

import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ComputerUseStatus } from '@norv/shared/computer-use/settings';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project, ProjectDetails, ProjectFolderList } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { startHelper } from '../fakes/helper.ts';
import { delegateStep, ownToolStep } from '../fakes/steps.ts';
import { TestMachine } from './node-process.ts';
import { startMacTask } from './own-mac.ts';
import { hire } from './requests.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

const NOWHERE = 'http://127.0.0.1:4';
const FAKE_DOCKER = join(import.meta.dirname, '../fakes/docker.mjs');

async function startHub(machine: TestMachine): Promise<{ daemon: TestDaemon; results(): string[] }> {
  const toolLog = join(machine.folder, 'tools');
  const daemon = await startDaemon({
    env: { ...WITH_COMMAND_LINE, NORV_COMPUTER: 'on', FAKE_TOOL_LOG: toolLog },
  });
  const lines = () => (existsSync(toolLog) ? readFileSync(toolLog, 'utf8').split('\n').filter(Boolean) : []);
  return { daemon, results: () => lines().map((line) => JSON.parse(line).output) };
}

test('a second node on the same folder is refused, and starts once the first is dead', async () => {
  const machine = new TestMachine();
  const first = await machine.startNode(NOWHERE);
  await first.logged('neuer Versuch in 2 s');
  const second = await machine.startNode(NOWHERE);
  expect(await second.ended()).toBe(1);
  expect(second.log()).toMatch(
    /Ein Knoten läuft schon für diesen Ordner \(PID \d+, .*node\.lock\) — erst ihn beenden/,
  );
  await first.kill('SIGKILL');
  const third = await machine.startNode(NOWHERE);
  await third.logged('neuer Versuch in 1 s');
  // The process ends by itself after its stop.
  expect(await third.kill()).toBe(0);
  expect(['node.lock', 'helper.json'].filter((name) => existsSync(join(machine.folder, name)))).toEqual([]);
});

test('a task that starts right after Docker has quit on its machine waits for it', async () => {
  const machine = new TestMachine();
  const { daemon } = await startHub(machine);
  await daemon.api('POST', '/api/setup/claude-token', { token: `sk-ant-oat01-${'a'.repeat(95)}` });
  const { code } = (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body;
  const { token } = await daemon.pair({ code });
  const docker = join(machine.folder, 'docker');
  for (const kind of ['containers', 'volumes']) mkdirSync(join(docker, kind), { recursive: true });
  writeFileSync(join(docker, 'log'), '');
  const dockerBin = join(docker, 'docker');
  const command = [process.execPath, FAKE_DOCKER, docker].map((part) => `"${part}"`).join(' ');
  writeFileSync(dockerBin, `#!/bin/sh\nexec ${command} "$@"\n`, { mode: 0o755 });
  await machine.startNode(daemon.url, { token, dockerBin });
  await expect.poll(daemon.log).toContain('Knoten verbunden');
  const ada = await hire(daemon, 'Ada');
  const ben = await hire(daemon, 'Ben');
  await daemon.api('PATCH', `/api/agents/${ada.agent.id}`, { location: 'mac' });
  await daemon.api('PATCH', `/api/agents/${ben.agent.id}`, { location: 'server' });

  writeFileSync(join(docker, 'down'), '');
  await daemon.api('POST', `/api/chats/${ben.chat.id}/messages`, {
    text: delegateStep('Ada', 'Bericht', 'Schreib ihn.'),
  });
  const task = async () => (await daemon.api<{ tasks: Task[] }>('GET', '/api/state')).body.tasks[0];
  await expect.poll(async () => (await task())?.status).toMatch(/waiting|blocked|done/);
  expect(await task()).toMatchObject({ status: 'waiting', waitsFor: 'mac' });
});

test('a project on the machine is made, mirrored and written back', async () => {
  const machine = new TestMachine();
  const { daemon } = await startHub(machine);
  const { code } = (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body;
  const { device, token } = await daemon.pair({ code });
  const app = join(machine.code, 'app');
  mkdirSync(app);
  writeFileSync(join(app, 'plan.txt'), 'eins');
  const node = await machine.startNode(daemon.url, { token });
  await expect.poll(daemon.log).toContain('Knoten verbunden');

  const listed = await daemon.api<ProjectFolderList>('POST', '/api/projects/list-folder', {
    deviceId: device.id,
  });
  expect(listed.body.entries).toMatchObject([{ path: machine.code }]);
  const values = { name: 'App', macFolder: app, deviceId: device.id };
  const { id } = (await daemon.api<Project>('POST', '/api/projects', values)).body;
  const mirrored = join(daemon.dataDir, 'device-projects', id, 'mirror');
  const read = (folder: string, name: string) => {
    const file = join(folder, name);
    return existsSync(file) ? readFileSync(file, 'utf8') : null;
  };
  await expect.poll(() => read(mirrored, 'plan.txt')).toBe('eins');
  const mirror = async () =>
    (await daemon.api<ProjectDetails>('GET', `/api/projects/${id}`)).body.device?.mirror;
  await expect.poll(async () => (await mirror())?.syncedAt).toBeTruthy();

  // The node watches the folder, and tells the daemon.
  writeFileSync(join(app, 'plan.txt'), 'zwei');
  await expect.poll(() => read(mirrored, 'plan.txt')).toBe('zwei');

  await hire(daemon, 'Ben', { level: 'L3' });
  const { agent } = await hire(daemon, 'Ada', { level: 'L3' });
  const chat = (await daemon.api<Chat>('POST', `/api/projects/${id}/chats`, { agentId: agent.id })).body;
  const file = { file_path: join(mirrored, 'neu.txt'), content: 'von Ben' };
  const brief = `#tool Write ${JSON.stringify(file)}\n#say Fertig`;
  const order = delegateStep('Ben', 'Datei', brief);
  const text = `Los\n---\n${order}`;
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
  await expect.poll(() => read(app, 'neu.txt')).toBe('von Ben');
  expect(node.log()).not.toContain(token);
});

test("an agent operates the owner's machine through its node", async () => {
  const machine = new TestMachine();
  const { daemon, results } = await startHub(machine);
  await machine.startNode(daemon.url, { platform: 'mac', name: 'Mein Mac' });
  await expect.poll(daemon.log).toContain('Knoten verbunden');
  const helper = await startHelper(join(machine.folder, 'helper.json'));
  const status = async () => (await daemon.api<ComputerUseStatus>('GET', '/api/computer-use/status')).body;
  await expect
    .poll(status)
    .toMatchObject({ device: 'Mein Mac', capabilities: { helper: { running: true } } });

  const task = await startMacTask(
    daemon,
    { computerUse: 'operate' },
    '#tool mcp__computer_use__click {"app":"Mail","id":"e7"}',
  );
  expect(await task.approve()).toMatchObject({ title: 'Ada möchte die App „Mail“ bedienen' });
  await expect.poll(results).toContain('erledigt');
  expect(helper.calls[0]).toMatchObject({ tool: 'click', args: { id: 'e7', _agent: 'Ada' } });
  await expect.poll(() => helper.controls.at(-1)).toMatch(/^end run_/);
});

test("an agent lists and fetches files of the owner's Mac, and nothing hidden or outside", async () => {
  const machine = new TestMachine();
  const downloads = join(machine.home, 'Downloads');
  mkdirSync(join(downloads, '.ssh'), { recursive: true });
  writeFileSync(join(downloads, 'rechnung.txt'), '42 €');
  symlinkSync(machine.code, join(downloads, 'link'));
  const { daemon, results } = await startHub(machine);
  await machine.startNode(daemon.url, { platform: 'mac', name: 'Mein Mac' });
  await expect.poll(daemon.log).toContain('Knoten verbunden');
  const { chat } = (
    await daemon.api<{ chat: Chat }>('POST', '/api/agents', { name: 'Ada', role: 'Liest', level: 'L1' })
  ).body;
  const calls = [
    { op: 'list' },
    { op: 'fetch', path: 'rechnung.txt' },
    { op: 'fetch', path: '.ssh/id' },
    { op: 'list', path: 'link' },
  ].map((call) => ownToolStep('mac_files', { folder: 'downloads', ...call }));
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text: ['Los', '---', ...calls].join('\n') });
  await expect.poll(results).toHaveLength(4);
  const [list = '', copy = '', ...refused] = results();
  expect(list).toContain('rechnung.txt');
  expect(list).not.toContain('.ssh');
  expect(readFileSync(/liegt unter (.*?) \(/.exec(copy)?.[1] ?? '', 'utf8')).toBe('42 €');
  expect(refused).toEqual([
    'Downloads: Versteckte Dateien und Ordner sind nicht freigegeben.',
    'Downloads: Diese Verknüpfung zeigt aus dem Ordner hinaus — nicht freigegeben.',
  ]);
});
