import type { Timestamp } from './timestamp.ts';

export type GroupRole = 'lead' | 'member';

/**
 * The status of a round: nobody is speaking, an agent is speaking, it waits for a person, or it has reached a limit.
 */
const GROUP_STATUSES = ['idle', 'running', 'waiting', 'paused'] as const;
export type GroupStatus = (typeof GROUP_STATUSES)[number];

/** The mode of a round: a conversation, or work towards a goal, which continues by itself. */
export type GroupMode = 'talk' | 'work';

/**
 * The reasons for which a round pauses. "cost" and "question" exist only on old cards, and "manual" is accepted but
 * never set.
 */
const GROUP_PAUSE_REASONS = [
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
  /** The maximum number of posts per pass. */
  maxPosts: number;
  /** @deprecated Limits nothing. */
  maxCostEur: number;
  /** The maximum number of exchanges between two agents without a third. */
  maxPingPong: number;
}

export const GROUP_LIMITS: Readonly<GroupLimits> = { maxPosts: 8, maxCostEur: 1, maxPingPong: 4 };

/** The maximum number of posts that applies without a cost limit, to stop agents that call on each other endlessly. */
export const GROUP_RUNAWAY_POSTS = 50;

/** The maximum number of agents in a round. */
export const GROUP_MAX_MEMBERS = 6;

/** The minimum number of participants. With two, the chat is a direct message. */
export const GROUP_MIN_PARTICIPANTS = 3;

/** Work rounds use these two limits instead of `maxPosts` and `maxPingPong`. */
export const GROUP_WORK_MAX_POSTS = 30;
export const GROUP_WORK_PINGPONG = 8;

/** The default time limit of a work round. */
export const GROUP_WORK_HOURS = 2;

/** After this number of visible posts since the last summary, a resting round gets a new one. */
export const GROUP_SUMMARY_EVERY = 12;

export interface GroupMember {
  agentId: string;
  role: GroupRole;
  /** Whether the agent only speaks when it is mentioned by name. It still reads all posts. */
  muted: boolean;
}

/** The settings of a work round. */
export interface GroupWork {
  mode: GroupMode;
  goal: string | null;
  /** @deprecated Without effect. */
  budgetEur: number | null;
  deadline: Timestamp | null;
  /** The time from which the costs of the work are counted. */
  workStartedAt: Timestamp | null;
}

export interface GroupPerson {
  userId: string;
  name: string | null;
  role: 'owner' | 'member';
  /** When the person was last added. Missing for the owner. */
  joined?: Timestamp;
}

export interface GroupSummary {
  text: string;
  created: Timestamp;
  /** The message with the summary's card. */
  messageId: string;
}

/** The state of a round. */
export interface GroupInfo {
  leadId: string | null;
  /** The lead first, then in the order they joined. */
  members: GroupMember[];
  /** The owner first, then in the order they joined. */
  people: GroupPerson[];
  /** The names of those who wrote here and are no longer in the round: people and agents, by id. */
  former?: Record<string, string>;
  /** Only while `status` is "waiting": the people it waits for. */
  waitingFor?: string[];
  limits: GroupLimits;
  status: GroupStatus;
  /** The number of posts of the current or last pass. `costEur` contains its costs. */
  posts: number;
  costEur: number;
  /** The values of `posts` and `costEur` when the person last pressed "Weiter". The limits are counted from there. */
  postBase?: number;
  costBase?: number;
  /** Costs per agent in this round, in euro. */
  memberCosts?: Record<string, number>;
  /**
   * The agent that is speaking. `next` contains the ones planned after it. Both are only in the live state while a pass
   * runs.
   */
  speaker?: string | null;
  next?: string[];
  /** The mode. If it is missing, this is "talk". */
  mode?: GroupMode;
  /** The goal, which is kept after a work round is closed. */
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
