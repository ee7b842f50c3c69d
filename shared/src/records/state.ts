import type { MachineName } from '../installation/machine-name.ts';
import type { SeenMarkers } from '../messages/seen.ts';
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

/** A workspace, to which every agent, chat and task belongs. The daemon has exactly one. */
export interface Workspace {
  id: string;
  name: string;
}

/**
 * The snapshot with which a client starts, as one person may see it. Some optional fields are only sent to the owner,
 * and the others are missing only from older daemons.
 */
export interface AppState {
  workspaces: Workspace[];
  /** All projects, with parents before their children. */
  projects: Project[];
  agents: Agent[];
  chats: Chat[];
  /** The markers of what the person has seen, on all of their devices. */
  seen: SeenMarkers;
  /** The tasks, most recently updated first. */
  tasks: Task[];
  costs: CostOverview;
  runtime: RuntimeStatus;
  /** The word for the daemon's machine in texts. Older daemons leave it out and run on a Mac. */
  machine?: MachineName;
  computer: ComputerOverview;
  speech?: SpeechStatus;
  departments?: Department[];
  /** If it is missing, all cards are compact. */
  cardDisplay?: CardDisplay;
  /** The ids of the agents whose chats with this person the CEO may read. */
  ceoReads?: string[];
  ceoApprovals?: CeoApprovalsState;
  /** If it is missing, the limit counts as switched on. */
  budgets?: BudgetSettings;
  /** Only for the owner, and only on machines that support the setting. The same applies to `macFolders`. */
  macDownloads?: MacDownloadsSettings;
  macFolders?: MacFolderSetting[];
  /** If it is missing, the tasks view is off and costs are shown. */
  view?: ViewSettings;
  owner?: OwnerProfile;
  /** The requesting person. If it is missing, this is the owner. */
  me?: Me;
  /** All people. Only for the owner. */
  users?: User[];
  /** Only for the owner: set while the owner still has to divide the former shared memory. */
  memorySplit?: 'pending';
}

/** The state of the agent runtime. */
export interface RuntimeStatus {
  /** "claude-cli" or "mock". */
  name: string;
  ready: boolean;
  hint?: string;
  /** Where the harness runs. `locationHint` contains the reason. */
  location?: 'container' | 'host';
  locationHint?: string | null;
  /** Whether the harness would run in the container if that had a login. */
  containerLoginMissing?: boolean;
  /** Whether the vault contains a login token. */
  tokenSet?: boolean;
  /** Whether there is no login at all. */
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
  /** The command that installs the update. */
  command: string;
  /** The address of the instructions for updating. */
  docs: string;
}

/** Whether speech can be turned into text, and with which key. */
export interface SpeechStatus {
  ready: boolean;
  /** The source of the key: the vault, the login of Codex, or an environment variable. */
  source: 'norv' | 'codex' | 'env' | null;
  model: string;
}

/** Costs of the current month. */
export interface CostOverview {
  monthEur: number;
  /** The costs by agent id. "norv" contains the costs without an agent. */
  perAgent: Record<string, number>;
  /** Only for the owner: the costs of all people and helper runs, which the cost limit refers to. */
  norvMonthEur?: number;
}

type UserRole = 'owner' | 'member';

/** A person who uses this installation. */
export interface User {
  id: string;
  /** The person's name, or null if they haven't entered one yet. */
  name: string | null;
  role: UserRole;
  created: Timestamp;
  /** The number of active devices. */
  devices: number;
  /** This month's costs; only the owner sees them. */
  monthEur?: number;
}

/** The requesting person. */
interface Me {
  userId: string;
  role: UserRole;
}

/** A person's profile. */
export interface OwnerProfile {
  /** The person's name, or null if they haven't entered one yet. */
  name: string | null;
}
