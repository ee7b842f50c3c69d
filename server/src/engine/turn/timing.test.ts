/*
 * Feeds hand-made run events to a run timer and checks its two outputs: the time marks written to
 * the store and the activity labels emitted for the chat. The engine's clock is set by hand, so
 * the marks are exact, while the delay before the write runs in real time.
 */
import { expect, it, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import type { RunEvent } from '#runtime/adapter.ts';
import { testEngine } from '../testing.ts';

it('records the first event of each kind, and shows activity labels until the text begins', async () => {
  const { engine, clock, eventsOf } = testEngine();
  const { agent, chat } = testAgent(engine.store);
  const runId = engine.store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  const setRunTiming = vi.spyOn(engine.store, 'setRunTiming');
  const timer = engine.runTiming(runId, () => ({ messageId: 'msg_1', chatId: chat.id }));
  const start = clock.now.getTime();
  const events: RunEvent[] = [
    { type: 'session', sessionRef: 'x' },
    { type: 'ready' },
    { type: 'ready' },
    { type: 'waiting', label: 'Claude ist überlastet, neuer Versuch in 40 s' },
    { type: 'compacted' },
    { type: 'thinking' },
    { type: 'toolStart', name: 'Read' },
    { type: 'tool', name: 'Read', input: {} },
    { type: 'thinking' },
    { type: 'text', delta: 'Ich' },
    { type: 'text', delta: ' denke' },
    { type: 'thinking' },
  ];
  // The clock moves one second after each event, so the event at index n is seen at start + n *
  // 1000. The first `ready` has index 1, `thinking` index 5 and the first text index 9. The
  // earlier `session`, `waiting` and `compacted` do not count as a first event.
  for (const event of events) {
    timer.event(event);
    clock.now = new Date(clock.now.getTime() + 1000);
  }
  // All marks are stored with one write, which must not delay the first word.
  expect(setRunTiming).not.toHaveBeenCalled();
  await expect.poll(() => setRunTiming.mock.calls).toHaveLength(1);
  expect(setRunTiming.mock.calls[0]?.[1]).toEqual({
    readyMs: start + 1000,
    firstEventMs: start + 5000,
    firstTextMs: start + 9000,
  });
  // `toolStart` and `tool` give the same label for `Read`, which is shown once. The last two
  // labels are equal because the text between them cleared the current one.
  expect(eventsOf('message.activity').map(({ label }) => label)).toEqual([
    'Claude ist überlastet, neuer Versuch in 40 s',
    'denkt nach',
    'liest Dateien',
    'denkt nach',
    'denkt nach',
  ]);

  // A failed measurement must not throw.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  setRunTiming.mockImplementation(() => {
    throw new Error('Platte voll');
  });
  const failing = engine.runTiming(runId);
  failing.event({ type: 'error', message: 'kaputt' });
  // Flushes the waiting mark at once and clears its timer, so the warning can be checked without
  // polling.
  failing.store();
  expect(warn).toHaveBeenCalledTimes(1);
});

it("masks a vault value that a label quotes from a tool's input", () => {
  const { engine, eventsOf } = testEngine();
  const { chat } = testAgent(engine.store);
  engine.vault.create({ key: 'TOKEN', value: 'geheim-4711' });
  const timer = engine.runTiming('run_1', () => ({ messageId: 'msg_1', chatId: chat.id }));
  timer.event({ type: 'tool', name: 'mcp__norv__artifact_data', input: { name: 'geheim-4711' } });
  expect(eventsOf('message.activity').map(({ label }) => label)).toEqual(['aktualisiert •••']);
});
