import type { Routine } from '@norv/shared/records/routine';
import { expect, test } from 'vitest';
import { hookTokenMatches, newHookToken } from '#base/webhook-intake.ts';
import { testAgent, testRound } from '#db/store/testing.ts';
import { noRoutines, PROBE, type Routines } from '#neighbours/routines.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import type { WebhookInfo } from '../webhooks.ts';

/** A server whose routines answer from the store, and keep one token each. */
async function withRoutines(receive: Routines['receive'] = noRoutines().receive) {
  const tokens = new Map<string, ReturnType<typeof newHookToken>>();
  const routines: Routines = {
    ...noRoutines(),
    receive,
    list: (agentId) => server.engine.store.routines({ agentId }),
    withInfo: (routine) => ({ ...routine, scheduleText: 'täglich' }),
    end: (id) => server.engine.store.updateRoutine(id, { status: 'ended' }) as Routine,
    events: () => [],
    runs: () => [],
    generateWebhook(id) {
      const secret = newHookToken(Buffer.alloc(32));
      tokens.set(id, secret);
      return secret.token;
    },
    webhookUrl(id, base) {
      const path = `/hook/${id}/${tokens.get(id)?.token ?? this.generateWebhook(id)}`;
      return { url: base + path, path };
    },
    tokenMatches: (id, token) => hookTokenMatches(tokens.get(id)?.hash, token),
  };
  const server = await startWithPeople({ with: { routines } });
  const { store } = server.engine;
  const { agent, chat } = testAgent(store);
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

test('people see the routines of their own chats, the owner too', async () => {
  const { engine, owner, mia, tom, agent, chat, add } = await withRoutines();
  const { store } = engine;
  const own = add(chat.id);
  const mias = add(store.newChat(agent.id, null, mia.id).id);
  const shared = add(testRound(store, owner.id, [mia.id], [agent.id]));
  const ids = async (person: typeof mia, path: string) =>
    new Set((await person.api<Routine[]>('GET', path)).body.map(({ id }) => id));
  for (const path of ['/api/routines', `/api/agents/${agent.id}/routines`]) {
    expect(await ids(owner, path)).toEqual(new Set([own, shared]));
    expect(await ids(mia, path)).toEqual(new Set([mias, shared]));
    expect(await ids(tom, path)).toEqual(new Set());
  }
  expect((await mia.api('GET', `/api/agents/agt_none/routines`)).status).toBe(404);
});

test('in a round all see what came in, and only its creator the address, which a new one replaces', async () => {
  const { engine, owner, mia, stranger, agent, add } = await withRoutines();
  const id = add(testRound(engine.store, owner.id, [mia.id], [agent.id]));
  const status = async (person: typeof mia, method: string, what: string) =>
    (await person.api(method, `/api/routines/${id}${what}`, method === 'GET' ? undefined : {})).status;
  expect([await status(mia, 'GET', '/events'), await status(mia, 'GET', '/runs')]).toEqual([200, 200]);
  for (const [method, what] of [
    ['GET', '/webhook'],
    ['POST', '/webhook'],
    ['POST', '/test'],
    ['PATCH', ''],
    ['DELETE', ''],
  ] as const) {
    expect([method, what, await status(mia, method, what)]).toEqual([method, what, 403]);
  }

  const address = async (method: string) =>
    (await owner.api<WebhookInfo>(method, `/api/routines/${id}/webhook`)).body;
  const visit = async ({ url }: WebhookInfo) => (await stranger.api('GET', new URL(url).pathname)).status;
  const first = await address('GET');
  expect(first).toMatchObject({ local: true, hint: expect.stringContaining('NORV_WEBHOOK_BASE_URL') });
  expect(await visit(first)).toBe(200);
  const second = await address('POST');
  expect([await visit(first), await visit(second)]).toEqual([404, 200]);

  const ended = await owner.api('DELETE', `/api/routines/${id}`);
  expect(ended.body).toMatchObject({ status: 'ended', scheduleText: 'täglich' });
  expect(await visit(second)).toBe(404);
});

test('a person tries out a webhook as a service would call it, and reads why it refuses', async () => {
  const calls: unknown[] = [];
  const replies = [
    { status: 202, body: { ok: true, event: 'rev_1' } },
    { status: 202, body: { ok: true, event: 'rev_2' } },
    { status: 409, body: { error: 'Routine pausiert' } },
  ];
  const { owner, clock, chat, add } = await withRoutines((_id, token, call) => {
    calls.push([token, call]);
    return replies.shift() ?? { status: 429, body: {} };
  });
  const path = `/api/routines/${add(chat.id)}/test`;
  const tried = async (body: object) => {
    const { status, body: answer } = await owner.api('POST', path, body);
    return { status, body: answer };
  };
  expect(await tried({ content: 'Grüße' })).toEqual({ status: 200, body: { ok: true, event: 'rev_1' } });
  expect(await tried({ content: 5 })).toEqual({ status: 200, body: { ok: true, event: 'rev_2' } });
  expect(await tried({})).toEqual({ status: 409, body: { error: 'Routine pausiert' } });
  expect(await tried({})).toEqual({ status: 429, body: { error: 'Fehler' } });
  const from = { 'user-agent': 'Norv-Probe', 'x-norv-probe': '1' };
  const probe = JSON.stringify({ probe: true, from: 'Norvd', time: clock.now.toISOString() });
  expect(calls.slice(0, 2)).toEqual([
    [PROBE, { method: 'POST', headers: { 'content-type': 'text/plain', ...from }, body: 'Grüße', size: 7 }],
    [
      PROBE,
      {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...from },
        body: probe,
        size: probe.length,
      },
    ],
  ]);
  const timed = await owner.api('POST', `/api/routines/${add(chat.id, 'time')}/test`, {});
  expect(timed).toMatchObject({ status: 404, body: { error: 'Webhook-Routine nicht gefunden' } });
});
