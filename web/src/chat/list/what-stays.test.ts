import { expect, test } from 'vitest';
import { aChat } from '../../../../test/fakes/records.ts';
import { workStays } from './what-stays.ts';

test('the question before deleting says who still finds the finished work', () => {
  expect(workStays(aChat({ type: 'group' }))).toContain('für alle in der Runde und ihre Agenten auffindbar');
  expect(workStays(aChat({ type: 'group' }))).toContain('Auch abgebrochene Aufträge sehen alle weiter');
  expect(workStays(aChat())).toContain('für dich und deine Agenten auffindbar');
});

test('the question before deleting a round says that files that people have sent are not found any more', () => {
  expect(workStays(aChat({ type: 'group' }))).toContain('Lade es vorher herunter');
  expect(workStays(aChat())).toContain('Geschickte und erstellte Dateien bleiben unter „Dateien“');
});
