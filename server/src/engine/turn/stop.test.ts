/*
 * Checks what a stopped turn may no longer do, and that its costs are booked all the same. The
 * first group runs a harness whose cancel does nothing, so the engine itself must drop late text
 * and refuse tool calls; the test plays events into a queue and must close it to finish the turn.
 * The later cases stop a turn after a tool call, in a warm process and while its computer is
 * starting.
 */
import { describe, expect, it, vi } from 'vitest';
import type { McpToolDef } from '#base/mcp/tool.ts';
import type { RunEvent, RuntimeAdapter } from '#runtime/adapter.ts';
import { EventQueue } from '#runtime/event-queue.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { archiveAgent } from '../agents/archive-agent.ts';
import { deleteChat } from '../chats/delete-chat.ts';
import { whenIdle } from '../chats/queue.ts';
import { DONE, heldRuntime, scripted, standInClaude, talkingChat } from './testing.ts';

/**
 * The tests expect these 2 dollars back as 1.72 euros, a rate of 0.86.
 */
const USAGE = { tokensIn: 10, tokensOut: 5, usd: 2, model: 'sonnet' };

/** A running turn whose harness ignores every cancel. The test plays its events and tool calls. */
async function disobedientTurn(computer?: FakeComputers) {
  const events = new EventQueue();
  const start = vi.fn(() => ({ events, cancel: () => {} }));
  const runtime: RuntimeAdapter = { name: 'mock', check: async () => ({ ready: true }), start };
  const test = await talkingChat({ runtime, with: computer && { computer } }, { level: 'L0' });
  const { engine, chat } = test;
  // The spy must be in place before the message is sent, because the turn registers its tools
  // while it starts.
  const register = vi.spyOn(engine.mcp, 'registerLazy');
  engine.sendMessage(chat.id, 'Hallo');
  await vi.waitFor(() => expect(start).toHaveBeenCalled(), 30_000);
  // The engine registers a function that builds the tools. Calling it here gives the test the
  // turn's own handlers, without an MCP connection.
  const tools: McpToolDef[] = register.mock.calls[0]?.[0]() ?? [];
  const callTool = (name: string, args: Record<string, unknown>) =>
    tools.find((tool) => tool.name === name)?.handler(args, { signal: new AbortController().signal });
  return {
    ...test,
    events,
    callTool,
    askGate: async (tool_name: string, input: object) =>
      JSON.parse(String(await callTool('request_approval', { tool_name, input }))),
    // Since cancel does nothing, the event stream stays open until it is closed here, and the turn
    // cannot finish before that.
    end: async (...last: RunEvent[]) => {
      for (const event of last) events.push(event);
      events.close();
      await whenIdle(engine);
    },
  };
}

describe('a stop that the harness ignores', () => {
  it('drops all later words and the finished answer, but books its costs', async () => {
    const { engine, chat, events, eventsOf, end } = await disobedientTurn();
    events.push({ type: 'text', delta: 'Erst' });
    // Wait until the first word has been streamed; otherwise the stop could come before it and the
    // answer would be empty.
    await expect.poll(() => eventsOf('message.delta')).toHaveLength(1);
    engine.sendMessage(chat.id, '/stopp');
    await end({ type: 'text', delta: ' dann' }, { ...DONE, text: 'Erst dann', usage: USAGE });

    // Still one delta: neither the late ' dann' nor the full text in the final event reaches the
    // chat.
    expect(eventsOf('message.delta')).toHaveLength(1);
    expect(engine.store.messages(chat.id)[1]).toMatchObject({ text: 'Erst', status: 'cancelled' });
    expect(engine.store.monthSpentEur()).toBeCloseTo(1.72);
  });

  it('expires the waiting card and refuses every further tool call', async () => {
    const { engine, chat, askGate, callTool, end } = await disobedientTurn();
    const card = () => engine.store.messages(chat.id).find((message) => message.card)?.card;
    // The same harmless read is asked before and after the stop, so its later refusal can only
    // come from the stop.
    const read = () => askGate('Read', { file_path: 'a.md' });
    expect(await read()).toMatchObject({ behavior: 'allow' });
    // Not awaited, because the call stays pending until its card is settled; here the stop settles
    // it.
    const waiting = askGate('Write', { file_path: 'a.md', content: 'x' });
    await expect.poll(card).toMatchObject({ status: 'open' });

    engine.stop(chat.id);
    const refusal = { behavior: 'deny', message: 'Lauf wurde gestoppt.' };
    expect(await waiting).toEqual(refusal);
    expect(card()).toMatchObject({ status: 'expired' });
    expect(await read()).toEqual(refusal);
    // Other tools answer with the plain refusal text, while the gate wraps it in JSON.
    expect(await callTool('commit', { what: 'Anrufen', when: '2099-01-01T10:00' })).toBe(refusal.message);
    expect(engine.store.commitments({})).toEqual([]);
    await end(DONE);
  });

  it('keeps the computer of a deleted agent until the costs are reported', async () => {
    const computer = new FakeComputers();
    const { engine, agent, end } = await disobedientTurn(computer);
    const remove = vi.spyOn(computer, 'remove');
    // Not awaited here: archiving waits for the running turn, which lasts until `end` is called
    // below.
    const archived = archiveAgent(engine, agent.id);
    expect(remove).not.toHaveBeenCalled();
    await end({ ...DONE, usage: USAGE });
    await archived;
    expect(remove).toHaveBeenCalled();
    expect(engine.store.monthSpentEur()).toBeCloseTo(1.72);
  });
});

it('lets the agent look what a stopped answer has still done, before it repeats a step', async () => {
  const { runtime, run } = heldRuntime();
  const { engine, chat } = await talkingChat({ runtime });
  engine.sendMessage(chat.id, 'Schick die Rechnungen raus');
  (await run(0)).send({ type: 'tool', id: 'call_1', name: 'mcp__apps__gmail__send_message', input: {} });
  await vi.waitFor(() => expect(engine.active.has(chat.id)).toBe(true));
  // Lets the event loop go round once, so that the tool call is read before the stop arrives.
  await new Promise(setImmediate);
  engine.sendMessage(chat.id, '/stopp');
  engine.sendMessage(chat.id, 'Mach weiter');
  const next = await run(1);
  expect(next.input.prompt).toContain('Sieh nach, bevor du ihn wiederholst.');
  next.answer();
});

it('books a stopped warm turn once, also when its chat is deleted at once', async () => {
  const { engine, chat, ask, eventsOf } = await talkingChat({ runtime: standInClaude().runtime });
  const threeDollars = '#tokens 1000000 0';
  await ask(`Eins\n${threeDollars}`);
  // The first turn has streamed too, so only a count above this one shows that the second answer
  // has begun.
  const deltas = eventsOf('message.delta').length;
  engine.sendMessage(chat.id, `Zwei\n${threeDollars}\n#say Moment.\n#wait 60000`);
  await expect.poll(() => eventsOf('message.delta').length).toBeGreaterThan(deltas);
  deleteChat(engine, chat.id);
  await whenIdle(engine);
  // Two turns at 3 dollars each make 6 × 0.86 = 5.16 euros. Booking the stopped turn twice would
  // give 7.74.
  expect(engine.store.monthSpentEur()).toBeCloseTo(6 * 0.86);
});

it.each(['a message', 'a call'])(
  'ends the turn of %s at once while its computer is starting',
  async (origin) => {
    const computer = new FakeComputers();
    // The name and the container setting together make this scripted runtime need a computer, so
    // the turn waits for one before its first run.
    const runtime = Object.assign(scripted([DONE]), { name: 'claude-cli' as const });
    const test = await talkingChat({
      runtime,
      daemonOptions: { claudeLocation: 'container' },
      with: { computer },
    });
    const { engine, agent, chat } = test;
    // Holds the computer's start open until `finishStart` is called, so both branches stop the
    // turn in the middle of it.
    const finishStart = computer.hold();
    const isStarting = () => expect.poll(() => computer.log.join()).toContain('ensure');
    if (origin === 'a message') {
      engine.sendMessage(chat.id, 'Hallo');
      await isStarting();
      engine.stop(chat.id);
      // The turn must become idle although the computer has still not started.
      await whenIdle(engine);
      expect(engine.store.messages(chat.id)[1]).toMatchObject({ status: 'cancelled' });
    } else {
      const call = engine.callEngine(chat.id);
      const onEnd = vi.fn();
      const ignore = () => {};
      const turn = call.turn(() => 'Hallo', {
        searchText: '',
        onDelta: ignore,
        onTool: ignore,
        onObstacle: ignore,
        onEnd,
      });
      await isStarting();
      turn.cancel();
      await expect.poll(() => onEnd.mock.lastCall?.[0].end).toMatchObject({ aborted: true });
      call.end();
    }

    // The start completes only after the turn has ended. The computer must then be given back, and
    // the runtime must never have run.
    finishStart();
    await expect.poll(() => computer.log).toContain(`free ${agent.id}`);
    expect(computer.inUse(agent.id)).toBe(0);
    expect(runtime.runs).toEqual([]);
  },
);
