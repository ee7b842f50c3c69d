import type { Engine } from '#engine/index.ts';

/** The part of the engine that the rounds use. */
export type RoundsEngine = Pick<
  Engine,
  | 'chatExcerpt'
  | 'emit'
  | 'emitMessage'
  | 'enqueue'
  | 'externalBudget'
  | 'forOwner'
  | 'groups'
  | 'harnessOrder'
  | 'norvLimitNote'
  | 'norvRemaining'
  | 'now'
  | 'push'
  | 'runAgent'
  | 'runObstacle'
  | 'runtime'
  | 'runtimeFor'
  | 'starting'
  | 'stop'
  | 'store'
  | 'tasks'
  | 'workspaceId'
>;

/** One post of an agent in a round, as the engine gets it. */
export interface GroupRun {
  agentId: string;
  cycleId: string;
  /** The message to which the post answers; null when the agent was woken. */
  fromMessage: string | null;
  /** A wake-up planned the post, so it may end in silence. */
  wake?: boolean;
  external?: boolean;
  /** Follows the agent's own system prompt. */
  system: string;
  /** The query of the memory search. */
  searchText: string;
  threadId?: string;
  /** Called while the end is being stored. After a storage outage the call may be missing. */
  onEnd(result: GroupPostResult): void;
}

export interface GroupPostResult {
  /** Null when the run was refused before there was a message. */
  messageId: string | null;
  text: string;
  /** Why the agent had nothing to add, possibly empty; null when it said something. */
  passed: string | null;
  ok: boolean;
  error?: string;
  /** Only when a run really started. */
  runId?: string;
  /** The tasks that the post made. */
  tasks?: string[];
}

/** The values of a new round, as a client or an agent sent them. */
export interface NewRound {
  title?: unknown;
  memberIds?: unknown;
  leadId?: unknown;
  peopleIds?: unknown;
  projectId?: unknown;
  mode?: unknown;
  goal?: unknown;
  deadline?: unknown;
}

/** Changes of a round, as a client sent them. A missing field keeps its value. */
export interface RoundPatch {
  title?: unknown;
  leadId?: unknown;
  limits?: unknown;
  mode?: unknown;
  goal?: unknown;
  deadline?: unknown;
}

/** Options of a wake-up in a round. */
export interface RoundWakeOptions {
  /** Outsiders may have caused it. */
  external?: boolean;
  /** Called when the run of the woken agent starts, and again if it is repeated on another harness. */
  onStart?(runId: string): void;
}
