/*
 * Checks how a grant's key is built, split again and matched by member: one key goes through
 * `grantKeyFor` and back through `grantOf`, and SQLite itself evaluates the pattern.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { grantKeyFor, grantOf, memberGrantsLike } from './grant-keys.ts';

const MEMBER = 'usr_0011223344556677';

test("only grants for a person's own computer and apps contain the person in their key", () => {
  const clicks = 'mcp__computer_use__click|app:mail';
  expect(grantKeyFor(OWNER_ID, clicks)).toBe(clicks);
  expect(grantKeyFor(MEMBER, 'WebFetch')).toBe('WebFetch');
  const stored = grantKeyFor(MEMBER, clicks);
  expect(stored).toBe(`@${MEMBER}|${clicks}`);
  expect(grantOf(stored)).toEqual({ person: MEMBER, key: clicks });
  expect(grantOf(clicks)).toEqual({ person: null, key: clicks });
});

test("the pattern for one member's grants matches no other member's", () => {
  const like = new Database(':memory:').prepare("SELECT ? LIKE ? ESCAPE '\\'").pluck();
  const pattern = memberGrantsLike(MEMBER);
  expect(like.get(`@${MEMBER}|mcp__apps__mail__send`, pattern)).toBe(1);
  // Unescaped, the `_` of the id would match any single character, so the key of
  // `usrx0011223344556677` would match as well and give 1.
  expect(like.get(`@${MEMBER.replace('_', 'x')}|mcp__apps__mail__send`, pattern)).toBe(0);
});
