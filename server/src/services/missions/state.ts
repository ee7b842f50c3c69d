/** The in-memory state of the missions, and the engine fields that they use. */

import type { Engine } from '#engine/index.ts';

export type MissionsEngine = Pick<
  Engine,
  | 'artifacts'
  | 'bus'
  | 'daemonOptions'
  | 'chatExcerpt'
  | 'chatObstacle'
  | 'config'
  | 'emit'
  | 'emitMessage'
  | 'harnessOrder'
  | 'memory'
  | 'missions'
  | 'norvLimitNote'
  | 'norvRemaining'
  | 'now'
  | 'ownChatText'
  | 'runningCalls'
  | 'sendMessage'
  | 'store'
  | 'tasks'
  | 'workspaceId'
>;

/** The reason and the wishes for which a mission's remaining steps are replanned. */
export interface ReplanRequest {
  failedStepId: string | null;
  reason: string;
  /** The person's wishes, oldest first. Empty after a failure without a wish. */
  guidance: string[];
}

/** The in-memory state of all missions, which is lost when the daemon stops. */
export class MissionsState {
  /** Reviews, replannings and cost checks that are under way. */
  readonly pending = new Set<Promise<void>>();
  /** Ids of the missions that are being replanned. None of their steps starts meanwhile. */
  readonly replanning = new Set<string>();
  /** The merged request for the next replanning, by mission id. */
  readonly replanQueue = new Map<string, ReplanRequest>();
}
