/*
 * Drives a running node from both sides, with the test acting as container and as hub. In the HTTP
 * tests, the hub's relay callback only records each call with its answer function, so the test
 * decides when a part, the end or a loss arrives. Calls are started one at a time and awaited by
 * polling, which ties each index in `calls` to one request. The tunnel test swaps the roles and
 * connects from the hub to a local port, and the last test moves a fake clock to provoke a
 * reconnect.
 */
import { once } from 'node:events';
import { type AddressInfo, connect, createServer } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { HttpAnswer } from '../messages.ts';
import { connectedNode, testHub, testMachine } from './testing.ts';

type Answer = (answer: Omit<HttpAnswer, 'id'>) => void;

const SSE = { 'content-type': 'text/event-stream' };
const part = (content: string) =>
  ({ t: 'http-part', status: 200, headers: SSE, bytes: Buffer.from(content) }) as const;
/**
 * Ends a call, and its bytes still count: after `part('begin ')`, the client reads `begin end`.
 */
const end = { t: 'http-response', status: 200, headers: SSE, bytes: Buffer.from('end') } as const;

test('containers reach the MCP endpoint over loopback and bridge, and get each part immediately', async () => {
  const calls: { path: string; body: string; answer: Answer }[] = [];
  const { node, hub } = await connectedNode({
    hub: { relay: ({ path, bytes }, _signal, answer) => calls.push({ path, body: String(bytes), answer }) },
  });
  const call = (host: string, path = '/mcp/token?x=1') =>
    fetch(`http://${host}:${node.mcpPort}${path}`, { method: 'POST', body: '{}' });
  // This path is not relayed even while the hub is connected, so it adds nothing to `calls`, and
  // the first relayed request gets index 0.
  expect((await call('127.0.0.1', '/api/state')).status).toBe(503);
  // The bridge's address is determined only after the connection.
  await expect.poll(async () => (await call('127.0.0.2', '/').catch(() => null))?.status).toBe(503);

  const streaming = call('127.0.0.2');
  await expect.poll(() => calls).toHaveLength(1);
  expect(calls[0]).toMatchObject({ path: '/mcp/token?x=1', body: '{}' });
  calls[0]?.answer(part('begin '));
  // Resolves only if the node forwards the first part at once. A node that collected the whole
  // answer would hang here, because `end` is sent later.
  const response = await streaming;
  expect(response.headers.get('content-type')).toBe(SSE['content-type']);
  calls[0]?.answer(end);
  expect(await response.text()).toBe('begin end');

  const waiting = call('127.0.0.1');
  await expect.poll(() => calls).toHaveLength(2);
  const begun = call('127.0.0.1');
  await expect.poll(() => calls).toHaveLength(3);
  calls[2]?.answer(part('begin'));
  const cut = (await begun).text();
  // At this point `waiting` has no answer yet and can still get a 502. `begun` has already
  // received status 200, so only a broken body can tell its client about the loss.
  for (const client of hub.server.clients) client.terminate();
  await expect(cut).rejects.toThrow();
  const lost = await waiting;
  expect([lost.status, await lost.json()]).toEqual([502, { error: 'Verbindung zum Hub getrennt' }]);
  expect((await call('127.0.0.1')).status).toBe(503);
});

test('a model call that the container closes is closed at the hub, and one that breaks off does not end normally', async () => {
  const calls: { headers: Record<string, string>; signal: AbortSignal; answer: Answer }[] = [];
  const { node, connection } = await connectedNode({
    hub: { relay: ({ headers }, signal, answer) => calls.push({ headers, signal, answer }) },
  });
  expect(connection.hello.modelCalls).toBe(true);
  const call = (path: string, stop?: AbortSignal) =>
    fetch(`http://127.0.0.1:${node.mcpPort}${path}`, {
      ...{ method: 'POST', body: '{}', headers: { 'x-api-key': 'platzhalter' } },
      signal: stop ?? null,
    });
  for (const path of ['/llm/anthropic/v1/messages', '/mcp/token']) {
    const stop = new AbortController();
    const closed = call(path, stop.signal).catch(() => null);
    // Abort only after the hub has the call, otherwise there would be no signal to observe.
    await expect.poll(() => calls).toHaveLength(path.startsWith('/llm') ? 1 : 2);
    stop.abort();
    await closed;
  }
  await expect.poll(() => calls[0]?.signal.aborted).toBe(true);
  // The key header is passed on for the model call but dropped for the MCP call.
  expect(calls.map(({ headers }) => headers['x-api-key'])).toEqual(['platzhalter', undefined]);
  // A tool call may have effects, so it runs to its end.
  expect(calls[1]?.signal.aborted).toBe(false);

  const broken = call('/llm/anthropic/v1/messages');
  await expect.poll(() => calls).toHaveLength(3);
  calls[2]?.answer(part('data: 1'));
  const body = (await broken).text();
  // The client already has status 200, so this 502 must break the body instead of ending it as a
  // short but complete answer.
  calls[2]?.answer({ ...end, status: 502, bytes: Buffer.alloc(0) });
  await expect(body).rejects.toThrow();
});

test('a tunnel can be opened only to ports of containers, including one that has just started', async () => {
  const { connection, machine } = await connectedNode();
  const server = createServer((socket) => {
    socket.write('hello ');
    socket.pipe(socket);
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const local = await connection.target().hostPort(port);
  // Sends before the tunnel can be open, so `early` must be kept until then. A refused tunnel
  // closes without data and yields an empty string.
  const ask = async () => {
    const socket = connect(local, '127.0.0.1');
    socket.write('early');
    let answer = '';
    for await (const data of socket) {
      answer += data;
      if (answer.endsWith('early')) break;
    }
    return answer;
  };
  expect(await ask()).toBe('');
  expect(machine.log.at(-1)).toBe(
    `vom Knoten abgelehnt: Port ${port} gehört keinem Norvd-Container (tcp-open)`,
  );
  // The same `local` port is used again, so an earlier refusal must not stick.
  machine.docker.add('norv-a', { ports: `127.0.0.1:${port}->6080/tcp` });
  expect(await Promise.all([ask(), ask()])).toEqual(['hello early', 'hello early']);
});

test('reconnects when a connection has been silent for too long', async () => {
  // `setTimeout` stays real.
  vi.useFakeTimers({ toFake: ['setInterval', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const hub = await testHub();
  const machine = testMachine();
  const connected = once(hub.server, 'connection');
  await machine.start(hub.url);
  const [socket] = await connected;
  // Each check moves the clock by 30 s, then leaves 50 ms of real time for socket traffic. Six
  // checks make 180 s, more than the 150 s that later suffice for a loss.
  const pass = async (checks: number) => {
    for (let i = 0; i < checks; i++) {
      vi.advanceTimersByTime(30_000);
      await wait(50);
    }
  };
  const losses = () => machine.log.filter((line) => line.startsWith('Verbindung'));
  await pass(6);
  expect(losses()).toEqual([]);
  // A sleeping machine neither reads from the connection nor closes it.
  socket.pause();
  // Listen before the clock moves, because the new connection may arrive during `pass`.
  const again = once(hub.server, 'connection');
  await pass(5);
  expect(losses()).toEqual(['Verbindung zum Hub getrennt — neuer Versuch in 1 s']);
  await again;
});
