/*
 * Checks the German wording of `workStays` for a round and for a chat that isn't one.
 */
import { expect, test } from 'vitest';
import { aChat } from '../../../../test/fakes/records.ts';
import { workStays } from './what-stays.ts';

test('the question before deleting says who still finds the finished work', () => {
  expect(workStays(aChat())).toContain('für dich und deine Agenten auffindbar');
});

test('the question before deleting a round promises no later way to hide its tasks and files', () => {
  const text = workStays(aChat({ type: 'group' }));
  expect(text).toContain('sehen alle weiter, die jetzt dabei sind, samt den Dateien darin');
  expect(text).toContain('nimm ihn vorher aus der Runde');
  expect(text).toContain('Lade es vorher herunter');
  // Both promises in the other text contain these words, so this also fails if a round gets that
  // text.
  expect(text).not.toContain('bis du');
});
