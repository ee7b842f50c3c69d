import type { ServerEventOf } from '@norv/shared/events';
import type { Message } from '@norv/shared/records/message';
import { expect, test } from 'vitest';
import { putMessage, testAgent, testRound } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { DONE, heldRuntime } from '#engine/turn/testing.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { EventQueue } from '#runtime/event-queue.ts';
import type { Groups } from '#services/rounds/index.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

/** Creates a runtime that streams words until `enough` returns true, and lets other work run between them. */
function endless(enough: () => boolean): RuntimeAdapter {
  return {
    name: 'mock',
    check: async () => ({ ready: true }),
    start: () => {
      const events = new EventQueue();
      void (async () => {
        for (let i = 0; i < 100_000 && !enough(); i++) {
          events.push({ type: 'text', delta: i % 7 ? `Wort ${i} ` : '🙂' });
          await new Promise((next) => setImmediate(next));
        }
        events.push(DONE);
        events.close();
      })();
      return { events, cancel: () => {} };
    },
  };
}

test('opening a chat during an answer shows the whole answer so far', async () => {
  const opened: string[] = [];
  const { engine, owner } = await startWithPeople({ runtime: endless(() => opened.length === 50) });
  const { chat } = testAgent(engine.store);
  const socket = await owner.socket();
  await owner.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Erzähl' });

  while (opened.length < 50) {
    const { body } = await owner.api<Message[]>('GET', `/api/chats/${chat.id}/messages?last=500`);
    const answer = body.at(-1);
    if (answer?.status === 'streaming') opened.push(answer.text);
  }
  type Updated = ServerEventOf<'message.updated'>;
  const { message } = await socket.next<Updated & { type: string }>(
    (event) => event.type === 'message.updated' && event.message.status === 'done',
  );
  const pieces = (socket.messages as (ServerEventOf<'message.delta'> & { type: string })[]).filter(
    ({ type }) => type === 'message.delta',
  );
  expect(new Set(opened).size).toBeGreaterThan(40);
  for (const text of opened) {
    const later = pieces.filter(({ at = 0 }) => at >= text.length).map(({ delta }) => delta);
    expect(text + later.join('')).toBe(message.text);
  }
  expect(engine.store.message(message.id)?.text).toBe(message.text);
});

test('opening a chat during an answer shows what the agent is doing', async () => {
  const { runtime, runs } = heldRuntime();
  const { engine, owner } = await startWithPeople({ runtime });
  const { chat } = testAgent(engine.store);
  await owner.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Exportiere' });
  const activity = async () =>
    (await owner.api<Message[]>('GET', `/api/chats/${chat.id}/messages`)).body.at(-1)?.activity;
  await expect.poll(() => runs).toHaveLength(1);
  runs[0]?.send({ type: 'tool', name: 'Bash', input: {} });
  await expect.poll(activity).toBe('führt einen Befehl aus');
  runs[0]?.send({ type: 'text', delta: 'Fertig' });
  await expect.poll(activity).toBeUndefined();
  runs[0]?.answer();
  await whenIdle(engine);
});

test('a long chat is loaded page by page, with each message once and in order', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { chat } = testAgent(engine.store);
  const ids = Array.from({ length: 620 }, (_, i) =>
    putMessage(engine.store, chat.id, {
      text: `${i}`,
      created: `2026-01-01T00:00:0${Math.floor(i / 70)}.000Z`,
    }),
  );
  const page = async (query: string) => {
    const { body } = await owner.api<Message[]>('GET', `/api/chats/${chat.id}/messages${query}`);
    return body.map(({ id }) => id);
  };
  const newest = await page('?last=500');
  expect([...(await page(`?last=500&before=${newest[0]}`)), ...newest]).toEqual(ids);
  expect(await page('?last=2000')).toEqual(newest);
  expect(await page('?last=3')).toEqual(ids.slice(-3));
  expect(await page('?last=3&before=msg_none')).toEqual([]);
  for (const query of ['', '?last=0', '?last=1.5', '?last=x'])
    expect(await page(query)).toEqual(ids.slice(0, 500));

  expect(await mia.api('GET', `/api/chats/${chat.id}/messages`)).toMatchObject({
    status: 404,
    body: { error: 'Nicht gefunden' },
  });
});

test('everybody in a round can pause and resume it, but only its creator can change its settings', async () => {
  const calls: unknown[][] = [];
  const groups = new Proxy({} as Groups, {
    get:
      (_target, method) =>
      (...args: unknown[]) => {
        calls.push([method, ...args]);
        return { id: 'changed' };
      },
  });
  const { engine, owner, mia, tom } = await startWithPeople({ with: { groups } });
  const { agent } = testAgent(engine.store);
  const id = testRound(engine.store, mia.id, [tom.id], [agent.id]);
  const round = `/api/groups/${id}`;

  const creators: [string, string, object?][] = [
    ['PATCH', '', { title: 'Neu', goal: null, budgetEur: 5 }],
    ['POST', '/members', { agentId: agent.id }],
    ['PATCH', `/members/${agent.id}`, { muted: 'true' }],
    ['DELETE', `/members/${agent.id}`],
    ['POST', '/people', { userId: owner.id }],
    ['DELETE', `/people/${mia.id}`],
  ];
  for (const [method, path, body] of creators) {
    expect(await tom.api(method, round + path, body)).toMatchObject({
      status: 403,
      body: { error: 'Das darf nur, wer die Runde angelegt hat.' },
    });
    expect((await owner.api(method, round + path, body)).status).toBe(404);
  }
  expect(calls).toEqual([]);
  for (const [method, path, body] of creators) await mia.api(method, round + path, body);
  expect(calls).toEqual([
    ['update', id, { title: 'Neu', goal: null }],
    ['addMember', id, agent.id],
    ['setMuted', id, agent.id, false],
    ['removeMember', id, agent.id],
    ['addPerson', id, owner.id],
    ['removePerson', id, mia.id],
  ]);

  calls.length = 0;
  await tom.api('POST', `${round}/resume`, { action: 'lead' });
  await tom.api('POST', `${round}/resume`, { action: 'go' });
  await tom.api('POST', `${round}/pause`);
  await tom.api('POST', `/api/chats/${id}/typing`, {});
  await tom.api('POST', `/api/chats/${id}/stop`);
  expect((await tom.api('DELETE', `${round}/people/${tom.id}`)).body).toEqual({ ok: true });
  expect(calls).toEqual([
    ['resume', id, 'lead', tom.id],
    ['resume', id, 'continue', tom.id],
    ['pause', id, tom.id],
    ['typing', id, tom.id, true],
    ['stop', id],
    ['removePerson', id, tom.id],
  ]);
});

test('only its creator can delete a round, and nobody can delete a direct chat between two people', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const round = testRound(store, owner.id, [mia.id], [agent.id]);
  const dm = store.createGroup(engine.workspaceId, {
    title: '',
    memberIds: [],
    leadId: null,
    userId: owner.id,
    purpose: 'dm',
    peopleIds: [mia.id],
  }).id;
  const remove = async (person: typeof mia, id: string) =>
    (await person.api('DELETE', `/api/chats/${id}`)).status;
  expect([await remove(mia, chat.id), await remove(mia, round), await remove(mia, dm)]).toEqual([
    404, 403, 403,
  ]);
  expect([await remove(owner, dm), await remove(owner, round)]).toEqual([400, 200]);
  expect([store.chatDeleted(dm), store.chatDeleted(round)]).toEqual([false, true]);
});
