/*
 * Tests how the end of a wake-up becomes an outcome, a chat message and a new state of its cause.
 * `waking` builds an engine with one agent and its chat, and its `finish` closes a run there
 * through `finishWakeCall`. `inRound` builds on that engine but sends wake-ups through
 * `wakeInRound`, and keeps the callback of each turn until the test calls it. The prompt tests
 * start no turn: they create a commitment that waits for a task and read the text of
 * `wakeCallText`.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent, testRound, testTask } from '#db/store/testing.ts';
import { abortedEnd, type RunEnd } from '#runtime/adapter.ts';
import type { GroupPostResult } from '#services/rounds/index.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import type { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import type { WakeReason } from '../types.ts';
import { createCommitment, endCommitment } from './commitments.ts';
import { cancelCommitment } from './wake.ts';
import { finishWakeCall, wakeInRound } from './wake-calls.ts';

const usage = { tokensIn: 10, tokensOut: 5, usd: 1, model: 'sonnet' };
const done: RunEnd = { type: 'done', text: '', usage, sessionRef: 'ses_1' };

/**
 * `wake` does nothing unless a test replaces it, so no real turn starts behind the test's back.
 * Tests call `finish` or a kept callback instead.
 */
function waking(fields: Partial<Engine> = {}) {
  const test = testEngine({ with: { wake: () => {}, ...fields } });
  const { engine } = test;
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  // The trigger `time` matters: for such a commitment, `finishWakeCall` treats a wordless turn
  // that has shown nothing as an error. It is due at the test clock's present, so a heartbeat tick
  // finds it at once.
  const promise = (chatId = chat.id) =>
    store.createCommitment({
      workspaceId: chat.workspaceId,
      agentId: agent.id,
      chatId,
      text: 'Ich melde mich',
      trigger: 'time',
      due: test.clock.now.toISOString(),
    }).id;
  const finish = (text: string, end: RunEnd | null, reason: WakeReason) => {
    const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
    let outcome: RunOutcome = { kind: 'none' };
    // With `begun` at 0, whatever the agent has posted in the chat counts as shown during this
    // turn. With `comesAgain` false, a failure is reported as `error` and not as `blocked`.
    finishWakeCall(engine, { runId, agent, chat, reason, begun: 0, comesAgain: false }, text, end, (one) => {
      outcome = one;
    });
    return outcome;
  };
  const audited = () =>
    statement<{ action: string; data: string | null }>(
      store.db,
      'SELECT action, data FROM audit ORDER BY rowid DESC LIMIT 1',
    ).get();
  return { ...test, store, agent, chat, promise, finish, audited };
}

it.each([
  ['fails', abortedEnd()],
  ['answers', done],
])('a commitment that is cancelled during its wake-up stays cancelled when the run %s', (_, end) => {
  const { engine, store, chat, promise, finish } = waking();
  const commitmentId = promise();
  cancelCommitment(engine, commitmentId);
  // The callback in `finish` just records the outcome, so the status and the hint checked below
  // are what closing the run itself leaves behind.
  finish('', end, { kind: 'commitment', commitmentId });
  expect(store.commitment(commitmentId)).toMatchObject({ status: 'cancelled', hint: null });
  expect(store.messages(chat.id)).toEqual([]);
});

describe('the prompt for a commitment that waited for a task', () => {
  it.each<[string, { by?: 'ada' | 'ben'; given?: boolean; incognito?: boolean }, string]>([
    ['of its own', {}, 'Anlass: Dein Auftrag „Auftrag“'],
    ['of its own, also for an incognito agent', { incognito: true }, 'Anlass: Dein Auftrag „Auftrag“'],
    ['of a colleague', { by: 'ben' }, 'den du Ben gegeben hast, ist jetzt fertig.\nFass dem Nutzer'],
    ['that is a part of its own', { by: 'ben', given: true }, 'Mach jetzt mit deiner Zusage weiter'],
    ['of an incognito colleague', { by: 'ben', given: true, incognito: true }, 'Ben arbeitet inkognito'],
  ])('describes a task %s', (_case, { by = 'ada', given = false, incognito = false }, expected) => {
    const { engine, store, agent, chat } = waking({ handBackFiles: () => [] });
    const ben = testAgent(store, { name: 'Ben' });
    // By default the task belongs to the commitment's own agent, so `occasionOf` finds no
    // colleague. The incognito flag below is set on whichever agent does the task.
    const worker = by === 'ben' ? ben : { agent, chat };
    const taskId = testTask(store, worker.agent.id, worker.chat.id, { status: 'done' });
    // `occasionOf` takes a colleague's task as handed back if its `delegatedBy` is the
    // commitment's agent. Without this update, Ben's task is merely one that the commitment waits
    // for, and the prompt asks for a summary instead.
    if (given) statement(store.db, 'UPDATE tasks SET delegated_by = ? WHERE id = ?').run(agent.id, taskId);
    if (incognito) statement(store.db, 'UPDATE agents SET incognito = 1 WHERE id = ?').run(worker.agent.id);
    const wish = { what: 'Ich melde mich', after_task: taskId };
    const { commitment } = createCommitment(engine, agent, chat, wish, 'auto', { anyAgent: true });
    const reason = { kind: 'commitment', commitmentId: commitment?.id ?? '' } as const;
    expect(engine.wakeCallText(agent.id, reason)?.text).toContain(expected);
  });
});

it("the prompt for a commitment says which mails of a colleague's cancelled task went out", () => {
  const { engine, store, agent, chat } = waking();
  const ben = testAgent(store, { name: 'Ben' });
  const taskId = testTask(store, ben.agent.id, ben.chat.id);
  const wish = { what: 'Ich melde mich', after_task: taskId };
  const { commitment } = createCommitment(engine, agent, chat, wish, 'auto', { anyAgent: true });
  const card = { type: 'approval', taskId, effect: 'communicate', title: 'Mail an Ott', status: 'approved' };
  putMessage(store, ben.chat.id, { author: 'agent', agentId: ben.agent.id, taskId, card });
  // The task must end before the prompt is read, because `wakeCallText` returns null while a task
  // is neither done, blocked nor cancelled. For a colleague's task that ended without being done,
  // `occasionOf` adds the work so far.
  store.updateTask(taskId, { status: 'cancelled' });
  const reason = { kind: 'commitment', commitmentId: commitment?.id ?? '' } as const;
  // A dot doesn't match a line break, so the approved mail must stand on the line right after the
  // one about Ben.
  expect(engine.wakeCallText(agent.id, reason)?.text).toMatch(
    /^So weit war Ben: .*\n.*Freigegeben: Mail an Ott\./m,
  );
});

describe('the answer of an agent that was woken', () => {
  // The two long rows mark the limit: "STILL " has 6 characters, so with 33 more the answer has 39
  // and is silent, while with 34 more it has 40 and is posted.
  it.each([
    ['', true],
    [' Still. ', true],
    ['STILL!', true],
    ['STILL — alles erledigt', true],
    [`STILL ${'x'.repeat(33)}`, true],
    [`STILL ${'x'.repeat(34)}`, false],
    ['Still ruht der See', false],
    ['STILLE Post ist da', false],
    ['Die Rechnung ist da.', false],
  ])('%j is silent: %s', (text, silent) => {
    const { store, agent, chat, events, finish, audited } = waking();
    // An empty answer to a heartbeat is silent and no error, since a heartbeat is neither a
    // reminder nor a scheduled routine.
    expect(finish(text, done, { kind: 'heartbeat' }).kind).toBe(silent ? 'silent' : 'ok');
    expect(store.messages(chat.id).map((message) => message.text)).toEqual(silent ? [] : [text]);
    // The order is part of the check: `answered` announces the costs and then the message, once
    // the run is closed, and `finishWakeCall` ends with the chat in both cases.
    expect(events.map(({ type }) => type)).toEqual([
      'costs.updated',
      ...(silent ? [] : ['message.new']),
      'chat.updated',
    ]);
    expect(store.readSetting(`unanswered:${agent.id}`)?.value).toBe(silent ? undefined : '1');
    expect(audited()).toEqual({ action: 'heartbeat.run', data: JSON.stringify({ silent }) });
  });

  it('may be a card alone, also to a reminder', () => {
    const { store, agent, chat, promise, finish } = waking();
    const reason = { kind: 'commitment', commitmentId: promise() } as const;
    // This message has no text and no `group-note` card, so `hasShown` finds it. That keeps the
    // empty answer from becoming an error and turns `silent` into `ok`.
    store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id });
    expect(finish('', done, reason)).toMatchObject({ kind: 'ok' });
  });

  it('pauses the heartbeat after two unanswered messages, until somebody writes', () => {
    const { engine, agent, chat, finish } = waking({ runAgent: async () => {} });
    const paused = () => engine.heartbeat.info(agent).paused;
    finish('Die Rechnung ist da.', done, { kind: 'heartbeat' });
    // A silent answer neither raises the count nor resets it. It goes from 1 to 1 here, and the
    // next message makes it 2, which pauses the heartbeat.
    finish('STILL', done, { kind: 'heartbeat' });
    expect(paused()).toBe(false);
    finish('Die Rechnung ist noch da.', done, { kind: 'heartbeat' });
    expect(paused()).toBe(true);
    engine.sendMessage(chat.id, 'Danke');
    expect(paused()).toBe(false);
  });

  it("is not posted if a routine's run fails", () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { store, chat, finish } = waking();
    // The text "Halb" must get lost: `failed` doesn't receive it, and just the reason goes into
    // the outcome and the log.
    const outcome = finish('Halb', abortedEnd(), { kind: 'routine', routineId: 'rtn_1' });
    expect(outcome).toMatchObject({ kind: 'error', reason: 'abgebrochen', stopped: true });
    expect(store.messages(chat.id)).toEqual([]);
    expect(warn).toHaveBeenCalledWith('[norvd] Routine-Lauf fehlgeschlagen', 'Ada', 'abgebrochen');
  });
  afterEach(() => void vi.restoreAllMocks());
});

describe('in a round', () => {
  const said: GroupPostResult = { messageId: 'msg_1', text: 'Da', passed: null, ok: true, runId: 'run_1' };

  /** Creates a round with this answer to a wake-up. The test ends the turns itself. */
  function inRound(answer: 'gone' | 'busy' | 'queued') {
    const turns: ((result?: GroupPostResult) => void)[] = [];
    const outcomes: RunOutcome[] = [];
    const test = waking();
    // A null prompt means that nothing is left to do, so `wakeInRound` reports `none` and asks the
    // round for no turn.
    test.engine.routines.wakeCallText = (id) => (id === 'rtn_over' ? null : 'Los');
    // Keeps the callback without calling it, whatever the answer is. Calling it later without a
    // result stands for a turn that the round has dropped.
    test.engine.groups.wake = (_chat, _agent, _text, onDone) => {
      turns.push(onDone);
      return answer;
    };
    const round = test.store.chat(testRound(test.store, OWNER_ID, [], [test.agent.id]));
    if (!round) throw new Error('unreachable');
    const { engine, agent } = test;
    engine.wake = (_agentId, reason, options) => {
      // A caller's own `onEnd` goes first, because it is what settles a commitment. `outcomes`
      // fills up just for wake-ups without one.
      const onEnd = options?.onEnd ?? ((outcome) => void outcomes.push(outcome));
      wakeInRound(engine, round, { ...options, agentId: agent.id, reason, onEnd });
    };
    return { ...test, round, turns, outcomes };
  }

  it.each<[string, GroupPostResult, string, string | null]>([
    ['said', said, 'fulfilled', null],
    ['passed over', { ...said, passed: '' }, 'fulfilled', null],
    ['without a word', { ...said, passed: '', isEmpty: true }, 'expired', expect.stringContaining('nichts')],
    ['that failed', { ...said, ok: false, error: 'Kaputt' }, 'expired', 'Kaputt'],
  ])('a commitment %s is settled at the end of its turn', (_case, result, status, hint) => {
    const { engine, store, agent, round, turns, promise } = inRound('queued');
    const id = promise(round.id);
    engine.fulfillCommitment(id);
    expect(store.commitment(id)?.status).toBe('open');
    // `wakeInRound` looks this post up by the id in `said` to learn when the turn's words came.
    // `hasShown` skips a `group-note`. With an ordinary post instead, the turn without a word
    // would count as `ok`, and the commitment would not expire.
    const card = { type: 'group-note', kind: 'pass', agentId: agent.id, text: 'Ada passt' } as const;
    store.addMessage({ id: 'msg_1', chatId: round.id, author: 'agent', agentId: agent.id, card });
    turns[0]?.(result);
    expect(store.commitment(id)).toMatchObject({ status, hint });
  });

  it("the end of a task that an artifact's turn created doesn't wake the artifact again", () => {
    const { engine, agent, turns } = inRound('queued');
    engine.live.wakeText = () => 'Schau hin';
    engine.wake(agent.id, { kind: 'artifact', artifactId: 'art_1', trigger: 'Los' });
    turns[0]?.({ ...said, tasks: ['tsk_1'] });
    expect(engine.rules.wokenBy('tsk_1')).toBe('art_1');
  });

  it('a commitment whose turn was dropped is tried again at the next tick', () => {
    const { engine, store, round, turns, promise } = inRound('queued');
    const id = promise(round.id);
    engine.heartbeat.tick();
    // The second tick must not queue another turn while the first still stands in the round.
    engine.heartbeat.tick();
    expect(turns).toHaveLength(1);
    turns[0]?.();
    expect(store.commitment(id)?.status).toBe('open');
    engine.heartbeat.tick();
    expect(turns).toHaveLength(2);
  });

  it('a commitment that is cancelled during its turn stays cancelled', () => {
    const { engine, store, round, turns, promise } = inRound('queued');
    const id = promise(round.id);
    engine.fulfillCommitment(id);
    endCommitment(engine, id);
    // The same failure makes an open commitment expire, as in the table above, so a late result
    // must not overwrite the end that came first.
    turns[0]?.({ ...said, ok: false });
    expect(store.commitment(id)?.status).toBe('cancelled');
  });

  it('a commitment waits while the round is paused, and expires if the agent has left', () => {
    const busy = inRound('busy');
    const waits = busy.promise(busy.round.id);
    // No turn ends in this test. `wakeInRound` reports the outcome from the round's answer alone:
    // `busy` gives `blocked`, which leaves the commitment open, and `gone` gives `error`, whose
    // reason becomes the hint.
    busy.engine.fulfillCommitment(waits);
    expect(busy.store.commitment(waits)?.status).toBe('open');

    const gone = inRound('gone');
    const ends = gone.promise(gone.round.id);
    gone.engine.fulfillCommitment(ends);
    expect(gone.store.commitment(ends)).toMatchObject({ status: 'expired', hint: 'Nicht mehr in der Runde' });
  });

  it('a routine gets the outcome of its turn', () => {
    const { engine, agent, turns, outcomes } = inRound('queued');
    engine.wake(agent.id, { kind: 'routine', routineId: 'rtn_1' });
    // One callback is called four times to get four outcomes, which works because this `onEnd`
    // simply collects them. No post `msg_1` is stored here, so the passed turn has shown nothing
    // and is `silent`.
    turns[0]?.();
    turns[0]?.({ ...said, ok: false });
    turns[0]?.({ ...said, passed: 'Nichts Neues' });
    turns[0]?.(said);
    engine.wake(agent.id, { kind: 'routine', routineId: 'rtn_over' });
    // `toEqual` ignores undefined properties, so the error's unset `stopped` needn't be listed.
    expect(outcomes).toEqual([
      {
        kind: 'blocked',
        reason: 'Die Runde ist weitergegangen, bevor die Routine dran war',
        again: 'later',
      },
      { kind: 'error', reason: 'Fehler in der Runde', runId: 'run_1' },
      { kind: 'silent', runId: 'run_1' },
      { kind: 'ok', runId: 'run_1' },
      { kind: 'none' },
    ]);
  });
});
