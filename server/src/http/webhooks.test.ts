import { expect, test, vi } from 'vitest';
import { deeperThan, readBody } from '#base/webhook-intake.ts';
import { testAgent } from '#db/store/testing.ts';
import { ARTIFACT_HOOK_LIMITS, type ArtifactShare, noArtifactShare } from '#neighbours/artifact-share.ts';
import { noRoutines, type Routines } from '#neighbours/routines.ts';
import { type PeopleServer, startWithPeople } from '../../../test/fakes/people.ts';
import { raw } from './testing.ts';

const TOKEN = 'richtig';
const UNKNOWN = { status: 404, body: { error: 'Unbekannter Webhook' } };

/** A server with one webhook of each kind, which both take the same token. */
async function withHooks(stands: { routines?: Partial<Routines>; share?: Partial<ArtifactShare> } = {}) {
  const calls: unknown[] = [];
  const routines: Routines = {
    ...noRoutines(),
    tokenMatches: (_id, token) => token === TOKEN,
    receive(_id, _token, { headers: _headers, ...call }) {
      calls.push(call);
      return { status: 202, body: { ok: true, event: 'rev_1' } };
    },
    ...stands.routines,
  };
  const share: ArtifactShare = {
    ...noArtifactShare(),
    tokenMatches: (_id, token) => token === TOKEN,
    receive(_id, _token, { headers, body }) {
      const value = readBody(body, headers['content-type']?.toString());
      if (deeperThan(value, ARTIFACT_HOOK_LIMITS.depth)) return { status: 400, body: { error: 'Zu tief' } };
      calls.push(value);
      return { status: 202, body: { ok: true } };
    },
    ...stands.share,
  };
  const server = await startWithPeople({ with: { routines, share } });
  const { store } = server.engine;
  const { agent, chat } = testAgent(store);
  const routine = (trigger: 'webhook' | 'time') =>
    store.createRoutine({
      workspaceId: server.engine.workspaceId,
      agentId: agent.id,
      chatId: chat.id,
      title: 'Bestellungen',
      kind: 'agent',
      text: 'Sieh nach',
      schedule: '',
      alsoAtNight: false,
      messageId: null,
      trigger,
    }).id;
  return { server, calls, routineId: routine('webhook'), timed: routine('time') };
}

const post = (server: PeopleServer, path: string, body: string, headers: Record<string, string> = {}) =>
  raw(server, path, { method: 'POST', body, ...headers });

test('looking at an address tells whether it works and sets nothing off', async () => {
  const { server, calls, routineId, timed } = await withHooks();
  const { store } = server.engine;
  const ready = (verb: string) => ({
    status: 200,
    body: { ok: true, hint: `Webhook bereit — ${verb} mit POST.` },
  });
  store.updateRoutine(routineId, { status: 'paused' });
  expect(await raw(server, `/hook/${routineId}/${TOKEN}`)).toMatchObject(ready('auslösen'));
  expect(await raw(server, `/hook/art_1/${TOKEN}/`)).toMatchObject(ready('schreiben'));
  expect(await raw(server, `/hook/art_1/${TOKEN}`, { method: 'HEAD' })).toMatchObject({
    status: 200,
    body: '',
  });
  for (const path of [`${routineId}/falsch`, 'art_1/falsch', `${timed}/${TOKEN}`, `rtn_none/${TOKEN}`]) {
    expect(await raw(server, `/hook/${path}`)).toMatchObject(UNKNOWN);
  }
  store.updateRoutine(routineId, { status: 'ended' });
  expect(await raw(server, `/hook/${routineId}/${TOKEN}`)).toMatchObject(UNKNOWN);
  for (const id of [routineId, 'art_1']) {
    const refused = await raw(server, `/hook/${id}/${TOKEN}`, { method: 'DELETE' });
    expect(refused).toMatchObject({ status: 405, body: { error: 'Nur POST' } });
  }
  expect(calls).toEqual([]);
});

test('a call reaches its service as it was sent', async () => {
  const { server, calls, routineId } = await withHooks();
  expect(await post(server, `/hook/${routineId}/${TOKEN}`, 'Grüße')).toMatchObject({
    status: 202,
    body: { ok: true, event: 'rev_1' },
  });
  const json = { 'content-type': 'application/json' };
  expect(await post(server, `/hook/art_1/${TOKEN}`, '{"Preis":3}', json)).toMatchObject({ status: 202 });
  expect(calls).toEqual([{ method: 'POST', body: 'Grüße', size: 7 }, { Preis: 3 }]);
});

test('without the token an artifact reads nothing; a routine reads to the end, keeps nothing and says so', async () => {
  const { server, calls, routineId } = await withHooks();
  const big = 'x'.repeat(10_000_000);
  const tooLarge = { status: 413, body: { error: 'Zu groß (max. 256 KB)' } };
  expect(await post(server, '/hook/art_1/falsch', big)).toMatchObject({
    ...UNKNOWN,
    headers: { connection: 'close', 'cache-control': 'no-store' },
  });
  expect(await post(server, `/hook/${routineId}/falsch`, big)).toMatchObject(tooLarge);
  expect(await post(server, `/hook/art_1/${TOKEN}`, 'x'.repeat(262_145))).toMatchObject(tooLarge);
  // A size that nobody announced can't be refused in time.
  const unannounced = post(server, `/hook/art_1/${TOKEN}`, big, { 'transfer-encoding': 'chunked' });
  await expect(unannounced).rejects.toThrow();
  expect(calls).toEqual([]);
  expect((await post(server, `/hook/art_1/${TOKEN}`, 'x'.repeat(262_144))).status).toBe(202);
});

test('a body of a hundred thousand levels is refused', async () => {
  const { server, calls } = await withHooks();
  const deep = '['.repeat(100_000) + ']'.repeat(100_000);
  expect(await post(server, `/hook/art_1/${TOKEN}`, deep)).toMatchObject({ status: 400 });
  expect(calls).toEqual([]);
});

test('why a service failed stays in the log', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = () => {
    throw new Error('SQLITE_FULL: /home/olga/norv.db');
  };
  const { server, routineId } = await withHooks({ routines: { receive: fail }, share: { receive: fail } });
  for (const id of [routineId, 'art_1']) {
    const answer = await post(server, `/hook/${id}/${TOKEN}`, '{}');
    expect(answer).toMatchObject({ status: 500, body: { error: 'Fehler' } });
  }
  expect(log.mock.calls).toEqual([
    ['[norvd] webhook', expect.stringContaining('SQLITE_FULL')],
    ['[norvd] Artefakt-Webhook', expect.stringContaining('SQLITE_FULL')],
  ]);
  log.mockRestore();
});
