/*
 * Tests the routes for routines against a running test server with several people: an owner, Mia,
 * Tom and a stranger. The tests put routines straight into the store and then use the routes as
 * different people, so that visibility, rights and the life of a webhook address show in the
 * answers. The last test also reads the log of calls, which proves what a trial call really
 * delivered.
 */
import type { RoutineWebhook } from '@norv/shared/api/routines';
import type { Routine } from '@norv/shared/records/routine';
import { expect, test } from 'vitest';
import { testAgent, testRound } from '#db/store/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

async function withRoutines() {
  const server = await startWithPeople();
  const { store } = server.engine;
  const { agent, chat } = testAgent(store);
  // Creates a routine for the one shared agent in the given chat and returns just its id. The
  // trigger is a webhook unless a test asks for another, as the last test does with 'time'.
  const add = (chatId: string, trigger: Routine['trigger'] = 'webhook') =>
    store.createRoutine({
      workspaceId: server.engine.workspaceId,
      agentId: agent.id,
      chatId,
      title: 'Bestellungen',
      kind: 'agent',
      text: 'Sieh nach',
      schedule: '',
      alsoAtNight: false,
      messageId: null,
      trigger,
    }).id;
  return { ...server, agent, chat, add };
}

test('everybody, including the owner, sees only the routines of their own chats', async () => {
  const { engine, owner, mia, tom, agent, chat, add } = await withRoutines();
  const { store } = engine;
  const own = add(chat.id);
  // This chat belongs to Mia, so even the owner must not find its routine in a list.
  const mias = add(store.newChat(agent.id, null, mia.id).id);
  const shared = add(testRound(store, owner.id, [mia.id], [agent.id]));
  // Sets make the comparison independent of the order in which the routines are listed.
  const ids = async (person: typeof mia, path: string) =>
    new Set((await person.api<Routine[]>('GET', path)).body.map(({ id }) => id));
  for (const path of ['/api/routines', `/api/agents/${agent.id}/routines`]) {
    expect(await ids(owner, path)).toEqual(new Set([own, shared]));
    expect(await ids(mia, path)).toEqual(new Set([mias, shared]));
    // Tom is in none of the three chats and gets an empty list, not an error.
    expect(await ids(tom, path)).toEqual(new Set());
  }
  expect((await mia.api('GET', `/api/agents/agt_none/routines`)).status).toBe(404);
});

test('in a round all people see the calls of a webhook, but only its creator sees and renews the address', async () => {
  const { engine, owner, mia, stranger, agent, add } = await withRoutines();
  const id = add(testRound(engine.store, owner.id, [mia.id], [agent.id]));
  const status = async (person: typeof mia, method: string, what: string) =>
    (await person.api(method, `/api/routines/${id}${what}`, method === 'GET' ? undefined : {})).status;
  expect([await status(mia, 'GET', '/events'), await status(mia, 'GET', '/runs')]).toEqual([200, 200]);
  // Mia is in the round but did not create it, so these must all answer 403. The last two have no
  // suffix and address the routine itself; as they are refused, it still exists for the steps
  // below.
  for (const [method, what] of [
    ['GET', '/webhook'],
    ['POST', '/webhook'],
    ['POST', '/test'],
    ['PATCH', ''],
    ['DELETE', ''],
  ] as const) {
    // Method and path stand on both sides so that a failure shows which route it was.
    expect([method, what, await status(mia, method, what)]).toEqual([method, what, 403]);
  }

  const address = async (method: string) =>
    (await owner.api<RoutineWebhook>(method, `/api/routines/${id}/webhook`)).body;
  // Keeps just the path of the address, because the request has to reach the test server whatever
  // host the address names.
  const visit = async ({ url }: RoutineWebhook) => (await stranger.api('GET', new URL(url).pathname)).status;
  const first = await address('GET');
  expect(first).toMatchObject({ local: true, hint: expect.stringContaining('NORV_WEBHOOK_BASE_URL') });
  expect(await visit(first)).toBe(200);
  const second = await address('POST');
  // Renewing replaces the address: the first one is unknown from now on, and the second one works.
  expect([await visit(first), await visit(second)]).toEqual([404, 200]);

  const ended = await owner.api('DELETE', `/api/routines/${id}`);
  expect(ended.body).toMatchObject({ status: 'ended', scheduleText: 'bei jedem Webhook-Aufruf' });
  expect(await visit(second)).toBe(404);
});

test('a person can test a webhook as a service would call it, and sees the reason for a refusal', async () => {
  const { engine, owner, clock, chat, add } = await withRoutines();
  const { store } = engine;
  const id = add(chat.id);
  // With a limit of 2, the first two trials below use up the day and the third gets 429.
  store.updateRoutine(id, { maxPerDay: 2 });
  const tried = async (body: object) => {
    const { status, body: answer } = await owner.api('POST', `/api/routines/${id}/test`, body);
    return { status, body: answer };
  };
  expect(await tried({ content: 'Grüße' })).toMatchObject({ status: 200, body: { ok: true } });
  // A number is not text, so the example is sent instead of 5. The log below shows this as its
  // newer entry.
  expect(await tried({ content: 5 })).toMatchObject({ status: 200, body: { ok: true } });
  expect(await tried({})).toEqual({ status: 429, body: { error: 'Tagesgrenze erreicht (2)' } });
  // The limit is still used up here, yet the answer is 409, so a pause is checked before the
  // limit.
  store.updateRoutine(id, { status: 'paused' });
  expect(await tried({})).toEqual({ status: 409, body: { error: 'Routine pausiert' } });
  const probe = JSON.stringify({ probe: true, from: 'Norvd', time: clock.now.toISOString() });
  const headers = { 'user-agent': 'Norv-Probe', 'x-norv-probe': '1' };
  // The newest call comes first, and the two refused calls are not in the log, since the lengths
  // of the arrays must match too. The size counts bytes: 'Grüße' has 5 characters, but ü and ß
  // take 2 bytes each, which makes 7.
  expect((await owner.api('GET', `/api/routines/${id}/events`)).body).toMatchObject([
    { contentType: 'application/json', headers, body: probe, size: probe.length },
    { contentType: 'text/plain', headers, body: 'Grüße', size: 7 },
  ]);
  const timed = await owner.api('POST', `/api/routines/${add(chat.id, 'time')}/test`, {});
  expect(timed).toMatchObject({ status: 404, body: { error: 'Webhook-Routine nicht gefunden' } });
});
