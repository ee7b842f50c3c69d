import { GROUP_RUNAWAY_POSTS, GROUP_WORK_MAX_POSTS, type GroupInfo } from '@norv/shared/records/round';

/** How far a round has come since somebody last let it go on, and how far it goes by itself. */
export interface RoundPass {
  posts: number;
  /** The number of posts after which the round pauses. */
  limit: number;
  /** The limit is worth telling: without a cost limit it only stops agents that call on each other endlessly. */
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
