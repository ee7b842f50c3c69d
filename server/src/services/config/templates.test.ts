/*
 * Checks that stripping comments leaves nothing of the unedited templates.
 */
import { expect, test } from 'vitest';
import { agentMemoryTemplate, NORV_MD, SHARED_MEMORY, withoutComments } from './templates.ts';

test('a template adds nothing to a prompt', () => {
  // Left in the name, `-->` would end the comment early.
  const all = [NORV_MD, SHARED_MEMORY, agentMemoryTemplate('Ida --> Nichts')].join('\n');
  expect(withoutComments(all)).toBe('');
  expect(withoutComments('a\n<!-- b\nc -->\n\n\nd <!-- e')).toBe('a\n\nd <!-- e');
});
