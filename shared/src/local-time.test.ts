import { expect, it } from 'vitest';
import { fmtUntil } from './local-time.ts';

it('the end of a limit contains the day only if it is not today', () => {
  // Both times are in the local time zone of this machine.
  const now = new Date(2025, 10, 11, 23, 30).getTime();
  expect(fmtUntil(new Date(2025, 10, 11, 23, 59).getTime(), now)).toBe('23:59');
  expect(fmtUntil(new Date(2025, 10, 12, 15, 0).toISOString(), now)).toBe('Mi., 12.11., 15:00');
});
