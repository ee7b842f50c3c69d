/*
 * Runs a daemon whose devices reach it through a Nostr relay, and checks pairing, chat, large
 * files and the loss of the relay. A test first starts the relay and the server, which yields the
 * server's public key, and then pairs a device with that key. From there, calls go out through the
 * device's client, and the server's events gather in a list that the tests poll. A worker thread
 * measures meanwhile whether the daemon still answers others. The last test starts a daemon
 * without any relay to reach.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { NorvNostrClient } from '@norv/nostr/client';
import { nip98Header } from '@norv/nostr/http-auth';
import { newSecretKey, pubkeyOf } from '@norv/nostr/keys';
import type { EventBatch } from '@norv/nostr/messages';
import { pairViaRelay } from '@norv/nostr/pairing';
import type { ServerEvent } from '@norv/shared/events';
import type { Chat } from '@norv/shared/records/chat';
import type { PairingRequest } from '@norv/shared/records/devices';
import type { Attachment, Message } from '@norv/shared/records/message';
import type { NostrStatus, PairingCode } from '@norv/shared/records/pairing';
import { expect, onTestFinished, test } from 'vitest';
import { type FakeRelay, startRelay } from '../fakes/services/relay.ts';
import { startDaemon, type TestDaemon, WITH_COMMAND_LINE } from './start.ts';

const SETUP_CODE = 'K7Q0-ZM4A-9XSB';
/**
 * 12,582,912 bytes, the largest file that the relay route takes; one byte more is refused with
 * 413.
 */
const FILE_MAX = 12 * 1024 * 1024;

/** Starts a server that devices can't connect to directly, and the relay between them. */
async function hiddenServer(env: Record<string, string> = {}) {
  const relayDir = await mkdtemp(join(tmpdir(), 'norv-relay-'));
  const relay = await startRelay({ settings: join(relayDir, 'settings.yaml') });
  // The relay stops before its directory goes, as it has its settings in there.
  onTestFinished(async () => {
    await relay.stop();
    await rm(relayDir, { recursive: true });
  });
  // The caller's values come last, so they add to the ones here or replace them.
  const daemon = await startDaemon({
    env: {
      NORV_MODE: 'server',
      NORV_SETUP_CODE: SETUP_CODE,
      NORV_NOSTR: 'on',
      NORV_RELAY_URL: relay.url,
      NORV_RELAY_PUBLIC: relay.url,
      NORV_RELAY_DIR: relayDir,
      ...env,
    },
  });
  // The daemon's key is read from the relay, so the daemon must have reported its connection
  // first.
  await expect.poll(() => daemon.log()).toContain('mit Relay');
  return { daemon, relay, norvd: relay.daemonKey() };
}

/** Pairs a new device over the relay and connects it. */
async function pairDevice(relay: FakeRelay, norvd: string, invitation: object, onWaiting?: () => void) {
  // Each device has a fresh key. Pairing hands over the public half only, and the client signs
  // with the secret one.
  const sk = newSecretKey();
  const device = { name: 'Mias PC', platform: 'windows', pushToken: null, pubkey: pubkeyOf(sk) };
  // The invitation holds either a typed code or the secret of a pairing code. onWaiting is passed
  // on for devices that someone has to approve.
  const paired = await pairViaRelay({ relay: relay.url, norvd, device, ...invitation, onWaiting });
  const batches: EventBatch[] = [];
  const client = new NorvNostrClient({
    relay: relay.url,
    sk,
    norvd,
    onEvents: (batch) => batches.push(batch),
  });
  // Registered before the start, so the client is stopped even if starting fails.
  onTestFinished(() => client.stop());
  await client.start();
  // Flattens the batches anew at each call, so a poll also sees events that came in since the last
  // look.
  const events = () => batches.flatMap((batch) => batch.events.map(({ event }) => event as ServerEvent));
  return { ...paired, sk, client, events };
}

async function newChat(client: NorvNostrClient): Promise<Chat> {
  const created = await client.call('POST', '/api/agents', { name: 'Ada', role: 'Rechnet' });
  return (created as { chat: Chat }).chat;
}

test('devices pair with a hidden server over the relay alone, and chat with its agents', async () => {
  const { relay, norvd } = await hiddenServer(WITH_COMMAND_LINE);
  // The setup code as a person might type it: in lower case, with the letter o for the zero and
  // the separators in other places. It must still be accepted.
  const first = await pairDevice(relay, norvd, { code: 'k7qo zm4a9x-sb' });
  expect(first.device).toMatchObject({ name: 'Mias PC', userId: 'usr_owner' });
  expect(await first.client.call('GET', '/api/state')).toMatchObject({ agents: expect.any(Array) });

  const chat = await newChat(first.client);
  const messages = `/api/chats/${chat.id}/messages`;
  const words = Array.from({ length: 60 }, (_, i) => `Wort${i} `);
  // The 59 pauses of 20 ms stretch the reply to more than a second, so it arrives in several
  // pieces instead of one.
  const script = words.map((word) => `#say ${word}`).join('\n#wait 20\n');
  await first.client.call('POST', messages, { text: `Erzähl\n---\n${script}` });
  // "Wort59" is the last of the 60 words, so the reply is complete once it holds it. The author
  // matters because the person's message contains the same word in its script.
  const isReply = (event: ServerEvent) =>
    event.type === 'message.updated' &&
    event.message.author === 'agent' &&
    event.message.text.includes('Wort59');
  await expect.poll(() => first.events().some(isReply)).toBe(true);
  const stored = ((await first.client.call('GET', messages)) as Message[]).at(-1);
  const deltas = first.events().filter((event) => event.type === 'message.delta');
  expect(deltas.length).toBeGreaterThan(3);
  let streamed = '';
  // A piece with a position replaces everything from there on, and one without is appended. If the
  // text is "Wort0 Wort1 " and "Wort1 " comes again at 6, the text is cut to "Wort0 " and ends up
  // the same, not doubled.
  for (const { at = streamed.length, delta } of deltas) streamed = streamed.slice(0, at) + delta;
  // Each word ends in a space, so both sides are trimmed before they are compared.
  expect(streamed.trim()).toBe(stored?.text.trim());
  expect(stored?.text).toContain('Wort59');

  const invitation = (await first.client.call('POST', '/api/devices/pairing-code')) as PairingCode;
  expect(invitation).toMatchObject({ relay: relay.url, pub: norvd });
  let asked = 0;
  // The second device waits until the first one approves it. That happens inside the callback,
  // while pairDevice is still pending; without the approval, pairing couldn't end.
  const second = await pairDevice(relay, norvd, { secret: invitation.secret }, async () => {
    asked++;
    const [request] = (await first.client.call('GET', '/api/devices/requests')) as PairingRequest[];
    await first.client.call('POST', `/api/devices/requests/${request?.id}`, { approve: true });
  });
  expect(asked).toBe(1);
  expect(await second.client.call('GET', '/api/devices/me')).toMatchObject({
    device: { id: second.device.id },
  });
});

test('a file of 12 MB goes up and comes back unchanged, while the daemon answers others', async () => {
  const { daemon, relay, norvd } = await hiddenServer();
  const { client, sk } = await pairDevice(relay, norvd, { code: SETUP_CODE });
  const { id } = await newChat(client);
  const path = `/api/chats/${id}/attachments`;
  // One byte more than allowed, so the accepted and the refused upload are cut from the same data.
  // Random bytes make lost, doubled or swapped parts show up in the comparison.
  const bytes = randomBytes(FILE_MAX + 1);
  const upload = (size: number) => {
    // Base64 makes four characters of three bytes, so the 12,582,912 bytes travel as 16,777,216
    // characters.
    const b64 = bytes.subarray(0, size).toString('base64');
    const raw = { contentType: 'application/octet-stream', b64, headers: { 'x-filename': 'Plan.bin' } };
    return client.request('POST', path, undefined, raw, 60_000);
  };
  const slowest = watchHealth(daemon);
  // Taken before the upload, so the time covers both directions. If they take ten seconds
  // together, each health check must stay below one second.
  const begun = performance.now();
  const sent = await upload(FILE_MAX);
  expect(sent).toMatchObject({ status: 200, body: { name: 'Plan.bin', size: FILE_MAX } });
  const { id: file } = sent.body as Attachment;
  const back = await client.request('GET', `/api/attachments/${file}`, undefined, undefined, 60_000);
  expect(back).toMatchObject({
    status: 200,
    file: { headers: { 'x-content-type-options': 'nosniff', 'content-security-policy': expect.any(String) } },
  });
  // A missing file becomes an empty buffer, so the comparison fails instead of throwing.
  expect(Buffer.from(back.file?.b64 ?? '', 'base64').equals(bytes.subarray(0, FILE_MAX))).toBe(true);
  // The limit is a share of the transfer's time, because a busy machine slows down both.
  expect(await slowest()).toBeLessThan((performance.now() - begun) / 10);
  expect(await upload(FILE_MAX + 1)).toMatchObject({ status: 413 });

  // Larger files go directly to the one address that a hidden server has, signed for a single request.
  const url = `${daemon.url}/file/api/attachments/${file}`;
  // The header is bound to this address and method and signed with the device's key, which the
  // daemon knows from pairing.
  const authorization = nip98Header(sk, url, 'get');
  const direct = await fetch(url, { headers: { authorization } });
  expect(Buffer.from(await direct.arrayBuffer()).equals(bytes.subarray(0, FILE_MAX))).toBe(true);
  // The same header a second time must be refused, although address, method and key still fit.
  expect((await fetch(url, { headers: { authorization } })).ok).toBe(false);
});

test('the daemon tells when its relay is gone, and the same client works again when it is back', async () => {
  const { daemon, relay, norvd } = await hiddenServer();
  const { client } = await pairDevice(relay, norvd, { code: SETUP_CODE });
  expect(await client.call('GET', '/api/nostr')).toMatchObject({ state: 'connected', devicesOnline: 1 });
  await relay.stop();
  // The limit of one second makes a call fail soon while no relay passes it on.
  const ask = () => client.call('GET', '/api/nostr', undefined, 1000);
  // Status 0 stands for a call that got no answer from the daemon, unlike an error the daemon
  // itself sends.
  await expect(ask()).rejects.toMatchObject({ status: 0 });
  await expect.poll(() => daemon.log()).toContain('Nostr: Relay getrennt — Verbindung zum Relay getrennt');
  await relay.restart();
  // The first calls may still fail while both sides connect again. They turn into null, which
  // doesn't match, so the poll asks again.
  await expect.poll(() => ask().catch(() => null)).toMatchObject({ state: 'connected' });
});

test('without a relay the log stays quiet', async () => {
  const daemon = await startDaemon({ env: { NORV_NOSTR: 'on' } });
  // Asks the daemon directly, since no relay could carry the call.
  const status = async () => (await daemon.api<NostrStatus>('GET', '/api/nostr')).body;
  await expect
    .poll(status)
    .toMatchObject({ state: 'offline', hint: expect.stringContaining('ECONNREFUSED') });
  // The failed attempt is already in the status by now. The two seconds leave time for further
  // attempts, which mustn't write to the log either.
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(daemon.log()).not.toMatch(/Nostr|Relay/);
});

/**
 * Sends health checks all the time, from a thread that this test can't block. The returned function gives the slowest
 * time.
 */
function watchHealth(daemon: TestDaemon): () => Promise<number> {
  // The thread runs this text as it stands, so it is plain JavaScript with require and can use
  // nothing from the module around it. The next check starts 5 ms after the last one has been read
  // to its end.
  const ask = `
    const { parentPort, workerData } = require('node:worker_threads');
    let slowestMs = 0;
    parentPort.on('message', () => parentPort.postMessage(slowestMs));
    (async () => {
      for (;;) {
        const begun = performance.now();
        await (await fetch(workerData)).text();
        slowestMs = Math.max(slowestMs, performance.now() - begun);
        await new Promise((resolve) => setTimeout(resolve, 5));
      }
    })();`;
  const worker = new Worker(ask, { eval: true, workerData: `${daemon.url}/api/health` });
  // The loop in the thread has no end of its own, so it runs until it is terminated here.
  onTestFinished(() => void worker.terminate());
  return async () => {
    // Any message makes the thread answer; its content isn't read. The answer can't arrive before
    // once listens, because both lines run without a pause between them.
    worker.postMessage('slowest');
    const [slowestMs] = await once(worker, 'message');
    return slowestMs;
  };
}
