/*
 * Tests when a person's message still gets its answer although the chat was busy, the daemon
 * restarted, the machine slept or the cost limit was reached, and when the chat says instead that
 * no answer came. `busyChat` builds an engine whose runs stay open until the test answers them, so
 * that later messages pile up as entries in the store. `restarted` puts a second engine with a
 * runtime of its own on the same store, and its runs count from 0 again. `whenIdle` waits for an
 * engine's queued work, so it comes after that engine's held runs are answered.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { upload } from '#services/files/attachments/testing.ts';
import { handOff } from '../chats/hand-off.ts';
import { whenIdle } from '../chats/queue.ts';
import { Engine } from '../index.ts';
import { type TestEngine, testEngine } from '../testing.ts';
import { heldRuntime } from '../turn/testing.ts';

const entries = ({ engine }: TestEngine) => engine.store.waitingTurns().length;

/** Two engines on one store: the second one stands for the daemon after its restart. */
function restarted({ engine }: TestEngine, laterMs = 0) {
  // The order matters: the store is first brought out of the state that the old engine left, then
  // the new engine is built on it, and only then are the waiting entries offered. The old engine
  // gives no more than its store and options, so one test can restart it several times.
  const { runtime, run, runs } = heldRuntime();
  engine.store.recoverAfterRestart();
  const next = new Engine(
    engine.store,
    runtime,
    engine.daemonOptions,
    engine.store.workspaces()[0]?.id ?? '',
    () => new Date(Date.now() + laterMs),
  );
  next.waiting.offer();
  return { engine: next, run, runs };
}

function busyChat() {
  const { runtime, run, runs } = heldRuntime();
  const test = testEngine({ runtime });
  // `restarted` measures time with the real clock. The test clock has to start there too, or the
  // entries would seem far too old or too new to the second engine.
  test.clock.now = new Date();
  return { test, run, runs, ...testAgent(test.engine.store) };
}

it('messages that waited for their turn are answered in their order after a restart', async () => {
  const { test, run, chat } = busyChat();
  for (const text of ['Eins', 'Zwei', 'Drei']) test.engine.sendMessage(chat.id, text);
  // The first words of the answer show that the agent has read "Eins". Its entry ends with that
  // (`whenRead: 'ends'`), so two of the three entries are left for the restart.
  (await run(0)).send({ type: 'text', delta: 'Ich' });
  await vi.waitFor(() => expect(entries(test)).toBe(2));

  const after = restarted(test);
  for (const [index, text] of ['Zwei', 'Drei'].entries()) {
    const { input, answer } = await after.run(index);
    // The pattern is anchored at the end, because earlier messages may stand further up in the
    // prompt as an excerpt of the conversation.
    expect(input.prompt).toMatch(new RegExp(`${text}$`));
    answer(`Antwort auf ${text}`);
  }
  await whenIdle(after.engine);
  expect(entries(test)).toBe(0);
  expect(after.runs).toHaveLength(2);
});

it('messages behind a decision on a card are answered once after a restart, in turns of their own', async () => {
  const { test, run, agent, chat } = busyChat();
  const { engine } = test;
  engine.sendMessage(chat.id, 'Schreib den Bericht');
  (await run(0)).send({ type: 'text', delta: 'Ich' });
  // The first message must have lost its entry before the restart. Otherwise it would be repeated
  // and take a run away from the three that are expected below.
  await vi.waitFor(() => expect(entries(test)).toBe(0));
  const place = { ref: 'msg_1', agentId: agent.id, chatId: chat.id };
  // The decision is added directly, without a real card, and before the two messages. Its key
  // differs from theirs, and messages without a reason for waiting have a key each, so three
  // entries make three turns.
  engine.waiting.add({ ...place, cause: 'card', text: 'Abgelehnt: Mail an Huber.' });
  for (const text of ['Bestell Stühle', 'Bestell Tische']) engine.sendMessage(chat.id, text);

  const after = restarted(test);
  const prompts: string[] = [];
  for (const index of [0, 1, 2]) {
    const { input, answer } = await after.run(index);
    // An excerpt of the conversation stands before the line.
    prompts.push(input.prompt.split('\n---\n').at(-1) ?? '');
    answer();
  }
  await whenIdle(after.engine);
  expect([after.runs.length, entries(test)]).toEqual([3, 0]);
  // The `g` flag collects all names in a prompt. A single name per list therefore proves that no
  // turn was told two of the entries.
  expect(prompts.map((prompt) => prompt.match(/Huber|Stühle|Tische/g))).toEqual([
    ['Huber'],
    ['Stühle'],
    ['Tische'],
  ]);
});

it('a turn that was cut off before its first word is repeated in the same answer, twice at most', async () => {
  const { test, run, chat } = busyChat();
  const { store } = test.engine;
  test.engine.sendMessage(chat.id, 'Hallo');
  // The run has begun but sends no text, so the entry is still there when the daemon goes down.
  await run(0);
  // Each restart starts the turn once more and is itself cut off without a word. With the first
  // attempt that makes three starts, yet the chat holds one question and one answer, since the
  // repeats write into the answer that is already open.
  for (const _ of [1, 2]) await restarted(test).run(0);
  expect(store.messages(chat.id).map(({ author }) => author)).toEqual(['human', 'agent']);

  // The third restart gives up: no run begins, and the open answer is used to say so.
  const after = restarted(test);
  await whenIdle(after.engine);
  expect(after.runs).toHaveLength(0);
  expect(store.messages(chat.id).at(-1)?.text).toBe(
    'Auf deine letzte Nachricht kam keine Antwort, weil norvd nicht lief. Gilt sie noch, schreib sie noch einmal.',
  );
});

it('a turn that a person stopped is not repeated, even if its harness had not ended', async () => {
  const { test, run, chat } = busyChat();
  test.engine.sendMessage(chat.id, 'Schick die Mail');
  await run(0);
  // The held run is never answered, so no end of the turn can remove the entry. The stop has to do
  // that itself, or the restart would send the mail after all.
  test.engine.stop(chat.id);
  const after = restarted(test);
  await whenIdle(after.engine);
  expect(after.runs).toHaveLength(0);
});

it('after two hours the chat says that there was no answer', async () => {
  const { test, run, chat } = busyChat();
  for (const text of ['Eins', 'Zwei', 'Drei']) test.engine.sendMessage(chat.id, text);
  await run(0);
  // Three hours are more than the two that a message without a known reason may wait. The three
  // entries share a line key, so they end in one line that counts them.
  const after = restarted(test, 3 * 3_600_000);
  await whenIdle(after.engine);
  expect(after.runs).toHaveLength(0);
  expect(entries(test)).toBe(0);
  expect(test.engine.store.messages(chat.id).at(-1)?.text).toBe(
    'Auf deine letzten 3 Nachrichten kam keine Antwort, weil norvd nicht lief. Gilt etwas davon noch, schreib es noch einmal.',
  );
});

it('a message that waited while the machine slept is not answered, but one behind hours of work is', async () => {
  const { test, run, chat } = busyChat();
  const { engine, clock } = test;
  const pass = (minutes: number) => {
    clock.now = new Date(clock.now.getTime() + minutes * 60_000);
  };
  engine.sendMessage(chat.id, 'Eins');
  const first = await run(0);
  engine.sendMessage(chat.id, 'Zwei');
  // The clock moves in 180 steps of one minute with an offer after each, which the engine sees as
  // time awake. "Zwei" is three hours old in the end, beyond the limit of two, but only time
  // asleep counts against it.
  for (let minute = 0; minute < 180; minute += 1) {
    pass(1);
    engine.waiting.offer();
  }
  first.answer();
  const second = await run(1);
  expect(second.input.prompt).toMatch(/Zwei$/);

  engine.sendMessage(chat.id, 'Drei');
  // Here the clock jumps by ten hours at once, as after a sleep. The offer has to come before the
  // answer that frees the chat, so that the jump is noticed before "Drei" could get its turn.
  pass(600);
  engine.waiting.offer();
  second.answer();
  await whenIdle(engine);
  expect(engine.store.messages(chat.id).at(-1)?.text).toBe(
    'Auf deine letzte Nachricht kam keine Antwort, weil norvd nicht lief. Gilt sie noch, schreib sie noch einmal.',
  );
  expect(entries(test)).toBe(0);
});

it('messages are still answered after the clock was hours ahead for a while', async () => {
  const { test, run, chat } = busyChat();
  const { engine, clock } = test;
  // The clock goes ten hours ahead and back again, with an offer at both times. Whatever the
  // engine remembers from the first offer now lies in the future, and must not make a new message
  // look old.
  for (const hours of [10, -10]) {
    clock.now = new Date(clock.now.getTime() + hours * 3_600_000);
    engine.waiting.offer();
  }
  engine.sendMessage(chat.id, 'Eins');
  expect((await run(0)).input.prompt).toMatch(/Eins$/);
});

it('a refused message does not come up again, since the chat says why', async () => {
  const { test, chat } = busyChat();
  // The function is replaced on this one engine, so that every attempt to run is refused with this
  // reason.
  Object.assign(test.engine, { runObstacle: () => 'Claude fehlt' });
  test.engine.sendMessage(chat.id, 'Hallo');
  await whenIdle(test.engine);
  expect(entries(test)).toBe(0);
});

describe('messages that the cost limit has stopped', () => {
  // Sends the texts while nothing is left to spend, and returns with them still waiting. The
  // second offer must neither start a run nor repeat a notice: two texts make four messages, each
  // with its own notice, and 0 runs. `raise` lifts the limit but offers nothing, so the test
  // decides what happens next.
  async function stoppedByLimit(...texts: string[]) {
    const { test, run, runs, chat } = busyChat();
    const { engine } = test;
    const remaining = vi.spyOn(engine, 'norvRemaining').mockReturnValue(0);
    for (const text of texts) engine.sendMessage(chat.id, text);
    await whenIdle(engine);
    expect(engine.store.messages(chat.id).at(-1)?.text).toMatch(/Deine Nachricht wartet so lange/);
    engine.waiting.offer();
    await whenIdle(engine);
    expect([runs.length, engine.store.messages(chat.id).length]).toEqual([0, 2 * texts.length]);
    return { test, engine, run, runs, chat, raise: () => remaining.mockReturnValue(10) };
  }

  it('are answered once, in one turn, when it is raised', async () => {
    const { test, engine, run, runs, chat, raise } = await stoppedByLimit(
      'Bestell Stühle',
      'Lieber doch nicht',
    );
    const notices = () => engine.store.chat(chat.id)?.notices?.map(({ text }) => text);
    expect(notices()).toHaveLength(2);
    raise();
    engine.waiting.retryNow();
    const { input, answer } = await run(0);
    // Entries that wait for a known reason share a turn. The prompt lists the older message as one
    // that has waited and ends with the newest, which may take it back.
    expect(input.prompt).toMatch(
      /haben gewartet.*zurückgenommen.*\n- .*: Bestell Stühle\n\nDie neue Nachricht:\nLieber doch nicht$/,
    );
    answer();
    await whenIdle(engine);
    // Another offer shows that the entries are really used up and cause no second turn.
    engine.waiting.offer();
    await whenIdle(engine);
    expect([runs.length, entries(test), notices()]).toEqual([1, 0, undefined]);
  });

  it('are answered with the next message if that comes first', async () => {
    const { test, engine, run, runs, chat, raise } = await stoppedByLimit('Bestell Stühle');
    raise();
    // The test clock moves only when it is set. This puts the new message at least a second after
    // the one that waits.
    test.clock.now = new Date(Date.now() + 1000);
    engine.sendMessage(chat.id, 'Bestell auch einen Tisch');
    (await run(0)).answer();
    await whenIdle(engine);
    engine.waiting.offer();
    await whenIdle(engine);
    expect([runs.length, entries(test)]).toEqual([1, 0]);
  });

  it('are taken back by a stop, and end after a day', async () => {
    const { test, engine, runs, chat, raise } = await stoppedByLimit('Bestell Stühle');
    // People have read that this message waits, so a stop ends its entry as well (`stop:
    // 'known'`).
    expect(engine.sendMessage(chat.id, '/stopp').text).toBe('Gestoppt.');
    engine.sendMessage(chat.id, 'Bestell Tische');
    await whenIdle(engine);
    // 25 hours exceed the day that a message may wait for the limit. The limit is raised before
    // the retry, so age alone can be what ends the entry.
    test.clock.now = new Date(Date.now() + 25 * 60 * 60_000);
    raise();
    engine.waiting.retryNow();
    await whenIdle(engine);
    expect([runs.length, entries(test)]).toEqual([0, 0]);
    expect(engine.store.messages(chat.id).at(-1)?.text).toMatch(/weil die Kostengrenze erreicht war/);
  });
});

it('a handed-over request comes up again with its note, and with copies of its files', async () => {
  const { test, run, agent, chat } = busyChat();
  const { engine } = test;
  const emil = testAgent(engine.store, { name: 'Emil' });
  // Emil's chat is kept busy, so the request that is handed over to him has to wait there.
  engine.sendMessage(emil.chat.id, 'Warte');
  await run(0);
  const contract = await upload(engine, chat.id, 'vertrag.txt', 'Frist: 14 Tage');
  const { id: fromMessage } = engine.sendMessage(chat.id, 'Welche Frist steht im Vertrag?', [contract.id]);
  await run(1);
  const args = { reason: 'Verträge' };
  const original = 'Welche Frist steht im Vertrag?\n[Anhang: vertrag.txt]';
  handOff(engine, { agent, chat }, 'Emil', args, original, [], { fromMessage });

  const { engine: next, run: nextRun } = restarted(test);
  const prompts: string[] = [];
  // Three turns come back: Emil's first message, the question in the original chat and the request
  // that was handed over. Their order across the two chats is left open, so the last is found by
  // its tag.
  for (const index of [0, 1, 2]) {
    const { input, answer } = await nextRun(index);
    prompts.push(input.prompt);
    answer();
  }
  await whenIdle(next);
  const handed = prompts.find((prompt) => prompt.includes('<handoff'));
  expect(handed).toMatch(
    /Nutzer hat das am \S+ \d\d\.\d\d\.\d\d, \d\d:\d\d an Ada geschrieben.*weitergereicht \(Verträge\)[\s\S]*Welche Frist steht im Vertrag\?\n\n<attachments[\s\S]*Frist: 14 Tage/,
  );
  // The file has to belong to Emil's chat now, since the upload was made in the other one.
  const [copy] = engine.store.messages(emil.chat.id).flatMap(({ attachments = [] }) => attachments);
  expect(copy).toMatchObject({ name: 'vertrag.txt', chatId: emil.chat.id });
});

it('the stop command names what runs next, and what it did not read', async () => {
  const { test, run, chat } = busyChat();
  const { engine } = test;
  engine.sendMessage(chat.id, 'Mail an Huber');
  await run(0);
  engine.sendMessage(chat.id, 'und Maier auch');
  // Words after the command are not carried out but quoted back. The message behind the stopped
  // turn has no known reason for waiting, so it survives and runs next.
  expect(engine.sendMessage(chat.id, '/stopp, schick sie lieber an Schulz').text).toBe(
    'Gestoppt. Nicht gelesen: „schick sie lieber an Schulz“. Jetzt dran: „und Maier auch“.',
  );
  (await run(1)).answer();
  await whenIdle(engine);
});

it('a message to the reception is answered after a restart, in the same reply', async () => {
  const { runtime, run } = heldRuntime();
  const test = testEngine({ runtime });
  const { store } = test.engine;
  const chat = store.norvChat(null, OWNER_ID);
  if (!chat) throw new Error('unreachable');
  test.engine.sendMessage(chat.id, 'Ich brauche jemanden für Rechnungen');
  await run(0);
  const after = restarted(test);
  (await after.run(0)).answer('Gern.');
  await whenIdle(after.engine);
  // Two messages and no third: the second engine finishes the reply that the first one had opened.
  expect(store.messages(chat.id).map(({ author, status }) => `${author} ${status}`)).toEqual([
    'human done',
    'system done',
  ]);
});
