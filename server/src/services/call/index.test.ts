/*
 * Runs whole calls over a socket against a call server in this process, and checks both what the
 * client receives and what the store holds afterwards. A test gets its engine from `callServer`,
 * opens a phone, and waits for protocol messages such as `ready` and `turn-end` before it goes on,
 * because the two sides run concurrently. After a call has ended, `whenIdle` lets the chat's queue
 * finish before the tests look at what is left. The tests cover the normal course of a call as
 * well as failed storage, a takeover, deletion and an overlong transcript.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { expect, it, vi } from 'vitest';
import { testAgent, testTask } from '#db/store/testing.ts';
import { deleteChat } from '#engine/chats/delete-chat.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { emitTask } from '#services/tasks/status.ts';
import { openCall } from '../../../../test/daemon/call.ts';
import { callServer } from './testing.ts';

it('answers spoken questions and leaves one message with its record', async () => {
  const { call, engine, chat, agent } = await callServer({ msPerCharacter: 0.2 });
  const phone = call();
  expect(await phone.next('ready')).toMatchObject({
    ...{ agentId: agent.id, chatId: chat.id, greeting: 'Hi, hier ist Ada.', warm: true, hint: null },
    voice: { provider: 'openai' },
  });
  // The greeting is announced as turn 0. Speaking before it is over could count as an
  // interruption, and the card below must show 0 of them.
  await phone.next('turn-end');
  const questions = ['Wie spät ist es?', 'Und in Rom?', 'Danke dir.'];
  for (const [index, question] of questions.entries()) {
    phone.say(question);
    // `recordWords` raises the turn number before it sends the words, so the question at index 0
    // is turn 1.
    const turn = index + 1;
    expect(await phone.next('text', ({ role }) => role === 'human')).toMatchObject({ turn, text: question });
    await phone.next('turn-end', (end) => end.turn === turn);
    const ofTurn = phone.received.filter((message) => 'turn' in message && message.turn === turn);
    // A type that never arrived gives -1. In a later place this breaks the order: [2, -1, 5, 6]
    // would sort to [-1, 2, 5, 6]. In the first place it would still look sorted, so that index
    // gets its own check.
    const order = ['sentence', 'sound', 'sentence-end', 'turn-end'].map((type) =>
      ofTurn.findIndex((message) => message.type === type),
    );
    expect(order).toEqual(order.toSorted((a, b) => a - b));
    expect(order[0]).toBeGreaterThan(0);
  }
  phone.send({ type: 'hang-up' });
  const { messageId } = await phone.next('end');
  expect(await phone.closed).toBe(1000);
  await whenIdle(engine);

  const message = engine.store.message(messageId ?? '');
  expect(message?.text).toMatch(/^Anruf · 0:0\d\nNutzer: Wie spät ist es\?\nAda: Verstanden: „Wie spät/);
  expect(message?.card).toMatchObject({
    type: 'call',
    interruptions: 0,
    voice: expect.stringMatching(/^openai\//),
  });
  const runs = engine.store.db.prepare<[], string>('SELECT run_id FROM call_runs').pluck().all();
  // The greeting is a fixed text and needs no run of the model, so three questions make three
  // runs.
  expect(runs).toHaveLength(3);
  expect(message?.costEur).toBeCloseTo(engine.store.costsForRuns(runs));
  expect(message?.tokens).toBeGreaterThan(0);
  const audit = engine.store.db.prepare("SELECT action FROM audit WHERE action LIKE 'call.%'").pluck().all();
  expect(audit).toEqual(['call.start', 'call.end']);
  // A call occupies the chat's turn queue. This message can get through only if hanging up has
  // released it.
  engine.sendMessage(chat.id, 'Noch da?');
  await whenIdle(engine);
  expect(engine.store.messages(chat.id).at(-1)?.text).toContain('Noch da?');
});

it('stores nothing of a call in which the person never spoke, or whose chat is gone', async () => {
  const { call, engine, chat } = await callServer();
  const silent = call();
  await silent.next('ready');
  // From no JSON at all to a known type with fields of the wrong kind. None of them may end the
  // call: the hang-up afterwards still has to get its regular `end`.
  for (const garbage of [
    '',
    '[]',
    '7',
    '{"type":"speech-end","durationMs":"x"}',
    '{"type":"paused","heard":{}}',
  ]) {
    silent.send(garbage as never);
  }
  silent.send({ type: 'hang-up' });
  expect(await silent.next('end')).toMatchObject({ messageId: null });

  const deleted = call();
  await deleted.next('ready');
  deleted.say('Hallo?');
  await deleted.next('turn-end', ({ turn }) => turn === 1);
  // The deletion reaches the call as a `chat.removed` event. The call sends the hint with the
  // reason first and then hangs up, while the socket is still open.
  deleteChat(engine, chat.id);
  expect(await deleted.next('end')).toMatchObject({ messageId: null });
  expect(deleted.all('hint').at(-1)?.message).toBe('Anruf beendet — der Chat wurde gelöscht.');
  await whenIdle(engine);
  expect(engine.store.db.prepare('SELECT count(*) FROM calls').pluck().get()).toBe(0);
});

it('stores a call as soon as the disk has space, and frees the chat at once', async () => {
  const { call, engine, chat } = await callServer();
  const phone = call();
  await phone.next('turn-end');
  phone.say('Hallo?');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Fails once, so the retry in the background reaches the real method.
  vi.spyOn(engine.store, 'saveCall').mockImplementationOnce(() => {
    throw Object.assign(new Error('voll'), { code: 'SQLITE_FULL' });
  });
  phone.send({ type: 'hang-up' });
  // After the failed attempt the socket is closed without a message id, so that the person need
  // not wait for the disk.
  expect(await phone.next('end')).toMatchObject({ messageId: null });
  await whenIdle(engine);
  expect(engine.store.messages(chat.id)).toEqual([]);
  await vi.waitFor(() => expect(engine.store.messages(chat.id)).toHaveLength(1));
  expect(engine.store.messages(chat.id)[0]?.tokens).toBeGreaterThan(0);
});

it('frees the chat when the call fails to start, and when another device takes it over', async () => {
  const { call, engine, chat } = await callServer();
  // The call reads the open cards after it has sent `ready`, so this fails in the middle of the
  // start. `start` then closes the socket with 1011 and hangs up, which frees the chat.
  vi.spyOn(engine.store, 'openCards').mockImplementationOnce(() => {
    throw new Error('kaputt');
  });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await call().closed).toBe(1011);
  await whenIdle(engine);

  const first = call();
  await first.next('ready');
  first.say('Hallo?');
  await first.next('turn-end', ({ turn }) => turn === 1);
  // The constructor of the new session hangs up the earlier call of the same chat, which stores
  // its record.
  const second = call();
  await second.next('ready');
  expect(await first.closed).toBe(4002);
  await vi.waitFor(() => expect(engine.runningCalls.size).toBe(1));
  // Ending a call removes the entry of the chat only if it is the call's own. The entry of the
  // second call must therefore survive the end of the first.
  expect(engine.callWakeCalls.has(chat.id)).toBe(true);
  expect(engine.store.messages(chat.id).map(({ card }) => card?.type)).toEqual(['call']);
  second.close();
  await whenIdle(engine);
  expect(engine.callWakeCalls.size).toBe(0);
});

it('reports each completion of a task during the call, and none from before', async () => {
  const { call, engine, agent, chat } = await callServer();
  const { store, tasks } = engine;
  const id = testTask(store, agent.id, chat.id);
  // Finished before the call starts, so the event that follows the greeting repeats an old
  // completion and must not be reported.
  tasks.setStatus(id, 'done');
  const phone = call();
  await phone.next('turn-end');
  // Merging the task's project sends such an event.
  emitTask(engine, id);
  // Going back to `running` makes the next `done` a new completion. The call remembers finished
  // tasks by their time of completion, so the same id can be reported again.
  for (const turn of [1, 2]) {
    tasks.setStatus(id, 'running');
    tasks.setStatus(id, 'done');
    emitTask(engine, id);
    await phone.next('turn-end', (end) => end.turn === turn);
  }
  // A report of the old completion, or a second one for a repeated event, would raise this number
  // above 2.
  expect(phone.all('state').filter(({ state }) => state === 'done')).toHaveLength(2);
});

it('ends when its agent is deleted, and goes on when others only cannot see it any more', async () => {
  const { call, engine, agent, chat } = await callServer();
  const phone = call();
  await phone.next('turn-end');
  // A hidden agent is still visible to its owner, who is the caller here, so the call goes on. The
  // same event without `hidden` ends it below.
  engine.emit({ type: 'agent.removed', agentId: agent.id, chatId: null, hidden: true });
  phone.say('Hallo?');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  engine.emit({ type: 'agent.removed', agentId: agent.id, chatId: chat.id });
  expect(await phone.closed).toBe(1000);
  expect(phone.all('hint').at(-1)?.message).toBe('Anruf beendet — Ada ist nicht mehr da.');
  expect(engine.store.messages(chat.id).map(({ card }) => card?.type)).toEqual(['call']);
});

it('shows answers to typed questions of a quick call, and speaks the others', async () => {
  const link = 'Hier: https://example.org/formular';
  const { call, engine, runtime } = await callServer({ script: async () => link });
  const phone = call('?mode=quick-call');
  expect(await phone.next('ready')).toMatchObject({ greeting: '', kind: 'quick-call' });
  const pasted = `${'x'.repeat(9000)} Fass das zusammen.`;
  phone.send({ type: 'input', text: ` ${pasted}` });
  await phone.next('turn-end');
  expect(phone.all('sentence')).toEqual([]);
  const texts = phone.all('text').map(({ text }) => text);
  // The answer to a typed question keeps its address. For speech, `speakable` would cut the
  // address out.
  expect([texts[0], texts.at(-1)]).toEqual([pasted, link]);
  phone.say('Und nun?');
  await phone.next('sound');
  // Takes the sentence about the form of the answer from each prompt, up to its first period. The
  // same call has to switch from reading to speaking between two turns.
  expect(runtime.runs.map(({ prompt }) => /Deine Antwort wird [^.]*/.exec(prompt)?.[0])).toEqual([
    'Deine Antwort wird gelesen, nicht vorgelesen',
    'Deine Antwort wird vorgelesen',
  ]);
  phone.send({ type: 'hang-up' });
  const { messageId } = await phone.next('end');
  expect(engine.store.message(messageId ?? '')).toMatchObject({
    text: expect.stringMatching(/^Zuruf · /),
    card: { quickCall: true },
  });
});

it('brings an archived conversation with the CEO back to the lists, where people look for the record', async () => {
  const { engine, url, speech } = await callServer();
  const { store } = engine;
  testAgent(store, { id: CEO_ID, name: 'CEO' });
  const { chat } = store.newNorvChat(CEO_ID, OWNER_ID);
  store.updateNorvChat(chat.id, { archived: true });
  // Opened directly, because this call goes to the CEO and not to the agent that `callServer`
  // provides.
  const phone = openCall(url, CEO_ID, speech);
  expect(await phone.next('ready')).toMatchObject({ chatId: chat.id });
  phone.say('Hallo?');
  await phone.next('turn-end', ({ turn }) => turn === 1);
  phone.send({ type: 'hang-up' });
  await phone.next('end');
  expect(store.chat(chat.id)?.archived).toBeNull();
});

it('ends and stores a call whose transcript would get too large for a message', async () => {
  const { call, chat, engine } = await callServer();
  const phone = call('?mode=quick-call');
  await phone.next('ready');
  // Sends 1,600,000 characters. Counting these words alone, 125 lines make exactly 500,000, which
  // is still allowed, and the 126th ends the call. Input that arrives after that is ignored.
  for (let i = 0; i < 400; i++) phone.send({ type: 'input', text: 'x'.repeat(4000) });
  expect(await phone.closed).toBe(1000);
  const [message, ...others] = engine.store.messages(chat.id);
  expect(others).toEqual([]);
  // The line that passes the limit is kept, so the text is longer than the limit. The margin of
  // 20,000 leaves room for that line, the speakers' names and the heading.
  expect(message?.text.length).toBeGreaterThan(500_000);
  expect(message?.text.length).toBeLessThan(520_000);
});
