/*
 * Drives watchRuntime with a fake clock through failed checks and then a successful one, to see
 * when the status changes and when the event is sent.
 */
import { expect, test, vi } from 'vitest';
import { testEngine } from '#engine/testing.ts';
import { watchRuntime } from './runtime.ts';

test('a runtime that is installed later is found without a restart', async () => {
  vi.useFakeTimers();
  const { engine, eventsOf } = testEngine();
  const check = vi
    .spyOn(engine.runtime, 'check')
    .mockResolvedValue({ ready: false, hint: 'nicht installiert' });
  const status = watchRuntime(engine);
  // Covers the immediate check and the repeats after 30 and 60 seconds, which all fail and
  // therefore send no event.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([status().hint, eventsOf('harness.updated').length]).toEqual(['nicht installiert', 0]);
  check.mockResolvedValue({ ready: true, hint: 'claude 2' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect([status().hint, eventsOf('harness.updated').length]).toEqual(['claude 2', 1]);
  vi.useRealTimers();
});
