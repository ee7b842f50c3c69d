import type { Timestamp } from './timestamp.ts';

export type GroupRole = 'lead' | 'member';

/** A round rests, somebody speaks, it waits for a person, or it has reached a limit. */
export const GROUP_STATUSES = ['idle', 'running', 'waiting', 'paused'] as const;
export type GroupStatus = (typeof GROUP_STATUSES)[number];

/** A conversation, or work towards a goal that goes on by itself. */
export type GroupMode = 'talk' | 'work';

/** Why a round rests; "cost" and "question" stand on old cards only, "manual" is accepted but not produced. */
export const GROUP_PAUSE_REASONS = [
  'posts',
  'cost',
  'ping-pong',
  'question',
  'manual',
  'budget',
  'time',
  'stuck',
  'restart',
] as const;
export type GroupPauseReason = (typeof GROUP_PAUSE_REASONS)[number];

export interface GroupLimits {
  /** Posts per pass. */
  maxPosts: number;
  /** @deprecated Limits nothing. */
  maxCostEur: number;
  /** Exchanges between two agents without a third. */
  maxPingPong: number;
}

export const GROUP_LIMITS: Readonly<GroupLimits> = { maxPosts: 8, maxCostEur: 1, maxPingPong: 4 };

/** Without a cost limit only this stops agents that call on each other endlessly. */
export const GROUP_RUNAWAY_POSTS = 50;

/** Most agents in a round. */
export const GROUP_MAX_MEMBERS = 6;

/** Fewest participants in total; with two it is a direct message. */
export const GROUP_MIN_PARTICIPANTS = 3;

/** Work rounds take these in place of `maxPosts` and `maxPingPong`. */
export const GROUP_WORK_MAX_POSTS = 30;
export const GROUP_WORK_PINGPONG = 8;

/** Time limit of a work round for which none is set. */
export const GROUP_WORK_HOURS = 2;

/** Visible posts since the last summary after which a resting round gets the next one. */
export const GROUP_SUMMARY_EVERY = 12;

export interface GroupMember {
  agentId: string;
  role: GroupRole;
  /** Reads along and speaks only when mentioned by name. */
  muted: boolean;
}

/** The settings of a work round. */
export interface GroupWork {
  mode: GroupMode;
  goal: string | null;
  /** @deprecated Without effect. */
  budgetEur: number | null;
  deadline: Timestamp | null;
  /** Costs count from here. */
  workStartedAt: Timestamp | null;
}

export interface GroupPerson {
  userId: string;
  name: string | null;
  role: 'owner' | 'member';
}

export interface GroupSummary {
  text: string;
  created: Timestamp;
  /** Its card in the timeline. */
  messageId: string;
}

/** The state of a round. */
export interface GroupInfo {
  leadId: string | null;
  /** The lead first, then in the order they joined. */
  members: GroupMember[];
  /** The owner first, then in the order they joined. */
  people: GroupPerson[];
  /** Only while `status` is "waiting": the people it waits for. */
  waitingFor?: string[];
  limits: GroupLimits;
  status: GroupStatus;
  /** Posts and costs of the current or last pass. */
  posts: number;
  costEur: number;
  /** The counts when "Weiter" was pressed: limits count from here. */
  postBase?: number;
  costBase?: number;
  /** Costs per agent in this round, in euro. */
  memberCosts?: Record<string, number>;
  /** The agent that speaks, and those planned next. Only in the live state while a pass runs. */
  speaker?: string | null;
  next?: string[];
  /** Missing is "talk". */
  mode?: GroupMode;
  /** Stays after a work round is closed. */
  goal?: string | null;
  /** Only in mode "work". */
  work?: {
    /** @deprecated Without effect. */
    budgetEur: number | null;
    deadline: Timestamp | null;
    startedAt: Timestamp | null;
    costEur: number;
  };
  summary?: GroupSummary | null;
}
