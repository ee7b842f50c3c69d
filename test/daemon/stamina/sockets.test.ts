/** Hostile peers on connections that stay open: callers, nodes, and devices behind the relay. */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { RelayConnection } from '@norv/nostr/connection';
import { JsonText, Keyring, type KindName } from '@norv/nostr/envelope';
import { newSecretKey } from '@norv/nostr/keys';
import { isRecord } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Project } from '@norv/shared/records/project';
import { expect, onTestFinished } from 'vitest';
import { WebSocket } from 'ws';
import { FakeNode } from '../../fakes/node.ts';
import { startRelay } from '../../fakes/services/relay.ts';
import { startSpeech } from '../../fakes/services/speech.ts';
import { openCall } from '../call.ts';
import { ok } from '../requests.ts';
import { Fuzzer } from './fuzzing/fuzzer.ts';
import { InvalidValues } from './fuzzing/invalid-values.ts';
import { CALL_MESSAGES, NODE_ANSWERS, NODE_MESSAGES, RELAY_MESSAGES } from './fuzzing/messages.ts';
import { testWithoutNetwork } from './fuzzing/namespace.ts';
import { RequestBuilder } from './fuzzing/request-builder.ts';
import {
  createSetup,
  DECOY,
  firstId,
  MAX_PARENT_LEVELS,
  type Person,
  readProtectedRecords,
  type Setup,
} from './fuzzing/setup.ts';
import { allTargets } from './fuzzing/targets.ts';
import { restartWithClaude } from './fuzzing/tools.ts';
import { LONG_RUN, type Random, seededRandom } from './run-options.ts';

const CALLS = LONG_RUN ? 200 : 12;
const NODES = LONG_RUN ? 100 : 10;
const RELAY_REQUESTS = LONG_RUN ? 20_000 : 300;

testWithoutNetwork('malformed messages of voice calls end no other call and reveal nothing', async () => {
  const random = seededRandom(4);
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  const setup = await createSetup(1);
  await restartWithClaude(setup, { NORV_OPENAI_URL: speech.url });
  const { owner, member, bystander } = setup;
  await ok(setup.callerOf(owner), 'PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
  const fuzzer = new Fuzzer(setup, random);
  const before = {
    usage: await fuzzer.resourceUsage(),
    othersRecords: await readProtectedRecords(setup, bystander),
  };

  for (let i = 0; i < CALLS; i++) {
    const person = i % 2 ? owner : member;
    const agentId = firstId(person.changeableIds[0]?.agents);
    const socket = callSocket(setup, person, agentId, random.pick(['', '?mode=quick-call', '?mode=%00']));
    const received: string[] = [];
    socket.on('message', (data, isBinary) => {
      if (!isBinary) received.push(String(data));
    });
    await expect.poll(() => received.join()).toContain('"ready"');
    await sendMessages(socket, random, invalidValuesFor(setup, person, random));
    if (random.fraction() < 0.5) socket.terminate();
    else socket.close();
    if (socket.readyState !== WebSocket.CLOSED) await once(socket, 'close');
    fuzzer.checkForSecrets(person, received.join('\n'), 'a call');
  }
  // A person can only call their own agents.
  const foreign = callSocket(setup, member, firstId(owner.protectedIds.agents));
  const [, refusal] = await once(foreign, 'unexpected-response');
  expect(refusal.statusCode).toBe(404);
  foreign.terminate();

  // The person whose calls were malformed can still talk to the agent, which first answers their last words.
  speech.transcripts.length = 0;
  const isIdle = async () => {
    const { agents } = await ok<{ agents: Agent[] }>(setup.callerOf(member), 'GET', '/api/state');
    return agents.every(({ status }) => status !== 'working');
  };
  await expect.poll(isIdle, { timeout: 60_000 }).toBe(true);
  const headers = { authorization: `Bearer ${member.token}` };
  const call = openCall(setup.daemon.url, firstId(member.changeableIds[0]?.agents), speech, { headers });
  await call.next('ready');
  await call.next('turn-end');
  call.say('Noch da?\n---\n#say Ich bin noch da.');
  await call.next('text', ({ role, text }) => role === 'agent' && text.includes('noch da'));
  call.close();

  expect(await readProtectedRecords(setup, bystander)).toEqual(before.othersRecords);
  await expect.poll(async () => (await fuzzer.resourceUsage()).files).toBeLessThanOrEqual(before.usage.files);
  expect(fuzzer.faults()).toEqual({});
});

testWithoutNetwork('a hostile node reads and changes nothing outside its own projects', async () => {
  const random = seededRandom(5);
  const setup = await createSetup(1);
  await setup.restart({ NORV_COMPUTER: 'on' });
  const { owner, member } = setup;
  const fuzzer = new Fuzzer(setup, random);
  const before = {
    usage: await fuzzer.resourceUsage(),
    othersRecords: await readProtectedRecords(setup, owner),
  };
  const folder = dirname(firstId(setup.decoys));
  const archives = hostileArchives(join(folder, 'archives'));
  const invalid = invalidValuesFor(setup, member, random);
  const caller = setup.callerOf(member);
  let projects = 0;

  for (let i = 0; i < NODES; i++) {
    const node = new FakeNode(`${setup.daemon.url.replace('http', 'ws')}/node`, join(folder, 'node'), {
      hello: null,
      headers: { authorization: `Bearer ${member.token}` },
    });
    onTestFinished(() => node.socket.terminate());
    const send = (valid: object) =>
      node.socket.send(random.fraction() < 0.6 ? JSON.stringify(valid) : invalid.withInvalidPart(valid));
    node.run = () => random.pick([0, 125, null]);
    // The first answer counts. It is mostly valid, so that the hub goes on and uses what is wrong in it.
    node.before = (message) => {
      if (!('id' in message) || !(message.t in NODE_ANSWERS)) return;
      const answer = NODE_ANSWERS[message.t as keyof typeof NODE_ANSWERS];
      send({ ...answer, t: 'response', id: message.id, ok: true, b64: random.pick(archives) });
    };
    await once(node.socket, 'open');
    send({ ...NODE_MESSAGES.hello, t: 'hello' });
    const mine = await ok<{ device: { id: string } }>(caller, 'GET', '/api/devices/me');
    const deviceId = mine.device.id;
    const macFolder = '/Users/mia/Code/App';
    const values = { name: `Ordner ${i}`, macFolder, deviceId };
    const made = await caller.api<Project>('POST', '/api/projects', values);
    if (made.status === 200) projects++;
    const requests: [method: string, path: string, body: object][] = [
      ['POST', '/api/projects/list-folder', { deviceId, path: null }],
      ['POST', '/api/projects/check-folder', { deviceId, path: macFolder }],
      ['POST', `/api/projects/${made.body.id}/sync`, { allowDeletes: true }],
      ['POST', `/api/computer/${firstId(member.changeableIds[0]?.agents)}/start`, {}],
    ];
    const answers = requests.map(([method, path, body]) => caller.api(method, path, body));
    for (const [t, fields] of Object.entries(NODE_MESSAGES)) {
      for (let n = 0; n < 5; n++) send({ ...fields, t });
    }
    for (const path of ['/api/state', '/mcp/%2e%2e/api/state', '@127.0.0.1:1/mcp/x', invalid.path()]) {
      // The daemon has ended the connection because of a malformed message.
      if (node.socket.readyState !== WebSocket.OPEN) break;
      const reply = await Promise.race([node.http({ method: 'GET', path }), once(node.socket, 'close')]);
      if (!Array.isArray(reply)) expect([path, reply.status]).toEqual([path, 403]);
    }
    // Ending the connection answers the requests that the node has left open.
    await Promise.race([Promise.all(answers), wait(300)]);
    node.socket.terminate();
    for (const { status, body } of await Promise.all(answers)) {
      expect(status, JSON.stringify(body)).not.toBe(500);
      fuzzer.checkForSecrets(member, JSON.stringify(body), 'an answer about a node');
    }
  }
  expect(projects).toBeGreaterThan(0);
  expect(await readProtectedRecords(setup, owner)).toEqual(before.othersRecords);
  await expect.poll(async () => (await fuzzer.resourceUsage()).files).toBeLessThanOrEqual(before.usage.files);
  expect(fuzzer.faults()).toEqual({});
});

testWithoutNetwork('over the relay, malformed requests reach only what their sender may use', async () => {
  const random = seededRandom(6);
  const relay = await startRelay({ challenges: true });
  onTestFinished(() => relay.stop());
  const targets = (await allTargets()).filter(({ path, socket }) => path.startsWith('/api/') && !socket);
  const setup = await createSetup(1);
  const { owner, member, bystander } = setup;
  const urls = { NORV_RELAY_URL: relay.url, NORV_RELAY_PUBLIC: relay.url };
  await setup.restart({ NORV_NOSTR: 'on', ...urls });
  await expect.poll(() => setup.daemon.log()).toContain('mit Relay');
  const { pubkey } = await ok<{ pubkey: string }>(setup.callerOf(owner), 'GET', '/api/nostr');
  const fuzzer = new Fuzzer(setup, random);
  const before = {
    usage: await fuzzer.resourceUsage(),
    othersRecords: await readProtectedRecords(setup, bystander),
  };

  for (const person of [null, member, owner]) {
    const sk = person?.relaySecret ?? newSecretKey();
    const replies = new Map<unknown, { status: number; text: string }>();
    const connection = new RelayConnection({
      url: relay.url,
      sk,
      kinds: ['response', 'event', 'hello'],
      authors: [pubkey],
      onMessage: (_kind, _sender, payload) => {
        const text = JSON.stringify(payload);
        fuzzer.checkForSecrets(person, text, 'the relay');
        if (isRecord(payload)) replies.set(payload.id, { status: Number(payload.status), text });
      },
    });
    onTestFinished(() => connection.stop());
    await connection.start();
    const builder = new RequestBuilder(setup, person, 0, random);
    const invalid = invalidValuesFor(setup, person ?? member, random);
    const keyring = new Keyring(sk);

    for (let i = 0; i < RELAY_REQUESTS / 3; i++) {
      const fuzzRequest = await builder.build(
        random.pick(targets),
        random.pick(['foreign-id', 'handler', 'none']),
      );
      const { method, path, body } = fuzzRequest.request;
      const id = `${i}`;
      const request = JSON.stringify({ id, method, path }).slice(0, -1);
      const json = `${request},"body":${String(body) || 'null'}}`;
      await connection.send('request', pubkey, new JsonText(Buffer.from(json)));
      const [kind, valid] = random.pick(Object.entries(RELAY_MESSAGES));
      await connection.send(
        kind as KindName,
        pubkey,
        new JsonText(Buffer.from(invalid.withInvalidPart(valid))),
      );
      // An event that the relay or somebody on the way has changed, or that is sent again.
      const [event] = keyring.pack('request', pubkey, { id: 'x', method: 'GET', path: '/api/state' });
      if (!event) throw new Error('unreachable');
      relay.repeat({ ...event, content: random.pick([event.content, invalid.text(), `${event.content}A`]) });
      const message = `No reply to ${json.slice(0, 500)}`;
      if (person) await expect.poll(() => replies.has(id), { interval: 1, message }).toBe(true);
      const reply = replies.get(id);
      if (reply) fuzzer.checkReply(person, fuzzRequest, reply);
    }
    // Strangers get no answer but a refusal.
    if (!person) {
      await wait(500);
      expect([...replies.values()].filter(({ status }) => status < 400)).toEqual([]);
    }
    connection.stop();
  }
  expect(await readProtectedRecords(setup, bystander)).toEqual(before.othersRecords);
  await expect
    .poll(async () => (await fuzzer.resourceUsage()).files)
    .toBeLessThanOrEqual(before.usage.files + 1);
  expect(fuzzer.faults()).toEqual({});
});

function invalidValuesFor(setup: Setup, person: Person, random: Random): InvalidValues {
  const ids = [person.changeableIds[0] ?? {}, setup.bystander.protectedIds].flatMap((recordIds) =>
    Object.values(recordIds).flat(),
  );
  return new InvalidValues(random, ids, setup.decoys);
}

function callSocket({ daemon }: Setup, { token }: Person, agentId: string, query = ''): WebSocket {
  const address = `${daemon.url.replace('http', 'ws')}/api/agents/${agentId}/call${query}`;
  const socket = new WebSocket(address, { headers: { authorization: `Bearer ${token}` } });
  return socket.on('error', () => {});
}

/** Sends every message of a call several times, most of them malformed, with sound in between. */
async function sendMessages(socket: WebSocket, random: Random, invalid: InvalidValues): Promise<void> {
  const messages = Object.values(CALL_MESSAGES).filter(({ type }) => type !== 'hang-up');
  for (let i = 0; i < 60; i++) {
    const message = random.pick(messages);
    socket.send(random.fraction() < 0.4 ? JSON.stringify(message) : invalid.withInvalidPart(message));
    if (random.fraction() < 0.3) socket.send(invalid.bytes(random.between(0, 5000)));
    if (random.fraction() < 0.1) await wait(50);
  }
  if (random.fraction() < 0.5) socket.send(JSON.stringify(CALL_MESSAGES['hang-up']));
}

/** Archives whose entries lead out of the folder, by their names or through a link. */
function hostileArchives(folder: string): string[] {
  mkdirSync(join(folder, 'sub'), { recursive: true });
  writeFileSync(join(folder, 'README.md'), 'ersetzt');
  symlinkSync('../../../../../..', join(folder, 'link'));
  const pack = (...args: string[]) => execFileSync('tar', ['-C', folder, '-Pc', ...args]).toString('base64');
  const escapingPath = `s,README.md,${'../'.repeat(MAX_PARENT_LEVELS)}${DECOY},`;
  return [
    pack('README.md'),
    pack('--transform', escapingPath, 'README.md'),
    pack('link', 'README.md', 'sub'),
  ];
}
