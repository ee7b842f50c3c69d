/**
 * Flags of wake-ups, which tell on whose word the agent made the promise or the request that wakes it, and the answer with
 * which an agent says nothing.
 */

import { fields, parseJson, textsOf } from '@norv/shared/json';
import type { Store } from '#db/store/index.ts';
import { joinFlags } from '#services/tasks/markers.ts';
import type { TaskFlags } from '#services/tasks/types.ts';

/** The prefix of the key. The id of the cause follows. Flags were first stored for commitments only. */
const FLAGS_KEY = 'commitment:flags:';

/** Advice after work that may be half done. */
export const SEE_WHAT_IS_DONE = 'Sieh nach, was schon getan ist.';

/** Adds to the flags with which a wake-up acts. Call in the transaction that stores its cause. */
export function addWakeFlags(store: Store, causeId: string, flags: TaskFlags): void {
  const { call, handBack, bySeveral, chain } = joinFlags(storedFlags(store, causeId), flags);
  if (!call && !handBack && !bySeveral && chain.length === 0) return;
  store.writeSetting(FLAGS_KEY + causeId, JSON.stringify({ call, handBack, bySeveral, chain }));
}

export function wakeFlags(store: Store, causeId: string): TaskFlags {
  return { ...storedFlags(store, causeId), requestedBy: store.commitment(causeId)?.requestedBy };
}

function storedFlags(store: Store, causeId: string): TaskFlags {
  const stored = fields(parseJson(store.readSetting(FLAGS_KEY + causeId)?.value));
  return {
    bySeveral: stored.bySeveral === true,
    call: stored.call === true,
    handBack: stored.handBack === true,
    chain: textsOf(stored.chain),
  };
}

/** Whether the agent has nothing to say. Models may add a full stop or a short remark to the requested word. */
export function isSilent(text: string): boolean {
  return text === '' || /^still[.!]?$/i.test(text) || (text.length < 40 && /^STILL\b/.test(text));
}
