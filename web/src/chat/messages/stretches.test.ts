/*
 * Checks that messages keep their group when a list of 20 is cut, changed and cut again, and that
 * each cut covers the whole list with unique keys.
 */
import { expect, test } from 'vitest';
import { cutIntoStretches, STRETCH } from './stretches.ts';

const numbered = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => ({ id: `msg_${from + index}` }));

test.each([
  ['older ones come', numbered(-500, 20)],
  ['many new ones come at once', numbered(0, 520)],
  ['the first one of a stretch goes', numbered(0, 20).toSpliced(STRETCH, 1)],
  ['some come between two of one stretch', numbered(0, 20).toSpliced(STRETCH - 1, 0, ...numbered(50, 55))],
  ['some come between two stretches', numbered(0, 20).toSpliced(STRETCH, 0, ...numbered(50, 70))],
])('no message changes its group when %s', (_what, later) => {
  // Both cuts of a case share this map, since it is what carries the groups from one to the other.
  const homes = new Map<string, string>();
  const keysOf = (messages: { id: string }[]) => {
    const stretches = cutIntoStretches(messages, homes);
    expect(new Set(stretches.map(({ key }) => key)).size).toBe(stretches.length);
    expect(stretches.flatMap(({ start, end }) => messages.slice(start, end))).toEqual(messages);
    // A group can outgrow `STRETCH`: five messages inserted before the last of six make eleven,
    // still below twelve.
    expect(Math.max(...stretches.map(({ start, end }) => end - start))).toBeLessThan(2 * STRETCH);
    return new Map(
      stretches.flatMap(({ key, start, end }) => messages.slice(start, end).map(({ id }) => [id, key])),
    );
  };
  const before = keysOf(numbered(0, 20));
  const moved = [...keysOf(later)].filter(([id, key]) => before.has(id) && before.get(id) !== key);
  expect(moved).toEqual([]);
});
