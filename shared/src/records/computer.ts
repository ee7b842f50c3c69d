import type { Timestamp } from './timestamp.ts';

export const COMPUTER_STATUSES = ['off', 'starting', 'running', 'error'] as const;
export type ComputerStatus = (typeof COMPUTER_STATUSES)[number];

/** The state of one agent computer. */
export interface Computer {
  agentId: string;
  /** Whose computer; missing is the owner. */
  userId?: string;
  status: ComputerStatus;
  /** Who operates mouse and keyboard; the agent waits while it is a person. */
  control: 'agent' | 'human';
  /** The person who took over; only they may paste, copy and drop files. */
  controlledBy?: string | null;
  hint: string | null;
  /** When it last began running; null after it was stopped. */
  since: Timestamp | null;
}

/** Whether agent computers can be started, and those of the asking person. */
export interface ComputerOverview {
  available: boolean;
  /** Why not. */
  hint: string | null;
  list: Computer[];
}
