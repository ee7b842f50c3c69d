/** Requests that once stopped the daemon or held it for many seconds. */
import { once } from 'node:events';
import { connect } from 'node:net';
import type { Message } from '@norv/shared/records/message';
import { expect } from 'vitest';
import { testWithoutNetwork } from './input/namespace.ts';
import { Siege } from './input/siege.ts';
import { serialized } from './input/wire.ts';
import { buildWorld, first, LARGE_FILE_BYTES, must, SCRIPT } from './input/world.ts';
import { dice } from './scale.ts';

const CONNECTIONS = 50;

testWithoutNetwork('pipelined requests whose answers nobody reads leave no file open', async () => {
  const world = await buildWorld(1);
  const { daemon, member } = world;
  const uploads = `/api/chats/${first(member.spare[0]?.chats)}/attachments`;
  const { id } = await must<{ id: string }>(world.as(member), 'POST', uploads, 'x'.repeat(LARGE_FILE_BYTES));
  const siege = new Siege(world, dice());
  const before = await siege.held();

  const files: [path: string, headers: Record<string, string>][] = [
    [`/${SCRIPT}`, {}],
    [`/${SCRIPT}`, { 'accept-encoding': 'gzip' }],
    [`/api/attachments/${id}`, { authorization: `Bearer ${member.token}` }],
  ];
  for (const [path, headers] of files) {
    const request = serialized({ method: 'GET', path, headers, body: Buffer.alloc(0) });
    // Try more requests than may wait on one connection, and fewer.
    for (const count of [100, 5]) {
      const bytes = Buffer.concat(Array(count).fill(request));
      await Promise.all(Array.from({ length: CONNECTIONS }, () => sendAndLeave(daemon.url, bytes)));
    }
  }

  expect((await daemon.api('GET', `/${SCRIPT}`)).status).toBe(200);
  const openFiles = async () => (await siege.held()).files;
  await expect.poll(openFiles, { interval: 500 }).toBeLessThanOrEqual(before.files);
  expect(siege.faults()).toEqual({});
});

testWithoutNetwork('oversized input is refused and slow patterns stay fast', async () => {
  const world = await buildWorld(1);
  const things = world.member.spare[0] ?? {};
  const caller = world.as(world.member);
  const agent = `/api/agents/${first(things.agents)}`;
  const messages = `/api/chats/${first(things.chats)}/messages`;
  const card = `/api/messages/${first(things['messages/setting'])}/setting`;
  const file = (keys: number) => ({
    text: `---\n${Array.from({ length: keys }, (_, i) => `k${i}: 1\n`).join('')}---\n`,
  });
  const names = Array.from({ length: 100_000 }, (_, i) => `c${i}`);

  const refused: [method: string, path: string, body: object, error: string][] = [
    ['POST', '/api/devices/pairing-code', { directUrl: `${'/'.repeat(200_000)}x` }, 'directUrl ist zu lang'],
    ['POST', messages, { text: 'nimm '.repeat(150_000) }, 'text ist zu lang (max. 200000 Zeichen).'],
    ['PUT', `${agent}/files/AGENT.md`, file(40_000), 'text ist zu lang'],
    ['PUT', `${agent}/files/AGENT.md`, file(10_000), 'Der Kopf ist zu lang (max. 16000 Zeichen).'],
    ['PUT', `${agent}/files/AGENT.md`, { text: `---\na: ${'['.repeat(15_000)}\n---\n` }, ''],
    ['PATCH', agent, { connectors: names }, 'Der Kopf ist zu lang'],
    ['PATCH', agent, { computerUseApps: names }, 'computerUseApps ist zu lang'],
    ['PATCH', agent, { description: 'x'.repeat(3_800_000) }, 'Stellenbeschreibung ist zu lang'],
    ['POST', '/api/agents', { name: 'Neu', role: 'x', description: 'x'.repeat(100_001) }, 'zu lang'],
    ['POST', card, { fact: 'x'.repeat(200_000) }, 'Gedächtnis zu lang'],
  ];
  for (const [method, path, body, error] of refused) {
    const answer = await caller.api<{ error?: string }>(method, path, body);
    expect([path, answer.status, answer.body.error]).toEqual([path, 400, expect.stringContaining(error)]);
  }

  // The card is still open, and its commit quotes only the start of a long fact.
  await must(caller, 'POST', card, { fact: 'y'.repeat(5000) });
  const [commit] = await must<{ message: string }[]>(caller, 'GET', `${agent}/history`);
  expect(commit?.message).toMatch(/merkt sich: y{299}… /);

  for (const unit of ['nimm ', 'Runde ', '<now>', '<attachments ', '<group you="" ']) {
    await must(caller, 'POST', messages, { text: unit.repeat(200_000 / unit.length) });
    await expect
      .poll(async () => (await must<Message[]>(caller, 'GET', `${messages}?last=1`))[0])
      .toMatchObject({ author: 'agent', status: 'done' });
  }
  await must(caller, 'GET', '/api/health');
  expect(new Siege(world, dice()).faults()).toEqual({});
});

/** Writes, reads nothing, and closes once the daemon has begun to answer or has closed the connection itself. */
async function sendAndLeave(url: string, bytes: Buffer): Promise<void> {
  const connection = connect(Number(new URL(url).port), '127.0.0.1');
  connection.write(bytes);
  await once(connection, 'readable').catch(() => {});
  connection.destroy();
}
