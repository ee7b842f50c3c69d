/*
 * Checks edits of a memory file's facts, and the parsing of git diffs into typed lines. Edits are
 * compared as whole strings, so a change to any other line fails.
 */
import { expect, test } from 'vitest';
import { addFact, cleanFact, factsOf, removeLine } from '../../../client/rules/facts.ts';
import { gitDiffLines } from './git-diff.ts';

/**
 * Holds two equal facts, an indented one with a star, and `-kein Fakt`, which doesn't count
 * because whitespace must follow the marker.
 */
const memory = '# Gedächtnis\n<!-- Hinweis -->\n- Mag Tee\n * Mag Ruhe\n- Mag Tee\n-kein Fakt\nProsa\n';

test('facts are edited without touching other lines', () => {
  expect(factsOf(memory).map(({ text }) => text)).toEqual(['Mag Tee', 'Mag Ruhe', 'Mag Tee']);
  // With a string pattern, `replace` also drops just the first match, so the second `Mag Tee` has
  // to stay.
  expect(removeLine(memory, '- Mag Tee')).toBe(memory.replace('- Mag Tee\n', ''));
  expect(removeLine(memory, '- Schon weg')).toBe(memory);
  expect(addFact(memory, 'Neu')).toBe(`${memory}- Neu\n`);
});

// The dash of `-40 Grad` stays because no space follows it, while a lone dash leaves an empty
// fact.
test.each([
  ['  - Rechnungen   an\tErnst ', 'Rechnungen an Ernst'],
  ['-40 Grad', '-40 Grad'],
  [' - ', ''],
])('a typed fact %j is written as %j', (typed, fact) => expect(cleanFact(typed)).toBe(fact));

// Inside a hunk only the first character is the marker: `--- a/alt` removes the line `-- a/alt`.
test('a removed line of dashes is not parsed as a file name', () => {
  const diff = [
    'diff --git a/agents/ada/AGENT.md b/agents/ada/AGENT.md',
    'index 1..2 100644',
    '--- a/agents/ada/AGENT.md',
    '+++ b/agents/ada/AGENT.md',
    '@@ -1,2 +1,2 @@',
    '--- a/alt',
    '+++ neu',
    ' gleich',
    '\\ No newline at end of file',
    'diff --git a/MEMORY.md b/MEMORY.md',
    'new file mode 100644',
    '--- /dev/null',
    '+++ b/MEMORY.md',
    '@@ -0,0 +1 @@',
    '+- Mag Tee',
    '',
  ].join('\n');
  expect(gitDiffLines(diff).map(({ kind, text }) => `${kind}: ${text}`)).toEqual([
    'header: agents/ada/AGENT.md',
    'hunk: @@ -1,2 +1,2 @@',
    'minus: -- a/alt',
    'plus: ++ neu',
    'same: gleich',
    'header: MEMORY.md',
    'hunk: @@ -0,0 +1 @@',
    'plus: - Mag Tee',
  ]);
});

test.each([
  ['moved', 'diff --git a/a b/b\nsimilarity index 100%\nrename from a\nrename to b\n'],
  [
    'given a line break at its end',
    'diff --git a/a b/a\n--- a/a\n+++ b/a\n@@ -1 +1 @@\n-x\n\\ No newline at end of file\n+x\n',
  ],
])('a file that was only %s has no changed text', (_, diff) => {
  expect(gitDiffLines(diff)).toEqual([]);
});
