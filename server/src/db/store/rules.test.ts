/*
 * Runs a store's rule and grant methods against a clock that moves only when a test advances it.
 * Each test writes the same key twice with time passing in between and then reads the rows back,
 * so the replacement and its new `created` show up as exact values.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testStore } from './testing.ts';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
});

afterEach(() => vi.useRealTimers());

test('a new rule replaces the one for the same agent, effect and target', () => {
  const store = testStore();
  const values = { userId: OWNER_ID, agentId: null, effect: null, target: 'b.de', note: '' };
  const first = store.saveApprovalRule({ ...values, action: 'trust' });
  vi.advanceTimersByTime(1000);
  // A different effect or person is a different conflict key, so these two rules get rows of their
  // own.
  const narrower = store.saveApprovalRule({ ...values, effect: 'communicate', action: 'ask' });
  const miras = store.saveApprovalRule({ ...values, userId: 'usr_mira', action: 'ask' });
  vi.advanceTimersByTime(1000);
  const changed = store.saveApprovalRule({ ...values, action: 'ask', note: 'Doch nicht' });

  // The upsert leaves the id alone, so the replaced rule keeps the one from `first`.
  expect(changed).toEqual({
    ...first,
    action: 'ask',
    note: 'Doch nicht',
    created: '2026-03-15T12:00:02.000Z',
  });
  expect(store.approvalRulesOf(OWNER_ID)).toEqual([changed, narrower]);
  expect([store.deleteApprovalRule(miras.id), store.deleteApprovalRule(miras.id)]).toEqual([true, false]);
  expect(store.approvalRule(miras.id)).toBeNull();
});

test('giving a grant again replaces the first one', () => {
  const store = testStore();
  store.addGrant('agt_1', 'send', 'Senden');
  store.addGrant('agt_1', 'read', 'Lesen');
  vi.advanceTimersByTime(1000);
  // The label is cut to 200 characters, and the renewed `created` moves this grant behind `read`.
  store.addGrant('agt_1', 'send', 'ü'.repeat(250));
  expect(store.grants('agt_1')).toEqual([
    { key: 'read', label: 'Lesen', created: '2026-03-15T12:00:00.000Z' },
    { key: 'send', label: 'ü'.repeat(200), created: '2026-03-15T12:00:01.000Z' },
  ]);
  expect([store.hasGrant('agt_1', 'send'), store.hasGrant('agt_2', 'send')]).toEqual([true, false]);
  expect([store.removeGrant('agt_1', 'send'), store.removeGrant('agt_1', 'send')]).toEqual([true, false]);
});
