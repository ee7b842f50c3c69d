/*
 * Checks that differently spelled argument names find their mail role and come back in the role's
 * order of preference, not in input order.
 */
import { expect, test } from 'vitest';
import { mailArguments } from './mail-arguments.ts';

test('the editor of a mail changes the argument that the card shows', () => {
  const names = ['htmlBody', 'to_email', 'betreff', 'recipients', 'body', 'to'];
  expect(mailArguments(names, 'to')).toEqual(['to', 'to_email', 'recipients']);
  expect(mailArguments(names, 'subject')).toEqual(['betreff']);
  expect(mailArguments(names, 'body')).toEqual(['body', 'htmlBody']);
});
