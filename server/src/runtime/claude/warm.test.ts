import { afterEach, expect, it, vi } from 'vitest';
import { endOf, eventsOf, talk, testClaude, waitForEvent } from '../testing.ts';

afterEach(() => {
  vi.useRealTimers();
});

it('answers several messages in one process, which survives a cancelled answer', async () => {
  const { adapter, input, starts, secrets } = testClaude();
  const tools = { builtin: [], norvMcpUrl: 'http://127.0.0.1:4317/mcp/GEHEIM' };
  const session = adapter.warm(input('', { tools }))!;
  expect(session).toMatchObject({ open: true, fresh: true, toolUseIds: true });

  const first = await talk(session, 'eins');
  expect(first[0]).toMatchObject({ type: 'session' });

  const stopped = session.turn('zwei\n#say Moment.\n#wait 60000');
  await waitForEvent(stopped, 'text');
  expect(await talk(session, 'drei')).toEqual([{ type: 'error', message: 'Es läuft schon ein Turn' }]);
  stopped.cancel();
  // The second cancel must do nothing: the turn is already marked as aborted, so no second
  // interrupt is written.
  stopped.cancel();
  expect(endOf(await eventsOf(stopped))).toMatchObject({
    aborted: true,
    usage: { usd: 0.0012, usdCumulative: true },
    sessionRef: endOf(first).sessionRef,
  });

  // The answer names "zwei" as the message before, so the cancelled turn stayed in the session and
  // the refused "drei" never reached it.
  const last = await talk(session, 'vier');
  expect(endOf(last)).toMatchObject({ type: 'done', text: 'Du schreibst „vier“, davor „zwei“.' });
  expect(last.some(({ type }) => type === 'session')).toBe(false);

  await session.close();
  await session.close();
  expect(await talk(session, 'fünf')).toEqual([{ type: 'error', message: 'Die Sitzung ist beendet' }]);
  expect(starts()).toHaveLength(1);
  expect(starts()[0]!.args.slice(0, 5)).toEqual([
    ...['-p', '--input-format', 'stream-json'],
    ...['--output-format', 'stream-json'],
  ]);
  expect(JSON.stringify(starts()[0]!.args)).not.toContain('GEHEIM');
  expect(secrets()).toEqual([]);

  const { sessionRef } = endOf(last);
  const next = adapter.warm(input('', { sessionRef }))!;
  expect(next.fresh).toBe(false);
  expect(endOf(await talk(next, 'sechs'))).toMatchObject({ text: 'Du schreibst „sechs“, davor „vier“.' });
  await next.close();
});

const INIT = 'read -r line; echo \'{"type":"system","subtype":"init"}\'';

// An ignored signal stays ignored across `exec`, so `sleep` inherits the trap. No result line ever
// comes, and the turn can end only through the `close` event of the process.
it('kills a process that ignores the interrupt, so that the next one can resume the session', async () => {
  const { adapter, input } = testClaude({ script: ['trap "" INT', INIT, 'exec sleep 60'] });
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const session = adapter.warm(input(''))!;
  const turn = session.turn('Hallo');
  // By now the script has set its trap and read the message; an earlier cancel could hit a shell
  // that still reacts to the signal.
  await waitForEvent(turn, 'ready');
  turn.cancel();
  vi.advanceTimersByTime(3000);
  vi.advanceTimersByTime(3000);
  expect(endOf(await eventsOf(turn))).toMatchObject({ aborted: true });
  expect(session.open).toBe(false);
  await session.close();
});

it('closes a process that hangs', async () => {
  const { adapter, input } = testClaude({ script: [INIT, 'exec sleep 60'] });
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const session = adapter.warm(input(''))!;
  // The turn isn't cancelled, so `close` ends the input at once and starts the exit timer. `sleep`
  // doesn't notice the closed input, which leaves the kill by that timer.
  await waitForEvent(session.turn('Hallo'), 'ready');
  const closed = session.close();
  vi.advanceTimersByTime(2000);
  await closed;
});

it('ends the turn with the last error output of a process that ends unexpectedly', async () => {
  const { adapter, input } = testClaude();
  const session = adapter.warm(input(''))!;
  const end = endOf(await talk(session, '#fail crash'));
  expect(end).toEqual({ type: 'error', message: 'CLI beendet (Code 139). Segmentation fault' });
  expect(session.open).toBe(false);
  await session.close();
});

it('survives writing to a process that no longer reads', async () => {
  const { adapter, input } = testClaude({ script: ['exec 0<&-', 'exec sleep 60'] });
  const session = adapter.warm(input(''))!;
  // A message this long doesn't fit into a usual pipe buffer, so the write fails even if it starts
  // before the script has closed its input.
  const end = endOf(await talk(session, 'x'.repeat(1_000_000)));
  expect(end).toMatchObject({ message: expect.stringContaining('CLI nicht mehr erreichbar: ') });
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const closed = session.close();
  vi.advanceTimersByTime(2000);
  await closed;
});

it('keeps the input open until a cancelled turn has reported its costs', async () => {
  // This process prints its result with a delay, and only if its input is still open then.
  const result = JSON.stringify({ type: 'result', total_cost_usd: 2 });
  // `timeout` returns 124 only if `cat` was still waiting after 0.3 seconds, which means that the
  // input was open. At an early end of input `cat` returns 0 and no result is printed. The last
  // `cat` keeps the process alive until the session ends the input.
  const script = [
    'read -r turn; read -r interrupt',
    `timeout 0.3 cat; [ $? = 124 ] && echo '${result}'`,
    'cat',
  ];
  const { adapter, input } = testClaude({ script });
  const session = adapter.warm(input(''))!;
  // These timers are never advanced, so no deadline can kill the process and hide a missing
  // result.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const stopped = session.turn('Hallo');
  stopped.cancel();
  await session.close();
  expect(endOf(await eventsOf(stopped))).toMatchObject({ aborted: true, usage: { usd: 2 } });
});
