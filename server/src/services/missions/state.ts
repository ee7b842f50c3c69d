/** The in-memory state of the missions, and the engine fields that they use. */

import type { Engine } from '#engine/index.ts';

export type MissionsEngine = Pick<
  Engine,
  | 'bus'
  | 'cfg'
  | 'chatExcerpt'
  | 'emit'
  | 'emitMessage'
  | 'forOwner'
  | 'harnessOrder'
  | 'missions'
  | 'norvLimitNote'
  | 'norvRemaining'
  | 'now'
  | 'runObstacle'
  | 'sendMessage'
  | 'sharedFiles'
  | 'store'
  | 'tasks'
  | 'workspaceId'
>;

/** Why the rest of a mission is planned anew. */
export interface ReplanRequest {
  failedStepId: string | null;
  reason: string;
  /** The person's wishes, oldest first. Empty after a mere failure. */
  guidance: string[];
}

/** Lost when the daemon stops. */
export class MissionsState {
  /** Reviews, replannings and cost checks that are under way. */
  readonly pending = new Set<Promise<void>>();
  /** Ids of the missions whose rest is being planned anew. Meanwhile none of their steps starts. */
  readonly replanning = new Set<string>();
  /** The request that follows the present replanning, by mission id. */
  readonly replanQueue = new Map<string, ReplanRequest>();
}
