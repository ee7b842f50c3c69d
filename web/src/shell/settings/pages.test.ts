/*
 * Checks which settings pages a person gets, depending on `users` in the state and on whether the
 * quick call is available, and which page replaces one that is not among them.
 */
import { expect, test } from 'vitest';
import { shownPage, visiblePages } from './pages.ts';

/**
 * Having `users` at all marks the owner, even with an empty list.
 */
const owner = { users: [] };
const member = {};

test.each([
  ['the owner in the desktop app', owner, true, 16],
  ['a member in the desktop app', member, true, 15],
  ['the owner in a browser', owner, false, 15],
  ['a member in a browser', member, false, 14],
])('%s sees only the available pages', (_, app, quickCall, count) => {
  const pages = visiblePages(app, quickCall);
  expect(pages.length).toBe(count);
  // Compares by identity, which works because the table passes the same `owner` object.
  expect(pages.includes('people')).toBe(app === owner);
  expect(pages.includes('quick-call')).toBe(quickCall);
});

test('a page that the person may not see is replaced by the first one', () => {
  const pages = visiblePages(member, false);
  expect(shownPage('people', pages)).toBe('profile');
  expect(shownPage('quick-call', pages)).toBe('profile');
  expect(shownPage('costs', pages)).toBe('costs');
});
