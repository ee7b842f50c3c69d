/*
 * Checks the diff parser on whole git outputs, including lines that look like file headers but are
 * content, and files whose text stays the same.
 */
import { expect, test } from 'vitest';
import { gitDiffLines } from './git-diff.ts';

test('a removed line of dashes is not parsed as a file name', () => {
  // Inside a hunk, the first character is the marker: '--- a/alt' removes the line '-- a/alt'.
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
  // Each file is named once although its header has two name lines. The newline marker and the
  // final empty line yield nothing.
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
  // In the second case, `-x` and `+x` merge into one unchanged line, so no change remains.
  expect(gitDiffLines(diff)).toEqual([]);
});
