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
import type { Project } from '@norv/shared/records/project';
import { expect, onTestFinished } from 'vitest';
import { WebSocket } from 'ws';
import { FakeNode } from '../../fakes/node.ts';
import { startRelay } from '../../fakes/services/relay.ts';
import { startSpeech } from '../../fakes/services/speech.ts';
import { openCall } from '../call.ts';
import { Attacker } from './input/attack.ts';
import { Junk } from './input/junk.ts';
import { CALL_MESSAGES, NODE_ANSWERS, NODE_MESSAGES, RELAY_MESSAGES } from './input/messages.ts';
import { testWithoutNetwork } from './input/namespace.ts';
import { Siege } from './input/siege.ts';
import { allTargets } from './input/targets.ts';
import { restartWithClaude } from './input/tools.ts';
import { belongings, buildWorld, CLIMB, DECOY, first, must, type Person, type World } from './input/world.ts';
import { type Dice, dice, LONG_RUN } from './scale.ts';

const CALLS = LONG_RUN ? 200 : 12;
const NODES = LONG_RUN ? 100 : 10;
const RELAY_REQUESTS = LONG_RUN ? 20_000 : 300;

testWithoutNetwork('malformed messages of voice calls end no other call and reveal nothing', async () => {
  const throws = dice(4);
  const speech = await startSpeech();
  onTestFinished(() => speech.close());
  const world = await buildWorld(1);
  await restartWithClaude(world, { NORV_OPENAI_URL: speech.url });
  const { owner, member, bystander } = world;
  await must(world.as(owner), 'PUT', '/api/speech/key', { key: `sk-${'test'.repeat(6)}` });
  const siege = new Siege(world, throws);
  const before = { held: await siege.held(), theirs: await belongings(world, bystander) };

  for (let i = 0; i < CALLS; i++) {
    const person = i % 2 ? owner : member;
    const agentId = first(person.spare[0]?.agents);
    const socket = callSocket(world, person, agentId, throws.pick(['', '?mode=quick-call', '?mode=%00']));
    const received: string[] = [];
    socket.on('message', (data, isBinary) => {
      if (!isBinary) received.push(String(data));
    });
    await expect.poll(() => received.join()).toContain('"ready"');
    await sendMessages(socket, throws, junkOf(world, person, throws));
    if (throws.fraction() < 0.5) socket.terminate();
    else socket.close();
    if (socket.readyState !== WebSocket.CLOSED) await once(socket, 'close');
    siege.mustKeepSecrets(person, received.join('\n'), 'a call');
  }
  // A person can only call their own agents.
  const foreign = callSocket(world, member, first(owner.kept.agents));
  const [, refusal] = await once(foreign, 'unexpected-response');
  expect(refusal.statusCode).toBe(404);
  foreign.terminate();

  // The person whose calls were malformed can still talk to the agent.
  speech.transcripts.length = 0;
  const headers = { authorization: `Bearer ${member.token}` };
  const call = openCall(world.daemon.url, first(member.spare[0]?.agents), speech, { headers });
  await call.next('ready');
  await call.next('turn-end');
  call.say('Noch da?\n---\n#say Ich bin noch da.');
  await call.next('text', ({ role, text }) => role === 'agent' && text.includes('noch da'));
  call.close();

  expect(await belongings(world, bystander)).toEqual(before.theirs);
  await expect.poll(async () => (await siege.held()).files).toBeLessThanOrEqual(before.held.files);
  expect(siege.faults()).toEqual({});
});

testWithoutNetwork('a hostile node reads and changes nothing outside its own projects', async () => {
  const throws = dice(5);
  const world = await buildWorld(1);
  await world.restart({ NORV_COMPUTER: 'on' });
  const { owner, member } = world;
  const siege = new Siege(world, throws);
  const before = { held: await siege.held(), theirs: await belongings(world, owner) };
  const folder = dirname(first(world.decoys));
  const archives = hostileArchives(join(folder, 'archives'));
  const junk = junkOf(world, member, throws);
  const caller = world.as(member);
  let projects = 0;

  for (let i = 0; i < NODES; i++) {
    const node = new FakeNode(`${world.daemon.url.replace('http', 'ws')}/node`, join(folder, 'node'), {
      hello: null,
      headers: { authorization: `Bearer ${member.token}` },
    });
    onTestFinished(() => node.socket.terminate());
    const send = (sound: object) =>
      node.socket.send(throws.fraction() < 0.6 ? JSON.stringify(sound) : junk.inside(sound));
    node.run = () => throws.pick([0, 125, null]);
    // The first answer counts. It is mostly valid, so that the hub goes on and uses what is wrong in it.
    node.before = (message) => {
      if (!('id' in message) || !(message.t in NODE_ANSWERS)) return;
      const answer = NODE_ANSWERS[message.t as keyof typeof NODE_ANSWERS];
      send({ ...answer, t: 'response', id: message.id, ok: true, b64: throws.pick(archives) });
    };
    await once(node.socket, 'open');
    send({ ...NODE_MESSAGES.hello, t: 'hello' });
    const mine = await must<{ device: { id: string } }>(caller, 'GET', '/api/devices/me');
    const deviceId = mine.device.id;
    const macFolder = '/Users/mia/Code/App';
    const values = { name: `Ordner ${i}`, macFolder, deviceId };
    const made = await caller.api<Project>('POST', '/api/projects', values);
    if (made.status === 200) projects++;
    const requests: [method: string, path: string, body: object][] = [
      ['POST', '/api/projects/list-folder', { deviceId, path: null }],
      ['POST', '/api/projects/check-folder', { deviceId, path: macFolder }],
      ['POST', `/api/projects/${made.body.id}/sync`, { allowDeletes: true }],
      ['POST', `/api/computer/${first(member.spare[0]?.agents)}/start`, {}],
    ];
    const answers = requests.map(([method, path, body]) => caller.api(method, path, body));
    for (const [t, fields] of Object.entries(NODE_MESSAGES)) {
      for (let n = 0; n < 5; n++) send({ ...fields, t });
    }
    for (const path of ['/api/state', '/mcp/%2e%2e/api/state', '@127.0.0.1:1/mcp/x', junk.path()]) {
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
      siege.mustKeepSecrets(member, JSON.stringify(body), 'an answer about a node');
    }
  }
  expect(projects).toBeGreaterThan(0);
  expect(await belongings(world, owner)).toEqual(before.theirs);
  await expect.poll(async () => (await siege.held()).files).toBeLessThanOrEqual(before.held.files);
  expect(siege.faults()).toEqual({});
});

testWithoutNetwork('over the relay, malformed requests reach only what their sender may use', async () => {
  const throws = dice(6);
  const relay = await startRelay({ challenges: true });
  onTestFinished(() => relay.stop());
  const targets = (await allTargets()).filter(({ path, socket }) => path.startsWith('/api/') && !socket);
  const world = await buildWorld(1);
  const { owner, member, bystander } = world;
  const urls = { NORV_RELAY_URL: relay.url, NORV_RELAY_PUBLIC: relay.url };
  await world.restart({ NORV_NOSTR: 'on', ...urls });
  await expect.poll(() => world.daemon.log()).toContain('mit Relay');
  const { pubkey } = await must<{ pubkey: string }>(world.as(owner), 'GET', '/api/nostr');
  const siege = new Siege(world, throws);
  const before = { held: await siege.held(), theirs: await belongings(world, bystander) };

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
        siege.mustKeepSecrets(person, text, 'the relay');
        if (isRecord(payload)) replies.set(payload.id, { status: Number(payload.status), text });
      },
    });
    onTestFinished(() => connection.stop());
    await connection.start();
    const attacker = new Attacker(world, person, 0, throws);
    const junk = junkOf(world, person ?? member, throws);
    const keyring = new Keyring(sk);

    for (let i = 0; i < RELAY_REQUESTS / 3; i++) {
      const attack = await attacker.attack(throws.pick(targets), throws.pick(['theirs', 'handler', 'sound']));
      const { method, path, body } = attack.request;
      const id = `${i}`;
      const request = JSON.stringify({ id, method, path }).slice(0, -1);
      const json = `${request},"body":${String(body) || 'null'}}`;
      await connection.send('request', pubkey, new JsonText(Buffer.from(json)));
      const [kind, sound] = throws.pick(Object.entries(RELAY_MESSAGES));
      await connection.send(kind as KindName, pubkey, new JsonText(Buffer.from(junk.inside(sound))));
      // An event that the relay or somebody on the way has changed, or that is sent again.
      const [event] = keyring.pack('request', pubkey, { id: 'x', method: 'GET', path: '/api/state' });
      if (!event) throw new Error('unreachable');
      relay.repeat({ ...event, content: throws.pick([event.content, junk.text(), `${event.content}A`]) });
      if (person) await expect.poll(() => replies.has(id), { interval: 1 }).toBe(true);
      const reply = replies.get(id);
      if (reply) siege.judge(person, attack, reply);
    }
    // Strangers get no answer but a refusal.
    if (!person) {
      await wait(500);
      expect([...replies.values()].filter(({ status }) => status < 400)).toEqual([]);
    }
    connection.stop();
  }
  expect(await belongings(world, bystander)).toEqual(before.theirs);
  await expect.poll(async () => (await siege.held()).files).toBeLessThanOrEqual(before.held.files + 1);
  expect(siege.faults()).toEqual({});
});

function junkOf(world: World, person: Person, throws: Dice): Junk {
  const ids = [person.spare[0] ?? {}, world.bystander.kept].flatMap((things) => Object.values(things).flat());
  return new Junk(throws, ids, world.decoys);
}

function callSocket({ daemon }: World, { token }: Person, agentId: string, query = ''): WebSocket {
  const address = `${daemon.url.replace('http', 'ws')}/api/agents/${agentId}/call${query}`;
  const socket = new WebSocket(address, { headers: { authorization: `Bearer ${token}` } });
  return socket.on('error', () => {});
}

/** Sends every message of a call several times, most of them malformed, with sound in between. */
async function sendMessages(socket: WebSocket, throws: Dice, junk: Junk): Promise<void> {
  const messages = Object.values(CALL_MESSAGES).filter(({ type }) => type !== 'hang-up');
  for (let i = 0; i < 60; i++) {
    const message = throws.pick(messages);
    socket.send(throws.fraction() < 0.4 ? JSON.stringify(message) : junk.inside(message));
    if (throws.fraction() < 0.3) socket.send(junk.bytes(throws.between(0, 5000)));
    if (throws.fraction() < 0.1) await wait(50);
  }
  if (throws.fraction() < 0.5) socket.send(JSON.stringify(CALL_MESSAGES['hang-up']));
}

/** Archives whose entries lead out of the folder, by their names or through a link. */
function hostileArchives(folder: string): string[] {
  mkdirSync(join(folder, 'sub'), { recursive: true });
  writeFileSync(join(folder, 'README.md'), 'ersetzt');
  symlinkSync('../../../../../..', join(folder, 'link'));
  const pack = (...args: string[]) => execFileSync('tar', ['-C', folder, '-Pc', ...args]).toString('base64');
  const climb = `s,README.md,${'../'.repeat(CLIMB)}${DECOY},`;
  return [pack('README.md'), pack('--transform', climb, 'README.md'), pack('link', 'README.md', 'sub')];
}
