import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { NodeInfo } from '@norv/shared/records/devices';
import type { Message } from '@norv/shared/records/message';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { AppState } from '@norv/shared/records/state';
import type { Task } from '@norv/shared/records/task';
import { expect, onTestFinished, test } from 'vitest';
import { MemoryDocker } from '../../server/src/services/computers/manager/testing.ts';
import { FakeNode } from '../fakes/node.ts';
import { delegateStep } from '../fakes/steps.ts';
import { Installation } from './installation.ts';
import { hire } from './requests.ts';
import { type Caller, FROM_OUTSIDE, startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

function connectNode(
  daemon: TestDaemon,
  hello?: Record<string, unknown> | null,
  token?: string,
  folder = mkdtempSync(join(tmpdir(), 'norv-node-')),
): FakeNode {
  const headers = token ? { ...FROM_OUTSIDE, authorization: `Bearer ${token}` } : {};
  const node = new FakeNode(`${daemon.url.replace('http', 'ws')}/node`, folder, { hello, headers });
  // Runs fail with 125, Docker's code for a container that could not start. These tests don't need containers.
  node.run = () => 125;
  onTestFinished(() => {
    node.socket.terminate();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  return node;
}

const nodeNames = async ({ api }: Caller) =>
  (await api<NodeInfo[]>('GET', '/api/nodes')).body.map(({ name }) => name);

/** Lets the nodes that are connected now count as having been there for a minute. */
function letSettle(installation: Installation, clock: ReturnType<Installation['clock']>): void {
  clock.set(installation.now(60_000));
}

test("a task for a person's own machine waits for that machine and starts once", async () => {
  const installation = new Installation();
  const clock = installation.clock(new Date());
  const daemon = await installation.start({ env: { ...clock.options.env, NORV_COMPUTER: 'on' } });
  const invited = await daemon.api<{ code: { secret: string } }>('POST', '/api/users', { name: 'Mia' });
  const mia = await daemon.pair(invited.body.code);
  const laptop = await daemon.pair((await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body);
  const before = connectNode(daemon, { name: 'Mein Mac' }, laptop.token);
  await expect.poll(() => nodeNames(daemon)).toEqual(['Mein Mac']);
  before.socket.terminate();
  await expect.poll(() => nodeNames(daemon)).toEqual([]);

  const { chat } = await hire(daemon, 'Ben');
  const { agent } = await hire(daemon, 'Ada');
  expect((await daemon.api('PATCH', `/api/agents/${agent.id}`, { location: 'mac' })).status).toBe(200);
  const brief = '#tool mcp__norv__report_result {"title":"Post","content":"erledigt"}';
  const text = delegateStep('Ada', 'Post', brief);
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });
  const task = async () => (await daemon.api<{ tasks: Task[] }>('GET', '/api/state')).body.tasks[0];
  await expect.poll(task).toMatchObject({ status: 'waiting', step: 'wartet auf deinen Mac' });

  const foreign = connectNode(daemon, { name: 'Mias Mac' }, mia.token);
  await expect.poll(() => nodeNames(mia)).toEqual(['Mias Mac']);
  expect(await nodeNames(daemon)).toEqual([]);
  letSettle(installation, clock);
  const own = connectNode(daemon, { name: 'Mein Mac' }, laptop.token);
  await expect.poll(() => nodeNames(daemon)).toEqual(['Mein Mac']);
  expect(await task()).toMatchObject({ status: 'waiting' });

  letSettle(installation, clock);
  await expect.poll(task).toMatchObject({ status: 'done' });
  own.send({ t: 'status', docker: false });
  own.send({ t: 'status', docker: true });
  connectNode(daemon, { name: 'Mein Mac' }, laptop.token);
  await expect.poll(() => nodeNames(daemon)).toEqual(['Mein Mac']);
  expect(await nodeNames(mia)).toEqual(['Mias Mac']);
  // The tokens are those of a single run, so the task was not started twice.
  expect(await task()).toMatchObject({ status: 'done', tokens: 120 });

  const late = connectNode(daemon, null, mia.token);
  await expect.poll(() => late.socket.readyState).toBe(late.socket.OPEN);
  await daemon.api('DELETE', `/api/devices/${mia.device.id}`);
  await expect.poll(() => foreign.socket.readyState).toBe(foreign.socket.CLOSED);
  late.send({ t: 'hello', image: 'norv/computer:test' });
  await expect.poll(() => late.socket.readyState).toBe(late.socket.CLOSED);
  expect(daemon.log()).not.toContain('Knoten verbunden: Mac (');
});

test('a second machine with the same pairing waits until the first is gone, and its person reads why', async () => {
  const daemon = await startDaemon({ env: { NORV_COMPUTER: 'on' } });
  const { token } = await daemon.pair(
    (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body,
  );
  const old = connectNode(daemon, { name: 'Alter Mac' }, token);
  await expect.poll(() => nodeNames(daemon)).toEqual(['Alter Mac']);
  for (let attempt = 0; attempt < 2; attempt++) {
    const { socket } = connectNode(daemon, { name: 'Neuer Mac' }, token);
    await expect.poll(() => socket.readyState).toBe(socket.CLOSED);
  }
  expect([await nodeNames(daemon), old.socket.readyState]).toEqual([['Alter Mac'], old.socket.OPEN]);
  const { chats } = (await daemon.api<AppState>('GET', '/api/state')).body;
  const chat = chats.find(({ lastMessage }) => lastMessage?.text.includes('Zwei Rechner'));
  const messages = await daemon.api<Message[]>('GET', `/api/chats/${chat?.id}/messages?last=5`);
  expect(messages.body).toHaveLength(1);

  // A machine that has fallen asleep gives way, although its connection still counts.
  old.socket.pause();
  connectNode(daemon, { name: 'Neuer Mac' }, token);
  await expect.poll(() => nodeNames(daemon)).toEqual(['Neuer Mac']);
});

test("a run on a person's own machine and the daemon's tools see each other's files", async () => {
  const daemon = await startDaemon({ env: { ...WITH_COMMAND_LINE, NORV_COMPUTER: 'on' } });
  // Claude works in a container only with a stored login.
  await daemon.api('POST', '/api/setup/claude-token', { token: `sk-ant-oat01-${'a'.repeat(95)}` });
  const hire = async (name: string, location: string) => {
    const values = { name, role: 'Hilft im Büro', level: 'L3' };
    const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
      .body;
    await daemon.api('PATCH', `/api/agents/${agent.id}`, { location, computer: 'none' });
    return chat;
  };
  await hire('Ada', 'mac');
  const chat = await hire('Ben', 'server');

  const docker = new MemoryDocker();
  const node = connectNode(daemon, { docker: true, mcpPort: 4444 });
  node.answer = async (message) =>
    message.t === 'docker' ? { out: await docker.exec(message.args as string[]) } : undefined;
  let sawDocument = false;
  node.run = async ({ id, args: given, env }) => {
    const args = given as string[];
    if (!args.some((arg) => arg.endsWith('/claude'))) return docker.exec(args).then(() => 0);
    const folder = args[args.indexOf('-c') + 2] ?? '';
    const [path = ''] = /\/mcp\/[\w-]+/.exec(JSON.stringify(env)) ?? [];
    const callTool = (name: string, input: object) => {
      const params = { name, arguments: input };
      const call = { jsonrpc: '2.0', id: 1, method: 'tools/call', params };
      const headers = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' };
      return node.http({ method: 'POST', path, headers }, Buffer.from(JSON.stringify(call)));
    };
    await callTool('create_document', { name: 'Brief', markdown: '# Hallo' });
    sawDocument = existsSync(node.path(folder, 'outputs', 'Brief.docx'));
    writeFileSync(node.path(folder, 'bericht.md'), '# Bericht');
    await callTool('report_result', { title: 'Bericht', content: 'fertig', files: ['bericht.md'] });
    const result = { type: 'result', subtype: 'success', result: 'fertig' };
    node.send({ t: 'out', id, stream: 'stdout' }, Buffer.from(`${JSON.stringify(result)}\n`));
    return 0;
  };
  await expect.poll(() => nodeNames(daemon)).toEqual(['MacBook']);
  const text = delegateStep('Ada', 'Bericht', 'Schreib ihn.');
  await daemon.api('POST', `/api/chats/${chat.id}/messages`, { text });

  const tasks = async () => (await daemon.api<{ tasks: Task[] }>('GET', '/api/state')).body.tasks;
  await expect.poll(async () => (await tasks())[0]?.status, { timeout: 20_000 }).toBe('done');
  expect(sawDocument).toBe(true);
  const [task] = await tasks();
  const { messages } = (await daemon.api<{ messages: Message[] }>('GET', `/api/tasks/${task?.id}`)).body;
  const cards = messages.map(({ card }) => card);
  expect(cards).toContainEqual(
    expect.objectContaining({ type: 'result', files: [{ name: 'bericht.md', path: 'bericht.md' }] }),
  );
});

test.each(['a task', 'an answer'])(
  '%s on a laptop survives a closed lid and a restart of the daemon, and no file comes twice',
  async (work) => {
    const installation = new Installation();
    const clock = installation.clock(new Date());
    const start = () => installation.start({ env: { ...clock.options.env, NORV_COMPUTER: 'on' } });
    let daemon = await start();
    await daemon.api('POST', '/api/setup/claude-token', { token: `sk-ant-oat01-${'a'.repeat(95)}` });
    const laptop = await daemon.pair(
      (await daemon.api<PairingCode>('POST', '/api/devices/pairing-code')).body,
    );
    const places = { Ada: 'auto', Ben: 'server' };
    const chats: string[] = [];
    for (const [name, location] of Object.entries(places)) {
      const { agent, chat } = await hire(daemon, name);
      await daemon.api('PATCH', `/api/agents/${agent.id}`, { location, computer: 'none' });
      chats.push(chat.id);
    }
    const docker = new MemoryDocker();
    const folder = mkdtempSync(join(tmpdir(), 'norv-node-'));
    let runs = 0;
    /** Opens the laptop. An agent there adds a line to its report; `closesLid` ends the connection after that. */
    const open = async (closesLid: boolean) => {
      const node = connectNode(daemon, { docker: closesLid }, laptop.token, folder);
      node.answer = async (message) =>
        message.t === 'docker' ? { out: await docker.exec(message.args as string[]) } : undefined;
      node.run = async ({ id, args: given }) => {
        const args = given as string[];
        if (!args.some((arg) => arg.endsWith('/claude'))) return docker.exec(args).then(() => 0);
        const report = node.path(args[args.indexOf('-c') + 2] ?? '', 'bericht.md');
        mkdirSync(dirname(report), { recursive: true });
        writeFileSync(report, `${existsSync(report) ? readFileSync(report, 'utf8') : ''}Teil\n`);
        if (runs === 0) {
          mkdirSync(join(dirname(report), 'outputs'), { recursive: true });
          writeFileSync(join(dirname(report), 'outputs', 'Angebot.csv'), '1.250,50');
        }
        runs++;
        const text = { type: 'assistant', message: { content: [{ type: 'text', text: 'Ich schreibe.' }] } };
        node.send({ t: 'out', id, stream: 'stdout' }, Buffer.from(`${JSON.stringify(text)}\n`));
        if (closesLid) node.socket.close();
        const result = { type: 'result', subtype: 'success', result: 'fertig' };
        node.send({ t: 'out', id, stream: 'stdout' }, Buffer.from(`${JSON.stringify(result)}\n`));
        return 0;
      };
      await expect.poll(() => nodeNames(daemon)).toEqual(['MacBook']);
      return node;
    };
    const isTask = work === 'a task';
    const state = async () => {
      if (isTask) return (await daemon.api<{ tasks: Task[] }>('GET', '/api/state')).body.tasks[0]?.status;
      const messages = (await daemon.api<Message[]>('GET', `/api/chats/${chats[0]}/messages`)).body;
      return messages.at(-1)?.status;
    };

    await open(true);
    await daemon.api('POST', `/api/chats/${chats[isTask ? 1 : 0]}/messages`, {
      text: isTask ? delegateStep('Ada', 'Bericht', 'Schreib ihn.') : 'Schreib ihn.',
    });
    const cutOff = isTask ? 'waiting' : 'error';
    await expect.poll(state, { timeout: 20_000 }).toBe(cutOff);
    await daemon.kill('SIGKILL');
    daemon = await start();
    expect(await state()).toBe(cutOff);
    const reopened = await open(false);
    letSettle(installation, clock);
    // Docker starts after the laptop.
    reopened.send({ t: 'status', docker: true });
    await expect.poll(() => runs, { timeout: 20_000 }).toBe(2);
    await expect.poll(state).toBe(isTask ? 'blocked' : 'done');
    const reports = readdirSync(installation.dataDir, { recursive: true })
      .map(String)
      .filter((name) => name.includes('bericht.md'));
    expect(reports.map((name) => readFileSync(join(installation.dataDir, name), 'utf8'))).toEqual([
      'Teil\nTeil\n',
    ]);
    if (!isTask) return;
    const shown = async () => {
      const [task] = (await daemon.api<{ tasks: Task[] }>('GET', '/api/state')).body.tasks;
      const { messages } = (await daemon.api<{ messages: Message[] }>('GET', `/api/tasks/${task?.id}`)).body;
      return messages.flatMap(({ attachments = [] }) => attachments.map(({ name }) => name));
    };
    await expect.poll(shown).toEqual(['Angebot.csv']);
  },
);

test('a node without a valid hello is disconnected, and no malformed message stops the daemon', async () => {
  const daemon = await startDaemon({ env: { NORV_COMPUTER: 'on' } });
  const closing = async (node: FakeNode) =>
    new Promise((resolve) => node.socket.on('close', (code, reason) => resolve(`${code} ${reason}`)));
  const silent = closing(connectNode(daemon, null));
  expect(await closing(connectNode(daemon, { image: '' }))).toBe('4000 hello ungültig');

  const node = connectNode(daemon, { name: 5, platform: {}, capabilities: [1], mcpPort: 'x' });
  await expect.poll(() => nodeNames(daemon)).toEqual(['Mac']);
  const garbage = [undefined, null, -1, 'x'.repeat(100_000), [[]], { length: -1 }];
  const types = [
    'response',
    'out',
    'end',
    'tcp-data',
    'tcp-close',
    'status',
    'capabilities',
    'http',
    'hello',
  ];
  for (const t of [...types, 'folder-changed', '__proto__']) {
    for (const value of garbage) {
      const names = [
        'id',
        'stream',
        'b64',
        'code',
        'docker',
        'capabilities',
        'path',
        'method',
        'headers',
        'ok',
      ];
      node.send({ ...Object.fromEntries(names.map((name) => [name, value])), t });
    }
  }
  node.socket.send(Buffer.from([0xff, 0xfe]), { binary: true });
  const paths = ['/api/state', '@127.0.0.1:1/mcp/x', '/mcp/%2e%2e/api/state'];
  for (const path of paths) expect((await node.http({ method: 'GET', path })).status).toBe(403);
  expect((await daemon.api('GET', '/api/health')).status).toBe(200);
  expect(await silent).toBe('4000 hello fehlt');

  const off = await startDaemon();
  expect(await closing(connectNode(off))).toBe('4003 Computer abgeschaltet');
});
