import type { Timestamp } from './timestamp.ts';

const MISSION_STATUSES = [
  'proposed',
  'running',
  'waiting',
  'done',
  'stopped',
  'rejected',
  'superseded',
] as const;
/** "waiting" means that the person has to decide, and "superseded" that a new plan has replaced this one. */
export type MissionStatus = (typeof MISSION_STATUSES)[number];

const MISSION_STEP_STATUSES = [
  'pending',
  'running',
  'checking',
  'checkpoint',
  'done',
  'failed',
  'dropped',
] as const;
/**
 * "checking" means that the result is compared with the criteria, "checkpoint" that the step waits for the person's
 * approval, and "dropped" that a new plan no longer contains it.
 */
export type MissionStepStatus = (typeof MISSION_STEP_STATUSES)[number];

export interface MissionStep {
  id: string;
  title: string;
  /** The instructions for the agent. The daemon never sends them to clients. */
  brief: string;
  /** The agent, or null while it is only proposed. */
  agentId: string | null;
  agentName: string;
  /** The ids of the steps that have to be done first. */
  dependsOn: string[];
  /** Whether the person is asked after this step if the mission should continue. */
  checkpoint: boolean;
  status: MissionStepStatus;
  /** The task started last. */
  taskId: string | null;
  /** How often the step was started or returned for improvement. */
  attempts: number;
  /** One or two sentences on the result. */
  summary: string | null;
  /** The reason for a failure, or the shortcomings that the check has found. */
  hint: string | null;
  costEur: number;
}

/** A large piece of work as a plan of steps; its chat decides who sees it. */
export interface Mission {
  id: string;
  chatId: string;
  /** The card with plan and progress. */
  messageId: string | null;
  /** The person who requested the mission, and who decides about its plan and checkpoints. */
  requestedBy: string;
  goal: string;
  /** The criteria for success. */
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
  /** The reasons for this plan. */
  rationale: string | null;
  steps: MissionStep[];
  created: Timestamp;
  updated: Timestamp;
  finished: Timestamp | null;
}

/** A step for clients. The type `never` prevents a whole step, including its brief, from being sent by mistake. */
export type MissionStepView = Omit<MissionStep, 'brief'> & { brief?: never };

export interface MissionView extends Omit<Mission, 'steps'> {
  steps: MissionStepView[];
}
