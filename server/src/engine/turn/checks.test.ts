/*
 * Sends turns through `engine.runAgent` against a scripted harness and checks who learns of the
 * outcome: a call, a round, a wake-up or the chat itself. `waiting` builds the engine and its
 * requesters, whose callbacks push into one shared array; its `run` empties that array, waits for
 * the turn and returns the last entry. Refusals come from store state, a missing folder or a
 * replaced `runObstacle`, and `runtime.runs` shows whether a harness was started at all. A test
 * that lets a turn through passes one script for each run it expects.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Chat } from '@norv/shared/records/chat';
import { describe, expect, it, vi } from 'vitest';
import { testProject, testRound } from '#db/store/testing.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import type { GroupPostResult, GroupRun } from '#services/rounds/index.ts';
import type { RunOutcome } from '#services/routines/types.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { whenIdle } from '../chats/queue.ts';
import type { CallTurn, RunAgentOptions } from '../types.ts';
import { createCommitment } from '../wake/commitments.ts';
import { DONE, NO_QUOTA, scripted, talkingChat } from './testing.ts';

const say = (delta: string): RunEvent => ({ type: 'text', delta });

/** Sets up each kind of requester of a turn and records what it is told. */
async function waiting(...scripts: RunEvent[][]) {
  const runtime = scripted(...scripts);
  const test = await talkingChat({ runtime });
  const { engine, chat, agent } = test;
  const heard: unknown[] = [];
  const call: CallTurn = {
    searchText: 'Hallo',
    onDelta: () => {},
    onTool: () => {},
    // A refusal arrives as a bare string and a finished answer as an object, so an assertion on
    // the result also tells which of the two callbacks fired.
    onObstacle: (message) => heard.push(message),
    onEnd: ({ text }) => heard.push({ text }),
  };
  const group: GroupRun = {
    agentId: agent.id,
    cycleId: 'cyc_1',
    fromMessage: null,
    system: 'Ihr seid in einer Runde.',
    searchText: 'Hallo',
    onEnd: (result) => heard.push(result),
  };
  const onEnd = (outcome: RunOutcome) => heard.push(outcome);
  const run = async (options: RunAgentOptions, where: Chat = chat) => {
    // Emptied in place, because the callbacks above hold this same array. If a turn reports
    // nothing, `run` returns undefined instead of the previous turn's result.
    heard.length = 0;
    await engine.runAgent(where, 'Hallo', options);
    return heard.at(-1);
  };
  const lines = () => engine.store.messages(chat.id).map(({ text }) => text);
  return { ...test, runtime, call, group, onEnd, run, lines };
}

describe('a turn that may not run', () => {
  it('reports to each kind of requester that the cost limit is reached', async () => {
    const { engine, agent, chat, call, group, onEnd, run, lines, runtime } = await waiting();
    const runId = engine.store.startRun({
      agentId: agent.id,
      chatId: chat.id,
      kind: 'short',
      runtime: 'mock',
    });
    // One run of this size uses up the month: `norvRemaining()` is then no longer above zero,
    // which is the condition on which `checkTurn` refuses.
    const usage = { tokensIn: 1, tokensOut: 1, usd: 50, model: null };
    engine.bookCosts(runId, agent.id, { usage, sessionRef: null });
    engine.store.endRun(runId, 'done');

    // Read only after the booking, because the note can quote the amount spent so far.
    const sentence = engine.norvLimitNote(chat.id);
    expect(await run({ call })).toBe(sentence);
    expect(await run({ group })).toMatchObject({ ok: false, error: sentence, messageId: null });
    // A wake-up gets the short reason without amounts, since anybody may read it, while the call
    // and the round get the full note.
    expect(await run({ wakeCall: { kind: 'heartbeat' }, onEnd })).toEqual({
      kind: 'blocked',
      reason: 'Kostengrenze erreicht (Einstellungen › Kosten)',
    });
    // The call, the round and the wake-up were told through their callbacks, so the chat must
    // still be empty. The next turn has no such requester, which leaves the chat as the place for
    // the note. It has no `messageId` either, so the sentence about a waiting message isn't added.
    expect(lines()).toEqual([]);
    await run({});
    expect(lines()).toEqual([sentence]);

    const promise = createCommitment(
      engine,
      agent,
      chat,
      { what: 'Ich melde mich', when: inAnHour() },
      'agent',
    );
    const commitmentId = promise.commitment?.id ?? '';
    await run({ wakeCall: { kind: 'commitment', commitmentId } });
    // Refusing the turn must not use up the promise: `checkTurn` lets a commitment run only while
    // it is open, so a closed one could not be kept later.
    expect(engine.store.commitment(commitmentId)).toMatchObject({ status: 'open' });
    expect(runtime.runs).toHaveLength(0);
    // Each refusal has to take its mark out of `starting` again, or the turn would still count as
    // about to begin.
    expect(engine.starting.size).toBe(0);

    // Uses the engine's clock, not the system's, so that the time is in the future for the engine,
    // too.
    function inAnHour(): string {
      return new Date(engine.now().getTime() + 3_600_000).toISOString();
    }
  });

  it("never creates a project's own folder anew, and runs again once the person has put it back", async () => {
    const { engine, agent, call, group, onEnd, run, runtime } = await waiting([say('Da bin ich.'), DONE]);
    // The path is only registered with the project. Nothing creates the folder until the test does
    // so itself further down.
    const path = join(engine.daemonOptions.dataDir, 'Umbau');
    const project = testProject(engine.store, 'prj_bau', { location: 'external', path });
    const chat = engine.store.newChat(agent.id, project, 'usr_owner');
    const missing = `Ordner fehlt: ${path}. Leg ihn wieder dorthin.`;

    expect(await run({ call }, chat)).toBe(missing);
    expect(await run({ group }, chat)).toMatchObject({ ok: false, error: missing });
    expect(await run({ wakeCall: { kind: 'heartbeat' }, onEnd }, chat)).toMatchObject({
      reason: missing,
    });
    await run({}, chat);
    expect(engine.store.messages(chat.id).map(({ text }) => text)).toEqual([missing]);
    expect(engine.chatObstacle(agent, chat.id)).toBe(missing);
    // Four refused turns and one `chatObstacle` query have passed by now, and none of them may
    // have created the folder or started the harness.
    expect([existsSync(path), runtime.runs.length]).toEqual([false, 0]);

    // `recursive` also creates the project's folder itself on the way to `.norv`.
    mkdirSync(join(path, '.norv'), { recursive: true });
    await run({}, chat);
    expect(engine.store.messages(chat.id).at(-1)?.text).toBe('Da bin ich.');
  });

  it('ends without a message if its chat was deleted or its person removed', async () => {
    const { engine, agent, chat, run, runtime, call } = await waiting();
    const mia = engine.store.addUser('Mia');
    const hers = engine.store.newChat(agent.id, null, mia);
    // The chat itself stays, but its owner no longer exists, which is enough for `isChatGone`
    // because this chat isn't a round.
    engine.store.removeUser(mia);
    await run({}, hers);
    // The message is stored and its turn queued, then the chat is deleted before the turn is
    // checked. `whenIdle` waits until the queue has dealt with it.
    engine.sendMessage(chat.id, 'Eins');
    engine.store.deleteChat(chat.id);
    await whenIdle(engine);
    expect(runtime.runs).toHaveLength(0);
    expect(engine.store.messages(hers.id)).toEqual([]);
    // The one message is the person's own "Eins". The refusal is quiet, so no text about the
    // deleted chat is added.
    expect(engine.store.messages(chat.id)).toHaveLength(1);

    // The chat is already deleted here, yet the call hears an empty answer and no obstacle,
    // because `checkTurn` looks at `cancelled` before anything else.
    call.cancelled = true;
    expect(await run({ call })).toEqual({ text: '' });
  });
});

describe('a turn without a bubble', () => {
  it("posts a wake-up's answer only if the agent has something to say", async () => {
    // The scripts are used in order: the first wake-up answers "STILL", which counts as having
    // nothing to say, and the second has a real answer.
    const { onEnd, run, lines, eventsOf } = await waiting([say('STILL'), DONE], [say('Fertig!'), DONE]);
    const wakeCall = { kind: 'heartbeat' } as const;
    expect(await run({ wakeCall, onEnd })).toMatchObject({ kind: 'silent' });
    expect(eventsOf('message.new')).toEqual([]);
    await run({ wakeCall });
    expect(lines()).toEqual(['Fertig!']);
    // The answer is posted whole once it is known not to be silent. Streamed deltas would already
    // have shown people a "STILL".
    expect(eventsOf('message.delta')).toEqual([]);
  });

  it('answers in a call and posts nothing in the chat', async () => {
    const { engine, call, run, lines } = await waiting([say('Guten Tag'), DONE]);
    expect(await run({ call })).toEqual({ text: 'Guten Tag' });
    expect(lines()).toEqual([]);
    // `call` starts without a `runId`; the engine sets it on this object during the turn. If it
    // didn't, the empty fallback would find no finished run.
    expect(engine.store.runStatus(call.runId ?? '')).toBe('done');
  });
});

it("reports a round's post to the round, and keeps a separate session for it", async () => {
  const { engine, agent, chat, group, run } = await waiting([
    { type: 'session', sessionRef: 'round-session' },
    say('Ich bin dabei.'),
    DONE,
  ]);
  const { store } = engine;
  const round = store.chat(testRound(store, 'usr_owner', [], [agent.id]));
  if (!round) throw new Error('No round');
  const result = (await run({ group }, round)) as GroupPostResult;
  expect(result).toMatchObject({ ok: true, text: 'Ich bin dabei.', passed: null, tasks: [] });
  expect(store.message(result.messageId ?? '')).toMatchObject({ chatId: round.id, agentId: agent.id });
  // The session is stored per round and agent. The agent's own chat must stay without one, or its
  // next turn there would resume the round's conversation.
  expect(store.groupSession(round.id, agent.id).sessionRef).toBe('round-session');
  expect(store.sessionRef(chat.id)).toBeNull();
});

it('tells a person that their message does not wait for the end of the quota, as reminders do', async () => {
  const { engine, chat, onEnd, run, lines } = await waiting();
  // Replaces the engine's own check. `checkTurn` asks it before it looks at the folder or the cost
  // limit, so this text wins over both.
  engine.runObstacle = () => 'Claude-Limit bis 12:30.';
  const { id: messageId } = engine.store.addMessage({
    chatId: chat.id,
    author: 'human',
    text: 'Bestell Milch',
  });
  // The `messageId` marks the turn as typed by a person. The added sentence is meant for that
  // person only, so the reported reason stays the bare obstacle.
  expect(await run({ messageId, onEnd })).toEqual({ kind: 'blocked', reason: 'Claude-Limit bis 12:30.' });
  // The obstacle already ends with a period. `checkTurn` trims it before adding its own, so that
  // "12:30." doesn't become "12:30..".
  expect(lines().at(-1)).toBe(
    'Claude-Limit bis 12:30. Deine Nachricht wartet nicht darauf, schreib sie dann noch einmal.',
  );
});

it("releases the budget queue for the next external run if a round's post may not run", async () => {
  const { engine, chat, group, run } = await waiting();
  const woken: string[] = [];
  const key = `round:${chat.id}`;
  // Both keys queue for the external budget, but only the first is woken. The second has to wait
  // until the round's turn is over.
  for (const other of [key, 'task:1']) engine.externalBudget.whenFree(other, () => woken.push(other));
  await vi.waitFor(() => expect(woken).toEqual([key]));
  expect(engine.externalBudget.wouldWait(key)).toBe(false);
  // This refusal comes before `checkTurn` reaches its own `reserve`, so the place kept for the
  // round has to be given up without a run having used it.
  engine.runObstacle = () => 'Kein Modell';
  expect(await run({ group, external: { tasks: 0 } })).toMatchObject({ error: 'Ada: Kein Modell' });
  expect(woken).toEqual([key, 'task:1']);
});

it('does not continue an external run on a harness whose tool calls the daemon cannot check', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Would answer "Ja." if it were started, so an unwanted switch of harness would show both in the
  // result and in `codex.runs`.
  const codex = scripted([say('Ja.'), DONE]);
  const { engine, agent, chat, group, run } = await waiting([NO_QUOTA]);
  Object.assign(engine.runtime, { name: 'claude-cli' });
  Object.assign(engine, { moreRuntimes: { codex }, computer: new FakeComputers() });
  const external = { tasks: 0 };
  const result = (await run({ group, external }, chat)) as GroupPostResult;
  expect(result).toMatchObject({ ok: false, error: expect.stringMatching(/^Ada: Läufe von außen/) });
  // Unlike a turn refused at the outset, which reports a null `messageId`, this one already has a
  // bubble. The refusal must close it with the same text that the round gets.
  expect(engine.store.message(result.messageId ?? '')).toMatchObject({ text: result.error, status: 'error' });
  expect(codex.runs).toHaveLength(0);
  expect(engine.store.agent(agent.id)?.status).toBe('sleeping');
});
