/*
 * Tests the webhook addresses over HTTP against a started server, with a fake for routines and the
 * engine's own share and live services for artifacts. `withHooks` prepares a routine for each
 * trigger and an artifact with a dataset, and returns the means to observe both kinds: `calls`
 * collects what reaches the fake, and `stored` reads the dataset. Several tests end by comparing
 * the two with an empty list and revision 0, which shows that a refused request left nothing
 * behind.
 */
import { OWNER_ID } from '@norv/shared/people';
import { expect, test, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { noRoutines, type Routines } from '#neighbours/routines.ts';
import { type PeopleServer, startWithPeople } from '../../../test/fakes/people.ts';
import { raw } from './testing.ts';

const TOKEN = 'richtig';
/**
 * Wrong tokens, unknown ids, routines with another trigger and ended routines share this answer,
 * so a caller can't tell these cases apart.
 */
const UNKNOWN = { status: 404, body: { error: 'Unbekannter Webhook' } };

/** A server with one webhook of each kind. That of the live page `art_1` writes into its dataset `events`. */
async function withHooks(stand: Partial<Routines> = {}) {
  const calls: unknown[] = [];
  const routines: Routines = {
    ...noRoutines(),
    // Ignores the id, so a 404 for a known token must come from the look at the routine itself and
    // not from this check.
    tokenMatches: (_id, token) => token === TOKEN,
    receive(_id, _token, { headers: _headers, ...call }) {
      // Recorded without headers, which vary with the HTTP client, so that a test can compare the
      // whole call exactly.
      calls.push(call);
      return { status: 202, body: { ok: true, event: 'rev_1' } };
    },
    ...stand,
  };
  const server = await startWithPeople({ with: { routines } });
  const { live, share, store } = server.engine;
  const { agent, chat } = testAgent(store);
  const page = { id: 'art_1', agentId: agent.id, chatId: chat.id, title: 'Brett', path: '/1', bytes: 1 };
  store.createArtifact({ ...page, kind: 'html' });
  // The dataset has to exist before the next call names it as the webhook's target.
  live.enable('art_1', { datasets: { events: {} } });
  share.configure('art_1', { dataset: 'events', mode: 'set' }, OWNER_ID);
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
  return {
    ...{ server, calls, routineId: routine('webhook'), timed: routine('time') },
    artifactHook: share.path('art_1') ?? '',
    // A function, so that each call reads the current state and not that from before the requests.
    stored: () => live.dataset('art_1', 'events'),
  };
}

/**
 * Extra headers lie beside `method` and `body` in the same options object.
 */
const post = (server: PeopleServer, path: string, body: string, headers: Record<string, string> = {}) =>
  raw(server, path, { method: 'POST', body, ...headers });

test('looking at an address tells whether it works and sets nothing off', async () => {
  const { server, calls, routineId, timed, artifactHook, stored } = await withHooks();
  const { store } = server.engine;
  const ready = (verb: string) => ({
    status: 200,
    body: { ok: true, hint: `Webhook bereit — ${verb} mit POST.` },
  });
  // Pausing doesn't make the address unknown: it still reports that it is ready. Ending the
  // routine, further down, does.
  store.updateRoutine(routineId, { status: 'paused' });
  expect(await raw(server, `/hook/${routineId}/${TOKEN}`)).toMatchObject(ready('auslösen'));
  expect(await raw(server, `${artifactHook}/`)).toMatchObject(ready('schreiben'));
  expect(await raw(server, artifactHook, { method: 'HEAD' })).toMatchObject({
    status: 200,
    body: '',
  });
  // In order: a wrong token for a routine, a wrong token for an artifact, the right token for a
  // routine that runs by time, and an id that doesn't exist.
  for (const path of [`${routineId}/falsch`, 'art_1/falsch', `${timed}/${TOKEN}`, `rtn_none/${TOKEN}`]) {
    expect(await raw(server, `/hook/${path}`)).toMatchObject(UNKNOWN);
  }
  store.updateRoutine(routineId, { status: 'ended' });
  expect(await raw(server, `/hook/${routineId}/${TOKEN}`)).toMatchObject(UNKNOWN);
  // The routine has ended by now, yet the answer is 405 and not 404, so the method counts before
  // the state of the routine.
  for (const path of [`/hook/${routineId}/${TOKEN}`, artifactHook]) {
    const refused = await raw(server, path, { method: 'DELETE' });
    expect(refused).toMatchObject({ status: 405, body: { error: 'Nur POST' } });
  }
  expect([calls, stored().rev]).toEqual([[], 0]);
});

test('a call reaches its service as it was sent', async () => {
  const { server, calls, routineId, artifactHook, stored } = await withHooks();
  expect(await post(server, `/hook/${routineId}/${TOKEN}`, 'Grüße')).toMatchObject({
    status: 202,
    body: { ok: true, event: 'rev_1' },
  });
  const json = { 'content-type': 'application/json' };
  expect(await post(server, artifactHook, '{"Preis":3}', json)).toMatchObject({ status: 202 });
  // The size counts bytes, not characters: `ü` and `ß` take two each in UTF-8, so five characters
  // give 7.
  expect(calls).toEqual([{ method: 'POST', body: 'Grüße', size: 7 }]);
  expect(stored()).toMatchObject({ value: { Preis: 3 }, origin: 'webhook' });
});

test('without the token an artifact reads nothing; a routine reads to the end, keeps nothing and says so', async () => {
  const { server, calls, routineId, artifactHook, stored } = await withHooks();
  const big = 'x'.repeat(10_000_000);
  const tooLarge = { status: 413, body: { error: 'Zu groß (max. 256 KB)' } };
  // The 404 comes although the body is far over the limit, and the connection is closed instead of
  // being kept for another request.
  expect(await post(server, '/hook/art_1/falsch', big)).toMatchObject({
    ...UNKNOWN,
    headers: { connection: 'close', 'cache-control': 'no-store' },
  });
  // With the same wrong token, a routine answers 413 and not 404: here the size decides before the
  // token does.
  expect(await post(server, `/hook/${routineId}/falsch`, big)).toMatchObject(tooLarge);
  // One byte over the limit, as 256 × 1024 = 262,144. The last line of this test sends exactly
  // that many, which is accepted.
  expect(await post(server, artifactHook, 'x'.repeat(262_145))).toMatchObject(tooLarge);
  // A size that nobody announced can't be refused in time.
  const unannounced = post(server, artifactHook, big, { 'transfer-encoding': 'chunked' });
  // A chunked request carries no length in its headers, so the limit shows only while the body
  // arrives. The client then sees a broken request and no status.
  await expect(unannounced).rejects.toThrow();
  expect([calls, stored().rev]).toEqual([[], 0]);
  // Comes after the check for revision 0, because this call is accepted. The text isn't JSON,
  // which is no reason for a refusal without a JSON content type.
  expect((await post(server, artifactHook, 'x'.repeat(262_144))).status).toBe(202);
});

test('a body of a hundred thousand levels is refused', async () => {
  const { server, artifactHook, stored } = await withHooks();
  // 200,000 bytes in all, which is below the size limit, so the 400 is due to the nesting and not
  // to a 413.
  const deep = '['.repeat(100_000) + ']'.repeat(100_000);
  expect(await post(server, artifactHook, deep)).toMatchObject({ status: 400 });
  expect(stored().rev).toBe(0);
});

test('why a service failed stays in the log', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = () => {
    throw new Error('SQLITE_FULL: /home/olga/norv.db');
  };
  const { server, routineId, artifactHook } = await withHooks({ receive: fail });
  // Replaced on the running engine, because `withHooks` takes overrides for routines only.
  server.engine.share.receive = fail;
  for (const path of [`/hook/${routineId}/${TOKEN}`, artifactHook]) {
    const answer = await post(server, path, '{}');
    expect(answer).toMatchObject({ status: 500, body: { error: 'Fehler' } });
  }
  // The entries follow the order of the requests, routine first. The cause appears here, while
  // both callers got just `Fehler`.
  expect(log.mock.calls).toEqual([
    ['[norvd] webhook', expect.stringContaining('SQLITE_FULL')],
    ['[norvd] Artefakt-Webhook', expect.stringContaining('SQLITE_FULL')],
  ]);
  log.mockRestore();
});
