import { expect, test } from 'vitest';
import { aChat } from '../../../../test/fakes/records.ts';
import { workStays } from './what-stays.ts';

test('the question before deleting says who still finds the finished work', () => {
  expect(workStays(aChat({ type: 'group' }))).toContain('für alle in der Runde und ihre Agenten auffindbar');
  expect(workStays(aChat({ type: 'group' }))).toContain('Auch abgebrochene Aufträge sehen alle weiter');
  expect(workStays(aChat())).toContain('für dich und deine Agenten auffindbar');
});
