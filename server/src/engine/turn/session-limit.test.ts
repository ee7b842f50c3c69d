/*
 * Checks when limitChatSession ends a chat's session, with a fixed `now` and one run row whose end
 * time and token figures are written by hand. Each table row calls it twice on one store, so the
 * second call meets the state left by the first.
 */
import { expect, test } from 'vitest';
import { testAgent, testStore } from '#db/store/testing.ts';
import { limitChatSession } from './session-limit.ts';

const now = Date.parse('2026-01-05T12:00:00Z');

/**
 * The order matters: the tuple is spread straight into the first_input, first_cache_read and
 * first_cache_write placeholders.
 */
type Tokens = [input: number | null, cacheRead: number | null, cacheWrite: number | null];

/** Creates a chat whose session's last run ended `minutesAgo` minutes ago. */
function pausedChat(minutesAgo: number, tokens: Tokens) {
  const store = testStore();
  const { agent, chat } = testAgent(store);
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'codex-cli' });
  store.db
    .prepare(
      `UPDATE runs SET session_ref = 'codex:7', ended = ?, first_input = ?, first_cache_read = ?,
         first_cache_write = ? WHERE id = ?`,
    )
    .run(new Date(now - minutesAgo * 60_000).toISOString(), ...tokens, runId);
  store.setSessionRef(chat.id, 'codex:7');
  return { store, chatId: chat.id };
}

// 60,000 + 15,000 + 6,000 = 81,000 exceeds the limit of 80,000; with 5,000 the sum is exactly
// 80,000 and the session stays.
test.each<[string, number, Tokens, boolean]>([
  ['large, after a pause', 31, [60_000, 15_000, 6_000], true],
  ['just small enough', 31, [60_000, 15_000, 5_000], false],
  ['large, the pause not yet over', 30, [200_000, 0, 0], false],
  ['no figures of a first call', 600, [null, 90_000, null], false],
  ['no cache figures', 600, [81_000, null, null], true],
])('%s', (_, minutesAgo, tokens, ends) => {
  const { store, chatId } = pausedChat(minutesAgo, tokens);
  expect(limitChatSession(store, chatId, now)).toBe(ends);
  expect(store.sessionRef(chatId)).toBe(ends ? 'ended:codex:7' : 'codex:7');
  // True tells the caller to close the warm process, so an ended session must not report it again.
  expect(limitChatSession(store, chatId, now)).toBe(false);
});

test('nothing changes in a chat without a session', () => {
  const store = testStore();
  const { chat } = testAgent(store);
  expect(limitChatSession(store, chat.id, now)).toBe(false);
  expect(store.sessionRef(chat.id)).toBeNull();
});
