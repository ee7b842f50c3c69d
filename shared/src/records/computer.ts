import type { Timestamp } from './timestamp.ts';

const COMPUTER_STATUSES = ['off', 'starting', 'running', 'error'] as const;
type ComputerStatus = (typeof COMPUTER_STATUSES)[number];

/** The state of one agent computer. */
export interface Computer {
  agentId: string;
  /** The person for whom the computer runs. If it is missing, this is the owner. */
  userId?: string;
  status: ComputerStatus;
  /** Who operates mouse and keyboard. While it is a person, the agent waits. */
  control: 'agent' | 'human';
  /** The person who took over; only they may paste, copy and drop files. */
  controlledBy?: string | null;
  hint: string | null;
  /** The time of the last start, or null if the computer has been stopped. */
  since: Timestamp | null;
}

/** Whether agent computers can be started, and those of the asking person. */
export interface ComputerOverview {
  available: boolean;
  /** The reason why they can't be started, or null. */
  hint: string | null;
  list: Computer[];
}
