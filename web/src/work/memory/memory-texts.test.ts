/*
 * Checks the German texts of the memory page by calling the functions with plain objects, without
 * rendering anything. Texts put together from parts are compared in full, while longer sentences
 * are checked only for the words that matter to the case.
 */
import { expect, test } from 'vitest';
import { NO_FILTER } from './memory-filters.tsx';
import { forgetText, hitText, noFactsText, noHitsText, scopeText } from './memory-texts.ts';

test('a search result reads as plain text, without the folders of a task and the note for its agent', () => {
  // If just this sentence is cut out, four newlines remain around the gap, and `hitText` reduces
  // them to two.
  const note =
    'Leg die Ergebnisdateien in deinem Auftrag ab und nenne sie in report_result (files) — Ada braucht sie danach.';
  // The lone asterisk and the underscore in the file name must survive the removal of Markdown.
  // `a.md` has no slash, so `lastIndexOf` gives -1 and the name is kept from index 0.
  const text = `## Angebote\n\n${note}\n\n**Muster GmbH**: [Seite](https://muster.test), Preis * 2\n\nDateien: runs/task_1/plan_2026.pdf, a.md`;
  expect(hitText({ sourceType: 'task', text })).toBe(
    'Angebote\n\nMuster GmbH: Seite, Preis * 2\n\nDateien: plan_2026.pdf, a.md',
  );
  // Only tasks have their file line shortened; in a message the same line keeps its folder.
  expect(hitText({ sourceType: 'message', text: 'Dateien: docs/a.md' })).toBe('Dateien: docs/a.md');
});

test('the question before a fact is deleted says where it remains, and for whom', () => {
  const own = { text: 'Mag Tee', scope: 'norv', userId: 'usr_mia', promoted: '2026-05-01' } as const;
  const isShown = 'bleibt er in deren Verlauf';
  expect(forgetText(own)).not.toContain(isShown);
  // A shared fact that was never promoted isn't in a versioned memory file, so the sentence is
  // left out here too.
  expect(forgetText({ ...own, userId: null, promoted: null })).not.toContain(isShown);
  expect(forgetText({ ...own, userId: null })).toContain(isShown);
  // For an agent's fact the sentence appears even though `userId` names a person.
  expect(forgetText({ ...own, scope: 'agent' })).toContain(isShown);
  expect(forgetText(own)).toContain('im Git-Verlauf des Datenordners bleibt er');
  expect(forgetText(own)).toContain('In Chats und Aufträgen, in denen der Satz steht');
});

test('a fact is labelled with those who read it', () => {
  const names = { agent: 'Ada', project: 'Umzug', round: 'Urlaub' };
  const label = (scope: 'norv' | 'agent' | 'project', userId: string | null) =>
    scopeText({ scope, userId }, names);
  expect(label('norv', null)).toBe('Gemeinsam');
  expect(label('agent', null)).toBe('Gedächtnis von Ada, für alle');
  expect(label('project', null)).toBe('Projekt Umzug');
  expect(label('norv', 'usr_mia')).toBe('nur für dich');
  expect(label('agent', 'usr_mia')).toBe('nur Ada · nur für dich');
  // An owner that isn't a user id is taken for a round.
  expect(label('norv', 'chat_1')).toBe('für die Runde „Urlaub“');
  expect(label('project', 'chat_1')).toBe('Projekt Umzug · für die Runde „Urlaub“');
});

test('an empty list says that everything is missing only if nothing was filtered out', () => {
  const week = { ...NO_FILTER, days: 7, from: '2026-05-01T00:00:00.000Z' };
  expect(noFactsText(NO_FILTER).title).toBe('Noch keine Fakten');
  expect(noFactsText(week).text).toContain('Filter');
  expect(noHitsText(NO_FILTER).text).toMatch(/^Weder in Fakten.* von Live-Seiten nicht die Einträge/);
  // `area` counts as a filter only for searches; `noFactsText` doesn't read it.
  for (const filter of [week, { ...NO_FILTER, area: 'chats' } as const]) {
    expect(noHitsText(filter).text).toContain('Filter');
  }
});
