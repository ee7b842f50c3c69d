/*
 * Checks that messages keep their group key when a list of 20 grows or shrinks, with one key map
 * carried from the first grouping to the second.
 */
import { expect, test } from 'vitest';
import { GROUP_SIZE, groupMessages } from './message-groups.ts';

/**
 * `to` is excluded: `numbered(-500, 20)` gives 520 messages.
 */
const numbered = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => ({ id: `msg_${from + index}` }));

test.each([
  ['older ones come', numbered(-500, 20)],
  ['many new ones come at once', numbered(0, 520)],
  ['the first one of a group goes', numbered(0, 20).toSpliced(GROUP_SIZE, 1)],
  ['some come between two of one group', numbered(0, 20).toSpliced(GROUP_SIZE - 1, 0, ...numbered(50, 55))],
  ['some come between two groups', numbered(0, 20).toSpliced(GROUP_SIZE, 0, ...numbered(50, 70))],
])('no message changes its group when %s', (_what, later) => {
  const groupKeys = new Map<string, string>();
  const keysOf = (messages: { id: string }[]) => {
    const groups = groupMessages(messages, groupKeys);
    expect(new Set(groups.map(({ key }) => key)).size).toBe(groups.length);
    expect(groups.flatMap(({ start, end }) => messages.slice(start, end))).toEqual(messages);
    // Five messages put inside a group of six make 11, still below the bound of 12.
    expect(Math.max(...groups.map(({ start, end }) => end - start))).toBeLessThan(2 * GROUP_SIZE);
    return new Map(
      groups.flatMap(({ key, start, end }) => messages.slice(start, end).map(({ id }) => [id, key])),
    );
  };
  const before = keysOf(numbered(0, 20));
  // Messages that only the later list holds have no earlier group to compare.
  const moved = [...keysOf(later)].filter(([id, key]) => before.has(id) && before.get(id) !== key);
  expect(moved).toEqual([]);
});
