/*
 * Checks the helpers for bridge errors, time limits and bridge answers, each with values at the
 * edge of what it accepts.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { bridgeErrorText, describeError, toArrayBuffer, withTimeout } from './desktop.ts';

// Runs also after a failed test, so fake timers can't leak into the next one.
afterEach(() => vi.useRealTimers());

// The inner 'Error: ' is optional after the wrapper. Without the wrapper it stays, as the third
// row shows.
test.each([
  [new Error("Error invoking remote method 'norv:migration-run': Error: Abgebrochen."), 'Abgebrochen.'],
  [new Error("Error invoking remote method 'norv:local-reset': Nicht verfügbar"), 'Nicht verfügbar'],
  [new Error('Error: Platte voll'), 'Error: Platte voll'],
  ['nur Text', 'nur Text'],
])('the platform wrapper is removed from %s', (error, text) => {
  expect(bridgeErrorText(error)).toBe(text);
});

// Falsy values never reach `String`, so 0 doesn't become the text '0'.
test.each([[new Error('')], [''], [0], [null], [undefined]])('%s is described as unknown', (error) => {
  expect(describeError(error)).toBe('unbekannter Fehler');
});

test('a promise that takes too long is rejected with its label', async () => {
  vi.useFakeTimers();
  const never = withTimeout(new Promise(() => {}), 600_000, 'Modell holen');
  // The expectation is attached before the time advances. Otherwise the promise would reject while
  // nobody handles it.
  const failed = expect(never).rejects.toThrow('Modell holen: keine Antwort nach 600 s');
  await vi.advanceTimersByTimeAsync(600_000);
  await failed;

  await expect(withTimeout(Promise.resolve('da'), 1000, 'Modell')).resolves.toBe('da');
  // The promise settled first, so its timer must be gone.
  expect(vi.getTimerCount()).toBe(0);
});

test('bytes are read from buffers, views and buffers of other contexts', () => {
  const bytes = Uint8Array.from({ length: 30 }, (_, index) => index);
  // The view starts at byte 10 of a 30-byte buffer. Returning the whole buffer would give the
  // wrong bytes.
  expect([...new Uint8Array(toArrayBuffer(bytes.subarray(10, 20)) ?? [])]).toEqual([
    10, 11, 12, 13, 14, 15, 16, 17, 18, 19,
  ]);
  expect(toArrayBuffer(bytes.buffer)).toBe(bytes.buffer);
  // Not an instance of `ArrayBuffer`, but its tag makes it look like one from another context.
  const foreign = { byteLength: 3, [Symbol.toStringTag]: 'ArrayBuffer' };
  expect(toArrayBuffer(foreign)).toBe(foreign);
  expect(toArrayBuffer('abc')).toBeNull();
});
