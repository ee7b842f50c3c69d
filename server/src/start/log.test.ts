/*
 * Checks that logged arguments are joined into one string before they are masked, so that a value
 * is also replaced inside an object or an error.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { maskLog } from './log.ts';

test('vault values are masked in all logged values', () => {
  const { log, warn, error } = console;
  onTestFinished(() => void Object.assign(console, { log, warn, error }));
  const written = vi.fn();
  // The mocks must be in place before maskLog runs, because it binds the console methods that it
  // finds then.
  Object.assign(console, { log: written, warn: written, error: written });
  maskLog((text) => {
    if (text.includes('Datenbank')) throw new Error('geschlossen');
    return text.replaceAll('geheim', '•••');
  });

  console.log('100% geheim');
  console.warn('Lauf von %s', 'Ada', { token: 'geheim' });
  console.error('Fehler', new Error('abgelehnt: geheim'));
  console.error('Datenbank');
  const lines = written.mock.calls.map(([line]) => line);
  expect(lines).toEqual([
    '100% •••',
    "Lauf von Ada { token: '•••' }",
    expect.stringContaining('Fehler Error: abgelehnt: •••'),
    'Datenbank',
  ]);
});
