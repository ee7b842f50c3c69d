import { GROUP_LIMITS, type GroupInfo } from '@norv/shared/records/round';
import type { Store } from './index.ts';

/** Rounds with their members, settings and state. */
export const rounds = {
  /** The state of a round. Passes, settings and summaries are not stored yet: it rests with its people. */
  groupInfo(this: Store, round: { id: string; userId: string; leadId: string | null }): GroupInfo {
    return {
      leadId: round.leadId,
      members: [],
      people: this.groupPeople(round.id, round.userId),
      limits: { ...GROUP_LIMITS },
      status: 'idle',
      posts: 0,
      costEur: 0,
    };
  },
};
