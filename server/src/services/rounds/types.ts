import type * as api from '@norv/shared/api/rounds';
import type { Unchecked } from '#base/unchecked.ts';
import type { Engine } from '#engine/index.ts';
import type { TaskFlags } from '#services/tasks/types.ts';

/** The part of the engine that the rounds use. */
export type RoundsEngine = Pick<
  Engine,
  | 'chatAgent'
  | 'chatExcerpt'
  | 'chatObstacle'
  | 'emit'
  | 'emitMessage'
  | 'enqueue'
  | 'externalBudget'
  | 'groups'
  | 'harnessOrder'
  | 'memory'
  | 'norvLimitNote'
  | 'norvRemaining'
  | 'now'
  | 'push'
  | 'runAgent'
  | 'runtime'
  | 'runtimeFor'
  | 'starting'
  | 'stop'
  | 'store'
  | 'tasks'
  | 'workspaceId'
>;

/** The engine's input for one post of an agent in a round. */
export interface GroupRun {
  agentId: string;
  cycleId: string;
  /** The message that the post answers; null for a wake-up. */
  fromMessage: string | null;
  /** Whether a wake-up caused the post. The agent may then say nothing. */
  wake?: boolean;
  /** The live artifact that caused the wake-up. */
  artifactId?: string;
  external?: boolean;
  /** On whose word the agent speaks. The agents among them are also in the run's `chain`. */
  flags?: TaskFlags;
  /** The text that is appended to the agent's own system prompt. */
  system: string;
  /** The query of the memory search. */
  searchText: string;
  threadId?: string;
  /** Called while the end of the post is being stored. The call can be missing after a storage outage. */
  onEnd(result: GroupPostResult): void;
}

export interface GroupPostResult {
  /** Null if the run was refused before there was a message. */
  messageId: string | null;
  text: string;
  /** The reason why the agent had nothing to add, which may be empty; null if it wrote something. */
  passed: string | null;
  /** Whether a woken agent has ended without a word. If it has nothing to add, it has to say so (`passed`). */
  isEmpty?: boolean;
  ok: boolean;
  error?: string;
  /** Whether the post was stopped before its end. */
  stopped?: boolean;
  /** Set only if a run has started. */
  runId?: string;
  /** The run failed before its model had read the prompt. */
  unread?: boolean;
  /** The run failed because the model could not be reached. */
  isUnreachable?: boolean;
  /** The run failed because the person's machine on which it worked was lost. */
  isCutOff?: boolean;
  /** The tasks that the post created. */
  tasks?: string[];
  /** On whose word the agent has spoken. */
  flags?: TaskFlags;
}

/** The values of a new round, as a client or an agent sent them. They are not validated yet. */
export type NewRound = Unchecked<api.NewRound>;

/** Changes to a round, as a client sent them. A missing field keeps its value. */
export type RoundPatch = Unchecked<api.RoundChanges>;

/** Options of a wake-up in a round. */
export interface RoundWakeOptions {
  /** Whether outsiders may have caused the wake-up. */
  external?: boolean;
  /** The live artifact that caused the wake-up. Its viewers see the agent's activity. */
  artifactId?: string;
  /** How many clicks or other orders the wake-up contains. Each may cause a task. One if absent. */
  orders?: number | undefined;
  /** On whose word the agent is woken. */
  flags?: TaskFlags;
  /** Returns the prompt as it is when the post begins. Null if there is nothing left to do, and no post is made. */
  currentText?(): string | null;
  /** Called in the transaction that stores the run of the woken agent. */
  onAnswerOpened?(messageId: string | null): void;
  /** Called when the run of the woken agent starts, and again if it is repeated on another harness. */
  onStart?(runId: string): void;
  /** Called when the model of the woken agent has read the wake-up. */
  onRead?(): void;
}
