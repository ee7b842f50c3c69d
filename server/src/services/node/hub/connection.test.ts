import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { UNKNOWN_OUTCOME } from '@norv/shared/errors';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type HttpAnswer, TRANSFER_MS } from '../messages.ts';
import { relayCall } from './relay.ts';
import { nodeScene, runOn } from './testing.ts';

async function listen(onRequest: Parameters<typeof createServer>[1]) {
  const server = createServer(onRequest as never);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

test('containers on the node reach the MCP endpoint and nothing else', async () => {
  const requests: string[] = [];
  const port = await listen((request, response) => {
    requests.push(`${request.method} ${request.url} ${request.headers.accept} ${request.headers.cookie}`);
    if (request.url === '/mcp/stream') {
      response.writeHead(200, { 'content-type': 'text/event-stream', 'set-cookie': 'a=b' });
      response.write('event: first\n\n');
      setTimeout(() => response.end('event: last\n\n'), 200);
      return;
    }
    response.end('ok');
  });
  const target = { selfUrl: `http://127.0.0.1:${port}`, timeoutMs: 5_000 };
  const scene = await nodeScene({
    relay: (call, signal, answer) => relayCall(call, target, { signal, answer, inParts: true }),
  });
  const { node, connection } = await scene.connect();
  const outside = ['/api/state', `@127.0.0.1:${port}/mcp/x`, '/mcp/%2e%2e/api/state', '/mcp/../api', 'mcp/x'];
  const hosts = [`//127.0.0.1:${port}/mcp/x`, `http://127.0.0.1:${port}/mcp/x`, '/mcp/a\\..\\..\\api', ''];
  for (const path of [...outside, ...hosts]) {
    const { status, bytes } = await node.http({ method: 'GET', path });
    expect([path, status, bytes.length]).toEqual([path, 403, 0]);
  }
  expect((await node.http({ method: 'CONNECT', path: '/mcp/x' })).status).toBe(405);
  expect(requests).toEqual([]);

  const headers = { accept: 'text/plain', cookie: 'norv_device=1', 'x-norv-cli': '1' };
  const answer = await node.http({ method: 'POST', path: '/mcp/./a?b=1', headers }, Buffer.from('body'));
  expect([answer.status, answer.headers, answer.bytes.toString()]).toEqual([200, {}, 'ok']);
  expect(requests).toEqual(['POST /mcp/a?b=1 text/plain undefined']);

  const parts: string[] = [];
  const stream = node.http({ method: 'GET', path: '/mcp/stream' }, undefined, ({ bytes }) => {
    parts.push(bytes.toString());
  });
  await vi.waitFor(() => expect(parts).toEqual(['event: first\n\n']));
  const last = await stream;
  expect(last.headers).toEqual({ 'content-type': 'text/event-stream' });
  expect(parts.join('') + last.bytes).toBe('event: first\n\nevent: last\n\n');
  connection.close();
});

test("Claude's requests reach the model proxy with their headers, and end as soon as the container closes", async () => {
  const requests: unknown[] = [];
  let isClosed = false;
  const port = await listen((request, response) => {
    const { authorization, host, cookie, 'anthropic-beta': beta, 'x-forwarded-for': from } = request.headers;
    requests.push([request.method, request.url, authorization, beta, host, cookie, from]);
    response.writeHead(200, {
      'content-type': 'text/event-stream',
      'request-id': 'req_1',
      'set-cookie': 'a=b',
    });
    response.write('data: 1\n\n');
    response.on('close', () => {
      isClosed = true;
    });
  });
  const scene = await nodeScene({
    relay: (call, signal, answer) =>
      relayCall(
        call,
        { selfUrl: `http://127.0.0.1:${port}`, timeoutMs: 1 },
        { signal, answer, inParts: true },
      ),
  });
  const { node } = await scene.connect();
  expect((await node.http({ method: 'POST', path: '/llm/other/v1' })).status).toBe(403);
  expect((await node.http({ method: 'DELETE', path: '/llm/anthropic/v1/messages' })).status).toBe(405);

  const parts: HttpAnswer[] = [];
  const headers = {
    ...{ authorization: 'Bearer platzhalter', 'anthropic-beta': 'b', host: 'x', cookie: 'c' },
    'x-forwarded-for': '9.9.9.9',
  };
  const path = '/llm/anthropic/v1/messages?beta=true';
  void node.http({ method: 'POST', path, headers }, Buffer.from('{}'), (part) => parts.push(part));
  await vi.waitFor(() => expect(parts).toHaveLength(1));
  expect(parts[0]).toMatchObject({
    status: 200,
    headers: { 'content-type': 'text/event-stream', 'request-id': 'req_1' },
  });
  expect(parts[0]?.headers).not.toHaveProperty('set-cookie');
  expect(requests).toEqual([
    ['POST', path, 'Bearer platzhalter', 'b', `127.0.0.1:${port}`, undefined, undefined],
  ]);
  node.send({ t: 'http-close', id: parts[0]?.id });
  await vi.waitFor(() => expect(isClosed).toBe(true));
});

test('a node has 256 calls at once, and long texts only in answers that are lists of files', async () => {
  const answers: (() => void)[] = [];
  const scene = await nodeScene({
    relay: (_call, _signal, answer) =>
      answers.push(() => answer({ t: 'http-response', status: 200, headers: {}, bytes: Buffer.alloc(0) })),
  });
  const { node, connection } = await scene.connect();
  const call = () => node.http({ method: 'GET', path: '/mcp/x' });
  const waiting = Array.from({ length: 256 }, call);
  expect((await call()).status).toBe(503);
  for (const answer of answers) answer();
  expect(new Set((await Promise.all(waiting)).map(({ status }) => status))).toEqual(new Set([200]));
  void call();
  await vi.waitFor(() => expect(answers).toHaveLength(257));

  const files = { ['x'.repeat(2_000_000)]: [1, 1, 'a'.repeat(64), false] };
  node.answer = () => ({ files, info: { path: 'x'.repeat(2_000_000) } });
  expect(Object.keys((await connection.mirrorManifest('/a')).files)).toHaveLength(1);
  await expect(connection.folderInfo('/a')).rejects.toThrow('unlesbar oder zu groß');
});

test('all connections to a port of the node use the same local port', async () => {
  const port = await listen((request, response) => request.pipe(response));
  const { node, connection } = await (await nodeScene()).connect();
  const target = connection.target();
  const [local, again] = await Promise.all([target.hostPort(port), target.hostPort(port)]);
  expect(again).toBe(local);
  const body = Buffer.alloc(5_000_000, 'ab');
  const response = await fetch(`http://127.0.0.1:${local}`, { method: 'POST', body });
  expect(Buffer.from(await response.arrayBuffer()).equals(body)).toBe(true);

  const socket = connect(local, '127.0.0.1');
  await vi.waitFor(() => expect(node.log.filter((type) => type === 'tcp-open')).toHaveLength(2));
  connection.close();
  await once(socket, 'close');
  await expect(fetch(`http://127.0.0.1:${local}`)).rejects.toThrow();
});

test('sends input only after the start, and ends processes and requests once when the connection is lost', async () => {
  const { node, connection } = await (await nodeScene()).connect();
  let closings = 0;
  connection.on('closed', () => {
    closings++;
  });
  const env = { TOKEN: 'secret', HOME: '/root', EMPTY: undefined };
  const process = connection.target().start(['exec', '-e', 'TOKEN', '-e', 'EMPTY', 'HOME'], env);
  process.stdin.write('one');
  process.stdin.end('two');
  node.run = () => new Promise(() => {});
  await vi.waitFor(() => expect(node.log).toEqual(['welcome', 'start', 'in', 'in', 'in-end']));
  expect(node.messages[1]).toMatchObject({ env: { TOKEN: 'secret' } });
  expect(Object.keys((node.messages[1] as { env: object }).env)).toEqual(['TOKEN']);

  const errors: string[] = [];
  process.on('error', ({ message }) => errors.push(message));
  const closed = new Promise((resolve) => process.on('close', resolve));
  node.answer = () => new Promise(() => {});
  const request = connection.folderInfo('/x');
  const helper = connection.helperCall('click', {});
  node.socket.terminate();
  await expect(request).rejects.toThrow('Mac-Verbindung getrennt');
  expect(await helper).toEqual({
    content: [{ type: 'text', text: `Mac-Verbindung getrennt. ${UNKNOWN_OUTCOME}` }],
    isError: true,
  });
  expect([await closed, errors]).toEqual([null, ['Mac-Verbindung getrennt']]);
  connection.close();
  expect(closings).toBe(1);
  await expect(connection.folderList(null)).rejects.toThrow('Mac nicht verbunden');
  expect(await runOn(connection, [])).toMatchObject({ code: null, error: 'Mac nicht verbunden' });
});

test("keeps only known and valid fields of the node's answers", async () => {
  const { node, connection } = await (await nodeScene()).connect();
  const garbage = [null, 5, 'x', [], {}, [null, [1]], { __proto__: null, x: [-1, 2, 'A'.repeat(64)] }];
  for (const value of garbage) {
    const names = [
      'info',
      'list',
      'files',
      'git',
      'manifest',
      'written',
      'state',
      'reason',
      'content',
      'out',
    ];
    node.answer = () => Object.fromEntries(names.map((name) => [name, value]));
    expect(await connection.folderInfo('/x')).toMatchObject({ path: '', name: '' });
    expect((await connection.folderList(null)).entries).toEqual([]);
    expect(Object.keys((await connection.mirrorManifest('/x')).files)).toEqual([]);
    expect(Object.keys(await connection.gitManifest('/x'))).toEqual([]);
    expect((await connection.mirrorWrite('/x', [])).skipped).toEqual([]);
    expect((await connection.gitFastForward('/x')).forwarded).toBe(0);
    expect((await connection.helperCall('click', {})).content).toEqual([]);
    expect(typeof (await connection.target().exec(['ps'], 1000))).toBe('string');
    await expect(connection.macFiles({ op: 'list', folder: 'downloads' })).rejects.toThrow();
  }
  for (const frame of ['', '{', '[]', '{"t":"end"}', '{"t":"response","id":{}}', '{"t":"http","id":"a"}']) {
    node.socket.send(frame);
  }
  const remote = 'https://anna:geheim@git.example.com/x?a=@b';
  node.answer = () => ({ info: { path: '/x', name: 'x', git: { remote, changes: 'viele' } } });
  expect((await connection.folderInfo('/x')).git).toEqual({
    remote: 'https://git.example.com/x?a=@b',
    branch: null,
    changes: 0,
  });
  node.answer = () => ({ files: {}, identity: '1 2', more: 'x' });
  expect(await connection.mirrorManifest('/x')).toEqual({
    files: {},
    git: null,
    identity: '1 2',
    ignored: [],
  });
  node.before = ({ t, ...message }) => {
    const id = 'id' in message ? message.id : '';
    if (t === 'git-checkout') node.send({ t: 'response', id, ok: false, reason: 'Ungesicherte Änderungen' });
    if (t === 'folder-info') node.send({ t: 'response', id, ok: false, error: 'weg', code: 'not_found' });
  };
  expect(await connection.gitCheckout('/x', 'norv/a')).toEqual({
    ok: false,
    reason: 'Ungesicherte Änderungen',
  });
  await expect(connection.folderInfo('/x')).rejects.toMatchObject({ message: 'weg', code: 'not_found' });
});

test('a large recording may take longer than the limit while its data arrives', async () => {
  let bytes = 0;
  const { node, connection } = await (await nodeScene({ bytesRead: () => bytes })).connect();
  node.sleeps = true;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  let error: unknown = null;
  connection.mirrorPack('/bells', ['evening.wav']).catch((reason: Error) => {
    error = reason.message;
  });
  for (const received of [40_000_000, 80_000_000]) {
    bytes = received;
    await vi.advanceTimersByTimeAsync(TRANSFER_MS);
    expect(error).toBeNull();
  }
  bytes += 200;
  await vi.advanceTimersByTimeAsync(TRANSFER_MS);
  expect(error).toBe('Mac antwortet nicht (mirror-pack)');
});

test('a machine is awake while it sends a large file, although its answer has to wait', async () => {
  let bytes = 0;
  const { node, connection } = await (await nodeScene({ bytesRead: () => bytes })).connect();
  expect(await connection.answersWithin(5000)).toBe(true);
  node.socket.pause();
  const isAwake = connection.answersWithin(50);
  bytes += 1000;
  expect(await isAwake).toBe(true);
  expect(await connection.answersWithin(50)).toBe(false);
});

test('closes the connection to a machine that has not answered for a while', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { node, connection } = await (await nodeScene()).connect();
  const pass = async (checks: number) => {
    for (let i = 0; i < checks; i++) {
      vi.advanceTimersByTime(30_000);
      await wait(50);
    }
  };
  await pass(6);
  expect(connection.closed).toBe(false);
  // A paused socket does not answer pings.
  node.socket.pause();
  await pass(5);
  expect(connection.closed).toBe(true);
});

test.each(['awake', 'asleep'])(
  'at the end of its connection, a machine that is %s counts as such',
  async (state) => {
    const { node, connection } = await (await nodeScene()).connect();
    if (state === 'asleep') node.socket.pause();
    const wasAsleep = vi.fn();
    const isPinged = once(node.socket, 'ping');
    connection.ifAsleep(wasAsleep);
    if (state === 'awake') await isPinged;
    await wait(50);
    connection.close();
    expect(wasAsleep).toHaveBeenCalledTimes(state === 'asleep' ? 1 : 0);
  },
);
