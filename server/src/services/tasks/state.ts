/** The engine fields that the task service uses, and its state in memory, which is lost when the daemon stops. */

import type { ComputerUseLevel } from '@norv/shared/computer-use/settings';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { KeyedQueue } from '#base/async/keyed-queue.ts';
import type { Engine } from '#engine/index.ts';
import type { Execution } from '#runtime/adapter.ts';
import type { UnreadNews } from '#services/approval/unread-news.ts';
import type { NodeConnection } from '#services/node/hub/connection.ts';
import type { PauseReason } from './types.ts';

export type TasksEngine = Pick<
  Engine,
  | 'approvalRules'
  | 'apps'
  | 'artifacts'
  | 'attachments'
  | 'awaitedMachine'
  | 'browserUses'
  | 'daemonOptions'
  | 'chatAppsPrincipal'
  | 'chatExcerpt'
  | 'chatObstacle'
  | 'chatRun'
  | 'checksApprovals'
  | 'claudeLocation'
  | 'closeIdleChats'
  | 'closeRun'
  | 'computer'
  | 'computerUseDevice'
  | 'config'
  | 'devices'
  | 'emit'
  | 'emitMessage'
  | 'emitProject'
  | 'externalBudget'
  | 'harnessOrder'
  | 'machineState'
  | 'lastWords'
  | 'learning'
  | 'live'
  | 'localDevice'
  | 'macFoldersFor'
  | 'maxBudgetUsd'
  | 'mcp'
  | 'media'
  | 'memory'
  | 'mirror'
  | 'missions'
  | 'norvLimitNote'
  | 'norvRemaining'
  | 'now'
  | 'office'
  | 'ownFolders'
  | 'projectGit'
  | 'projects'
  | 'projectFolderMissing'
  | 'promptContext'
  | 'publicLinks'
  | 'requests'
  | 'runningCalls'
  | 'runLocation'
  | 'runObstacle'
  | 'runTiming'
  | 'runTimingSafe'
  | 'runtime'
  | 'runtimeFor'
  | 'setComputerUse'
  | 'settings'
  | 'skills'
  | 'store'
  | 'taskEnded'
  | 'tasks'
  | 'trust'
  | 'waiting'
  | 'updateAgentStatus'
  | 'webLogins'
  | 'workKey'
  | 'workPrincipal'
>;

export class TaskState {
  /** The run queues, by task id. */
  readonly queues = new KeyedQueue();
  /** The run that is under way, from its first step until its end is stored, by task id. */
  readonly runs = new Map<string, RunMark>();
  /** The runs whose harness has started and whose event stream has not ended, by task id. */
  readonly active = new Map<string, ActiveRun>();
  /** Why an active run was cancelled for a pause, by task id. Undefined if a person has paused the task. */
  readonly pauseReasons = new Map<string, PauseReason | undefined>();
  /** The cost estimate of the active run and when clients last got it, by task id. For display only. */
  readonly liveCosts = new Map<string, { eur: number; sentAt: number }>();
  /** The tasks whose current step clients got just now, each with whether it has changed since. */
  readonly sentSteps = new Map<string, boolean>();
  /** Steps that were recorded while the task had no run, by task id. The next run stores them. */
  readonly pendingSteps = new Map<string, PendingStep[]>();

  /** How often a task that waits for the model has tried again, by task id. */
  readonly modelAttempts = new Map<string, number>();

  /** The task that currently uses an outside computer, by computer key. */
  readonly outsideTurn = new Map<string, OutsideTurn>();
  /** The folders that an external task mounts into its outside computer, by task id. */
  readonly outsideMounts = new Map<string, OutsideMounts>();

  /** The words that tasks have received through `continue_task`. One message can go to several tasks. */
  readonly forwarded: ForwardedWords[] = [];
  /** Ids of the messages that the daemon wrote in a person's name. */
  readonly writtenByNorvd = new Set<string>();
  /** The grant keys that a person allowed for one task only, by task id. */
  readonly taskGrants = new Map<string, Set<string>>();
  /** The access to a person's own computer that was granted for one task only, by task id. */
  readonly taskAccess = new Map<string, TaskAccess>();

  forwardedTo(taskId: string): ForwardedWords[] {
    return this.forwarded.filter((words) => words.taskId === taskId);
  }

  /** Withdraws the permissions and the access that people granted for this task only. */
  dropTaskGrants(taskId: string): void {
    this.taskGrants.delete(taskId);
    this.taskAccess.delete(taskId);
  }
}

export interface ForwardedWords {
  /** The message's id or `call:<utterance key>`. */
  key: string;
  taskId: string;
  text: string;
  at: Timestamp;
}

/** A run from its first step on. Allows a pause, a cancellation or a stop before the harness has started. */
export interface RunMark {
  readonly agentId: string;
  readonly chatId: string;
  readonly stop: AbortController;
}

export interface ActiveRun {
  readonly runId: string;
  /** Stops the harness. The run ends when its event stream does. */
  cancel(): void;
  readonly context: RunContext;
}

/** One run of a task, as its tools see it. The flags change while the harness works. */
export interface RunContext {
  readonly runId: string;
  readonly taskId: string;
  readonly agentId: string;
  /** The task's computer key, or its outside form for an external task. */
  readonly computerKey: string;
  /** The work folder, from which relative paths start: the project folder in a project, else the run folder. */
  readonly workDir: string;
  /** The run folder, which is the harness's working directory. */
  readonly runDir: string;
  /** The task comes from an external run. */
  readonly external: boolean;
  /** The folders that an external task may only read. */
  readonly readOnly: string[];
  /** The absolute paths that the agent has written with file tools. */
  readonly written: Set<string>;
  /** The words and decisions of the person during the run, until the model has read them. */
  readonly news: UnreadNews;

  /** The harness runs in a container, on this machine or on a node. */
  inContainer?: boolean;
  /** The container in which PDFs are rendered. */
  execution: Execution | null;
  /**
   * The connection to the person's machine on which the run works. Once it is closed or without Docker, the run has lost
   * that machine.
   */
  machine?: NodeConnection | null;
  /** Bash is allowed. */
  containerShell?: boolean;
  /** The run has the agent's browser. */
  browser?: boolean;

  /** The run was told `PAUSE` because it waits for a person. Any further tool call ends it. */
  paused: boolean;
  /** The daemon ended the waiting run itself, so the task keeps waiting. */
  pauseEnforced?: boolean;
  /** The run of an external task was ended at its time limit. */
  timedOut?: boolean;
  /** `report_result` delivered a result. */
  result: boolean;
  /** The prompt of a new run that is needed because an app was connected. Its tools exist only in a new run. */
  restart?: string;
  /** `set_plan` was called. */
  planned?: boolean;
  /** The number of tool calls, without `report_result` and `request_approval`. */
  toolSteps?: number;
  /** The number of `toolSteps` of which all files are here from the person's machine. */
  fetchedSteps?: number;
  /** Call when the browser call is over. The picture of its result is taken then. */
  browserCallEnded?: () => void;
  /** The faults for which the check before delivery returned the result. */
  checkReturned?: string;
  /** The words of the person for which the result was held back. */
  supplementReturned?: string;
}

export interface PendingStep {
  tool: string;
  text: string;
  input?: unknown;
}

export interface OutsideTurn {
  taskId: string;
  /** Resolves when `release` is called. */
  done: Promise<void>;
  release(): void;
}

export interface OutsideMounts {
  /** The outside computer's key. */
  key: string;
  runDir: string;
  /** The project folder that is mounted read-only. */
  project: string | null;
}

export interface TaskAccess {
  apps: Set<string>;
  dirs: Set<string>;
  level?: ComputerUseLevel;
  /**
   * The access was granted while the agent's own level was "off". Other grants end when the person sets the level to
   * "off".
   */
  whileOff?: boolean;
}
