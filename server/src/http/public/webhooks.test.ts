/*
 * Sends real HTTP requests to the webhook addresses of a routine and of a live page, and checks
 * both the answer and what it left behind. `withHooks` sets up one server with both kinds, and its
 * `posted` and `stored` read the chat and the dataset afterwards. A call to the routine ends as a
 * chat message, one to the page as a new dataset value, and some refusals also appear in the chat.
 * Many tests run the same request against both hooks, because the two must answer alike.
 */
import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { configureHook, hookPath } from '#services/live/share/hook.ts';
import { webhookUrl } from '#services/routines/webhook.ts';
import { type PeopleServer, startWithPeople } from '../../../../test/fakes/people.ts';
import { raw } from '../testing.ts';

/**
 * A wrong token, an unknown id and an ended routine share this answer, so it does not tell which
 * part of the address was wrong.
 */
const UNKNOWN = { status: 404, body: { error: 'Unbekannter Webhook' } };

/** Creates a server with a webhook of each kind. That of the live page `art_1` writes to its dataset `events`. */
async function withHooks() {
  const server = await startWithPeople();
  const { live, share, store } = server.engine;
  const { agent, chat } = testAgent(store);
  const page = { id: 'art_1', agentId: agent.id, chatId: chat.id, title: 'Brett', path: '/1', bytes: 1 };
  store.createArtifact({ ...page, kind: 'html' });
  live.enable('art_1', { datasets: { events: {} } });
  configureHook(share, 'art_1', { dataset: 'events', mode: 'set' }, OWNER_ID);
  // The routine with the trigger `time` has no webhook of its own. Its id serves to show that a
  // valid token of another routine does not open it.
  const routine = (trigger: 'webhook' | 'time') =>
    store.createRoutine({
      workspaceId: server.engine.workspaceId,
      agentId: agent.id,
      chatId: chat.id,
      title: 'Bestellungen',
      kind: 'message',
      text: 'Neu: {{inhalt}}',
      schedule: '',
      alsoAtNight: false,
      messageId: null,
      trigger,
    }).id;
  const routineId = routine('webhook');
  return {
    ...{ server, routineId, timed: routine('time') },
    hook: webhookUrl(server.engine, routineId, '').path,
    artifactHook: hookPath(share, 'art_1') ?? '',
    // Functions rather than values, so that a test sees the state after its requests. A `rev` of 0
    // means that nothing has been written yet.
    stored: () => live.dataset('art_1', 'events'),
    posted: () => store.messages(chat.id).map(({ text }) => text),
  };
}

/**
 * `raw` takes the method, the body and the headers in one object, so extra headers are simply
 * spread into it.
 */
const post = (server: PeopleServer, path: string, body: string, headers: Record<string, string> = {}) =>
  raw(server, path, { method: 'POST', body, ...headers });

test('opening an address shows whether it works and triggers nothing', async () => {
  const { server, routineId, timed, hook, artifactHook, stored, posted } = await withHooks();
  const { store } = server.engine;
  const ready = (verb: string) => ({
    status: 200,
    body: { ok: true, hint: `Webhook bereit — ${verb} mit POST.` },
  });
  // A paused routine still has a working address, so opening it must report that it is ready.
  store.updateRoutine(routineId, { status: 'paused' });
  expect(await raw(server, hook)).toMatchObject(ready('auslösen'));
  expect(await raw(server, `${artifactHook}/`)).toMatchObject(ready('schreiben'));
  expect(await raw(server, artifactHook, { method: 'HEAD' })).toMatchObject({
    status: 200,
    body: '',
  });
  // The token is the last segment. Below it is paired with ids it does not belong to, so these
  // requests fail although the token itself exists.
  const token = hook.split('/').at(-1);
  for (const path of [`${routineId}/falsch`, 'art_1/falsch', `${timed}/${token}`, `rtn_none/${token}`]) {
    expect(await raw(server, `/hook/${path}`)).toMatchObject(UNKNOWN);
  }
  // People also copy the masked address that they see, or only its beginning.
  for (const path of [`${hook.slice(0, -8)}${encodeURI('••••••••')}`, `/hook/${routineId}`, '/hook/art_1/']) {
    // Sent as POST, since a copied address ends up in a sender that makes calls. The first path
    // replaces the last eight characters of the token with encoded dots.
    expect(await post(server, path, 'Neu')).toMatchObject(UNKNOWN);
  }
  store.updateRoutine(routineId, { status: 'ended' });
  expect(await raw(server, hook)).toMatchObject(UNKNOWN);
  for (const path of [hook, artifactHook]) {
    // The routine has ended by now and its address is unknown to GET, yet DELETE gets a 405. The
    // method is therefore refused before the address is looked up.
    const refused = await raw(server, path, { method: 'DELETE' });
    expect(refused).toMatchObject({ status: 405, body: { error: 'Nur POST' } });
  }
  expect([posted(), stored().rev]).toEqual([[], 0]);
});

test('passes a call on to its service unchanged', async () => {
  const { server, hook, artifactHook, stored, posted } = await withHooks();
  expect(await post(server, hook, 'Grüße')).toMatchObject({ status: 202, body: { ok: true } });
  const json = { 'content-type': 'application/json' };
  expect(await post(server, artifactHook, '{"Preis":3}', json)).toMatchObject({ status: 202 });
  // These bytes are not valid UTF-8. They must be read as Windows-1252, where `\xfc` is `ü` and
  // `\x80` is `€`; in plain Latin-1 the latter would be a control character.
  expect(
    (await raw(server, hook, { method: 'POST' }, Buffer.from('M\xfcller: 5 \x80', 'latin1'))).status,
  ).toBe(202);
  expect(posted()).toEqual(['Neu: Grüße', 'Neu: Müller: 5 €']);
  // The JSON body is stored as an object and not as its text.
  expect(stored()).toMatchObject({ value: { Preis: 3 }, origin: 'webhook' });
});

test('without the token, an artifact reads no body, and a routine reads and discards it', async () => {
  const { server, routineId, artifactHook, stored, posted } = await withHooks();
  const big = 'x'.repeat(10_000_000);
  const tooLarge = { status: 413, body: { error: 'Zu groß (max. 256 KB)' } };
  // The answer is 404 and not 413 although the body is far too large, so the token was checked
  // first. The connection closes because the body is left unread.
  expect(await post(server, '/hook/art_1/falsch', big)).toMatchObject({
    ...UNKNOWN,
    headers: { connection: 'close', 'cache-control': 'no-store' },
  });
  // For a routine the size is checked before the token, so the same body gets a 413 here.
  expect(await post(server, `/hook/${routineId}/falsch`, big)).toMatchObject(tooLarge);
  // The limit is 256 × 1024 = 262,144 bytes. This body is one byte over it, and the last request
  // of the test meets it exactly.
  expect(await post(server, artifactHook, 'x'.repeat(262_145))).toMatchObject(tooLarge);
  // Without an announced size, the body can only be refused while it is being read.
  const unannounced = post(server, artifactHook, big, { 'transfer-encoding': 'chunked' });
  // The connection breaks off while the client is still sending, so the request itself fails and
  // there is no answer to compare.
  await expect(unannounced).rejects.toThrow();
  // The two refusals have one reason, so people read a single line about them.
  expect([posted(), stored().rev]).toEqual([[expect.stringContaining('(„Zu groß (max. 256 KB)“)')], 0]);
  expect((await post(server, artifactHook, 'x'.repeat(262_144))).status).toBe(202);
});

const ORDER = '{"Preis":3}';
const TOO_LARGE = 'Zu groß (max. 256 KB)';
const UNKNOWN_ENCODING = 'Unbekannte Komprimierung (möglich: gzip, deflate, br)';

// The limit applies to the unpacked size: padding with spaces keeps the JSON valid, so 262,144
// bytes pass and one more is refused, however small the compressed body is. The name of the
// encoding may have capitals, and a gzip body is unpacked even when the header is empty. Cutting
// nine bytes removes the eight of the gzip trailer and one of the data, so unpacking fails.
test.each([
  ['gzip', gzipSync(ORDER), 202, null],
  ['Deflate', deflateSync(ORDER), 202, null],
  ['br', brotliCompressSync(ORDER), 202, null],
  ['identity', Buffer.from(ORDER), 202, null],
  ['', gzipSync(ORDER), 202, null],
  ['gzip', gzipSync(ORDER.padEnd(262_144)), 202, null],
  ['gzip', gzipSync(ORDER.padEnd(262_145)), 413, TOO_LARGE],
  ['br', brotliCompressSync(Buffer.alloc(100_000_000)), 413, TOO_LARGE],
  ['gzip', gzipSync(ORDER).subarray(0, -9), 400, 'Der Inhalt lässt sich nicht entpacken'],
  ['zstd', Buffer.from(ORDER), 415, UNKNOWN_ENCODING],
])('a body with the encoding %s is unpacked or refused (case %#)', async (encoding, body, status, error) => {
  const { server, hook, artifactHook, stored, posted } = await withHooks();
  const headers = { method: 'POST', 'content-encoding': encoding };
  for (const path of [hook, artifactHook]) {
    // For an accepted body only the status is compared in effect, because an empty object matches
    // any object.
    expect(await raw(server, path, headers, body)).toMatchObject({ status, body: error ? { error } : {} });
  }
  // After a refusal the dataset still has its initial value `null`.
  expect(stored().value).toEqual(error ? null : { Preis: 3 });
  // People read of both refusals, because the senders may not repeat these calls.
  const refused = [
    `„Bestellungen“ hat einen Aufruf abgewiesen („${error}“)`,
    `„Brett“: Der Webhook hat einen`,
  ];
  // An accepted call leaves only the routine's message, since the page writes to its dataset
  // without a word in the chat. A refusal leaves one line for each hook, in the order of the loop.
  const lines = error ? refused : [`Neu: ${ORDER}`];
  expect(posted()).toEqual(lines.map((line) => expect.stringContaining(line)));
});

test('refuses a body with a hundred thousand levels', async () => {
  const { server, artifactHook, stored } = await withHooks();
  // These are 200,000 bytes, which is below the size limit, so the 400 comes from the nesting and
  // not from the size.
  const deep = '['.repeat(100_000) + ']'.repeat(100_000);
  expect(await post(server, artifactHook, deep)).toMatchObject({ status: 400 });
  expect(stored().rev).toBe(0);
});

// The message of the error contains a path on the server, which may appear in the log but not in
// the answer.
test("logs the reason for a service's failure, but does not send it", async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = () => {
    throw new Error('SQLITE_FULL: /home/olga/norv.db');
  };
  const { server, hook, artifactHook } = await withHooks();
  // Replaced after `withHooks`, so that the setup still runs with the real method.
  server.engine.store.transaction = fail;
  for (const path of [hook, artifactHook]) {
    const answer = await post(server, path, '{}');
    expect(answer).toMatchObject({ status: 500, body: { error: 'Fehler' } });
  }
  // Each call logs two lines. The first is the failure itself, and the second comes from noting
  // the refused call, which fails on the same broken transaction. Neither changes the answer,
  // which stays a plain 500.
  expect(log.mock.calls).toEqual([
    ['[norvd] webhook', expect.stringContaining('SQLITE_FULL')],
    ['[norvd] Abgewiesener Webhook', expect.any(Error)],
    ['[norvd] Artefakt-Webhook', expect.stringContaining('SQLITE_FULL')],
    ['[norvd] Abgewiesener Webhook', expect.any(Error)],
  ]);
  log.mockRestore();
});
