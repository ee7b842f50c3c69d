/*
 * Runs the chat and round routes over HTTP and a socket against a started engine with several
 * people, and checks what a person receives while an agent answers and who may change what. The
 * agents' side is a fake runtime: endless streams until the test has seen enough, while
 * heldRuntime keeps a run open until the test sends events or an answer. Tests prepare agents,
 * messages and rounds directly in the store, act through the API, then compare answers, socket
 * events and store contents.
 */
import type { ServerEventOf } from '@norv/shared/events';
import type { Message } from '@norv/shared/records/message';
import { expect, test } from 'vitest';
import { putMessage, testAgent, testRound } from '#db/store/testing.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { DONE, heldRuntime } from '#engine/turn/testing.ts';
import type { RuntimeAdapter } from '#runtime/adapter.ts';
import { EventQueue } from '#runtime/event-queue.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';

/** Creates a runtime that streams words until `enough` returns true, and lets other work run between them. */
function endless(enough: () => boolean): RuntimeAdapter {
  return {
    name: 'mock',
    check: async () => ({ ready: true }),
    start: () => {
      // The queue is returned at once while the loop below fills it in the background, so the
      // engine can read events as they arrive.
      const events = new EventQueue();
      void (async () => {
        // The upper bound ends the stream even if enough never returns true.
        for (let i = 0; i < 100_000 && !enough(); i++) {
          // The emoji comes first and then at each seventh step. It is one character but two
          // UTF-16 units, so offsets counted in anything but string length would not match below.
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
  // The runtime reads opened through the closure, so the fiftieth snapshot taken by the loop below
  // is what ends the answer.
  const { engine, owner } = await startWithPeople({ runtime: endless(() => opened.length === 50) });
  const { chat } = testAgent(engine.store);
  const socket = await owner.socket();
  await owner.api('POST', `/api/chats/${chat.id}/messages`, { text: 'Erzähl' });

  while (opened.length < 50) {
    const { body } = await owner.api<Message[]>('GET', `/api/chats/${chat.id}/messages?last=500`);
    const answer = body.at(-1);
    // Snapshots count only while the answer is being written. Requests that arrive before it has
    // begun add nothing, and the loop asks again.
    if (answer?.status === 'streaming') opened.push(answer.text);
  }
  type Updated = ServerEventOf<'message.updated'>;
  const { message } = await socket.next<Updated & { type: string }>(
    (event) => event.type === 'message.updated' && event.message.status === 'done',
  );
  const pieces = (socket.messages as (ServerEventOf<'message.delta'> & { type: string })[]).filter(
    ({ type }) => type === 'message.delta',
  );
  // Guards against an empty proof: if the snapshots were mostly the same text, the check below
  // would say little about opening at different moments.
  expect(new Set(opened).size).toBeGreaterThan(40);
  for (const text of opened) {
    // A page that opens with this text needs exactly the pieces that start at or after its end.
    // After "🙂Wort 1 " the length is 2 + 7 = 9, so the next piece must have at 9; a gap or an
    // overlap would make the joined text differ from the final one.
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
  // Without last the route returns the beginning of the chat, which holds the whole of this short
  // one, so the final entry is the answer.
  const activity = async () =>
    (await owner.api<Message[]>('GET', `/api/chats/${chat.id}/messages`)).body.at(-1)?.activity;
  await expect.poll(() => runs).toHaveLength(1);
  runs[0]?.send({ type: 'tool', name: 'Bash', input: {} });
  await expect.poll(activity).toBe('führt einen Befehl aus');
  runs[0]?.send({ type: 'text', delta: 'Fertig' });
  // Once text follows the tool call, the answer must no longer carry the activity.
  await expect.poll(activity).toBeUndefined();
  runs[0]?.answer();
  await whenIdle(engine);
});

test('a long chat is loaded page by page, with each message once and in order', async () => {
  const { engine, owner, mia } = await startWithPeople();
  const { chat } = testAgent(engine.store);
  // Seventy messages in a row share one creation time. The newest 500 begin at index 120, inside
  // the group from 70 to 139, so paging by time alone would repeat or lose messages at the border.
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
  // An unknown message id gives an empty page, not the newest messages.
  expect(await page('?last=3&before=msg_none')).toEqual([]);
  // A missing, zero, fractional or non-numeric last falls back to the first 500 messages.
  for (const query of ['', '?last=0', '?last=1.5', '?last=x'])
    expect(await page(query)).toEqual(ids.slice(0, 500));

  expect(await mia.api('GET', `/api/chats/${chat.id}/messages`)).toMatchObject({
    status: 404,
    body: { error: 'Nicht gefunden' },
  });
});

test('everybody in a round can pause and resume it, but only its creator can change its settings', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, owner, mia, tom, eventsOf } = await startWithPeople({ runtime });
  const { store } = engine;
  const [ada, bo, cem] = ['Ada', 'Bo', 'Cem'].map((name) => testAgent(store, { name }).agent.id);
  const leaver = store.addUser('Zoe');
  const id = testRound(store, mia.id, [tom.id, leaver], [ada!, cem!]);
  const round = `/api/groups/${id}`;
  const settings = () => ({
    title: store.chat(id)?.title,
    members: store.groupMembers(id).map(({ agentId, muted }) => [agentId, muted]),
    people: [...store.roundPeople(id)],
  });

  // The order matters: Bo has to be added before he can be muted. The text 'true' for Ada is
  // accepted with 200 but must not mute her, as the expected members below show.
  const creators: [string, string, object?][] = [
    ['PATCH', '', { title: 'Neu', goal: null, budgetEur: 5 }],
    ['POST', '/members', { agentId: bo }],
    ['PATCH', `/members/${bo}`, { muted: true }],
    ['PATCH', `/members/${ada}`, { muted: 'true' }],
    ['DELETE', `/members/${cem}`],
    ['POST', '/people', { userId: owner.id }],
    ['DELETE', `/people/${leaver}`],
  ];
  const before = settings();
  for (const [method, path, body] of creators) {
    expect(await tom.api(method, round + path, body)).toMatchObject({
      status: 403,
      body: { error: 'Das darf nur, wer die Runde angelegt hat.' },
    });
    // The owner isn't in this round yet, so the answer is 404 and doesn't reveal that the round
    // exists, while Tom as a participant gets 403.
    expect((await owner.api(method, round + path, body)).status).toBe(404);
  }
  expect(settings()).toEqual(before);
  for (const [method, path, body] of creators) {
    expect(await mia.api(method, round + path, body)).toMatchObject({ status: 200, body: { id } });
  }
  expect(settings()).toEqual({
    title: 'Neu',
    members: [
      [ada, false],
      [bo, true],
    ],
    people: [tom.id, owner.id],
  });

  // Pairs the HTTP status with the state of the round's latest cycle, so that a refused request
  // also proves that nothing changed.
  const act = async (path: string, body = {}) => {
    const { status } = await tom.api('POST', round + path, body);
    return [status, store.lastCycle(id)?.status];
  };
  await tom.api('POST', `/api/chats/${id}/messages`, { text: `@[Ada](${ada}) Wie weit bist du?` });
  const post = await run(0);
  expect(await act('/pause')).toEqual([200, 'paused']);
  const old = { id: 'old', until: Date.now() + 5000, age: 3_600_000 };
  // The wish is an hour old, so it is refused and the round stays paused.
  expect(await act('/resume', { wish: old })).toEqual([409, 'paused']);
  post.answer();
  await whenIdle(engine);
  expect(await act('/resume', { action: 'lead' })).toEqual([200, 'running']);
  expect((await run(1)).input.prompt).toContain('entscheide als Leitung');
  expect(await act('/pause')).toEqual([200, 'paused']);
  expect(await act('/resume', { action: 'go' })).toEqual([200, 'running']);
  await tom.api('POST', `/api/chats/${id}/typing`, {});
  expect(eventsOf('chat.typing')).toMatchObject([{ chatId: id, userId: tom.id, on: true }]);
  // Here an age of one minute is already too much, both for stopping and for a message whose text
  // is a stop command.
  const words = { text: '/stopp', messageId: 'msg_0123456789abcdef', wish: { ...old, age: 60_000 } };
  for (const path of ['stop', 'messages']) {
    expect((await tom.api('POST', `/api/chats/${id}/${path}`, words)).status).toBe(409);
  }
  // The answer true shows that the two refused requests left the round running.
  expect((await tom.api('POST', `/api/chats/${id}/stop`)).body).toEqual({ stopped: true });
  // Tom may remove himself, although removing somebody else was refused above.
  expect((await tom.api('DELETE', `${round}/people/${tom.id}`)).body).toEqual({ ok: true });
  expect(settings().people).toEqual([owner.id]);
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
  // Mia can't see the owner's chat with the agent, hence 404. She takes part in the round and the
  // direct chat, so she gets 403 there.
  expect([await remove(mia, chat.id), await remove(mia, round), await remove(mia, dm)]).toEqual([
    404, 403, 403,
  ]);
  // The owner created both chats and passes the creator check, so the 400 comes from the rule for
  // direct chats alone.
  expect([await remove(owner, dm), await remove(owner, round)]).toEqual([400, 200]);
  expect([store.chatDeleted(dm), store.chatDeleted(round)]).toEqual([false, true]);
});
