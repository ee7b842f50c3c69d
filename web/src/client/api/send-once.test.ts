/*
 * Checks which id `sendOnce` gives to equal requests over time, and that an answer without data is
 * an error. Fake timers stand in for the waiting times.
 */
import { expect, test, vi } from 'vitest';
import { NO_ANSWER } from '../http.ts';
import { sendOnce } from './send-once.ts';

test('a message keeps its id when it is sent again after a lost answer or by a double click', async () => {
  vi.useFakeTimers();
  const ids: string[] = [];
  const send = (text: string, isLost = false) =>
    sendOnce(['prj_1', text], async (id) => {
      ids.push(id);
      if (isLost) throw new Error('Keine Verbindung');
      return { id };
    }).catch(() => {});
  await send('Bericht', true);
  await send('Anderes');
  await send('Bericht');
  await send('Bericht');
  // Ends the double-click time, so the next 'Bericht' gets a new id.
  vi.advanceTimersByTime(500);
  await send('Bericht', true);
  vi.advanceTimersByTime(600_000);
  await send('Bericht');
  expect(ids.slice(2, 4)).toEqual([ids[0], ids[0]]);
  // The four ids are the first 'Bericht', 'Anderes', the one after 500 ms and the one after
  // another 600,000 ms.
  expect(new Set(ids).size).toBe(4);
  vi.useRealTimers();
});

test('a message that a sign-in page has swallowed does not count as sent', async () => {
  await expect(sendOnce(['prj_1', 'Bericht'], async () => ({}))).rejects.toThrow(NO_ANSWER);
});
