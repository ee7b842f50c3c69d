/*
 * Checks the line comparison and the shortening of its result to the surroundings of each change.
 * `diff` writes each line with its sign, so that the expected results read like a patch.
 */
import { expect, test } from 'vitest';
import { diffWithContext, lineDiff } from './diff.tsx';

const SIGNS = { same: ' ', removed: '-', added: '+' };
const diff = (old: string, now: string) =>
  lineDiff(old, now)
    .map(({ kind, text }) => SIGNS[kind] + text)
    .join('\n');

// An empty text still splits into one empty line, hence the lone "-" in the fourth case.
test.each([
  ['only the line endings differ', 'a\r\nb', 'a\nb', ' a\n b'],
  ['a changed line: the removed one comes before the added one', 'a\nb\nc', 'a\nB\nc', ' a\n-b\n+B\n c'],
  ['the longest common part is unchanged', 'x\na\nb\nc', 'a\nb\ny\nc', '-x\n a\n b\n+y\n c'],
  ['an empty text gets content', '', 'a', '-\n+a'],
  ['lines are removed at the end', 'a\nb\nc', 'a', ' a\n-b\n-c'],
])('%s', (_, old, now, lines) => {
  expect(diff(old, now)).toBe(lines);
});

test('very long texts count as changed as a whole', () => {
  const text = (lines: number) => Array.from({ length: lines }, (_, line) => line).join('\n');
  // 500 × 500 is exactly the limit of 250,000 pairs and is still compared, while 600 × 500 exceeds
  // it.
  expect(new Set(lineDiff(text(500), text(500)).map(({ kind }) => kind))).toEqual(new Set(['same']));
  const kinds = lineDiff(text(600), text(500)).map(({ kind }) => kind);
  expect(kinds).toEqual([...Array(600).fill('removed'), ...Array(500).fill('added')]);
});

test('a diff keeps two lines around each change and counts the rest', () => {
  const lines = 'same same same added same same same same same removed'
    .split(' ')
    .map((kind, index) => ({ kind: kind as 'same' | 'added' | 'removed', text: String(index) }));
  const shown = diffWithContext(lines).map((line) => (line.kind === 'gap' ? `gap ${line.n}` : line.text));
  // The changes at 3 and 9 keep 1 to 5 and 7 to 9, so 0 and 6 each become a gap.
  expect(shown).toEqual(['gap 1', '1', '2', '3', '4', '5', 'gap 1', '7', '8', '9']);
  expect(diffWithContext(lines.slice(4, 9))).toEqual([{ kind: 'gap', n: 5 }]);
  expect(diffWithContext([])).toEqual([]);
});
