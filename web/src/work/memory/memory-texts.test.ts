import { expect, test } from 'vitest';
import { forgetText, hitText } from './memory-texts.ts';

test('a search result reads as plain text, without the folders of a task and the note for its agent', () => {
  const note =
    'Leg die Ergebnisdateien in deinem Auftrag ab und nenne sie in report_result (files) — Ada braucht sie danach.';
  const text = `## Angebote\n\n${note}\n\n**Muster GmbH**: [Seite](https://muster.test), Preis * 2\n\nDateien: runs/task_1/plan_2026.pdf, a.md`;
  expect(hitText({ sourceType: 'task', text })).toBe(
    'Angebote\n\nMuster GmbH: Seite, Preis * 2\n\nDateien: plan_2026.pdf, a.md',
  );
  expect(hitText({ sourceType: 'message', text: 'Dateien: docs/a.md' })).toBe('Dateien: docs/a.md');
});

test('only a fact that no versioned file held is said to leave no history', () => {
  const own = { text: 'Mag Tee', scope: 'norv', userId: 'usr_mia', promoted: '2026-05-01' } as const;
  expect(forgetText(own)).toContain('bleibt kein Verlauf übrig');
  expect(forgetText({ ...own, userId: null, promoted: null })).toContain('bleibt kein Verlauf übrig');
  expect(forgetText({ ...own, userId: null })).toContain('bleibt er in deren Verlauf');
  expect(forgetText({ ...own, scope: 'agent' })).toContain('bleibt er in deren Verlauf');
});
