/** The records that the phases of a run pass on. Each phase extends the record of the previous one. */

import type { Agent } from '@norv/shared/records/agent';
import type { Task, TaskStatus } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { RunLocation, RunTimer } from '#engine/types.ts';
import type { ProjectContext } from '#prompts/project-context.ts';
import type { RunEnd, RunError, RunHandle, RuntimeAdapter } from '#runtime/adapter.ts';
import type { OutputsSnapshot } from '#services/files/media/outputs-scan.ts';
import type { GitRun } from '#services/projects/types.ts';
import type { WaitingPrompt } from '../prompts.ts';
import type { RunContext } from '../state.ts';
import type { StatusChange, TaskLine } from '../status.ts';
import type { Supplement } from '../supplements/list.ts';
import type { PauseReason } from '../types.ts';

/** One attempt to run a task. A run is attempted again on the next harness when a quota is exhausted. */
export interface Attempt {
  readonly taskId: string;
  readonly chatId: string;
  readonly agentId: string;
  /** The prompts that this run has taken along: all that were waiting or queued when it began, and its own. */
  readonly prompts: readonly WaitingPrompt[];
  /** The prompt for the harness: the text of `prompts` and the supplements. */
  readonly prompt: string;
  /** The supplements that `prompt` contains. They count as delivered once the harness runs. */
  readonly supplements: Supplement[];
  /** The number of earlier attempts of this run. */
  readonly retries: number;
  /** When the run was queued, in milliseconds since 1970. */
  readonly queuedAt: number;
  /** Aborted by a pause, a cancellation or a stop. Check it after every `await` and before the harness starts. */
  readonly stop: AbortSignal;
}

/** An attempt that has passed all obstacles. */
export interface ClearedRun extends Attempt {
  /** The task as it was before the run. Read it again for its status. */
  readonly task: Task;
  readonly storedAgent: Agent;
  /** A copy of the agent with the harness and the models that run now. */
  readonly agent: Agent;
  /** The task comes from an external run. */
  readonly external: boolean;
  /** Only the owner sees the run, so it may use Codex and Grok. */
  readonly forOwner: boolean;
  /** The rest of the monthly cost limit. Infinite while the limit is off. */
  readonly budgetLeftEur: number;
  /** The project is in a person's own folder or a mirror of one, which is not available on nodes. */
  readonly serverOnly: boolean;
  /** The id of the task's project if its folder is a mirror of another device's. */
  readonly mirroredProjectId: string | null;
  /** The clone in which the run works instead of that mirror. */
  readonly gitRun: GitRun | null;
}

/** A run that has its folders, its run record and its computer. */
export interface WorkRun extends ClearedRun {
  readonly runId: string;
  readonly startedAt: Timestamp;
  /** Has the run's computer key and its folders. */
  readonly context: RunContext;
  /** The task's computer key. Differs from the run's for an external task. */
  readonly key: string;
  readonly project: ProjectContext | null;
  /** The output folder and its files before the run; null if it has no mount root. */
  readonly outputs: { dir: string; anchor: string; before: OutputsSnapshot } | null;
  readonly runtime: RuntimeAdapter;
  /** The harness is Codex or Grok on its own adapter, which has no approval tool. */
  readonly externalHarness: boolean;
  readonly location: RunLocation;
  /** The remote-control address of the computer's browser, if the run has one. */
  readonly cdpUrl: string | null;
  /**
   * Add a callback here as soon as something has to be signed out or stopped. All are called once and in order, however
   * the run ends, and then the computer is freed.
   */
  readonly onRelease: (() => void)[];
}

/** The result of preparing and starting the harness. In all cases except `started`, the caller ends the run. */
export type HarnessStart =
  | StartedHarness
  /** `stop` was aborted before the harness was started. */
  | { kind: 'stopped' }
  /** No share of the budget is available for an external task. */
  | { kind: 'no-share' }
  /** Nothing is left of the monthly limit. */
  | { kind: 'limit-reached' };

/** A harness that runs and is registered in `state.active`. */
export interface StartedHarness {
  kind: 'started';
  handle: RunHandle;
  timer: RunTimer;
  /** The hash of this run's system prompt. */
  systemHash: string;
}

/**
 * The things that an attempt has acquired so far and has to release. Set each field as soon as possible, so that
 * everything is released however the attempt ends.
 */
export interface Holdings {
  runId: string | null;
  location: RunLocation | null;
  readonly onRelease: (() => void)[];
}

/** The task's new status at the end of a run, with the changes that belong to it. */
export interface Outcome extends StatusChange {
  status: TaskStatus;
  /** A line for the task's chat. */
  line?: TaskLine;
  /** The prompt of a follow-up run that starts at once. */
  followUp?: string;
}

/** The end of an attempt that did not start a harness. */
export interface EarlyEnd {
  kind: 'early';
  /** Null leaves the status as it is. */
  outcome: Outcome | null;
  /** The error for the run record, if the attempt already has one. */
  runEnd?: RunError;
}

/** The result of reading a harness's event stream. */
export interface Reading {
  /** Null if the stream ended without a final event. */
  end: RunEnd | null;
  /** The agent's text after its last tool call. */
  closingText: string;
  /** The agent wrote text or called a tool. */
  hadActivity: boolean;
  /** The last cost estimate. */
  estimateUsd: number;
  /** The last session that the harness reported, with the hash of the system prompt that the session has. */
  session: { ref: string; systemHash: string } | null;
}

/** An attempt whose event stream has ended. */
export interface FinishedRun extends Reading {
  kind: 'finished';
  run: WorkRun;
  pauseReason: PauseReason | undefined;
}
