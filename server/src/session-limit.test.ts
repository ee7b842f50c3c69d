/*
 * Checks when `limitChatSession` ends a chat's session, judging by the token figures and the end
 * time of the last run on it. A fake store supplies that run and records the references written.
 */
import { expect, test } from 'vitest';
import { limitChatSession, type SessionRunStats } from './session-limit.ts';

const now = Date.parse('2026-01-05T12:00:00Z');
const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString();

type Tokens = [input: number | null, cacheRead: number | null, cacheWrite: number | null];

// The three figures are added up: 81,000 ends the session and 80,000 does not. The pause must be
// longer than 30 minutes. A missing input figure prevents the end, while missing cache figures
// count as zero.
test.each<[string, string, Tokens, boolean]>([
  ['large, after a pause', minutesAgo(31), [60_000, 15_000, 6_000], true],
  ['just small enough', minutesAgo(31), [60_000, 15_000, 5_000], false],
  ['large, the pause not yet over', minutesAgo(30), [200_000, 0, 0], false],
  ['no figures of a first call', minutesAgo(600), [null, 90_000, null], false],
  ['no cache figures', minutesAgo(600), [81_000, null, null], true],
  ['an end that is no time', '', [200_000, 0, 0], false],
])('%s', (_, ended, [firstInput, firstCacheRead, firstCacheWrite], expected) => {
  const last = { sessionRef: 'codex:7', ended, firstInput, firstCacheRead, firstCacheWrite };
  const { store, refs } = chat(last);
  expect(limitChatSession(store, 'chat_1', now)).toBe(expected);
  // When the limit does not apply, nothing may be written.
  expect(refs).toEqual(expected ? [['chat_1', 'ended:codex:7']] : []);
});

test('a chat without a run on its session stays as it is', () => {
  const { store, refs } = chat(null);
  expect(limitChatSession(store, 'chat_1', now)).toBe(false);
  expect(refs).toEqual([]);
});

function chat(last: SessionRunStats | null) {
  const refs: [string, string][] = [];
  const store = {
    lastSessionRun: () => last,
    setSessionRef: (chatId: string, ref: string) => void refs.push([chatId, ref]),
  };
  return { store, refs };
}
