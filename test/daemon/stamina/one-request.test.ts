/** Requests that once stopped the daemon or held it for many seconds. */
import { once } from 'node:events';
import { connect } from 'node:net';
import type { Message } from '@norv/shared/records/message';
import { expect } from 'vitest';
import { ok } from '../requests.ts';
import { Fuzzer } from './fuzzing/fuzzer.ts';
import { testWithoutNetwork } from './fuzzing/namespace.ts';
import { serializeRequest } from './fuzzing/raw-requests.ts';
import { createSetup, firstId, LARGE_FILE_BYTES, SCRIPT } from './fuzzing/setup.ts';
import { seededRandom } from './run-options.ts';

/**
 * Opened at the same time for each file and count, which makes 3 × 2 × 50 = 300 connections in the
 * whole test.
 */
const CONNECTIONS = 50;

testWithoutNetwork('pipelined requests whose answers nobody reads leave no file open', async () => {
  const setup = await createSetup(1);
  const { daemon, member } = setup;
  const uploads = `/api/chats/${firstId(member.changeableIds[0]?.chats)}/attachments`;
  const { id } = await ok<{ id: string }>(
    setup.callerOf(member),
    'POST',
    uploads,
    'x'.repeat(LARGE_FILE_BYTES),
  );
  // Measured after the upload, so that files opened for it don't count as a leak of the requests
  // below.
  const fuzzer = new Fuzzer(setup, seededRandom());
  const before = await fuzzer.resourceUsage();

  const files: [path: string, headers: Record<string, string>][] = [
    [`/${SCRIPT}`, {}],
    [`/${SCRIPT}`, { 'accept-encoding': 'gzip' }],
    [`/api/attachments/${id}`, { authorization: `Bearer ${member.token}` }],
  ];
  for (const [path, headers] of files) {
    const request = serializeRequest({ method: 'GET', path, headers, body: Buffer.alloc(0) });
    // Try more requests than may wait on one connection, and fewer.
    for (const count of [100, 5]) {
      // All copies go out in one write, so the daemon has further requests queued on the
      // connection while it answers the first.
      const bytes = Buffer.concat(Array(count).fill(request));
      await Promise.all(Array.from({ length: CONNECTIONS }, () => sendAndLeave(daemon.url, bytes)));
    }
  }

  expect((await daemon.api('GET', `/${SCRIPT}`)).status).toBe(200);
  const openFiles = async () => (await fuzzer.resourceUsage()).files;
  // Files may close some time after their connection is gone, so this polls instead of comparing
  // once.
  await expect.poll(openFiles, { interval: 500 }).toBeLessThanOrEqual(before.files);
  expect(fuzzer.faults()).toEqual({});
});

testWithoutNetwork('oversized input is refused and slow patterns stay fast', async () => {
  const setup = await createSetup(1);
  const recordIds = setup.member.changeableIds[0] ?? {};
  const caller = setup.callerOf(setup.member);
  const agent = `/api/agents/${firstId(recordIds.agents)}`;
  const messages = `/api/chats/${firstId(recordIds.chats)}/messages`;
  const card = `/api/messages/${firstId(recordIds['messages/setting'])}/setting`;
  // Builds a file that is nothing but a head. With 40,000 keys it has 388,898 characters and fails
  // as a text; with 10,000 it has 88,898 and fails only at the limit for the head.
  const file = (keys: number) => ({
    text: `---\n${Array.from({ length: keys }, (_, i) => `k${i}: 1\n`).join('')}---\n`,
  });
  const names = Array.from({ length: 100_000 }, (_, i) => `c${i}`);

  // The last entry is a part of the expected error. The head with 15,000 brackets stays below
  // 16,000 characters, so its length is not what gets it refused.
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
    // The path is on both sides only so that a failure shows which request it was.
    expect([path, answer.status, answer.body.error]).toEqual([path, 400, expect.stringContaining(error)]);
  }

  // The card is still open, and its commit quotes only the start of a long fact.
  await ok(caller, 'POST', card, { fact: 'y'.repeat(5000) });
  const [commit] = await ok<{ message: string }[]>(caller, 'GET', `${agent}/history`);
  // The colon before and the ellipsis after pin the quote to exactly 299 of the 5,000 characters.
  expect(commit?.message).toMatch(/merkt sich: y{299}… /);

  // Each unit repeats the start of something without completing it, such as a tag that never gets
  // its closing bracket. A pattern that backtracks would take far longer on these than on ordinary
  // text.
  for (const unit of ['nimm ', 'Runde ', '<now>', '<attachments ', '<group you="" ']) {
    // repeat rounds the count down, so the text never exceeds the limit of 200,000 characters:
    // "Runde " fits 33,333 times and gives 199,998.
    await ok(caller, 'POST', messages, { text: unit.repeat(200_000 / unit.length) });
    await expect
      .poll(async () => (await ok<Message[]>(caller, 'GET', `${messages}?last=1`))[0])
      .toMatchObject({ author: 'agent', status: 'done' });
  }
  // An answer here shows that the daemon still serves requests after the longest texts.
  await ok(caller, 'GET', '/api/health');
  expect(new Fuzzer(setup, seededRandom()).faults()).toEqual({});
});

/** Writes, reads nothing, and closes once the daemon has begun to answer or has closed the connection itself. */
async function sendAndLeave(url: string, bytes: Buffer): Promise<void> {
  const connection = connect(Number(new URL(url).port), '127.0.0.1');
  // Node keeps the bytes until the connection is established, so there is no need to wait for that
  // first.
  connection.write(bytes);
  // This event also fires when the daemon ends the connection, and a reset rejects the promise.
  // Both count as a reason to leave, so the error is dropped.
  await once(connection, 'readable').catch(() => {});
  // Ends the connection at once and discards what has arrived, while answers may still be on their
  // way.
  connection.destroy();
}
