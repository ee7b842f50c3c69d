/*
 * Checks how `modelJob` turns each outcome of a helper run into a result, and how `clean` shortens
 * a value. `answering` replaces `helperRun` on a test engine with a spy, so no model runs, while
 * `ask` sends the fixed job through the real `modelJob`.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { testEngine } from '#engine/testing.ts';
import type { RunEnd } from '#runtime/adapter.ts';
import type { HelperRunInput, HelperRunResult } from '#services/harness/order/helper-run.ts';
import { clean, modelJob } from './model-job.ts';

const JOB = { chatId: null, system: '', prompt: 'Frage', schema: {}, maxBudgetUsd: 0.05 };
const USAGE = { tokensIn: 1, tokensOut: 1, usd: 0, model: 'x' };

function done(text: string, structured?: unknown): RunEnd {
  return { type: 'done', text, structured, usage: USAGE, sessionRef: null };
}

function answering(helperRun: (input: HelperRunInput) => Promise<HelperRunResult>) {
  const { engine } = testEngine();
  const run = vi.spyOn(engine.harnessOrder, 'helperRun').mockImplementation(helperRun);
  return { engine, run, ask: () => modelJob(engine, JOB) };
}

// In "} nein {" the first opening brace stands after the last closing one, so the slice is empty
// and nothing parses. A list is valid JSON, but only a record counts as an answer.
it.each<[string, RunEnd | null, object]>([
  ['structured', done('', { a: 1 }), { answer: { a: 1 } }],
  ['wrapped in prose', done('Hier: {"a": {"b": 2}} Fertig.'), { answer: { a: { b: 2 } } }],
  ['empty', done(''), { status: 'failed' }],
  ['no JSON', done('} nein {'), { status: 'failed' }],
  ['a list', done('[1]', [1]), { status: 'failed' }],
  ['an error', { type: 'error', message: 'Absturz' }, { status: 'failed', reason: 'Absturz' }],
  ['nothing', null, { status: 'failed' }],
])('an answer that is %s', async (_, end, expected) => {
  const { ask } = answering(async () => ({ end, runId: null, harness: 'claude', skipped: null }));
  expect(await ask()).toMatchObject(expected);
});

it('starts no run when the monthly cost limit is reached', async () => {
  const { engine, run, ask } = answering(() => Promise.reject(new Error('zu teuer')));
  // Zero already counts as reached. Were the run started all the same, its rejection would give
  // `failed`, not `limit`.
  engine.norvRemaining = () => 0;
  expect((await ask()).status).toBe('limit');
  expect(run).not.toHaveBeenCalled();
});

it('times out after three minutes, and also cancels a run that starts later', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const cancel = vi.fn();
  // This run never settles, so only the timer can end the race.
  const { run, ask } = answering(() => new Promise(() => {}));
  const answer = ask();
  const started = () => run.mock.lastCall?.[0].onRun?.({ runId: null, runtime: {} as never, cancel });
  started();
  await vi.advanceTimersByTimeAsync(179_000);
  expect(cancel).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect((await answer).status).toBe('failed');
  // The limit has passed, so `onRun` cancels at once: one call came from the timer, one from here.
  started();
  expect(cancel).toHaveBeenCalledTimes(2);
});

it('converts any value of an answer to a text of one line', () => {
  // ' a\n b ' becomes 'a b', is cut to 'a ' and loses its trailing space. The emoji takes two
  // UTF-16 units, so a limit of 2 would split it, and it is dropped whole.
  const values = [' a\n b ', 7, null, ['a'], { text: 'a' }, 'x🙂'];
  expect(values.map((value) => clean(value, 2))).toEqual(['a', '7', '', '', '', 'x']);
});
