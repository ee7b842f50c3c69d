/*
 * Runs warm Codex sessions against test processes and checks the events that each turn yields.
 * Without arguments `testCodex` gives a process that is steered by `#` lines in the prompt; with
 * arguments it runs the given shell lines, which answer the requests in a fixed order. The tests
 * cover the life of a session: several turns, cancelling, resuming, a lost thread, refusals and
 * failures. Scripted answers carry the request ids 1, 2 and 3 for initializing, starting the
 * thread and starting the first turn, so a further request before them would break the scripts.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { startMcpEndpoint } from '../../../../test/fakes/services/mcp-endpoint.ts';
import type { RunEvent } from '../adapter.ts';
import { endOf, eventsOf, talk, testCodex, waitForEvent } from '../testing.ts';

// Two tests replace `setTimeout`. Without this reset, timers in the tests after them would stand
// still.
afterEach(() => {
  vi.useRealTimers();
});

it('answers several messages in one process, which survives a cancelled answer', async () => {
  const { adapter, input, starts } = testCodex();
  const norv = await startMcpEndpoint({ create_task: () => 'ok' });
  const session = adapter.warm(input('', { tools: { builtin: [], norvMcpUrl: norv.url } }))!;
  expect(session).toMatchObject({ open: true, fresh: true });
  // The two `#say` lines are separate messages with a tool call between them, so the second one's
  // text arrives with a blank line in front.
  const first = await talk(
    session,
    'eins\n#tokens 1000 40\n#say Gut so.\n#tool mcp__norv__create_task {}\n#say Da.',
  );
  await norv.close();
  expect(norv.calls).toHaveLength(1);
  expect(first.slice(0, -1)).toEqual([
    { type: 'session', sessionRef: expect.stringMatching(/^codex:/) },
    { type: 'ready' },
    { type: 'thinking', turnStart: true },
    { type: 'text', delta: 'Gut ' },
    { type: 'text', delta: 'so.' },
    { type: 'tool', name: 'mcp__norv__create_task', input: {} },
    { type: 'text', delta: '\n\nDa.' },
  ]);
  expect(endOf(first)).toMatchObject({ text: 'Gut so.\n\nDa.', usage: { tokensIn: 1000, tokensOut: 40 } });

  // The long wait keeps this turn running until it is cancelled. Waiting for its text first makes
  // sure that the cancellation hits an answer in progress.
  const stopped = session.turn('zwei\n#say Moment.\n#wait 60000');
  await waitForEvent(stopped, 'text');
  // A second turn is refused while one is running, and the running one goes on undisturbed.
  expect(await talk(session, 'drei')).toEqual([{ type: 'error', message: 'Es läuft schon ein Turn' }]);
  stopped.cancel();
  // Cancelling again must neither fail nor add a second end.
  stopped.cancel();
  expect(endOf(await eventsOf(stopped))).toEqual({ type: 'error', message: 'abgebrochen', aborted: true });

  const last = await talk(session, 'vier\n#tokens 600 20');
  // The process already has its thread, so a later turn begins without the `session` and `ready`
  // events.
  expect(last[0]).toEqual({ type: 'thinking', turnStart: true });
  // The usage includes the tokens of the cancelled answer.
  expect(endOf(last)).toMatchObject({
    text: 'Du schreibst „vier“, davor „zwei“.',
    usage: { tokensIn: 700, tokensOut: 40 },
  });
  await session.close();
  expect(await talk(session, 'fünf')).toEqual([{ type: 'error', message: 'Die Sitzung ist beendet' }]);
  // All turns so far shared a single process, including the one after the cancellation.
  expect(starts()).toHaveLength(1);

  const { sessionRef } = endOf(last);
  // A new process resumes the same thread. The answer names „vier“ as the message before, not
  // „Bisher“, so the given context is not sent when resuming succeeds. The 100 tokens show that
  // the thread's earlier turns are not charged again.
  const next = adapter.warm(input('', { sessionRef, contextWithoutSession: 'Bisher' }))!;
  expect(next.fresh).toBe(false);
  const resumed = await talk(next, 'sechs');
  expect(resumed[0]).toEqual({ type: 'session', sessionRef });
  expect(endOf(resumed)).toMatchObject({
    text: 'Du schreibst „sechs“, davor „vier“.',
    usage: { tokensIn: 100 },
  });
  await next.close();
});

// The thread `weg` cannot be resumed, so a new one replaces it. The cancelled first turn must not
// use up the context: it has to go along with „drei“, and only once, as the answer to „vier“
// shows.
it('sends the conversation so far with the first prompt that reaches the replacement of a lost thread', async () => {
  const { adapter, input } = testCodex();
  const session = adapter.warm(
    input('', { sessionRef: 'codex:weg', contextWithoutSession: 'Bisher: eins' }),
  )!;
  expect(session.fresh).toBe(false);
  const stopped = session.turn('zwei');
  stopped.cancel();
  expect(endOf(await eventsOf(stopped))).toMatchObject({ aborted: true });
  expect(endOf(await talk(session, 'drei'))).toMatchObject({
    text: 'Du schreibst „drei“, davor „Bisher: eins“.',
  });
  expect(endOf(await talk(session, 'vier'))).toMatchObject({ text: 'Du schreibst „vier“, davor „drei“.' });
  await session.close();
});

// The quota case expects the kind from the error code, `usageLimitExceeded`, not the one that
// `codexLimitFromText` would derive from the message. The login case gets its advice because its
// text contains 401.
it.each<[string, Partial<RunEvent>]>([
  [
    'quota',
    {
      message: "You've hit your usage limit. Try again at 3:14 PM.",
      limit: { resetAt: null, kind: 'usageLimitExceeded' },
    },
  ],
  [
    'login',
    { message: 'Codex ist nicht angemeldet: 401 Unauthorized — im Profil unter KI-Programm anmelden.' },
  ],
  ['crash', { message: 'Codex beendet (Code 139). Segmentation fault' }],
])('ends a turn that fails with: %s', async (kind, end) => {
  const { adapter, input } = testCodex();
  const session = adapter.warm(input(''))!;
  expect(endOf(await talk(session, `#fail ${kind}`))).toEqual({ type: 'error', ...end });
  await session.close();
});

it('gives up its thread after a broken image', async () => {
  const { adapter, input } = testCodex();
  const session = adapter.warm(input(''))!;
  const [first] = await talk(session, 'eins');
  // The slice drops the event for the start of the turn. The `ended:` reference comes before the
  // error and marks the thread as one that must not be resumed, since the refused image would stay
  // in it.
  expect((await talk(session, 'zwei\n#fail image')).slice(1)).toEqual([
    { type: 'session', sessionRef: `ended:${first?.type === 'session' && first.sessionRef}` },
    { type: 'error', message: expect.stringMatching(/^Invalid image/), fault: 'image', isRefused: true },
  ]);
  expect(session.open).toBe(false);
  await session.close();
});

/**
 * Waits for one line of input before it answers, which keeps the script in step with the requests.
 * The JSON stands in single quotes for the shell, so its texts must not contain an apostrophe.
 */
const reply = (id: number, result: object) => `read -r line; echo '${JSON.stringify({ id, result })}'`;
/**
 * Prints a notification at once, without reading a line first. The lone `read` in `STARTED` takes
 * the `initialized` notification, which gets no answer.
 */
const note = (method: string, params: object) => `echo '${JSON.stringify({ method, params })}'`;
/** The lines up to the start of the turn `t2`, which the third request asks for. */
const STARTED = [
  reply(1, {}),
  'read -r line',
  reply(2, { thread: { id: 't1' } }),
  reply(3, { turn: { id: 't2' } }),
];

// An ignored signal stays ignored across `exec`, so `sleep` does not react to the interrupt
// either.
it('kills a process that ignores the interrupt', async () => {
  const { adapter, input } = testCodex([
    'trap "" INT',
    ...STARTED,
    note('turn/started', {}),
    'exec sleep 60',
  ]);
  // Only `setTimeout` is replaced, so the input and output of the real process go on while the
  // test moves the clock.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const session = adapter.warm(input(''))!;
  const turn = session.turn('Hallo');
  await waitForEvent(turn, 'thinking');
  turn.cancel();
  vi.advanceTimersByTime(3000);
  vi.advanceTimersByTime(3000);
  // A killed process still ends the turn as cancelled, not as a crash.
  expect(endOf(await eventsOf(turn))).toEqual({ type: 'error', message: 'abgebrochen', aborted: true });
  expect(session.open).toBe(false);
  await session.close();
});

// The running turn is `t2`, so „fremd“ from `t1` is dropped, while „zwei“ without a turn id
// counts. The warning with `willRetry` must not leave a limit behind. In the second turn
// `turn/completed` brings no error of its own, so message and limit come from the `error`
// notification before it, this time with the code as an object key.
it('ignores the events of other turns, and continues after a warning', async () => {
  const message = (text: string, turnId?: string) =>
    note('item/completed', { turnId, item: { type: 'agentMessage', text } });
  const { adapter, input } = testCodex([
    ...STARTED,
    ...[message('fremd', 't1'), message('eins', 't2'), message('zwei')],
    note('item/completed', { item: { type: 'fileChange', changes: [{ path: 'a' }, {}, { path: 'b' }] } }),
    note('error', { willRetry: true, error: { message: 'Moment', codexErrorInfo: 'usageLimitExceeded' } }),
    note('turn/completed', { turn: { id: 't2', status: 'completed' } }),
    reply(4, { turn: { id: 't3' } }),
    note('error', { error: { message: 'Schluss', codexErrorInfo: { usageLimitExceeded: {} } } }),
    note('turn/completed', { turn: { id: 't3', status: 'failed' } }),
  ]);
  const session = adapter.warm(input(''))!;
  const events = await talk(session, 'Hallo');
  // The change without a path is left out of the list.
  expect(events).toContainEqual({ type: 'tool', name: 'Edit', input: { file_path: 'a', files: ['a', 'b'] } });
  expect(endOf(events)).toEqual({
    type: 'done',
    text: 'eins\n\nzwei',
    usage: { tokensIn: 0, tokensOut: 0, usd: 0, model: 'sonnet', estimated: true },
    sessionRef: 'codex:t1',
  });
  expect(endOf(await talk(session, 'Und?'))).toEqual({
    type: 'error',
    message: 'Schluss',
    limit: { resetAt: null, kind: 'usageLimitExceeded' },
  });
  await session.close();
});

it('reports in the first turn why there is no thread, and closes after a refused login', async () => {
  const refusal = { id: 1, error: { message: 'Not logged in' } };
  // `sleep` keeps the process alive, so the session is closed because of the refusal and not
  // because the process has ended.
  const { adapter, input } = testCodex([`read -r line; echo '${JSON.stringify(refusal)}'`, 'exec sleep 60']);
  const session = adapter.warm(input(''))!;
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const message = 'Codex ist nicht angemeldet: Not logged in — im Profil unter KI-Programm anmelden.';
  expect(await talk(session, 'Hallo')).toEqual([{ type: 'error', message }]);
  expect(session.open).toBe(false);
  // Awaited only after the clock has moved, because a replaced timer does not run by itself.
  const closed = session.close();
  vi.advanceTimersByTime(2000);
  await closed;
});

// Both ends are errors, yet the tokens were spent and must be booked. The missing cached count is
// taken as 0, so all 700 are input. `cat` keeps the process running until its input closes.
it.each(['interrupted', 'failed'])('reports the tokens of a turn that ends as %s', async (status) => {
  const print = (line: object) => `echo '${JSON.stringify(line)}'`;
  const tokenUsage = { total: { inputTokens: 700, outputTokens: 30 } };
  const { adapter, input } = testCodex([
    `read -r line; ${print({ id: 1, result: {} })}`,
    `read -r line; read -r line; ${print({ id: 2, result: { thread: { id: 't1' } } })}`,
    `read -r line; ${print({ id: 3, result: { turn: { id: 'u1' } } })}`,
    print({ method: 'thread/tokenUsage/updated', params: { tokenUsage } }),
    print({ method: 'turn/completed', params: { turn: { status } } }),
    'cat',
  ]);
  const session = adapter.warm(input(''))!;
  expect(endOf(await talk(session, 'Hallo'))).toMatchObject({
    type: 'error',
    usage: { tokensIn: 700, tokensOut: 30 },
  });
  await session.close();
});
