/*
 * Plays one long story against a real daemon, a node process on a test computer and a git host
 * that the test runs itself. The daemon gets a deploy key for a mirrored project, loses the
 * computer, and lets an agent push its work as a branch, which is then checked out on the
 * computer. The steps build on each other: `id`, `branch` and the state of the clone carry over
 * from one to the next. The end kills the daemon while it uses the key, and looks for the key file
 * before and after a restart.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ServerEventOf } from '@norv/shared/events';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Project, ProjectDetails, ProjectGitInfo } from '@norv/shared/records/project';
import { afterEach, beforeEach, expect, test as plainTest, vi } from 'vitest';
import { git } from '../../server/src/services/projects/testing.ts';
import { type GitHost, startGitHost } from '../fakes/services/git-host.ts';
import { delegateStep, pauseAt } from '../fakes/steps.ts';
import { hasPrograms } from '../programs.ts';
import { TestMachine } from './node-process.ts';
import { startDaemon, WITH_COMMAND_LINE } from './start.ts';
import { cloneOfTask } from './task-clone.ts';

const test = plainTest.runIf(hasPrograms('ssh-keygen'));

const REPO = 'firma/app';

let host: GitHost;
beforeEach(async () => {
  host = await startGitHost();
  vi.stubEnv('PATH', `${host.bin}:${process.env.PATH}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  host.close();
});

test('an agent goes on while the computer with its project is off, and the person takes over the branch', async () => {
  host.push(REPO, { 'a.txt': 'v1' });
  const machine = new TestMachine();
  const app = join(machine.code, 'app');
  execFileSync('git', ['clone', '-q', `git@git.example.test:${REPO}.git`, app]);

  const daemon = await startDaemon({ env: { ...WITH_COMMAND_LINE, NORV_COMPUTER: 'on' } });
  const { code } = (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body;
  const mac = await daemon.pair({ code });
  // Used before and after the outage. It returns when the daemon lists exactly one node, so that
  // later requests don't race with the connection.
  const connect = async () => {
    const node = await machine.startNode(daemon.url, { token: mac.token, name: 'Handy' });
    await expect.poll(async () => (await daemon.api<unknown[]>('GET', '/api/nodes')).body).toHaveLength(1);
    return node;
  };
  const node = await connect();
  const values = { name: 'App', macFolder: app, deviceId: mac.device.id };
  const { id } = (await daemon.api<Project>('POST', '/api/projects', values)).body;
  const page = async () => (await daemon.api<ProjectDetails>('GET', `/api/projects/${id}`)).body;
  await expect.poll(async () => (await page()).device?.mirror?.syncedAt).toBeTruthy();

  const ask = (method: string, path = '', body?: unknown) =>
    daemon.api<ProjectGitInfo & { error?: string }>(method, `/api/projects/${id}/git${path}`, body);
  // Offline git is refused with 409 until the daemon has reached the host with its own key. The
  // order is therefore: create the key, register it at the host, check, switch on.
  expect((await ask('PATCH', '', { offlineGit: true })).status).toBe(409);
  const { access } = (await ask('POST', '/deploy-key')).body;
  host.addKey(REPO, access.deployKey ?? '');
  expect((await ask('POST', '/check')).body).toMatchObject({ checkError: null, host: 'git.example.test' });
  expect((await ask('PATCH', '', { offlineGit: true })).body).toMatchObject({ offlineGit: true });

  const { agent } = (
    await daemon.api<{ agent: Agent }>('POST', '/api/agents', { name: 'Ada', role: 'Schreibt', level: 'L3' })
  ).body;
  // Ben has to exist before the chat starts, because Ada's script delegates the task to him by
  // name.
  await daemon.api('POST', '/api/agents', { name: 'Ben', role: 'Schreibt', level: 'L3' });
  await node.kill();
  await expect.poll(async () => (await page()).device?.online).toBe(false);
  // Pushed while the computer is off, so `v2` exists at the host but not in the folder on the
  // computer, which still has `v1`.
  const main = host.push(REPO, { 'a.txt': 'v2' });

  const chat = (await daemon.api<Chat>('POST', `/api/projects/${id}/chats`, { agentId: agent.id })).body;
  const socket = await daemon.socket();
  // The pause holds Ben's task open until `b.txt` lies in its clone. Without it, the task could
  // end before there is a change to push.
  const pause = pauseAt(join(machine.folder, 'working'));
  const order = delegateStep('Ben', 'Datei', `${pause.step}\n#say Fertig`);
  const text = `Los\n---\n${order}`;
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
  writeFileSync(join(await cloneOfTask(daemon, id), 'b.txt'), 'neu');
  pause.release();
  const { message } = await socket.next<ServerEventOf<'message.new'>>(
    (event) => event.type === 'message.new' && /gepusht|Keine Änderungen/.test(event.message.text),
  );
  const [branch = ''] = /norv\/ben-\w{6}/.exec(message.text) ?? [];
  expect(message.text).toBe(`Handy ist offline — Ergebnis liegt auf Branch ${branch} (gepusht).`);
  // `rev-parse` prints one line for each argument. Two equal lines mean that `main` has not moved
  // and that the branch is exactly one commit ahead of the new `v2`.
  expect(host.git(REPO, 'rev-parse', 'main', `${branch}^`)).toBe(`${main}\n${main}`);
  expect(host.git(REPO, 'diff', '--name-status', 'main', branch)).toBe('A\tb.txt');

  await connect();
  const action = (name: string) => ask('POST', '/branch', { name: branch, action: name });
  // An uncommitted change must block the checkout. Once it is discarded below, the same request
  // succeeds.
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
  // A new remote switches offline git off, and the 409 below shows that the earlier check does not
  // count for it.
  expect((await ask('PATCH', '', { remote: `git@git.example.test:${REPO}-neu.git` })).body.offlineGit).toBe(
    false,
  );
  expect((await ask('PATCH', '', { offlineGit: true })).status).toBe(409);

  // When the daemon is killed while it uses the key, it removes the key file at its next start.
  const keys = () =>
    readdirSync(tmpdir()).filter((name) => name.startsWith(`norv-ssh-${daemon.process.pid}-`));
  expect(keys()).toEqual([]);
  // This `ssh` hangs for five seconds, which keeps the key file in use long enough to kill the
  // daemon in the middle of the check. The request then loses its connection, hence the `catch`.
  writeFileSync(join(host.bin, 'ssh'), '#!/bin/sh\nexec sleep 5\n');
  const check = ask('POST', '/check').catch(() => null);
  await expect.poll(keys).toHaveLength(1);
  await daemon.kill('SIGKILL');
  await check;
  expect(keys()).toHaveLength(1);
  // `keys` still searches for the pid of the killed daemon, so the empty list means that the new
  // process has removed a file of its predecessor.
  await startDaemon({ dataDir: daemon.dataDir });
  expect(keys()).toEqual([]);
}, 120_000);
