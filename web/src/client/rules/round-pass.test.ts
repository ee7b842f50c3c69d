import { expect, test } from 'vitest';
import { aRound } from '../../../../test/fakes/records.ts';
import { roundPass } from './round-pass.ts';

test.each([
  // The limit of a work round does not depend on the cost limit.
  ['work', true, 30, true],
  ['work', false, 30, true],
  ['talk', true, 8, true],
  // Without a cost limit only the safeguard against endless rounds applies, which is not displayed.
  ['talk', false, 50, false],
] as const)(
  'a round in mode "%s" with cost limit %s pauses after %i posts',
  (mode, costLimit, limit, limitShown) => {
    const round = aRound({ mode, posts: 11, postBase: 6 });
    expect(roundPass(round, costLimit)).toMatchObject({ posts: 5, limit, limitShown });
  },
);
