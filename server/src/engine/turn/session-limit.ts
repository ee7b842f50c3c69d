import type { Store } from '#db/store/index.ts';
import type { SessionRunStats } from '#db/store/runs.ts';
import { endedSessionRef } from '#runtime/session-ref.ts';

/**
 * After a long pause the model vendor has dropped its prompt cache: resuming a large session would pay for the
 * whole context again. Such a session ends, and the next turn starts a fresh one from an excerpt of the chat.
 */
const SESSION_PAUSE_MS = 30 * 60_000;
const SESSION_MAX_TOKENS = 80_000;

/**
 * Ends the chat's session if it is too large to resume. If this returns true, the caller must close the chat's warm
 * process, which would otherwise continue the old session.
 */
export function limitChatSession(store: Store, chatId: string, now = Date.now()): boolean {
  if (store.sessionUsedSince(chatId, new Date(now - SESSION_PAUSE_MS).toISOString())) return false;
  const last = store.lastSessionRun(chatId);
  if (!last || !isTooLarge(last)) return false;
  // Mark the reference instead of clearing it: a harness that does not recognise it starts a new session with the
  // history excerpt.
  store.setSessionRef(chatId, endedSessionRef(last.sessionRef));
  return true;
}

function isTooLarge({ firstInput, firstCacheRead, firstCacheWrite }: SessionRunStats): boolean {
  if (firstInput === null) return false;
  return firstInput + (firstCacheRead ?? 0) + (firstCacheWrite ?? 0) > SESSION_MAX_TOKENS;
}
