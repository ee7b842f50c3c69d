import type { Effect } from './approval.ts';
import type { Timestamp } from './timestamp.ts';

export const TASK_STATUSES = ['new', 'running', 'waiting', 'paused', 'blocked', 'done', 'cancelled'] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];

/**
 * The result of the check before delivery: passed immediately, returned to the agent, delivered after a revision, or
 * not checked.
 */
const TASK_CHECK_RESULTS = ['passed', 'returned', 'revised', 'skipped'] as const;
export type TaskCheckResult = (typeof TASK_CHECK_RESULTS)[number];

export interface TaskCheck {
  result: TaskCheckResult;
  note: string | null;
}

/**
 * The waits that end without a decision on one of the task's cards: the person's Mac connects (`mac`), the project's
 * folder is there (`folder`), other runs from outside release their share of the budget (`budget`), the model can be
 * reached again (`model`), or the task's mission goes on after the cost limit (`mission`).
 */
const TASK_WAITS = ['mac', 'folder', 'budget', 'model', 'mission'] as const;
export type TaskWait = (typeof TASK_WAITS)[number];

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
  /** The task's project. Its folder is the working folder of the task. */
  projectId?: string | null;
  plan: PlanStep[];
  /** One sentence about the agent's current work. */
  step: string | null;
  /** The reason why it is blocked or paused. */
  hint: string | null;
  /** Why a waiting or paused task will continue by itself. `step` or `hint` say it in words, which may change. */
  waitsFor?: TaskWait | null;
  /** Why it is blocked, if `hint` also says how to continue in the task's own chat. */
  obstacle?: string | null;
  /** @deprecated No longer set or read. */
  budgetEur: number | null;
  /** The CEO or agent that delegated the task. The level of that agent limits what can run without an approval. */
  delegatedBy?: string | null;
  /** The person who requested the task. */
  requestedBy?: string | null;
  /** The recorded costs of all its runs. In answers and events, they include an estimate for the current run. */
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

const STEP_DECISIONS = ['auto', 'approved', 'rejected', 'blocked', 'waiting'] as const;
/** "auto" means that the step ran without a card, and "blocked" that it was refused without one. */
export type StepDecision = (typeof STEP_DECISIONS)[number];

/** One step of a run, such as a tool call. */
export interface Step {
  id: string;
  runId: string;
  /** The task, or null for a run of a chat. */
  taskId: string | null;
  /** The agent's tool or one of the daemon's own step kinds. */
  tool: string;
  effect: Effect;
  summary: string;
  decision: StepDecision;
  created: Timestamp;
  /** For a later addition to a task: the id of its message in the chat. */
  ref?: string;
}

/** The description of a screenshot. The image itself is requested by its id. */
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
  /** The new path. It differs from `from` if that name already exists there. */
  to: string;
  /** Whether the file is copied and stays in the source project. */
  copy: boolean;
}
