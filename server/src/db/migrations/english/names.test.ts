/*
 * Checks the pure functions that translate names inside stored values, with pairs of old and
 * expected text. Many cases guard against renaming too much: names of other servers, later parts
 * of a key or path, and folders outside the data folder must survive.
 */
import { expect, test } from 'vitest';
import {
  grantKey,
  migratePath,
  migrateTemplatePlaceholders,
  migrateVoiceProviderRef,
  toolName,
} from './names.ts';

// `constructor` must not find an inherited property, and a name without the `mcp__norv__` prefix
// is no match even if it is in the list.
test.each([
  ['mcp__rechner__open_app', 'mcp__computer_use__open_app'],
  ['mcp__norv__schritt', 'mcp__norv__report_step'],
  ['mcp__norv__announce', 'mcp__norv__announce'],
  ['mcp__norv__constructor', 'mcp__norv__constructor'],
  ['mcp__apps__norv__schritt', 'mcp__apps__norv__schritt'],
  ['schritt', 'schritt'],
])('the tool %s is renamed to %s', (old, name) => {
  expect(toolName(old)).toBe(name);
});

// Only a `ziel:` directly after the first `|` is renamed, so `|ziel:a|ziel:b` becomes
// `|target:a|ziel:b`.
test.each([
  ['mcp__rechner__klick', 'mcp__computer_use__klick'],
  ['mcp__norv__zeigen|ziel:a|ziel:b', 'mcp__norv__show|target:a|ziel:b'],
  ['mcp__apps__mail__send|an:x|ziel:b', 'mcp__apps__mail__send|an:x|ziel:b'],
])('the key of the grant %s is renamed to %s', (old, key) => {
  expect(grantKey(old)).toBe(key);
});

test.each([
  ['/d/arbeit/ada/anhaenge/att_1/f.pdf', '/d/work/ada/attachments/att_1/f.pdf'],
  ['/d/arbeit/ada/artefakte/art_1/v1.html', '/d/work/ada/artifacts/art_1/v1.html'],
  ['/d/arbeit/ada/auftraege/tsk_1/f.pdf', '/d/work/ada/tasks/tsk_1/f.pdf'],
  ['/d/arbeit/ada/notiz.md', '/d/work/ada/notiz.md'],
  ['/d/norv/anhaenge/att_1/f.pdf', '/d/norv/attachments/att_1/f.pdf'],
  // An agent's folder may have the same name as the folder of the main chat.
  ['/d/arbeit/norv/anhaenge/att_1/f.pdf', '/d/work/norv/attachments/att_1/f.pdf'],
  ['/d/arbeit/ada/auftraege/t/arbeit/x/anhaenge/f', '/d/work/ada/tasks/t/arbeit/x/anhaenge/f'],
])('the path %s becomes %s', (old, path) => {
  expect(migratePath(old, '/d')).toBe(path);
  // Here the data folder itself lies below folders with old names, which must stay as they are.
  expect(migratePath(`/arbeit/x/anhaenge${old}`, '/arbeit/x/anhaenge/d')).toBe(`/arbeit/x/anhaenge${path}`);
});

// `.norv2` merely begins with the name of the data folder; the slash in the prefix check keeps it
// out.
test.each([
  '/home/a/arbeit/x/.norv/work/ada/attachments/f.pdf',
  '/home/a/arbeit/x/.norv/projects/p/arbeit/y/f.pdf',
  '/home/a/arbeit/x/anhaenge/f.pdf',
  '/home/a/arbeit/x/.norv2/arbeit/ada/f.pdf',
])('the path %s contains no renamed folder and stays unchanged', (path) => {
  expect(migratePath(path, '/home/a/arbeit/x/.norv')).toBe(path);
});

// Only the leading `vorlage:` is replaced, and placeholders match with any inner whitespace but
// are case-sensitive.
test('ids of voice providers and placeholders in their templates are renamed', () => {
  expect(migrateVoiceProviderRef('vorlage:vorlage:a/b')).toBe('template:vorlage:a/b');
  expect(migrateVoiceProviderRef('openai-kompatibel:lokal')).toBe('openai-compatible:lokal');
  expect(migrateTemplatePlaceholders('{{ stimme }} {{sprache}} {{\tmodell}} {{text}} {{Stimme}}')).toBe(
    '{{voice}} {{language}} {{model}} {{text}} {{Stimme}}',
  );
});
