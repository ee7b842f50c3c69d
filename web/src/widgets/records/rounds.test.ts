/*
 * Covers the two pure helpers for rounds: linking mentions of everybody and checking the form of a
 * work round.
 */
import { describe, expect, test } from 'vitest';
import { allMentionsToMarkdown, NEW_ROUND_DEFAULTS, workRoundProblem } from './rounds.tsx';

test('@alle becomes a link outside code, and only as a word of its own', () => {
  expect(
    allMentionsToMarkdown('@alle und (@All), nicht a@alle, @allen, `@alle` oder\n```\n@alle\n```\n@all'),
  ).toBe(
    '[@alle](#/agents) und ([@alle](#/agents)), nicht a@alle, @allen, `@alle` oder\n```\n@alle\n```\n[@alle](#/agents)',
  );
});

describe('a work round', () => {
  const form = { ...NEW_ROUND_DEFAULTS, mode: 'work' as const, goal: 'Angebot' };
  // Each row changes the valid form. The first breaks three rules at once and expects the lead to
  // be reported, which fixes the order of the checks. 22222222222 exceeds the limit of a million
  // hours, while "1,5" parses as 1.5.
  test.each([
    [{ goal: '', hours: '' }, false, 'Eine Arbeitsrunde braucht eine Leitung.'],
    [{ goal: ' ' }, true, 'Eine Arbeitsrunde braucht ein Ziel.'],
    [{ hours: '0' }, true, 'Zeitgrenze in Stunden, z. B. 2.'],
    [{ hours: 'zwei' }, true, 'Zeitgrenze in Stunden, z. B. 2.'],
    [{ hours: '22222222222' }, true, 'Zeitgrenze in Stunden, z. B. 2.'],
    [{ hours: '1,5' }, true, null],
  ])('%o, lead %s: %s', (change, hasLead, problem) => {
    expect(workRoundProblem({ ...form, ...change }, hasLead)).toBe(problem);
  });
});
