import type { MachineName } from '../machine-name.ts';
import type { Agent } from './agent.ts';
import type { CeoApprovalsState } from './approval.ts';
import type { Chat } from './chat.ts';
import type { ComputerOverview } from './computer.ts';
import type { Department, Project } from './project.ts';
import type {
  BudgetSettings,
  CardDisplay,
  MacDownloadsSettings,
  MacFolderSetting,
  ViewSettings,
} from './settings.ts';
import type { Task } from './task.ts';
import type { Timestamp } from './timestamp.ts';

/** Every agent, chat and task belongs to one; the daemon keeps a single workspace. */
export interface Workspace {
  id: string;
  name: string;
}

/**
 * All that a client needs to begin, as one person sees it. The optional fields that concern everybody are
 * missing on older daemons only; the others are for the owner.
 */
export interface AppState {
  workspaces: Workspace[];
  /** Parents before their children. */
  projects: Project[];
  agents: Agent[];
  chats: Chat[];
  /** The most recently updated first. */
  tasks: Task[];
  costs: CostOverview;
  runtime: RuntimeStatus;
  /** The word for the daemon's machine in texts. Older daemons leave it out and run on a Mac. */
  machine?: MachineName;
  computer: ComputerOverview;
  speech?: SpeechStatus;
  departments?: Department[];
  /** Missing: every card compact. */
  cardDisplay?: CardDisplay;
  /** Agents whose chats with this person the CEO may read along. */
  ceoReads?: string[];
  ceoApprovals?: CeoApprovalsState;
  /** Missing: the limit counts as on. */
  budgets?: BudgetSettings;
  /** Only for the owner, as is `macFolders`, and only where there is something to offer. */
  macDownloads?: MacDownloadsSettings;
  macFolders?: MacFolderSetting[];
  /** Missing: both areas on. */
  view?: ViewSettings;
  owner?: OwnerProfile;
  /** Missing: the owner. */
  me?: Me;
  /** Only for the owner. */
  users?: User[];
  /** Only for the owner, while the assistant that splits the former shared memory waits. */
  memorySplit?: 'pending';
}

/** The state of the agent runtime. */
export interface RuntimeStatus {
  /** "claude-cli" or "mock". */
  name: string;
  ready: boolean;
  hint?: string;
  /** Where the command line runs, and why there. */
  location?: 'container' | 'host';
  locationHint?: string | null;
  /** A login token lies in the vault. */
  tokenSet?: boolean;
  /** There is no login at all. */
  claudeLoginMissing?: boolean;
}

/** Whether a newer daemon can be installed, and how. */
export interface UpdateInfo {
  /** The newer version. */
  available: string | null;
  channel: string | null;
  checked: Timestamp | null;
  current: string;
  /** The newest version known. */
  latest: string | null;
  /** What to type to install it. */
  command: string;
  /** Where updating is explained. */
  docs: string;
}

/** Whether speech can be turned into text, and with which key. */
export interface SpeechStatus {
  ready: boolean;
  /** The vault's own key, the one of the Codex login, or the environment's. */
  source: 'norv' | 'codex' | 'env' | null;
  model: string;
}

/** Costs of the current month. */
export interface CostOverview {
  monthEur: number;
  /** By agent id; "norv" is what was booked without an agent. */
  perAgent: Record<string, number>;
  /** Only for the owner: all people and helper runs, what the cost limit is measured against. */
  norvMonthEur?: number;
}

export type UserRole = 'owner' | 'member';

/** A person of the workforce. */
export interface User {
  id: string;
  /** Null is not given yet. */
  name: string | null;
  role: UserRole;
  created: Timestamp;
  /** Active ones. */
  devices: number;
  /** This month's costs; only the owner sees them. */
  monthEur?: number;
}

/** Who is asking. */
export interface Me {
  userId: string;
  role: UserRole;
}

/** A person's profile. */
export interface OwnerProfile {
  /** Null is not given yet. */
  name: string | null;
}
