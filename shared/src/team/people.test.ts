/*
 * Checks that the owner is a person but no member, and that missing or empty ids are neither.
 */
import { expect, test } from 'vitest';
import { isUserId, memberOf, OWNER_ID } from './people.ts';

test('the owner counts as no member, and a round as no person', () => {
  expect([null, undefined, '', OWNER_ID, 'usr_1'].map(memberOf)).toEqual([null, null, null, null, 'usr_1']);
  expect([null, '', OWNER_ID, 'usr_1', 'chat_1'].map(isUserId)).toEqual([false, false, true, true, false]);
});
