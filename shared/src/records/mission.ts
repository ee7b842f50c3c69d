import type { Timestamp } from './timestamp.ts';

export const MISSION_STATUSES = [
  'proposed',
  'running',
  'waiting',
  'done',
  'stopped',
  'rejected',
  'superseded',
] as const;
/** "waiting": a decision lies with the person; "superseded": a new plan replaced it. */
export type MissionStatus = (typeof MISSION_STATUSES)[number];

export const MISSION_STEP_STATUSES = [
  'pending',
  'running',
  'checking',
  'checkpoint',
  'done',
  'failed',
  'dropped',
] as const;
/** "checking": against the criteria; "checkpoint": waits for the person's go-ahead; "dropped": planned anew. */
export type MissionStepStatus = (typeof MISSION_STEP_STATUSES)[number];

export interface MissionStep {
  id: string;
  title: string;
  /** The instructions for the agent. They stay inside the daemon. */
  brief: string;
  /** Null while the agent is only proposed. */
  agentId: string | null;
  agentName: string;
  /** Steps that must be done first. */
  dependsOn: string[];
  /** The person is asked afterwards whether to go on. */
  checkpoint: boolean;
  status: MissionStepStatus;
  /** The task started last. */
  taskId: string | null;
  /** How often it was started, or handed back for improvement. */
  attempts: number;
  /** One or two sentences on the result. */
  summary: string | null;
  /** Why it failed, or what was found lacking. */
  hint: string | null;
  costEur: number;
}

/** A large piece of work as a plan of steps; its chat decides who sees it. */
export interface Mission {
  id: string;
  chatId: string;
  /** The card with plan and progress. */
  messageId: string | null;
  /** The person who gave it, and who decides plan and checkpoints. */
  requestedBy: string;
  goal: string;
  /** How to recognise "done". */
  criteria: string[];
  /** The CEO's assumptions where information was missing. */
  assumptions: string[];
  /** @deprecated 0 on new missions. */
  budgetEur: number;
  deadline: Timestamp | null;
  status: MissionStatus;
  costEur: number;
  /** Failed steps since the person's last decision. */
  failures: number;
  hint: string | null;
  /** Why this plan. */
  rationale: string | null;
  steps: MissionStep[];
  created: Timestamp;
  updated: Timestamp;
  finished: Timestamp | null;
}

/** A step as clients see it; `never` keeps the brief from slipping out with a whole step. */
export type MissionStepView = Omit<MissionStep, 'brief'> & { brief?: never };

export interface MissionView extends Omit<Mission, 'steps'> {
  steps: MissionStepView[];
}
