import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerEventOf } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project, ProjectDetails, ProjectGitInfo } from '@norv/shared/records/project';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { HubMessage } from '../../server/src/services/node/messages.ts';
import * as folders from '../../server/src/services/node/project-folders/index.ts';
import { type DeviceFolders, deviceFolders } from '../../server/src/services/node/project-folders/testing.ts';
import { git } from '../../server/src/services/projects/testing.ts';
import { type GitHost, startGitHost } from '../fakes/git-host.ts';
import { FakeNode } from '../fakes/node.ts';
import { FROM_OUTSIDE, startDaemon, type TestDaemon, type TestDevice, WITH_COMMAND_LINE } from './start.ts';

const REPO = 'firma/app';

let device: DeviceFolders;
let host: GitHost;
beforeEach(async () => {
  device = deviceFolders();
  host = await startGitHost();
  vi.stubEnv('HOME', device.home);
  vi.stubEnv('PATH', `${host.bin}:${process.env.PATH}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  host.close();
  device.remove();
});

test('an agent goes on while the computer with its project is off, and the person takes over the branch', async () => {
  host.push(REPO, { 'a.txt': 'v1' });
  const app = join(device.code, 'app');
  execFileSync('git', ['clone', '-q', `git@git.example.test:${REPO}.git`, app]);

  const daemon = await startDaemon({ env: { ...WITH_COMMAND_LINE, NORV_COMPUTER: 'on' } });
  const { code } = (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body;
  const mac = await daemon.pair({ code });
  let node = await connect(daemon, mac);
  const values = { name: 'App', macFolder: app, deviceId: mac.device.id };
  const { id } = (await daemon.api<Project>('POST', '/api/projects', values)).body;
  const page = async () => (await daemon.api<ProjectDetails>('GET', `/api/projects/${id}`)).body;
  await expect.poll(async () => (await page()).device?.mirror?.syncedAt).toBeTruthy();

  const ask = (method: string, path = '', body?: unknown) =>
    daemon.api<ProjectGitInfo & { error?: string }>(method, `/api/projects/${id}/git${path}`, body);
  expect((await ask('PATCH', '', { offlineGit: true })).status).toBe(409);
  const { access } = (await ask('POST', '/deploy-key')).body;
  host.addKey(REPO, access.deployKey ?? '');
  expect((await ask('POST', '/check')).body).toMatchObject({ checkError: null, host: 'git.example.test' });
  expect((await ask('PATCH', '', { offlineGit: true })).body).toMatchObject({ offlineGit: true });

  const { agent } = (
    await daemon.api<{ agent: Agent }>('POST', '/api/agents', { name: 'Ada', role: 'Schreibt', level: 'L3' })
  ).body;
  await daemon.api('POST', '/api/agents', { name: 'Ben', role: 'Schreibt', level: 'L3' });
  node.socket.terminate();
  await expect.poll(async () => (await page()).device?.online).toBe(false);
  const main = host.push(REPO, { 'a.txt': 'v2' });

  const chat = (await daemon.api<Chat>('POST', `/api/projects/${id}/chats`, { agentId: agent.id })).body;
  const socket = await daemon.socket();
  const brief = '#tool Write {"file_path":"repo/b.txt","content":"neu"}\n#say Fertig';
  // biome-ignore lint/suspicious/noThenProperty: the tool's argument has this name
  const order = { agent: 'Ben', title: 'Datei', brief, then: 'Ich sage Bescheid.' };
  const text = `Los\n---\n#tool mcp__norv__ask_colleague ${JSON.stringify(order)}`;
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
  const { message } = await socket.next<ServerEventOf<'message.new'>>(
    (event) => event.type === 'message.new' && /gepusht|Keine Änderungen/.test(event.message.text),
  );
  const [branch = ''] = /norv\/ben-\w{6}/.exec(message.text) ?? [];
  expect(message.text).toBe(`Handy ist offline — Ergebnis liegt auf Branch ${branch} (gepusht).`);
  expect(host.git(REPO, 'rev-parse', 'main', `${branch}^`)).toBe(`${main}\n${main}`);
  expect(host.git(REPO, 'diff', '--name-status', 'main', branch)).toBe('A\tb.txt');

  node = await connect(daemon, mac);
  const action = (name: string) => ask('POST', '/branch', { name: branch, action: name });
  writeFileSync(join(app, 'a.txt'), 'offen');
  expect(await action('checkout')).toMatchObject({
    status: 409,
    body: { error: 'Am Mac nicht ausgecheckt: offene Änderungen — erst committen oder stashen' },
  });
  git(app, 'checkout', '-q', '.');
  expect((await action('checkout')).status).toBe(200);
  expect([git(app, 'branch', '--show-current'), readFileSync(join(app, 'b.txt'), 'utf8')]).toEqual([
    branch,
    'neu',
  ]);
  expect((await action('done')).status).toBe(200);
  expect((await ask('PATCH', '', { remote: `git@git.example.test:${REPO}-neu.git` })).body.offlineGit).toBe(
    false,
  );
  expect((await ask('PATCH', '', { offlineGit: true })).status).toBe(409);

  // Killed while it uses the key, the daemon removes it at its next start.
  const keys = () =>
    readdirSync(tmpdir()).filter((name) => name.startsWith(`norv-ssh-${daemon.process.pid}-`));
  expect(keys()).toEqual([]);
  writeFileSync(join(host.bin, 'ssh'), '#!/bin/sh\nexec sleep 5\n');
  const check = ask('POST', '/check').catch(() => null);
  await expect.poll(keys).toHaveLength(1);
  await daemon.kill('SIGKILL');
  await check;
  expect(keys()).toHaveLength(1);
  await startDaemon({ dataDir: daemon.dataDir });
  expect(keys()).toEqual([]);
  node.socket.terminate();
}, 120_000);

/** Connects the person's computer, which answers with the device's real functions. */
async function connect(daemon: TestDaemon, mac: TestDevice): Promise<FakeNode> {
  const headers = { ...FROM_OUTSIDE, authorization: `Bearer ${mac.token}` };
  const hello = { name: 'Handy', folders: true, mirror: true };
  const node = new FakeNode(`${daemon.url.replace('http', 'ws')}/node`, device.top, { hello, headers });
  node.answer = (message) => answer(device.rootsFile, message);
  await expect.poll(() => node.log).toContain('welcome');
  return node;
}

async function answer(roots: string, message: HubMessage) {
  switch (message.t) {
    case 'folder-info':
      return { info: await folders.folderInfo(roots, message.path) };
    case 'mirror-manifest':
      return { ...(await folders.deviceManifest(roots, message.path)) };
    case 'mirror-pack':
      return { bytes: await folders.devicePack(roots, message.path, message.files) };
    case 'mirror-write':
      return { ...(await folders.deviceWrite(roots, message.path, message.entries as folders.WriteEntry[])) };
    case 'git-manifest':
      return { manifest: await folders.deviceGitManifest(roots, message.path) };
    case 'git-pack':
      return { bytes: await folders.deviceGitPack(roots, message.path, message.files) };
    case 'git-ff':
      return { ...(await folders.deviceFastForward(roots, message.path)) };
    case 'git-checkout':
      return { ...(await folders.deviceCheckout(roots, message.path, message.branch)) };
    default:
      return undefined;
  }
}
