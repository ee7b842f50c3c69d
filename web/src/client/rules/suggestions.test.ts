/*
 * Checks which suggestions `suggestionChips` offers and in which order, including the default
 * limit of three.
 */
import { expect, test } from 'vitest';
import { anAgent, aTask } from '../../../../test/fakes/records.ts';
import { suggestionChips } from './suggestions.ts';

test('the most urgent suggestions come first', () => {
  const input = {
    agents: [anAgent({ id: 'agt_ceo' })],
    decisions: 3,
    tasks: [],
    projects: [],
    chats: [],
    monthEur: 0,
  };
  const labels = (fields: object, max?: number) =>
    suggestionChips({ ...input, ...fields }, max).map(({ label }) => label);
  const blocked = aTask({ status: 'blocked', title: 'Angebote für die Küche vergleichen' });
  // The title is cut to 22 characters including the ellipsis, and further offers fall away because
  // three chips are already found.
  expect(labels({ tasks: [blocked] })).toEqual([
    'Team aufstellen',
    '3 Entscheidungen klären',
    'Warum hängt „Angebote für die Küch…“?',
  ]);
  const now = Date.parse('2026-03-30T10:00:00.000Z');
  const recent = aTask({ updated: '2026-03-30T09:00:00.000Z' });
  // Both tasks were updated an hour before `now`, so neither counts as stuck and no "Warum hängt"
  // chip appears.
  const forLaptop = { ...recent, status: 'waiting', waitsFor: 'mac' };
  expect(
    labels({ agents: [anAgent()], decisions: 1, tasks: [recent, forLaptop], monthEur: 5, now }, 9),
  ).toEqual([
    'Was wartet auf mich?',
    'Aufgabe für Marta',
    'Welche Rolle fehlt noch?',
    'Kosten prüfen',
    'Was kann ich automatisieren?',
    'Team-Stand',
  ]);
});
