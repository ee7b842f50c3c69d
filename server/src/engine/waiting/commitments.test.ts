/*
 * Plays an agent's promises through a real engine, from the wake-up to the final status, with a
 * runtime that is scripted or held open and a clock that is moved by hand. Reminders start through
 * the heartbeat once they are due, and promises about a task start when the task ends. The tests
 * then compare what the store holds, what the card says and which notices rang. What decides most
 * outcomes is whether the agent had begun: before that a wake-up may wait or be repeated,
 * afterwards it is settled once.
 */
import { setTimeout } from 'node:timers/promises';
import { CEO_ID } from '@norv/shared/team/people';
import { expect, it } from 'vitest';
import { testAgent, testTask } from '#db/store/testing.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import { whenIdle } from '../chats/queue.ts';
import { Engine } from '../index.ts';
import { DONE, heldRuntime, NO_QUOTA, scripted, talkingChat } from '../turn/testing.ts';
import { createCommitment } from '../wake/commitments.ts';
import { cancelCommitment } from '../wake/wake.ts';

const MINUTE = 60_000;
const SAID: RunEvent[] = [{ type: 'text', delta: 'Denk an den Zahnarzt.' }, DONE];

/** An agent that has promised to remind the person in a minute. */
async function reminding(runtime = scripted(SAID)) {
  const test = await talkingChat({ runtime });
  const { engine, agent, chat, clock } = test;
  engine.harnessOrder.update({ disabled: ['codex', 'grok'] });
  const noticed: string[] = [];
  Object.assign(engine, { push: { notice: ({ text }: { text: string }) => noticed.push(text) } });
  // The clock jumps first and the heartbeat beats once, however many minutes pass: a tick of 60 is
  // one late beat, not 60 beats. It then waits until the engine is idle, so tests that hold a run
  // open move the clock themselves.
  const tick = async (minutes = 1) => {
    clock.now = new Date(clock.now.getTime() + minutes * MINUTE);
    engine.heartbeat.tick();
    await whenIdle(engine);
  };
  const wish = {
    what: 'an den Zahnarzt erinnern',
    when: new Date(clock.now.getTime() + MINUTE).toISOString(),
  };
  const id = createCommitment(engine, agent, chat, wish, 'agent').commitment?.id ?? '';
  const now = () => engine.store.commitment(id);
  const lines = () => engine.store.messages(chat.id).flatMap(({ text }) => text || []);
  return { ...test, runtime, noticed, tick, id, now, lines };
}

it('a reminder waits for the quota with one line, which rings, and then knows both times', async () => {
  // This is 12:30 in Berlin, while the reminder is due at 12:01.
  const until = new Date('2026-09-23T10:30:00Z');
  const noQuota: RunEvent = {
    ...NO_QUOTA,
    type: 'error',
    message: 'usage limit reached',
    limit: { resetAt: until.getTime(), kind: 'five_hour' },
  };
  const { runtime, tick, now, noticed, lines, engine } = await reminding(scripted([noQuota], SAID));
  // The first of these ticks, at 12:01, meets the limit. The other four, up to 12:05, must neither
  // start a run nor ring again, because the limit lasts until 12:30.
  for (let minute = 0; minute < 5; minute++) await tick();
  expect(runtime.runs).toHaveLength(1);
  expect(now()).toMatchObject({ status: 'open', hint: expect.stringMatching(/^\w+-Limit bis \d\d:\d\d$/) });
  expect(noticed).toEqual([`Zusage wartet: „an den Zahnarzt erinnern“ — ${now()?.hint}`]);
  const card = engine.store.message(now()?.messageId ?? '')?.card;
  expect(card).toMatchObject({ status: 'open', hint: now()?.hint });
  const notice = () => engine.store.chat(now()?.chatId ?? '')?.notices?.[0]?.text;
  expect(notice()).toBe(noticed[0]);

  // From 12:05 this leads to 12:31, one minute past the reset. The prompt has to name both the
  // present time and the agreed 12:01, so that the agent knows it is 30 minutes late.
  await tick(26);
  expect(runtime.runs.at(-1)?.prompt).toMatch(
    /Es ist Mittwoch, 23\.09\.2026, 12:31.*Vereinbart war .*, 12:01 .*, das ist 30 Minuten her/,
  );
  expect(now()).toMatchObject({ status: 'fulfilled', hint: null });
  expect(lines()).toHaveLength(2);
  // The line about the wait has to leave the chat's notices once the promise is kept.
  expect(notice()).toBeUndefined();
});

it.each(['says nothing', 'is no longer needed'])(
  'a late reminder that %s no longer waits in the lists',
  async (which) => {
    const broken: RunEvent = { type: 'error', message: 'API Error: 529 {"type":"overloaded_error"}' };
    const silent: RunEvent[] = [{ type: 'text', delta: 'STILL' }, DONE];
    const { engine, chat, tick, id, now } = await reminding(scripted([broken], silent));
    const shown: (string | undefined)[] = [];
    // Records the first notice that each update of this chat carries, which is what a list would
    // show. If the engine cleared the notice without sending an update, the last recorded text
    // would still be the old one.
    engine.bus.on('event', (event) => {
      if (event.type === 'chat.updated' && event.chat.id === chat.id)
        shown.push(event.chat.notices?.[0]?.text);
    });
    await tick();
    expect(shown.at(-1)).toContain('Zusage wartet');
    if (which === 'is no longer needed') cancelCommitment(engine, id);
    // The failed start is repeated after one minute. If the promise was cancelled before, its
    // entry is gone instead; in both cases the notice must disappear.
    await tick();
    expect([now()?.status === 'open', shown.at(-1)]).toEqual([false, undefined]);
  },
);

const CANCELLED = 'Zusage „an den Zahnarzt erinnern“ (Mi., 23.09., 12:01) abgesagt (von Ada).';

// Silence on time and without new words keeps the promise quietly. Words written since the
// promise, or a start at 13:00 for a reminder due at 12:01, make the same silence count as a
// cancellation that people are told about.
it.each<[string, number, string, string[]]>([
  ['', 1, 'fulfilled', []],
  ['Hat sich erledigt', 1, 'cancelled', [CANCELLED]],
  ['', 60, 'cancelled', [CANCELLED]],
])(
  'people read of a silent reminder after their words or a delay (%j, %i)',
  async (words, minutes, ...end) => {
    // The runtime answers "STILL", which the engine takes as a deliberate silence and not as a
    // text for the chat.
    const silent: RunEvent[] = [{ type: 'text', delta: 'STILL' }, DONE];
    const { engine, chat, tick, id, now, noticed } = await reminding(scripted(silent));
    // Words of the same millisecond could be older than the promise.
    await setTimeout(5);
    if (words) engine.store.addMessage({ chatId: chat.id, author: 'human', text: words });
    await tick(minutes);
    expect([now()?.status, noticed]).toEqual(end);
    const sql = 'SELECT action FROM audit WHERE object = ? ORDER BY rowid DESC';
    // The newest audit entry of the promise has to agree with its status, such as
    // commitment.cancelled in the second case.
    expect(engine.store.db.prepare(sql).pluck().get(id)).toBe(`commitment.${end[0]}`);
  },
);

// After people's words, silence cancels the promise. An answer still fulfils it, but the card then
// points to the chat, since the words may have asked the agent to hold the result back.
it.each<[string, string, string, string | undefined, number]>([
  ['', 'STILL', 'fulfilled', undefined, 0],
  ['Halt, noch nicht schicken', 'STILL', 'cancelled', undefined, 1],
  ['Halt, noch nicht schicken', 'Ich warte.', 'fulfilled', 'Was noch offen ist, steht im Chat.', 0],
])(
  "a promise to use a task's result does not count as done after people's words (%j, then %j)",
  async (words, answer, status, hint, cancelled) => {
    const runtime = scripted([{ type: 'text', delta: answer }, DONE]);
    const { engine, agent, chat } = await talkingChat({ runtime });
    const { store } = engine;
    const taskId = testTask(store, agent.id, chat.id, { status: 'running' });
    const wish = { what: 'die Rechnung schicken', after_task: taskId };
    const { commitment } = createCommitment(engine, agent, chat, wish, 'agent');
    // Words of the same millisecond could be older than the promise.
    await setTimeout(5);
    if (words) store.addMessage({ chatId: chat.id, author: 'human', text: words });
    // The status has to be stored before the engine hears that the task has ended. No heartbeat is
    // needed, because this promise waits for a task and not for a time.
    store.updateTask(taskId, { status: 'done' });
    engine.taskEnded(taskId);
    await whenIdle(engine);
    // The agent can only respect an objection that it reads, so the words must be in the prompt of
    // the wake-up.
    expect(runtime.runs[0]?.prompt.includes('Halt, noch nicht')).toBe(words !== '');
    expect(store.message(commitment?.messageId ?? '')?.card).toMatchObject({ status, ...(hint && { hint }) });
    const told = store.messages(chat.id).filter(({ text }) => text.includes('abgesagt (von Ada)'));
    expect(told).toHaveLength(cancelled);
  },
);

it('nobody reads of a silent reminder that began on time and took long', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, now, noticed, clock } = await reminding(Object.assign(runtime, { runs: [] }));
  clock.now = new Date(clock.now.getTime() + MINUTE);
  engine.heartbeat.tick();
  const check = await run(0);
  check.send({ type: 'tool', name: 'read_mails', input: {} });
  // The tool call marks the entry as begun. The test waits for that mark before it moves the
  // clock, since a later mark would make the start look late.
  await expect.poll(() => engine.store.waitingTurns()[0]?.begun).toEqual(expect.any(String));
  // Lateness is measured from the due time to the beginning of the turn, not to its end. The ten
  // minutes of work therefore do not turn the silence into a cancellation.
  clock.now = new Date(clock.now.getTime() + 10 * MINUTE);
  check.answer('STILL');
  await whenIdle(engine);
  expect([now()?.status, noticed]).toEqual(['fulfilled', []]);
});

it('people read of a reminder whose agent has said nothing after two minutes', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, agent, now, noticed, clock } = await reminding(Object.assign(runtime, { runs: [] }));
  // The beats fall at 12:01, 12:02, 12:03 and 13:03 while the first run stays open without a sign
  // of the agent. The wait is told once, because a promise that already has a hint gets no second
  // line.
  for (const minutes of [1, 1, 1, 60]) {
    clock.now = new Date(clock.now.getTime() + minutes * MINUTE);
    engine.heartbeat.tick();
    await run(0);
  }
  expect(noticed).toEqual([`Zusage wartet: „an den Zahnarzt erinnern“ — ${agent.name} arbeitet gerade`]);
  (await run(0)).answer('Denk an den Zahnarzt.');
  await whenIdle(engine);
  expect(now()).toMatchObject({ status: 'fulfilled', hint: null });
  // The second notice is the reminder itself.
  expect(noticed).toHaveLength(2);
  expect(engine.store.chat(now()?.chatId ?? '')?.notices).toBeUndefined();
});

it('a start that fails for an unknown reason is repeated with longer and longer pauses', async () => {
  const broken: RunEvent = { type: 'error', message: 'API Error: 529 {"type":"overloaded_error"}' };
  const { engine, runtime, tick, noticed } = await reminding(scripted([broken]));
  const times: number[] = [];
  for (let minute = 1; minute <= 150; minute++) {
    const before = runtime.runs.length;
    await tick();
    if (runtime.runs.length > before) times.push(minute);
  }
  // The pauses between the starts are 1, 5, 15, 60 and 60 minutes, so they stop growing at an
  // hour. After minute 142 the next start would not come before minute 202.
  expect(times).toEqual([1, 2, 7, 22, 82, 142]);
  // A change of the harnesses starts the seventh run at once, although the pause is not over.
  engine.emit({ type: 'harness.updated' });
  await whenIdle(engine);
  expect(runtime.runs).toHaveLength(7);
  expect(noticed).toEqual(['Zusage wartet: „an den Zahnarzt erinnern“ — das Modell ist überlastet']);
});

// The last column is the agent's text if that is what rings; without it, the line about the broken
// promise is expected. The third case meets a quota error like the first test, but after a word
// has been written, so the promise expires instead of waiting for the quota.
it.each<[string, RunEvent[], string, string | null, string?]>([
  ['answered', SAID, 'fulfilled', null, 'Denk an den Zahnarzt.'],
  [
    'failed after its first word',
    [
      { type: 'text', delta: 'Denk' },
      { type: 'error', message: 'Kaputt' },
    ],
    'expired',
    'Kaputt',
  ],
  [
    'begun before its quota ended',
    [
      { type: 'text', delta: 'Denk' },
      { type: 'error', message: 'You have reached your usage limit' },
    ],
    'expired',
    'das Kontingent des Modells ist aufgebraucht',
  ],
  [
    'begun without a word',
    [DONE],
    'expired',
    'der Agent hat nichts dazu geschrieben. Sieh nach, was schon getan ist.',
  ],
])('a promise that the agent has %s is over', async (_case, events, status, hint, said) => {
  const { tick, now, noticed } = await reminding(scripted(events));
  await tick();
  expect(now()).toMatchObject({ status, hint });
  expect(noticed).toEqual([said ?? `Zusage nicht eingelöst: „an den Zahnarzt erinnern“ — ${hint}`]);
});

it('the card of a kept promise does not call it done while the work that it began goes on', async () => {
  const { engine, agent, chat, tick, now } = await reminding();
  // The reminder does not depend on this task. It is enough that the same agent has unfinished
  // work in the same chat.
  testTask(engine.store, agent.id, chat.id, { status: 'waiting' });
  await tick();
  const hint = 'Was noch offen ist, steht im Chat.';
  expect(engine.store.message(now()?.messageId ?? '')?.card).toMatchObject({ status: 'fulfilled', hint });
});

it('a wake-up that a restart interrupted is repeated only if the agent had not begun', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, now, noticed, clock } = await reminding(Object.assign(runtime, { runs: [] }));
  const restarted = () => {
    engine.store.recoverAfterRestart();
    const { daemonOptions, workspaceId, store } = engine;
    const next = new Engine(store, runtime, daemonOptions, workspaceId, () => clock.now);
    Object.assign(next, { push: { notice: ({ text }: { text: string }) => noticed.push(text) } });
    next.heartbeat.tick();
    return next;
  };
  clock.now = new Date(clock.now.getTime() + MINUTE);
  engine.heartbeat.tick();
  await run(0);
  // The first run had given no sign of a beginning, so the new engine may start it again as run 1
  // without telling people.
  restarted();
  const second = await run(1);
  second.send({ type: 'toolStart', id: 'call_1', name: 'create_task' } as RunEvent);
  // The beginning must be in the store before the next restart, because the new engine knows only
  // what is stored there.
  await expect.poll(() => engine.store.waitingTurns()[0]?.begun).toEqual(expect.any(String));
  const last = restarted();
  await whenIdle(last);
  const hint = 'norvd wurde dabei neu gestartet. Sieh nach, was schon getan ist.';
  expect(now()).toMatchObject({ status: 'expired', hint });
  expect(noticed).toEqual([`Zusage nicht eingelöst: „an den Zahnarzt erinnern“ — ${hint}`]);
});

it('a stopped wake-up ends its commitment', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, chat, now, clock } = await reminding(Object.assign(runtime, { runs: [] }));
  clock.now = new Date(clock.now.getTime() + MINUTE);
  engine.heartbeat.tick();
  await run(0);
  // The agent has not begun here, yet the stop settles the promise. It is not treated like a
  // failed start, which would be repeated.
  engine.stop(chat.id);
  await whenIdle(engine);
  expect(now()).toMatchObject({ status: 'expired', hint: 'von dir gestoppt' });
});

it.each(['agt_paula', CEO_ID])(
  '%s tells once that a task is stuck, and goes on with its result',
  async (agentId) => {
    const runtime = scripted(SAID);
    const { engine } = await talkingChat({ runtime });
    const { store } = engine;
    const paula = testAgent(store, { id: agentId, name: 'Paula' });
    const emil = testAgent(store, { name: 'Emil' });
    const taskId = testTask(store, emil.agent.id, emil.chat.id, { status: 'running' });
    const wish = { what: 'das Angebot schreiben', after_task: taskId };
    const { commitment } = createCommitment(engine, paula.agent, paula.chat, wish, 'auto', {
      anyAgent: true,
    });
    const id = commitment?.id ?? '';
    const ends = async (status: 'blocked' | 'done') => {
      store.updateTask(taskId, { status });
      engine.taskEnded(taskId);
      await whenIdle(engine);
      // These beats would start a further run if the engine forgot that the agent has already
      // spoken about the stuck task.
      for (const _ of [1, 2]) engine.heartbeat.tick();
      await whenIdle(engine);
    };

    await ends('blocked');
    expect(runtime.runs).toHaveLength(1);
    expect(runtime.runs[0]?.prompt).toContain('Ein Ergebnis gibt es noch nicht: Sag dem Nutzer kurz');
    expect(store.commitment(id)?.status).toBe('open');
    // Repeating the same wish while the promise is open is accepted with a message that it is
    // still open. The count at the end shows that no second promise is stored.
    const again = createCommitment(engine, paula.agent, paula.chat, wish, 'agent', {
      anyAgent: true,
      isWake: true,
    });
    expect(again).toMatchObject({ ok: true, message: expect.stringContaining('ist noch offen') });

    await ends('done');
    expect(runtime.runs).toHaveLength(2);
    expect(store.commitment(id)?.status).toBe('fulfilled');
    // With the task done and the promise kept, the same wish is refused, so a wake-up cannot renew
    // its own promise.
    expect(
      createCommitment(engine, paula.agent, paula.chat, wish, 'agent', { anyAgent: true, isWake: true }).ok,
    ).toBe(false);
    expect(store.commitments()).toHaveLength(1);
  },
);

// The agent does answer in this turn, but the cancelled task decides: both the promise and its
// card end as cancelled, not as fulfilled.
it('a promise whose task was cancelled does not count as kept', async () => {
  const { engine, agent, chat } = await talkingChat({ runtime: scripted(SAID) });
  const { store } = engine;
  const taskId = testTask(store, agent.id, chat.id);
  const wish = { what: 'das Angebot abschicken', after_task: taskId };
  const { commitment } = createCommitment(engine, agent, chat, wish, 'agent');
  store.updateTask(taskId, { status: 'cancelled' });
  engine.taskEnded(taskId);
  await whenIdle(engine);
  const card = store.message(commitment?.messageId ?? '')?.card;
  expect([store.commitment(commitment?.id ?? '')?.status, card]).toMatchObject([
    'cancelled',
    { status: 'cancelled' },
  ]);
});
