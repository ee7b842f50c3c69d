/*
 * Checks how `renderPdf` turns the output and the end of a renderer process into a `PdfResult`,
 * without running Python. `rendering` hands it a fake process made of three streams and an
 * emitter. The tests then play the part of that process: they end its streams and emit `close` or
 * `error`, or let the stop signal or the clock act. The fake `cancel` ends nothing, so a result
 * after a cancel comes from `renderPdf` itself.
 */
import { EventEmitter, once } from 'node:events';
import { PassThrough } from 'node:stream';
import { afterEach, expect, it, vi } from 'vitest';
import type { Execution } from '#runtime/adapter.ts';
import { renderPdf } from './index.ts';

const MAX = 25 * 1024 * 1024;

afterEach(() => vi.useRealTimers());

/** Starts a rendering with a fake process that the test controls. */
function rendering(signal?: AbortSignal) {
  const streams = { stdin: new PassThrough(), stdout: new PassThrough(), stderr: new PassThrough() };
  const renderer = Object.assign(new EventEmitter(), streams, { exitCode: null, cancel: vi.fn() });
  const start = vi.fn(() => renderer);
  // `renderPdf` runs synchronously up to its first `await`, so its listeners are attached before
  // this function returns and the test can emit events at once.
  const result = renderPdf({ location: 'container', start }, '<p>', '/work', ['/work'], signal);
  const end = async (code: number | null, stderr = '', stdout = Buffer.alloc(0)) => {
    // Streams deliver their data later. Both must have ended before `close`, which builds the
    // result from what has arrived so far.
    await Promise.all([once(renderer.stderr.end(stderr), 'end'), once(renderer.stdout.end(stdout), 'end')]);
    renderer.emit('close', code, code === null ? 'SIGKILL' : null);
    return result;
  };
  return { renderer, start, result, end };
}

// The last line that begins with an exception name wins; "Errors follow" does not match because of
// the word boundary. Long lines are cut to 300 characters: 12 for `ValueError: ` plus 288. In the
// fourth case, 20,000 characters push the exception out of the window that is kept, so only the
// exit code remains. A missing module counts even with exit code 0.
it.each([
  [
    1,
    'Ignored `geheim`\nKeyError: a\n  File "x"\n  pydyf.PdfException: b\nErrors follow',
    'pydyf.PdfException: b',
  ],
  [1, `ValueError: ${'x'.repeat(400)}`, `ValueError: ${'x'.repeat(288)}`],
  [2, 'Ignored `geheim`', 'Exit 2'],
  [2, `ValueError: früh\n${'x'.repeat(20_000)}`, 'Exit 2'],
  [null, '', 'beendet durch SIGKILL'],
  [
    0,
    "ModuleNotFoundError: No module named 'weasyprint'",
    expect.stringContaining('fehlt noch das PDF-Werkzeug'),
  ],
])('reports failure %# without quoting the document', async (code, stderr, error) => {
  expect(await rendering().end(code, stderr)).toEqual({ ok: false, error });
});

// A warning is cut to 200 characters, 15 for the prefix plus 185. Repeats do not count towards the
// five, so only `e` is dropped.
it('reports the first five distinct resources that failed to load', async () => {
  const lines = ['a', 'a', 'x'.repeat(300), 'a', 'b', 'c', 'd', 'e'].map((name) => `Failed to load ${name}`);
  const result = await rendering().end(0, ['Ignored `geheim`', ...lines].join('\n'), Buffer.from('%PDF'));
  const warnings = ['a', 'x'.repeat(185), 'b', 'c', 'd'].map((name) => `Failed to load ${name}`);
  expect(result).toEqual({ ok: true, pdf: Buffer.from('%PDF'), warnings });
});

it('accepts exactly 25 MiB, and cancels when there is one byte more', async () => {
  expect((await rendering().end(0, '', Buffer.alloc(MAX))).ok).toBe(true);
  const { renderer, end } = rendering();
  const error = expect.stringContaining('zu groß');
  expect(await end(0, '', Buffer.alloc(MAX + 1))).toEqual({ ok: false, error });
  expect(renderer.cancel).toHaveBeenCalledOnce();
});

// The fake clock must be installed before `rendering` sets its timeout. The stopped run must clear
// its own, or the two minutes would cancel it again.
it('cancels only once, after the stop signal or after two minutes', async () => {
  vi.useFakeTimers();
  const stop = new AbortController();
  const [stopped, slow] = [rendering(stop.signal), rendering()];
  stop.abort();
  vi.advanceTimersByTime(120_000);
  expect(await stopped.result).toEqual({ ok: false, error: 'Lauf wurde gestoppt.' });
  expect(await slow.result).toEqual({ ok: false, error: 'keine Antwort nach 120 s' });
  for (const { renderer } of [stopped, slow]) expect(renderer.cancel).toHaveBeenCalledOnce();

  // With a signal that is already aborted, no process may start.
  const late = rendering(stop.signal);
  expect(await late.result).toEqual({ ok: false, error: 'Lauf wurde gestoppt.' });
  expect(late.start).not.toHaveBeenCalled();
});

// A write error on stdin must not decide the result, so the later `error` event does. A `start`
// that throws takes another path, the `catch` in `renderPdf`.
it('reports a process that cannot start', async () => {
  const { renderer, result } = rendering();
  renderer.stdin.emit('error', new Error('EPIPE'));
  renderer.emit('error', new Error('kein Docker'));
  expect(await result).toEqual({ ok: false, error: 'kein Docker' });

  const start: Execution['start'] = () => {
    throw new Error('kein Ordner');
  };
  const refused = await renderPdf({ location: 'container', start }, '<p>', '/work', []);
  expect(refused).toEqual({ ok: false, error: 'kein Ordner' });
});
