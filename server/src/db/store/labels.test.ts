/*
 * Checks the German line that `cardLabel` makes of a stored card, including its behaviour for
 * input it can't use. The cards contain little more than the fields their label reads, and they go
 * through JSON as they would from the database.
 */
import { expect, test } from 'vitest';
import { cardLabel } from './labels.ts';

// Pairs with the same type show where the status or a count changes the wording: version 3 adds
// "(v3)" and version 1 adds nothing, and a hint replaces the text of a finished app request.
test.each([
  [{ type: 'task', taskId: 't' }, 'Auftrag gestartet'],
  [{ type: 'approval', status: 'open', title: 'Mail' }, 'Freigabe nötig: Mail'],
  [{ type: 'approval', status: 'approved', title: 'Mail' }, 'Freigabe: Mail'],
  [{ type: 'setting', status: 'open', title: 'Merken' }, 'Vorschlag: Merken'],
  [{ type: 'setting', status: 'applied', title: 'Merken' }, 'Merken'],
  [{ type: 'artifact', kind: 'html', title: 'Plan', version: 3 }, 'Seite: Plan (v3)'],
  [{ type: 'artifact', kind: 'markdown', title: 'Plan', version: 1 }, 'Dokument: Plan'],
  [{ type: 'team-proposal', proposals: [{ name: 'A' }, { name: 'B' }], departments: [] }, 'Vorschlag: A, B'],
  [{ type: 'team-proposal', proposals: [], departments: [{}, {}] }, 'Vorschlag: 2 Abteilungen'],
  [{ type: 'app-request', status: 'open', service: 'Post' }, 'Möchte Post benutzen'],
  [{ type: 'app-request', status: 'done', service: 'Post' }, 'App-Anfrage: Post'],
  [{ type: 'app-request', status: 'done', service: 'Post', hint: 'Verbunden' }, 'Verbunden'],
  [
    {
      type: 'skill-proposal',
      status: 'applied',
      change: true,
      items: [{ name: 'A', status: 'applied' }, { name: 'B' }],
    },
    'Skills geändert: A',
  ],
  [
    { type: 'skill-proposal', status: 'open', items: [{ name: 'A' }, { name: 'B' }] },
    'Skills vorgeschlagen: A, B',
  ],
  [{ type: 'project-proposal', status: 'created', name: 'Umzug' }, 'Projekt angelegt: Umzug'],
  [{ type: 'round-proposal', status: 'rejected', title: 'Umzug' }, 'Runde: Umzug'],
  [{ type: 'mission', status: 'applied', mission: { goal: 'Umzug' } }, 'Vorhaben: Umzug'],
  [{ type: 'mission-check', status: 'open', title: 'Weiter?', goal: 'Umzug' }, 'Weiter? — Umzug'],
  [{ type: 'call' }, ''],
  // Invalid cards that old releases may have stored.
  [{ type: 'mission', status: 'open' }, ''],
  [{ type: 'constructor' }, ''],
  [null, ''],
])('the card %j has the label "%s"', (card, label) => {
  // The `null` case arrives here as the text "null", which parses, so it fails only when the type
  // is read. A missing text, tested below, returns before any parsing.
  expect(cardLabel(JSON.stringify(card))).toBe(label);
});

test('a card with invalid JSON has no label', () => {
  expect(cardLabel('{kaputt')).toBe('');
  expect(cardLabel(null)).toBe('');
});
