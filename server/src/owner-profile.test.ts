/*
 * Pins how a display name comes about: the owner's from the JSON stored as `owner:profile`, a
 * member's from the user added to the store.
 */
import { OWNER_ID } from '@norv/shared/people';
import { expect, test } from 'vitest';
import { testStore } from './db/store/testing.ts';
import { userName } from './owner-profile.ts';

// Markup signs, direction controls and surplus blanks vanish, but an emoji keeps its joiner.
// Nothing visible left means no name.
test.each([
  ['{"name":" Ida  <b>\\u202e "}', 'Ida b'],
  ['{"name":"Ida 👩‍👧"}', 'Ida 👩‍👧'],
  ['{"name":"\\u200b"}', null],
  ['{"name":7}', null],
  ['{kaputt', null],
  [null, null],
])('the stored profile %s names the owner %s', (profile, name) => {
  const store = testStore();
  store.writeHeartbeat('owner:profile', profile);
  expect(userName(store, OWNER_ID)).toBe(name);
  // Null stands for the owner, too.
  expect(userName(store, null)).toBe(name);
});

test('a member has a name until they are removed', () => {
  const store = testStore();
  const mia = store.addUser('Mia');
  expect(userName(store, mia)).toBe('Mia');
  store.removeUser(mia);
  expect(userName(store, mia)).toBeNull();
});
