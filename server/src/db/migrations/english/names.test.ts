import { expect, test } from 'vitest';
import {
  grantKey,
  migratePath,
  migrateTemplatePlaceholders,
  migrateVoiceProviderRef,
  toolName,
} from './names.ts';

test.each([
  ['mcp__rechner__open_app', 'mcp__computer_use__open_app'],
  ['mcp__norv__schritt', 'mcp__norv__report_step'],
  ['mcp__norv__announce', 'mcp__norv__announce'],
  ['mcp__norv__constructor', 'mcp__norv__constructor'],
  ['mcp__apps__norv__schritt', 'mcp__apps__norv__schritt'],
  ['schritt', 'schritt'],
])('the tool %s is called %s', (old, name) => {
  expect(toolName(old)).toBe(name);
});

test.each([
  ['mcp__rechner__klick', 'mcp__computer_use__klick'],
  ['mcp__norv__zeigen|ziel:a|ziel:b', 'mcp__norv__show|target:a|ziel:b'],
  ['mcp__apps__mail__send|an:x|ziel:b', 'mcp__apps__mail__send|an:x|ziel:b'],
])('the permission %s is remembered as %s', (old, key) => {
  expect(grantKey(old)).toBe(key);
});

test.each([
  ['/d/arbeit/ada/anhaenge/att_1/f.pdf', '/d/work/ada/attachments/att_1/f.pdf'],
  ['/d/arbeit/ada/artefakte/art_1/v1.html', '/d/work/ada/artifacts/art_1/v1.html'],
  ['/d/arbeit/ada/auftraege/tsk_1/f.pdf', '/d/work/ada/tasks/tsk_1/f.pdf'],
  ['/d/arbeit/ada/notiz.md', '/d/work/ada/notiz.md'],
  ['/d/norv/anhaenge/att_1/f.pdf', '/d/norv/attachments/att_1/f.pdf'],
  // An agent may be called like the folder of the main chat.
  ['/d/arbeit/norv/anhaenge/att_1/f.pdf', '/d/work/norv/attachments/att_1/f.pdf'],
  // The person's own folders above the data folder keep their names.
  ['/home/a/arbeit/x/.norv/norv/anhaenge/f.pdf', '/home/a/arbeit/x/.norv/norv/attachments/f.pdf'],
  ['/arbeit/x/auftraege/.norv/norv/anhaenge/f.pdf', '/arbeit/x/auftraege/.norv/norv/attachments/f.pdf'],
  ['/arbeit/x/anhaenge/.norv/arbeit/ada/artefakte/1', '/arbeit/x/anhaenge/.norv/work/ada/artifacts/1'],
  ['/home/a/arbeit/.norv/arbeit/ada/notiz.md', '/home/a/arbeit/.norv/work/ada/notiz.md'],
  ['/d/work/ada/attachments/arbeit.pdf', '/d/work/ada/attachments/arbeit.pdf'],
])('the file %s is found at %s', (old, path) => {
  expect(migratePath(old)).toBe(path);
});

test('providers of voices and their templates', () => {
  expect(migrateVoiceProviderRef('vorlage:vorlage:a/b')).toBe('template:vorlage:a/b');
  expect(migrateVoiceProviderRef('openai-kompatibel:lokal')).toBe('openai-compatible:lokal');
  expect(migrateTemplatePlaceholders('{{ stimme }} {{sprache}} {{\tmodell}} {{text}} {{Stimme}}')).toBe(
    '{{voice}} {{language}} {{model}} {{text}} {{Stimme}}',
  );
});
