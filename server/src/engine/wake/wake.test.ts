/*
 * Exercises wake-ups on a test engine: where an agent is woken, how commitments and routines learn
 * the outcome, and how externally triggered wake-ups share a budget. Most tests build on `waking`,
 * whose `runAgent` records turns and runs nothing; two use `talkingChat` with a scripted runtime
 * to go through a whole turn. Waking only queues work, so the tests wait for the engine to be
 * idle, or for the expected effect, before they look at turns and stored records.
 */
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent, testRound, testTask } from '#db/store/testing.ts';
import { ExternalBudget } from '#services/budget/external.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { weeklyCeoChat } from '../chats/ceo-chats.ts';
import { whenIdle } from '../chats/queue.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import { DONE, scripted, talkingChat } from '../turn/testing.ts';
import type { CallWakeResult, RunAgentOptions, WakeReason } from '../types.ts';
import { createCommitment } from './commitments.ts';
import { cancelCommitment } from './wake.ts';

/** Creates an agent, the member Mia, and turns that only record where they would run. */
function waking(fields: Partial<Engine> = {}) {
  const turns: { chat: string; prompt: string; options: RunAgentOptions }[] = [];
  const routineEnds: RunOutcome[] = [];
  const test = testEngine({
    with: {
      // `fields` is spread after this entry, so a test can replace the recorder with a `runAgent`
      // that fails or reports events. `turns` then stays empty.
      runAgent: async (chat, prompt, options = {}) => void turns.push({ chat: chat.id, prompt, options }),
      ...fields,
    },
  });
  const { engine } = test;
  // Fixed texts, so that the tests do not depend on how live artifacts and routines word their
  // prompts.
  engine.live.wakeText = () => 'Schau hin';
  engine.routines.wakeCallText = () => 'Los';
  // Takes the place of the real handler, so the outcomes are collected here and not processed
  // further.
  engine.routines.runEnd = (_id, outcome) => void routineEnds.push(outcome);
  const { store } = engine;
  const mia = store.addUser('Mia');
  const { agent, chat } = testAgent(store);
  const miasChat = store.chatForAgent(agent.id, mia)!;
  // Accepts an ID as well, because `testRound` returns one. `due` is the current test time, so the
  // commitment can be fulfilled at once and is not late.
  const promise = (of: Chat | string) =>
    store.createCommitment({
      workspaceId: chat.workspaceId,
      agentId: agent.id,
      chatId: typeof of === 'string' ? of : of.id,
      text: 'Ich melde mich',
      trigger: 'time',
      due: test.clock.now.toISOString(),
    }).id;
  // Creates a new routine on each call. The trigger matters for the budget tests: `webhook` has to
  // wait for a share, `time` does not.
  const routine = (chatId: string, trigger: 'time' | 'webhook' = 'time'): WakeReason => ({
    kind: 'routine',
    routineId: store.createRoutine({
      workspaceId: chat.workspaceId,
      agentId: agent.id,
      chatId,
      title: 'Post',
      kind: 'agent',
      trigger,
      text: 'Lies die Post',
      schedule: 'täglich 08:00',
      alsoAtNight: false,
      messageId: null,
    }).id,
  });
  // The ID is derived from the chat, so a second call for the same chat would create an artifact
  // with the same ID.
  const artifact = (chatId: string): WakeReason => {
    const artifactId = `art_${chatId}`;
    store.createArtifact({
      id: artifactId,
      agentId: agent.id,
      chatId,
      title: 'Seite',
      kind: 'html',
      path: 'v1.html',
      bytes: 1,
    });
    return { kind: 'artifact', artifactId, trigger: 'Klick' };
  };
  // Wakes the agent and returns the chats of the resulting turns. `splice` empties the record, so
  // calls in a loop do not see each other's turns.
  const woken = async (reason: WakeReason, agentId = agent.id) => {
    // Only a routine gets callbacks, from `begin`. For other reasons nobody is told the outcome,
    // so tests about a commitment's status go through `fulfillCommitment`.
    engine.wake(agentId, reason, reason.kind === 'routine' ? engine.routines.begin(reason.routineId) : {});
    await whenIdle(engine);
    return turns.splice(0).map((turn) => turn.chat);
  };
  return {
    ...test,
    store,
    mia,
    agent,
    chat,
    miasChat,
    promise,
    routine,
    artifact,
    woken,
    turns,
    routineEnds,
  };
}

describe('an agent is woken', () => {
  it("in the chat of the cause, and never in the owner's chat for a member", async () => {
    const { store, agent, chat, mia, miasChat, promise, routine, artifact, woken } = waking();
    const ben = testAgent(store, { name: 'Ben' }).agent;
    const bensWithMia = store.chatForAgent(ben.id, mia)!;
    const asked = putMessage(store, miasChat.id, { author: 'agent' });
    // Belongs to Mia and is private, so its heartbeat has to reach her chat. The shared agent's
    // heartbeat goes to the owner's chat.
    const own = testAgent(store, { name: 'Cleo', visibility: 'private' }, mia);
    // Each row has the reason, the agent to wake and the chat expected for the turn.
    const table: [WakeReason, string, string][] = [
      [{ kind: 'commitment', commitmentId: promise(miasChat) }, agent.id, miasChat.id],
      [{ kind: 'app', messageId: asked }, agent.id, miasChat.id],
      [routine(miasChat.id), agent.id, miasChat.id],
      [artifact(miasChat.id), agent.id, miasChat.id],
      // The artifact belongs to Mia's chat with Ben, so Ada is woken in her own chat with Mia.
      [artifact(bensWithMia.id), agent.id, miasChat.id],
      [{ kind: 'heartbeat' }, agent.id, chat.id],
      [{ kind: 'heartbeat' }, own.agent.id, own.chat.id],
    ];
    for (const [reason, agentId, expected] of table) {
      // Spreading the chats also checks their number: no turn or a second one changes the array's
      // length. The kind is included so that a failure shows which row it was.
      expect([reason.kind, ...(await woken(reason, agentId))]).toEqual([reason.kind, expected]);
    }
  });

  it('nowhere if its chat is gone, which is reported to the routine or commitment', async () => {
    const { engine, store, mia, agent, miasChat, promise, routine, artifact, woken, routineEnds } = waking();
    const asked = putMessage(store, miasChat.id, { author: 'agent' });
    const commitmentId = promise(miasChat);
    // The causes are created while the chats still exist, except `msg_none`, which never did. The
    // last artifact is in a round that the agent was not added to.
    const reasons: WakeReason[] = [
      { kind: 'commitment', commitmentId },
      { kind: 'app', messageId: asked },
      { kind: 'app', messageId: 'msg_none' },
      routine(miasChat.id),
      artifact(miasChat.id),
      artifact(testRound(store, mia)),
    ];
    store.deleteChat(miasChat.id);
    // The owner's chat goes as well. The agent then has neither the chat of the cause nor the
    // owner's chat left to be woken in.
    store.deleteChat(store.chatForAgent(agent.id, OWNER_ID)!.id);
    for (const reason of reasons) expect(await woken(reason)).toEqual([]);
    // One entry, because only one of the reasons is a routine.
    expect(routineEnds).toEqual([{ kind: 'error', reason: 'Chat nicht gefunden' }]);
    // The loop woke the agent without callbacks for the commitment. Its expiry shows only when it
    // is fulfilled through the engine and the waiting turns are offered again.
    engine.fulfillCommitment(commitmentId);
    engine.waiting.offer();
    expect(store.commitment(commitmentId)).toMatchObject({ status: 'expired', hint: 'Chat nicht gefunden' });
  });

  it('in the round of the cause', async () => {
    const asked: string[] = [];
    const { engine, store, agent, promise, woken } = waking();
    // Stands in for the round's own handling. The wake-up must be handed over here, so no turn is
    // recorded directly.
    engine.groups.wake = (chatId) => {
      asked.push(chatId);
      return 'queued';
    };
    const round = testRound(store, OWNER_ID, [], [agent.id]);
    expect(await woken({ kind: 'commitment', commitmentId: promise(round) })).toEqual([]);
    expect(asked).toEqual([round]);
  });

  it('knowing which colleagues asked for it, in a chat and in a round', async () => {
    const { engine, store, agent, chat, artifact, turns } = waking();
    const chain = ['agt_observer'];
    for (const chatId of [chat.id, testRound(store, OWNER_ID, [], [agent.id])]) {
      // Calls `engine.wake` itself, because `woken` returns only chat IDs and this test needs the
      // options. The cast is needed since `chain` is spread onto a union type.
      engine.wake(agent.id, { ...artifact(chatId), chain } as WakeReason);
      await whenIdle(engine);
      expect(turns.splice(0)).toMatchObject([{ chat: chatId, options: { chain } }]);
    }
  });

  it('as the CEO, always in the conversation for the weekly check', async () => {
    const { engine, store, woken } = waking();
    testAgent(store, { id: CEO_ID, name: 'Chef' });
    // Opens another conversation with the CEO, so that the test fails if the heartbeat simply
    // takes the newest one.
    store.newNorvChat(CEO_ID, OWNER_ID);
    expect(await woken({ kind: 'heartbeat' }, CEO_ID)).toEqual([weeklyCeoChat(engine, CEO_ID).id]);
  });
});

describe('a commitment', () => {
  it('waits if the computer is refused, and the next one is fulfilled', async () => {
    // The refused start logs an error. The spy keeps it out of the test output and lets the test
    // check it below.
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const computer = new FakeComputers();
    // Use another name than `mock`, because the mock runtime needs no computer.
    const runtime = Object.assign(scripted([{ type: 'text', delta: 'Erinnert.' }, DONE]), {
      name: 'claude-cli' as const,
    });
    const { engine, agent, chat, clock } = await talkingChat({
      runtime,
      daemonOptions: { claudeLocation: 'container' },
      with: { computer },
    });
    const { store } = engine;
    // Makes a promise for one minute ahead, moves the clock to exactly that time and lets the
    // heartbeat find it. Returns the status on the promise's card and the chat's last message, so
    // each call reports on its own new commitment.
    const keep = async () => {
      const when = new Date(clock.now.getTime() + 60_000).toISOString();
      const wish = { what: 'Ich erinnere dich', when };
      const { commitment } = createCommitment(engine, agent, chat, wish, 'agent');
      clock.now = new Date(when);
      engine.heartbeat.tick();
      await whenIdle(engine);
      const card = store.message(commitment?.messageId ?? '')?.card;
      return [card && 'status' in card && card.status, store.messages(chat.id).at(-1)?.text];
    };
    computer.refuse('Der Computer wird gerade zurückgesetzt.');
    // The commitment stays open and the chat says why. The full stop at the end of the refusal
    // does not appear in the message.
    expect(await keep()).toEqual([
      'open',
      'Zusage wartet: „Ich erinnere dich“ — Start gescheitert: Der Computer wird gerade zurückgesetzt',
    ]);
    expect(log).toHaveBeenCalledWith('[norvd] Lauf fehlgeschlagen', expect.any(Error));
    // Ends the refusal. The `fulfilled` below belongs to the second commitment; the first one is
    // not looked at again.
    computer.failure = null;
    expect(await keep()).toEqual(['fulfilled', 'Erinnert.']);
    log.mockRestore();
  });

  it('that reminds of something is no new promise, whatever the agent is working on', async () => {
    // Worded like a promise to deliver something later, and the running task below gives such a
    // promise something it could refer to.
    const text = 'Ich erinnere dich an die Frist Weber. Den Entwurf lege ich dir hier rein: …';
    const { engine, agent, chat, clock } = await talkingChat({ runtime: scripted([{ ...DONE, text }]) });
    const { store } = engine;
    testTask(store, agent.id, chat.id, { status: 'running' });
    const when = new Date(clock.now.getTime() + 60_000).toISOString();
    createCommitment(engine, agent, chat, { what: 'Frist Weber', when }, 'agent');
    clock.now = new Date(when);
    engine.heartbeat.tick();
    await whenIdle(engine);
    expect(store.messages(chat.id).at(-1)?.text).toBe(text);
    // `toMatchObject` also compares the length of arrays, so a second commitment created from the
    // reply would fail here.
    expect(store.commitments()).toMatchObject([{ text: 'Frist Weber', status: 'fulfilled' }]);
  });

  // The three places prepare a prompt along different paths, yet the failure must leave the
  // commitment open in each, so that it can be tried again.
  it.each(['in the chat', 'in a call', 'in a round'])(
    'waits if building its prompt fails: %s',
    async (where) => {
      const log = vi.spyOn(console, 'error').mockImplementation(() => {});
      const { engine, store, chat, agent, promise, turns } = waking({
        wakeCallText: () => {
          throw new Error('kaputt');
        },
      });
      // A registered handler is what makes a chat count as being in a call.
      if (where === 'in a call') engine.callWakeCalls.set(chat.id, () => {});
      const chatId = where === 'in a round' ? testRound(store, OWNER_ID, [], [agent.id]) : chat.id;
      const commitmentId = promise(chatId);
      engine.fulfillCommitment(commitmentId);
      await whenIdle(engine);
      expect(turns).toEqual([]);
      expect(store.commitment(commitmentId)).toMatchObject({
        status: 'open',
        hint: 'Start gescheitert: kaputt',
      });
      expect(log).toHaveBeenCalledOnce();
      log.mockRestore();
    },
  );

  // Each row has the call's result, then the commitment's expected status and hint. Silence counts
  // as fulfilled just like speech. An error expires the commitment, with a general hint if there
  // is no message and a readable one for an exceeded budget.
  it.each<[CallWakeResult, string, string | null]>([
    [{ kind: 'said' }, 'fulfilled', null],
    [{ kind: 'silent' }, 'fulfilled', null],
    [{ kind: 'error', message: 'Leitung tot' }, 'expired', 'Leitung tot'],
    [{ kind: 'error' }, 'expired', 'Fehler im Anruf'],
    [
      { kind: 'error', message: 'Reached maximum budget ($0.42)' },
      'expired',
      'Diese Antwort wurde angehalten, weil sie viel gekostet hat. Ist sie nicht fertig, schreib „weiter“.',
    ],
  ])('that is due during a call is announced there: %j', async (result, status, hint) => {
    const { engine, store, chat, promise, turns } = waking();
    const commitmentId = promise(chat);
    engine.callWakeCalls.set(chat.id, (text, done) => {
      expect(text).toContain('Ich melde mich');
      done(result);
      // The second report must change nothing: after `said`, the commitment has to stay fulfilled
      // and not expire.
      done({ kind: 'error' });
    });
    engine.fulfillCommitment(commitmentId);
    await whenIdle(engine);
    expect(store.commitment(commitmentId)).toMatchObject({ status, hint });
    // Nothing may be left for the chat, or the user would get the same reminder again after the
    // call.
    expect([turns, store.waitingTurns()]).toEqual([[], []]);
  });

  it('that a call returned is fulfilled in the chat, unless a person cancelled it', async () => {
    const { engine, chat, promise, turns } = waking();
    const givenBack: (() => void)[] = [];
    // Reports the prompt as read but keeps `done` for later, so both commitments stay in the call
    // until the test hangs up.
    engine.callWakeCalls.set(chat.id, (_text, done, onRead) => {
      onRead?.();
      givenBack.push(() => done({ kind: 'returned' }));
    });
    const [kept, calledOff] = [promise(chat), promise(chat)];
    engine.fulfillCommitment(kept);
    engine.fulfillCommitment(calledOff);
    // Ends the call for the engine before the commitments come back. Otherwise they would be
    // offered to the same handler again instead of the chat.
    engine.callWakeCalls.clear();
    expect(engine.store.waitingTurns().every(({ begun }) => begun)).toBe(true);
    // Happens while the call still holds the commitment, so the later `returned` must not bring it
    // back to life.
    cancelCommitment(engine, calledOff);
    for (const hangUp of givenBack) hangUp();
    await whenIdle(engine);
    expect(turns.map(({ options }) => options.wakeCall)).toEqual([
      { kind: 'commitment', commitmentId: kept },
    ]);
  });

  it('can be cancelled once', () => {
    const { engine, store, chat, promise } = waking();
    const id = promise(chat);
    expect(cancelCommitment(engine, id)).toMatchObject({ status: 'cancelled', hint: null });
    // The audit log is read before the two failing attempts, and must have exactly one entry for
    // the person's cancellation.
    const sql = "SELECT object FROM audit WHERE action = 'commitment.cancelled' AND actor = 'human'";
    expect(statement(store.db, sql).all()).toEqual([{ object: id }]);
    expect(() => cancelCommitment(engine, id)).toThrow(new HttpError(409, 'Zusage ist schon erledigt'));
    expect(() => cancelCommitment(engine, 'cmt_x')).toThrow(new HttpError(404, 'Zusage nicht gefunden'));
  });

  it('or a routine that a person ends in a round is a notice for the others', () => {
    const { engine, store, mia, agent, promise, routine } = waking();
    const round = testRound(store, OWNER_ID, [mia], [agent.id]);
    // Reads the first notice. The last check relies on the newest one being there, since the
    // notice about the commitment was added earlier.
    const notice = () => store.chat(round)?.notices?.[0]?.text;
    cancelCommitment(engine, promise(round), mia);
    expect(notice()).toBe('Zusage „Ich melde mich“ (Mi., 23.09., 12:00) abgesagt (von Mia).');
    const reason = routine(round);
    // The condition only narrows the union type; `routine` returns a routine in any case.
    engine.routines.end(reason.kind === 'routine' ? reason.routineId : '', mia);
    expect(notice()).toMatch(/^Routine „.*“ beendet \(von Mia\)\.$/);
  });
});

describe('a wake-up that outsiders can trigger', () => {
  /** With one euro left, only one external run can run at a time. */
  const lastEuro = () => new ExternalBudget(() => 1);

  it('waits for its share of the budget under one key, and releases it', async () => {
    const externalBudget = lastEuro();
    const { chat, artifact, routine, woken, turns, engine } = waking({ externalBudget });
    // Takes the only share, so both wake-ups below have to wait although their chat is free.
    externalBudget.reserve('round:1');
    const webhook = routine(chat.id, 'webhook');
    expect(await woken(artifact(chat.id))).toEqual([]);
    expect(await woken(webhook)).toEqual([]);
    expect(externalBudget.waiting).toBe(2);

    externalBudget.release('round:1');
    await vi.waitFor(() => expect(turns).toHaveLength(2));
    await whenIdle(engine);
    const routineKey = `routine:${webhook.kind === 'routine' && webhook.routineId}`;
    // Shows the order and the keys: the artifact's wake-up came first under a key of its own, then
    // the webhook under its routine's ID.
    expect(turns.splice(0).map(({ options }) => options.externalHold)).toEqual(['wake:1', routineKey]);
    expect([externalBudget.held, externalBudget.waiting]).toEqual([0, 0]);
    // With the budget used up again, a routine started by time still runs, so it does not need a
    // share.
    externalBudget.reserve('round:1');
    expect(await woken(routine(chat.id))).toEqual([chat.id]);
  });

  it.each([5_000, 600_000])('keeps its place while its chat is busy for %i ms', async (busyMs) => {
    // The scenario spans up to half an hour, so time is simulated. The real timers return even if
    // the test fails.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const externalBudget = lastEuro();
    const { chat, artifact, woken, turns, engine } = waking({ externalBudget });
    externalBudget.reserve('round:1');
    await woken(artifact(chat.id));
    // Occupies the chat after the wake-up has joined the budget queue, so its turn cannot start as
    // soon as a share is free.
    engine.enqueue(chat.id, () => new Promise((resolve) => setTimeout(resolve, busyMs)));
    // These two runs join the queue after the wake-up. Each takes ten minutes.
    const turnsBefore: number[] = [];
    // Each run notes how many turns had happened when it got its share, which reveals whether the
    // wake-up went before it.
    for (const key of ['task:1', 'task:2']) {
      externalBudget.whenFree(key, () => {
        externalBudget.reserve(key);
        turnsBefore.push(turns.length);
        setTimeout(() => externalBudget.release(key), 600_000);
      });
    }
    externalBudget.release('round:1');
    await vi.advanceTimersByTimeAsync(3_600_000);
    // A chat that is busy for long does not hold up the other runs, and gets the next share once it is free.
    expect(turnsBefore).toEqual(busyMs === 5_000 ? [1, 1] : [0, 1]);
  });

  it('leaves the budget queue if its chat is deleted', async () => {
    const externalBudget = lastEuro();
    const { chat, artifact, woken, store } = waking({ externalBudget });
    externalBudget.reserve('round:1');
    await woken(artifact(chat.id));
    store.deleteChat(chat.id);
    externalBudget.release('round:1');
    // The entry disappears asynchronously after the release, hence the wait.
    await vi.waitFor(() => expect(externalBudget.waiting).toBe(0));
  });

  it('releases its share even if there is nothing to do or the run fails', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const externalBudget = lastEuro();
    // One text per round of the loop below, in the same order. Null becomes an empty prompt, so
    // nothing runs and the outcome is `none`. The second has a text, reaches `runAgent` and fails
    // there, which gives `blocked`.
    const texts = [null, 'Los'];
    const { chat, routine, woken, routineEnds } = waking({
      externalBudget,
      wakeCallText: () => ({ text: texts.shift() ?? '', quoted: [] }),
      runAgent: async () => {
        throw new Error('kein Platz');
      },
    });
    const reason = routine(chat.id, 'webhook');
    for (const outcome of [{ kind: 'none' }, { kind: 'blocked', reason: 'Start gescheitert: kein Platz' }]) {
      await woken(reason);
      expect(routineEnds.pop()).toEqual(outcome);
      // There is only one share, so if the first round kept it, the second would wait and report
      // no outcome.
      expect(externalBudget.held).toBe(0);
    }
    log.mockRestore();
  });
});

it('a routine learns of each step of its run, and of the first outcome', async () => {
  const steps: string[] = [];
  const { agent, chat, engine, routine, routineEnds } = waking({
    // Reports a start, a read and an end by itself and then returns normally. The expectation of a
    // single outcome shows that the finished wake-up does not report another one after `onEnd`.
    runAgent: async (_chat, _prompt, { onStart, onRead, onEnd } = {}) => {
      onStart?.('run_1');
      onRead?.();
      onEnd?.({ kind: 'silent', runId: 'run_1' });
    },
  });
  // Replaced before `begin` is called, so the callbacks it hands out lead to these recorders.
  engine.routines.runStarted = (_id, runId) => void steps.push(runId);
  engine.routines.runRead = () => void steps.push('read');
  const reason = routine(chat.id);
  if (reason.kind !== 'routine') throw new Error('unreachable');
  engine.wake(agent.id, reason, engine.routines.begin(reason.routineId));
  await whenIdle(engine);
  expect([steps, routineEnds]).toEqual([['run_1', 'read'], [{ kind: 'silent', runId: 'run_1' }]]);
});

it('the end of a task is reported to commitments, rounds and missions', async () => {
  const told: string[] = [];
  const { engine, store, agent, chat, turns } = waking();
  engine.groups.taskEnded = ({ id }) => void told.push(`round ${id}`);
  engine.missions.taskEnded = (id) => void told.push(`mission ${id}`);
  const taskId = testTask(store, agent.id, chat.id);
  const wish = { what: 'Ich melde mich', after_task: taskId };
  const { commitment } = createCommitment(engine, agent, chat, wish, 'agent');
  // The status is stored first, because `taskEnded` gets only an ID and the new status has to be
  // found in the store.
  store.updateTask(taskId, { status: 'done' });
  engine.taskEnded(taskId);
  // For a task that does not exist, only the missions are told. The expected list therefore has no
  // round entry for `tsk_gone`.
  engine.taskEnded('tsk_gone');
  await whenIdle(engine);
  expect(turns.map(({ options }) => options.wakeCall)).toEqual([
    { kind: 'commitment', commitmentId: commitment?.id },
  ]);
  expect(told).toEqual([`round ${taskId}`, `mission ${taskId}`, 'mission tsk_gone']);
});
