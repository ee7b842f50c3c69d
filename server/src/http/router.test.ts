/*
 * Sends requests to a server from `startWithPeople` and checks what happens around a handler:
 * decoding of parameters and bodies, response headers, and refusals by origin, visibility and
 * role. The real route table is replaced with stubs that mostly return their own path pattern, so
 * a 200 answer shows which route matched and that no check stopped the call. Tests use `raw` where
 * headers or exact bytes matter, and `asks` where the answer depends on the person. The records a
 * check looks at are put into the store first, while the handlers themselves never touch them.
 */
import { once } from 'node:events';
import { request } from 'node:http';
import type { Method } from '@norv/shared/api/index';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, expect, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { putMessage, testAgent, testMission, testRound, testTask } from '#db/store/testing.ts';
import { FROM_OUTSIDE } from '../../../test/daemon/start.ts';
import { type PeopleServer, startWithPeople } from '../../../test/fakes/people.ts';
import { RawReply } from './router.ts';
import { registeredRoutes } from './server.ts';
import { raw } from './testing.ts';

/** Routes of the real interface, which only record here that they were reached. */
const REACHED: [Method, string][] = [
  ['POST', '/api/devices/me/push-test'],
  ['POST', '/api/devices/:id/push-test'],
  ['GET', '/api/tasks/:id'],
  ['POST', '/api/tasks/:id/pause'],
  ['POST', '/api/chats/:id/messages'],
  ['PATCH', '/api/groups/:id/members/:agentId'],
  ['POST', '/api/messages/:id/approve'],
  ['POST', '/api/messages/:id/accept'],
  ['POST', '/api/messages/:id/plan'],
  ['POST', '/api/missions/:id/stop'],
  ['GET', '/api/routines/:id/runs'],
  ['GET', '/api/routines/:id/webhook'],
  ['PATCH', '/api/routines/:id'],
  ['POST', '/api/commitments/:id/cancel'],
  ['PUT', '/api/artifacts/:id/data/:name'],
  ['PATCH', '/api/artifacts/:id'],
  ['GET', '/api/artifacts/:id/kept'],
  ['POST', '/api/artifacts/:id/kept/:name'],
  ['GET', '/api/skills/search'],
  ['GET', '/api/skills/:id'],
  ['PUT', '/api/skills/:id'],
  ['GET', '/api/computer/:agent/status'],
];

// Vitest moves this call above the imports. `REACHED`, `RawReply` and `HttpError` may therefore be
// used only inside `registerRoutes`, which runs later; read directly in the factory, they would
// not be initialised yet.
vi.mock(import('./routes/index.ts'), () => ({
  registerRoutes(route) {
    // Registers in list order, which matters where two patterns fit the same path:
    // `/api/devices/me/push-test` has to come before `/api/devices/:id/push-test`, and
    // `/api/skills/search` before `/api/skills/:id`.
    for (const [method, path] of REACHED) route(method, path, () => path);
    route('POST', '/api/echo/:word', ({ params, body, user }) => ({ params, body, user }));
    route('GET', '/api/csv', () => new RawReply('text/csv', 'a;b', 'liste.csv'));
    route('GET', '/api/nothing', () => {});
    route('GET', '/api/taken', () => {
      throw new HttpError(409, 'Schon vergeben');
    });
    // Async, so this error arrives as a rejected promise, while the `HttpError` above is thrown
    // synchronously. Both ways have to end in an answer.
    route('GET', '/api/broken', async () => {
      throw new Error('Kaputt');
    });
  },
}));

// The console is shared by the tests, so a spy left on it would carry its silence and its call
// count into the next one.
afterEach(() => {
  vi.restoreAllMocks();
});

/** Returns the route that answered the person, or the refusal. */
async function asks(server: PeopleServer, who: 'owner' | 'mia' | 'tom', call: string): Promise<unknown> {
  // A call is written as method and path with one space between them, such as `GET /api/csv`. A
  // path with a space in it would be cut off.
  const [method = '', path = ''] = call.split(' ');
  const { status, body } = await server[who].api<{ error?: string }>(method, path);
  // A refusal becomes one string, such as `404 Nicht gefunden`, so that status and message are
  // compared together.
  return status === 200 ? body : `${status} ${body.error}`;
}

test('a handler gets the decoded parameters, any JSON value and the person', async () => {
  const server = await startWithPeople();
  // The path holds an encoded slash, `%2F`. It must not split the segment: the route has to match
  // first and decode afterwards, which gives `grü/n`. The length is counted in bytes, since
  // `{"a":"ä"}` has 9 characters but 10 bytes.
  const echo = (body: string, path = '/api/echo/gr%C3%BC%2Fn') =>
    raw(server, path, { method: 'POST', body, 'content-length': String(Buffer.byteLength(body)) });
  // An empty body reaches the handler as `{}`, but the JSON text `null` stays null.
  for (const body of ['{"a":"ä"}', '', 'null', '[1]', '"x"']) {
    expect(await echo(body)).toMatchObject({
      status: 200,
      body: { params: { word: 'grü/n' }, body: body ? JSON.parse(body) : {}, user: OWNER_ID },
    });
  }
  expect(await echo('{')).toMatchObject({ status: 400, body: { error: 'Ungültiges JSON' } });
  // `%E0` starts a UTF-8 sequence that never ends, so it can't be decoded. That counts as a
  // mistake in the request, not as a 500.
  expect(await echo('', '/api/echo/%E0')).toMatchObject({
    status: 400,
    body: { error: 'Ungültige Adresse' },
  });
  // 3,999,998 letters and two quotation marks make exactly 4,000,000 bytes, which is still
  // accepted. The space added below makes it 4,000,001; the JSON stays valid, so only the size can
  // cause the 413.
  const largest = JSON.stringify('x'.repeat(3_999_998));
  expect((await echo(largest)).status).toBe(200);
  expect(await echo(`${largest} `)).toMatchObject({ status: 413, body: { error: 'Zu groß' } });
});

test('answers of handlers can be neither cached nor framed', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const server = await startWithPeople();
  expect(await raw(server, '/api/csv')).toMatchObject({
    status: 200,
    body: 'a;b',
    headers: {
      'content-type': 'text/csv',
      'content-disposition': 'attachment; filename="liste.csv"',
      'x-content-type-options': 'nosniff',
      'cache-control': 'no-store',
    },
  });
  expect(await raw(server, '/api/nothing')).toMatchObject({ status: 200, body: '' });
  expect(await raw(server, '/api/taken')).toMatchObject({
    status: 409,
    body: { error: 'Schon vergeben' },
    headers: {
      'cache-control': 'no-store',
      'x-frame-options': 'DENY',
      'content-security-policy': "frame-ancestors 'none'",
    },
  });
  // An `HttpError` is an expected answer and isn't logged. The plain `Error` that follows becomes
  // a 500 and is logged exactly once.
  expect(log).not.toHaveBeenCalled();
  expect(await raw(server, '/api/broken')).toMatchObject({ status: 500, body: { error: 'Kaputt' } });
  expect(log).toHaveBeenCalledOnce();
  // A GET route doesn't answer HEAD or OPTIONS on its own; without a route for the method, the
  // path counts as missing.
  for (const method of ['HEAD', 'OPTIONS', 'DELETE']) {
    expect((await raw(server, '/api/csv', { method })).status).toBe(404);
  }
});

test('only pages of the interface itself can change something', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const server = await startWithPeople();
  const { host } = new URL(server.url);
  const post = async (headers: Record<string, string>) =>
    (await raw(server, '/api/echo/x', { method: 'POST', host, ...headers })).status;
  // `sec-fetch-site` outweighs an origin that doesn't match. The origin `null` is the exception:
  // it is refused below even with `same-origin`.
  expect(await post({ 'sec-fetch-site': 'same-origin', origin: 'http://other' })).toBe(200);
  expect(await post({ origin: server.url })).toBe(200);
  expect(await post({ 'sec-fetch-site': 'cross-site' })).toBe(403);
  expect(await post({ 'sec-fetch-site': 'same-origin', origin: 'null' })).toBe(403);
  expect(await post({ origin: 'http://other' })).toBe(403);
  // The same header that blocks a POST lets a GET through, so handlers of GET routes must not rely
  // on this check.
  expect((await raw(server, '/api/csv', { 'sec-fetch-site': 'cross-site' })).status).toBe(200);
  expect(await raw(server, '/api/echo/x', { method: 'POST', host, origin: 'null' })).toMatchObject({
    body: { error: `Fremder Ursprung (origin=null host=${host} sec-fetch-site=–)` },
  });
});

test("objects that a person can't see are answered like missing ones", async () => {
  const server = await startWithPeople();
  const { store } = server.engine;
  const { agent, chat } = testAgent(store);
  // Private and created by Mia, so she is the one who can see it. Not even the owner can, as the
  // calls below show.
  const secret = testAgent(store, { name: 'Max', visibility: 'private' }, server.mia.id);
  const task = testTask(store, agent.id, chat.id);
  // The first value is an expected answer, the second a call for a task that doesn't exist. Mia
  // must get the same answer for both, or she could tell that the other task exists.
  const [hidden, gone] = ['404 Nicht gefunden', 'GET /api/tasks/tsk_none'];
  expect(await asks(server, 'mia', `GET /api/tasks/${task}`)).toBe(hidden);
  expect(await asks(server, 'mia', gone)).toBe(hidden);
  expect(await asks(server, 'mia', `POST /api/chats/${chat.id}/messages`)).toBe(hidden);
  expect(await asks(server, 'owner', `GET /api/tasks/${task}`)).toBe('/api/tasks/:id');
  // The handler reports missing objects to the owner, but a missing chat is refused before that.
  expect(await asks(server, 'owner', gone)).toBe('/api/tasks/:id');
  expect(await asks(server, 'owner', 'POST /api/chats/chat_none/messages')).toBe(hidden);

  const ofMia = `GET /api/computer/${secret.agent.id}/status`;
  expect(await asks(server, 'mia', ofMia)).toBe('/api/computer/:agent/status');
  expect(await asks(server, 'owner', ofMia)).toBe('404 Agent nicht gefunden');
  const round = testRound(store, server.tom.id);
  // Tom may use his own round, so the refusal comes from the second parameter: the agent in the
  // path is checked as well as the round.
  expect(await asks(server, 'tom', `PATCH /api/groups/${round}/members/${secret.agent.id}`)).toBe(
    '404 Agent nicht gefunden',
  );
});

test('a person who loses access during a request gets no answer', async () => {
  const server = await startWithPeople();
  const { store, devices } = server.engine;
  const round = testRound(store, server.owner.id, [server.mia.id]);
  // Without a replacement implementation, the spy still runs the real check. It serves as a signal
  // that the server has looked at the token.
  const check = vi.spyOn(devices, 'check');
  /** Sends a request, but delays its body until `meanwhile` has run. */
  async function during(meanwhile: () => unknown, path: string): Promise<unknown> {
    // Forgets the calls of earlier requests. Otherwise the wait below would end before the server
    // has seen this one.
    check.mockClear();
    const sent = request(server.url + path, {
      method: 'POST',
      headers: { ...FROM_OUTSIDE, authorization: `Bearer ${server.mia.token}`, 'content-length': 2 },
    });
    // One of the two announced bytes, so the server has to keep waiting for the body while
    // `meanwhile` changes the person's access.
    sent.write('{');
    await vi.waitFor(() => expect(check).toHaveBeenCalled());
    meanwhile();
    sent.end('}');
    const [response] = await once(sent, 'response');
    response.resume();
    return response.statusCode;
  }
  const write = `/api/chats/${round}/messages`;
  // The control case: with no change in between, the split body alone doesn't cause a refusal.
  expect(await during(() => {}, write)).toBe(200);
  expect(await during(() => store.setRoundPerson(round, server.mia.id, false), write)).toBe(404);
  // Mia has already left the round here, so this uses a route without a chat. The 401 can then
  // come only from her device.
  expect(await during(() => devices.revoked(server.mia.device.id), '/api/echo/x')).toBe(401);
});

test("other people can't see personal skills, and only the owner changes shared ones", async () => {
  const server = await startWithPeople();
  const owners: Record<string, string | null> = { skl_team: null, skl_mia: server.mia.id };
  // Null stands for a skill of the whole team, an id for a personal one, and undefined for an
  // unknown one.
  server.engine.skills.ownerOf = (id) => owners[id];
  expect(await asks(server, 'mia', 'PUT /api/skills/skl_mia')).toBe('/api/skills/:id');
  expect(await asks(server, 'owner', 'GET /api/skills/skl_mia')).toBe('404 Skill nicht gefunden');
  expect(await asks(server, 'tom', 'GET /api/skills/skl_team')).toBe('/api/skills/:id');
  expect(await asks(server, 'tom', 'PUT /api/skills/skl_team')).toBe(
    '403 Skills für das ganze Team ändert nur der Besitzer.',
  );
  expect(await asks(server, 'owner', 'PUT /api/skills/skl_team')).toBe('/api/skills/:id');
  expect(await asks(server, 'tom', 'GET /api/skills/search')).toBe('/api/skills/search');
});

test('in a round, only the person who requested the work or the creator may act on it', async () => {
  const server = await startWithPeople();
  const { owner, mia, tom, engine } = server;
  const { store } = engine;
  const { agent } = testAgent(store);
  const round = testRound(store, owner.id, [mia.id, tom.id]);
  // The roles for the table below: the owner created the round, Mia requested the work, and Tom is
  // merely a member.
  const task = testTask(store, agent.id, round, { requestedBy: mia.id });
  const card = (fields: object) =>
    putMessage(store, round, { author: 'agent', card: { status: 'open', ...fields } });
  const approval = card({ type: 'approval', taskId: task });
  const proposal = card({ type: 'agent-proposal' });
  const plan = card({ type: 'mission', missionId: 'msn_1' });
  testMission(store, round, mia.id, 'msn_1');
  const routine = store.createRoutine({
    workspaceId: engine.workspaceId,
    agentId: agent.id,
    chatId: round,
    title: 'Morgens',
    kind: 'message',
    text: 'Guten Morgen',
    schedule: 'täglich 8:00',
    alsoAtNight: false,
    messageId: null,
  }).id;
  const promise = store.createCommitment({
    workspaceId: engine.workspaceId,
    agentId: agent.id,
    chatId: round,
    text: 'Ich erinnere dich an den Anruf.',
    trigger: 'time',
    requestedBy: mia.id,
  }).id;

  const page = {
    agentId: agent.id,
    chatId: round,
    title: 'Brett',
    kind: 'html',
    path: '/1',
    bytes: 1,
  } as const;
  store.createArtifact({ id: 'art_1', ...page });

  const giver = '403 Das entscheidet, wer den Auftrag gegeben hat.';
  const control = '403 Den Auftrag steuert, wer ihn gegeben hat, oder wer die Runde angelegt hat.';
  const ofMission = '403 Das entscheidet, wer das Vorhaben gegeben hat, oder wer die Runde angelegt hat.';
  const ofPromise = '403 Das sagt ab, wer darum gebeten hat, oder wer die Runde angelegt hat.';
  const creator = '403 Das entscheidet, wer die Runde angelegt hat.';
  // Expected answers in the order owner, Mia, Tom. Approvals are the strictest row for the owner:
  // having created the round isn't enough while Mia, who gave the task, is still in it.
  const calls: [string, [owner: string, mia: string, tom: string]][] = [
    [`POST /api/messages/${approval}/approve`, [giver, 'ok', giver]],
    [`POST /api/tasks/${task}/pause`, ['ok', 'ok', control]],
    [`GET /api/tasks/${task}`, ['ok', 'ok', 'ok']],
    [`POST /api/messages/${plan}/plan`, ['ok', 'ok', ofMission]],
    ['POST /api/missions/msn_1/stop', ['ok', 'ok', ofMission]],
    [`POST /api/messages/${proposal}/accept`, ['ok', creator, creator]],
    [`GET /api/routines/${routine}/runs`, ['ok', 'ok', 'ok']],
    [`GET /api/routines/${routine}/webhook`, ['ok', creator, creator]],
    [`PATCH /api/routines/${routine}`, ['ok', creator, creator]],
    [`POST /api/commitments/${promise}/cancel`, ['ok', 'ok', ofPromise]],
    ['GET /api/artifacts/art_1/kept', ['ok', 'ok', 'ok']],
    ['POST /api/artifacts/art_1/kept/karten', ['ok', creator, creator]],
    [`POST /api/chats/${round}/messages`, ['ok', 'ok', 'ok']],
  ];
  const heard = async (who: 'owner' | 'mia' | 'tom', call: string) => {
    const answer = String(await asks(server, who, call));
    // Stubs answer with their pattern, which starts with `/api/`, while refusals start with a
    // status code.
    return answer.startsWith('/api/') ? 'ok' : answer;
  };
  for (const [call, expected] of calls) {
    // The three can ask at the same time because the stubs change nothing, so no answer depends on
    // another.
    const answers = await Promise.all([heard('owner', call), heard('mia', call), heard('tom', call)]);
    // The call is compared along with the answers so that a failure names the row.
    expect([call, answers]).toEqual([call, expected]);
  }

  // A person who has left the round can't decide anything in it.
  store.setRoundPerson(round, mia.id, false);
  // The same call was refused to the owner in the table. With Mia gone, the decision passes to the
  // creator of the round, but not to Tom.
  expect(await heard('owner', `POST /api/messages/${approval}/approve`)).toBe('ok');
  expect(await heard('tom', `POST /api/messages/${approval}/approve`)).toBe(giver);
});

test("the first matching route answers, and the push service learns of the person's activity", async () => {
  const action = vi.fn();
  const server = await startWithPeople({ with: { push: { action } as never } });
  expect(await asks(server, 'mia', 'POST /api/devices/me/push-test')).toBe('/api/devices/me/push-test');
  expect(await asks(server, 'mia', 'POST /api/devices/x/push-test')).toBe('/api/devices/:id/push-test');
  await asks(server, 'mia', 'GET /api/csv');
  await server.machine.api('POST', '/api/echo/x');
  const byMia = [server.mia.id, { source: server.mia.device.id, viaRelay: false }];
  // Compares the complete list of calls: two from Mia's POST requests and one from the machine
  // itself. Her GET in between must not appear as activity.
  expect(action.mock.calls).toEqual([byMia, byMia, [OWNER_ID, { source: 'local', viaRelay: false }]]);
  expect(registeredRoutes(server.server)[1]).toEqual({
    method: 'POST',
    path: '/api/devices/:id/push-test',
    keys: ['id'],
  });
  // An object that isn't a server with registered routes gives an empty list instead of an error.
  expect(registeredRoutes({})).toEqual([]);
});
