import { describe, expect, it, vi } from 'vitest';
import type { RunEvent, RuntimeAdapter, WarmSession } from '#runtime/adapter.ts';
import { EventQueue } from '#runtime/event-queue.ts';
import { MockAdapter } from '#runtime/mock/index.ts';
import { whenIdle } from '../chats/queue.ts';
import { DONE, heldRuntime, NO_QUOTA, scripted, standInClaude, talkingChat } from '../turn/testing.ts';
import type { CallEngine, CallTurn } from '../types.ts';

/** Sends an utterance and resolves with the answer. */
function speak(call: CallEngine, searchText: string): Promise<string> & { cancel(): void } {
  // The promise's executor runs synchronously, so the real cancel function has replaced this
  // placeholder before it is attached to the promise below.
  let cancel = () => {};
  const heard = new Promise<string>((resolve) => {
    const turn: CallTurn = {
      searchText,
      onDelta: () => {},
      onTool: () => {},
      onObstacle: (message) => resolve(`! ${message}`),
      // A turn that ends without text shows how it ended, for example `(error)`. A null end means
      // that the turn was not started at all.
      onEnd: ({ text, end }) => resolve(text || `(${end?.type ?? 'never ran'})`),
    };
    cancel = call.turn(() => searchText, turn).cancel;
  });
  return Object.assign(heard, { cancel });
}

describe('a call', () => {
  it('occupies its chat until hang-up', async () => {
    const runtime = new MockAdapter(0);
    const { engine, chat, ask } = await talkingChat({ runtime });
    await ask('Guten Morgen');
    expect(engine.warmChats.size).toBe(1);

    const call = engine.callEngine(chat.id);
    expect(call.inUse()).toBe(false);
    expect(await call.ready).toBe(true);
    expect(engine.warmChats.size).toBe(0);
    expect(await speak(call, 'Eins')).toContain('Eins');

    // The typed message queues behind the call. It is still the last one in the chat after the
    // next spoken turn, so nothing has answered it yet. Its answer comes after hang-up.
    const typed = engine.sendMessage(chat.id, 'Getippt');
    expect(await speak(call, 'Zwei')).toContain('Zwei');
    expect(engine.store.messages(chat.id).at(-1)?.id).toBe(typed.id);
    expect(runtime.warmStarted).toBe(2);

    call.end();
    await whenIdle(engine);
    expect(engine.store.messages(chat.id).at(-1)).toMatchObject({ author: 'agent', status: 'done' });
    expect(await speak(call, 'Zu spät')).toBe('(never ran)');
    expect(engine.store.agent(chat.agentId ?? '')?.status).toBe('sleeping');
  });

  it('answers without memories if the search is slow', async () => {
    const { engine, chat } = await talkingChat({ runtime: new MockAdapter(0) });
    // This search does not settle, so the test would time out if a turn waited for its result
    // without a limit.
    engine.recall = () => new Promise(() => {});
    const call = engine.callEngine(chat.id);
    expect(await speak(call, 'Eins')).toContain('Eins');
    call.end();
    await whenIdle(engine);
  });

  it('starts no process if it is hung up before the chat is free', async () => {
    const runtime = new MockAdapter(0);
    const { engine, chat } = await talkingChat({ runtime });
    const call = engine.callEngine(chat.id);
    // Hanging up right after the call is created comes before its process is opened. Opening
    // checks for hang-up after closing the chat's warm process, and then gives null, which makes
    // `ready` false.
    call.end();
    expect(await call.ready).toBe(false);
    await whenIdle(engine);
    expect(runtime.warmStarted).toBe(0);
  });
});

it('writes the last turn on in the chat after hang-up, and keeps the chat until it has ended', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, chat, eventsOf } = await talkingChat({ runtime });
  const call = engine.callEngine(chat.id);
  const heard: string[] = [];
  const turn: CallTurn = {
    searchText: 'Eins',
    onDelta: (piece) => heard.push(piece),
    onTool: () => {},
    onObstacle: () => {},
    onEnd: () => heard.push('(end)'),
  };
  call.turn(() => 'Eins', turn);
  const answer = await run(0);
  answer.send({ type: 'text', delta: 'Ich lege ' });
  await vi.waitFor(() => expect(heard).toEqual(['Ich lege ']));

  // From here on the chat takes over the answer: the text heard so far becomes a streaming
  // message, and later pieces arrive as `message.delta` events instead of going to the call.
  engine.store.transaction(() => turn.continueInChat?.());
  // With this option the queue waits for the running turn without a time limit, so the message
  // typed next starts its run after that answer is complete.
  call.end({ lastTurnGoesOn: true });
  engine.sendMessage(chat.id, 'Noch da?');
  expect(engine.store.messages(chat.id)[0]).toMatchObject({ text: 'Ich lege ', status: 'streaming' });
  answer.send({ type: 'text', delta: 'sie an.' });
  // The offset is the length of the text already in the message: "Ich lege " has 9 characters, so
  // the next piece starts at 9.
  await vi.waitFor(() => expect(eventsOf('message.delta')).toMatchObject([{ delta: 'sie an.', at: 9 }]));
  answer.answer('Ich lege sie an.');
  (await run(1)).answer();
  await whenIdle(engine);
  expect(engine.store.messages(chat.id).map(({ text, status }) => [text, status])).toEqual([
    ['Ich lege sie an.', 'done'],
    ['Noch da?', 'done'],
    ['Gern', 'done'],
  ]);
  expect(heard).not.toContain('(end)');
});

describe('the process of a call', () => {
  /** Starts a call whose process plays these events once and none afterwards. All other runs answer normally. */
  async function calling(...events: RunEvent[]) {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const cold = scripted([{ type: 'text', delta: 'Kalt.' }, DONE]);
    const sent: string[] = [];
    let open = true;
    const session: WarmSession = {
      // A getter is needed because `close` changes the variable later; a plain property would keep
      // the value true.
      get open() {
        return open;
      },
      fresh: true,
      turn: (prompt) => {
        sent.push(prompt);
        const queue = new EventQueue();
        for (const event of events) queue.push(event);
        queue.close();
        return { events: queue, cancel: () => {} };
      },
      close: async () => {
        open = false;
      },
    };
    // The warm start hands out the session above, while runs with a process of their own go to
    // `cold` and are counted in `runs`.
    const runtime: RuntimeAdapter = { ...cold, warm: () => session };
    const test = await talkingChat({ runtime });
    const call = test.engine.callEngine(test.chat.id);
    return { ...test, call, sent, runs: cold.runs };
  }

  it.each<[string, RunEvent]>([
    ['fails', { type: 'error', message: 'kaputt' }],
    ['has no quota', NO_QUOTA],
  ])('is replaced for good when it %s before a word', async (_what, end) => {
    const { engine, call, sent, runs } = await calling(end);
    expect(await speak(call, 'Eins')).toBe('Kalt.');
    expect(await speak(call, 'Zwei')).toBe('Kalt.');
    // The first utterance reached the warm process, failed without text and was repeated in a
    // separate run. The second went straight to a separate run, which makes one prompt sent but
    // two runs.
    expect(sent).toHaveLength(1);
    expect(runs).toHaveLength(2);
    call.end();
    await whenIdle(engine);
  });

  it('is renewed in its session when more is left this month than at its start', async () => {
    const { runtime, starts } = standInClaude();
    const { engine, chat } = await talkingChat({ runtime });
    let leftEur = 0.1;
    engine.norvRemaining = () => leftEur;
    const call = engine.callEngine(chat.id);
    expect(await speak(call, 'Eins')).toBe('Du schreibst „Eins“.');
    // The process was started with 0.1 left, so 10 is more and causes one renewal. At the third
    // turn the amount equals that of the renewed process, so it stays: two starts in all. The
    // answer to "Zwei" still knows "Eins", which shows that the session was kept.
    leftEur = 10;
    expect(await speak(call, 'Zwei')).toBe('Du schreibst „Zwei“, davor „Eins“.');
    expect(await speak(call, 'Drei')).toBe('Du schreibst „Drei“, davor „Zwei“.');
    expect(starts()).toHaveLength(2);
    call.end();
    await whenIdle(engine);
  });

  it('does not repeat a turn that has called a tool', async () => {
    const tool: RunEvent = { type: 'tool', name: 'mcp__norv__create_task', input: {} };
    const { engine, call, runs } = await calling(tool, { type: 'error', message: 'kaputt' });
    // The tool may already have created something, and a second run would do it again. The turn
    // therefore ends with its error and no separate run, and the next turn is the first to run
    // elsewhere.
    expect(await speak(call, 'Eins')).toBe('(error)');
    expect(runs).toHaveLength(0);
    expect(await speak(call, 'Zwei')).toBe('Kalt.');
    call.end();
    await whenIdle(engine);
  });

  it('gets no turn that was cancelled before it started, or whose agent was archived', async () => {
    const { engine, agent, call, sent } = await calling({ type: 'text', delta: 'Ja?' }, DONE);
    const first = speak(call, 'Eins');
    // Cancelling in the same tick comes before the queued turn checks its flag, so its prompt is
    // not sent. Of the three utterances, "Zwei" is the one that reaches the process.
    first.cancel();
    expect(await first).toBe('(never ran)');
    expect(await speak(call, 'Zwei')).toBe('Ja?');
    engine.store.archiveAgent(agent.id);
    expect(await speak(call, 'Drei')).toBe('! Diesen Agenten gibt es nicht mehr.');
    expect(sent).toHaveLength(1);
    call.end();
    await whenIdle(engine);
  });
});
