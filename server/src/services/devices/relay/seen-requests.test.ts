/*
 * Simulates restarts by creating many SeenRequests instances on one in-memory database, then
 * checks recall and table size.
 */
import { expect, test } from 'vitest';
import { openDb } from '#db/open.ts';
import { SeenRequests } from './seen-requests.ts';

test('the latest requests are known after a restart, and their table stays small', () => {
  const db = openDb(':memory:');
  // Each instance adds only 100 requests, so reaching the clean-up interval of 500 depends on
  // numbering that outlives it.
  for (let start = 0; start < 120; start++) {
    const seen = new SeenRequests(db);
    for (let i = 0; i < 100; i++) expect(seen.add('dev_1', `${start}-${i}`)).toBe(true);
  }
  const restarted = new SeenRequests(db);
  // Request 30-0 was the 3,001st of 12,000, so it is among the 10,000 kept.
  expect([restarted.add('dev_1', '30-0'), restarted.add('dev_2', '30-0')]).toEqual([false, true]);
  expect(db.prepare('SELECT count(*) FROM relay_requests').pluck().get()).toBeLessThanOrEqual(10_500);
  db.close();
});
