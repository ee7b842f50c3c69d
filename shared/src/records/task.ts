import type { Effect } from './approval.ts';
import type { Timestamp } from './timestamp.ts';

export const TASK_STATUSES = ['new', 'running', 'waiting', 'paused', 'blocked', 'done', 'cancelled'] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];

/** The check before delivery: good at once, sent back, delivered after that, or not checked. */
export const TASK_CHECK_RESULTS = ['passed', 'returned', 'revised', 'skipped'] as const;
export type TaskCheckResult = (typeof TASK_CHECK_RESULTS)[number];

export interface TaskCheck {
  result: TaskCheckResult;
  note: string | null;
}

export interface PlanStep {
  text: string;
  done: boolean;
}

export interface Task {
  id: string;
  workspaceId: string;
  title: string;
  description: string;
  status: TaskStatus;
  /** The agent doing the work. */
  agentId: string | null;
  /** The chat in which its cards appear. */
  chatId: string | null;
  /** Its folder is then the working folder. */
  projectId?: string | null;
  plan: PlanStep[];
  /** What the agent is doing right now, one sentence. */
  step: string | null;
  /** Why it is blocked or paused. */
  hint: string | null;
  /** @deprecated No longer set or read. */
  budgetEur: number | null;
  /** The CEO or a colleague that handed it over; that agent's level caps the approvals. */
  delegatedBy?: string | null;
  /** The person who gave it. */
  requestedBy?: string | null;
  /** Booked costs of all its runs, with the running one's estimate in answers and events. */
  costEur: number;
  tokens: number;
  createdFromMessage: string | null;
  created: Timestamp;
  updated: Timestamp;
  finished: Timestamp | null;
  /** Title of the newest result card of a finished task. */
  resultTitle?: string | null;
  check?: TaskCheck | null;
}

export const STEP_DECISIONS = ['auto', 'approved', 'rejected', 'blocked', 'waiting'] as const;
/** "auto" ran without a card, "blocked" was refused without one. */
export type StepDecision = (typeof STEP_DECISIONS)[number];

/** One step of a run, one level below the chat. */
export interface Step {
  id: string;
  runId: string;
  /** Null for a chat run. */
  taskId: string | null;
  /** The agent's tool or one of the daemon's own step kinds. */
  tool: string;
  effect: Effect;
  summary: string;
  decision: StepDecision;
  created: Timestamp;
  /** The message in the task's chat to which a supplement points. */
  ref?: string;
}

/** One picture of a task's timeline; the picture itself is served by id. */
export interface Screen {
  id: string;
  taskId: string | null;
  agentId: string;
  title: string;
  time: Timestamp;
}

/** A file that moves with a task into another project; paths are relative to the project folders. */
export interface TaskMoveFile {
  from: string;
  /** Differs from `from` when the name is taken there. */
  to: string;
  /** The file also stays in the source. */
  copy: boolean;
}
