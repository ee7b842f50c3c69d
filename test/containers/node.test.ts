import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { describe, expect, onTestFinished, test } from 'vitest';
import { startDaemon, type TestDaemon } from '../daemon/start.ts';
import { FakeNode } from '../fakes/node.ts';
import { CLAUDE_LOGIN, DOCKER_BIN, hasContainers, STAND_INS_IMAGE, testInstance } from './containers.ts';

const run = promisify(execFile);

/** A node with real containers, whose mounts lie in the node's own mirror folder. */
async function startNode(daemon: TestDaemon) {
  const folder = mkdtempSync(join(tmpdir(), 'norv-node-'));
  let node: FakeNode;
  /** Stands where a node's containers expect the hub's MCP endpoint. */
  const relay = createServer(async (request, response) => {
    const { method = '', url: path = '', headers } = request;
    const given = { 'content-type': headers['content-type'] ?? '', accept: headers.accept ?? '' };
    const parts = { count: 0 };
    const answer = await node.http({ method, path, headers: given }, await buffer(request), (part) => {
      if (parts.count++ === 0) response.writeHead(part.status, part.headers);
      response.write(part.bytes);
    });
    if (parts.count === 0) response.writeHead(answer.status, answer.headers);
    response.end(answer.bytes);
  });
  relay.listen(0, '127.0.0.1');
  await once(relay, 'listening');
  const { port: mcpPort } = relay.address() as AddressInfo;

  node = new FakeNode(`${daemon.url.replace('http', 'ws')}/node`, folder, {
    hello: { image: STAND_INS_IMAGE, mcpPort },
  });
  const mapped = (args: string[]) =>
    args.map((arg, index) => {
      if (args[index - 1] !== '-v' || !arg.startsWith('/')) return arg;
      const source = node.path(arg.split(':')[0] ?? '');
      mkdirSync(source, { recursive: true });
      chmodSync(source, 0o777);
      return node.path(arg);
    });
  node.answer = async (message) => {
    if (message.t !== 'docker') return undefined;
    return { out: (await run(DOCKER_BIN, mapped(message.args), { maxBuffer: 2 ** 26 })).stdout };
  };
  node.run = (start) => {
    const env = { PATH: process.env.PATH, ...start.env };
    return node.attach(start, spawn(DOCKER_BIN, mapped(start.args), { env }));
  };
  onTestFinished(() => {
    node.socket.terminate();
    relay.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  return node;
}

describe.runIf(hasContainers())('a daemon without Docker, and a node with it', () => {
  test('an agent works on the node with the files of the hub, and a card reaches it there', async () => {
    const instance = testInstance();
    const env = { ...instance.env, NORV_DOCKER_BIN: '/nonexistent/docker', NORV_WARM_CHAT_MIN: '0' };
    const daemon = await startDaemon({ env });
    await daemon.api('POST', '/api/setup/claude-token', { token: CLAUDE_LOGIN });
    const values = { name: 'Ada', role: 'Arbeitet', level: 'L0' };
    const { agent, chat } = (await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/agents', values))
      .body;
    await daemon.api('PATCH', `/api/agents/${agent.id}`, { location: 'mac' });
    const work = join(daemon.dataDir, 'work', agent.id);
    mkdirSync(work, { recursive: true });
    writeFileSync(join(work, 'from-hub.txt'), 'vom Server');
    const node = await startNode(daemon);
    const start = () => daemon.api('POST', `/api/computer/${agent.id}/start`, {});
    await expect.poll(start, { timeout: 120_000 }).toMatchObject({ body: { status: 'running' } });

    const path = `/api/chats/${chat.id}/messages`;
    const shell = { command: `cat ${work}/from-hub.txt > ${work}/from-node.txt` };
    const text = `Frage\n---\n#tool Bash ${JSON.stringify(shell)}\n#say fertig`;
    await daemon.api('POST', path, { text });
    const messages = async () => (await daemon.api<Message[]>('GET', path)).body;
    const card = async () => (await messages()).find((message) => message.card?.type === 'approval');
    await expect.poll(card, { timeout: 60_000 }).toBeDefined();
    expect(readFileSync(node.path(work, 'from-hub.txt'), 'utf8')).toBe('vom Server');
    // The command line gives up a call that shows no sign of life.
    await expect.poll(() => node.log, { timeout: 20_000 }).toContain('http-part');

    await daemon.api('POST', `/api/messages/${(await card())?.id}/approve`, {});
    const answer = async () => (await messages()).find((message) => message.text === 'fertig');
    await expect.poll(answer, { timeout: 60_000 }).toMatchObject({ status: 'done' });
    expect(readFileSync(join(work, 'from-node.txt'), 'utf8')).toBe('vom Server');
    expect(await instance.containers()).toHaveLength(1);
  });
});
