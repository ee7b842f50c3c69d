/**
 * Marks of wake-ups: whether the wake-up of a routine has begun, and on whose word agents are woken.
 *
 * A wake-up has begun when the agent's first word or tool call has come. It has no answer in its chat that a restart
 * could mark as cut off. So an entry is stored before the first tool runs, and removed together with the stored end. An
 * entry without a run means that the daemon was stopped in between: the agent may have acted already, so nothing
 * repeats the wake-up, and people are told. Other wake-ups have this mark in the queue (`engine/waiting/`).
 *
 * The flags say on whose word the agent made the promise or the request that wakes it.
 */

import { fields, parseJson, textsOf } from '@norv/shared/json';
import type { Store } from '#db/store/index.ts';
import { joinFlags } from '#services/tasks/markers.ts';
import type { TaskFlags } from '#services/tasks/types.ts';

/** The prefix of the key. The routine's id follows. */
const BEGUN_KEY = 'wake:begun:';

/** The same for the flags. They were first stored for commitments only. */
const FLAGS_KEY = 'commitment:flags:';

/** Advice for people after work that may be half done. */
export const SEE_WHAT_IS_DONE = 'Sieh nach, was schon getan ist.';

/** `details` is for the line that tells people of an interruption. */
export function markBegun(store: Store, causeId: string, details: string | null = null): void {
  store.writeSetting(BEGUN_KEY + causeId, details);
}

/** Call in the transaction that stores the end of the wake-up. */
export function unmarkBegun(store: Store, causeId: string): void {
  if (store.readSetting(BEGUN_KEY + causeId)) store.deleteSetting(BEGUN_KEY + causeId);
}

/** Returns the details of a begun wake-up; undefined if it has not begun. */
export function begunDetails(store: Store, causeId: string): string | null | undefined {
  return store.readSetting(BEGUN_KEY + causeId)?.value;
}

/** The causes of this kind whose wake-up has begun. `idPrefix` is that of the ids, such as "rtn_". */
export function begunCauses(store: Store, idPrefix: string): string[] {
  return store.heartbeatKeys(BEGUN_KEY + idPrefix).map((key) => key.slice(BEGUN_KEY.length));
}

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
