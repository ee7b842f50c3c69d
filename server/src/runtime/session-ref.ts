/** References to the sessions of a harness, as they are stored with chats and runs. */

import type { Harness } from '@norv/shared/records/agent';
import type { History } from './adapter.ts';

export type SessionHarness = Harness;

/** The prefix of the reference of a session that was given up. No harness resumes it any more. */
const ENDED_PREFIX = 'ended';

/**
 * The reference under which a session is stored. Claude's ids have no prefix, because they were stored before there
 * were other harnesses.
 */
export function sessionRefWith(harness: SessionHarness, id: string): string {
  return harness === 'claude' ? id : `${harness}:${id}`;
}

export function endedSessionRef(ref: string): string {
  return `${ENDED_PREFIX}:${ref}`;
}

export function isEndedSession(ref: string | null): boolean {
  return ref?.startsWith(`${ENDED_PREFIX}:`) === true;
}

const PREFIXED_REF = new RegExp(`^(codex|grok|${ENDED_PREFIX}):(.+)$`, 's');

/** The harness's own session id. Null if the stored reference belongs to another harness, has ended or is missing. */
export function ownSession(ref: string | null | undefined, harness: SessionHarness): string | null {
  if (!ref) return null;
  const prefixed = PREFIXED_REF.exec(ref);
  if (!prefixed) return harness === 'claude' ? ref : null;
  const [, prefix, id] = prefixed;
  return prefix === harness && id ? id : null;
}

/** Puts the conversation so far before the prompt, for a run that starts a new session. */
export function withContext(prompt: string, context: History | null | undefined): string {
  const before = (typeof context === 'function' ? context() : context)?.trim();
  return before ? `${before}\n\n---\n\n${prompt}` : prompt;
}
