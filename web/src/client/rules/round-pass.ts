import { GROUP_RUNAWAY_POSTS, GROUP_WORK_MAX_POSTS, type GroupInfo } from '@norv/shared/records/round';

/** The progress of the current pass, and the limit at which it pauses. */
export interface RoundPass {
  posts: number;
  /** The number of posts after which the round pauses. */
  limit: number;
  /**
   * Whether to display the limit. Without a cost limit it is only a safeguard against agents who call on each other
   * endlessly.
   */
  limitShown: boolean;
  costEur: number;
}

export function roundPass(round: GroupInfo, costLimit: boolean): RoundPass {
  const work = round.mode === 'work';
  return {
    posts: round.posts - (round.postBase ?? 0),
    limit: work ? GROUP_WORK_MAX_POSTS : costLimit ? round.limits.maxPosts : GROUP_RUNAWAY_POSTS,
    limitShown: work || costLimit,
    costEur: round.costEur - (round.costBase ?? 0),
  };
}
