import type { ComputerUseAutonomy, ComputerUseLevel } from '../computer-use/settings.ts';
import type { VoiceWish } from '../team/voice.ts';
import type { Timestamp } from './timestamp.ts';

/** The levels of an agent's autonomy, from reading only to the most freedom. */
export const LEVELS = ['L0', 'L1', 'L2', 'L3'] as const;
export type Level = (typeof LEVELS)[number];

/** The daemon no longer sets "blocked", but stored agents and older daemons may still have it. */
const AGENT_STATUSES = ['working', 'waiting', 'sleeping', 'blocked'] as const;
export type AgentStatus = (typeof AGENT_STATUSES)[number];

/** The agent command lines that can run an agent's turns. */
export const HARNESS_IDS = ['claude', 'codex', 'grok'] as const;
export type Harness = (typeof HARNESS_IDS)[number];

export const EFFORTS = ['low', 'medium', 'high'] as const;
export type Effort = (typeof EFFORTS)[number];

/** Where an agent works. "auto" means the connected Mac while it is awake, and otherwise the server. */
export const AGENT_LOCATIONS = ['server', 'mac', 'auto'] as const;
export type AgentLocation = (typeof AGENT_LOCATIONS)[number];

/** Who can use an agent: all people ("norv"), or only its own person ("private"). */
export const AGENT_VISIBILITIES = ['norv', 'private'] as const;
export type AgentVisibility = (typeof AGENT_VISIBILITIES)[number];

/** An agent as the requesting person sees it: the contents of its folder and its current state. */
export interface Agent {
  id: string;
  workspaceId: string;
  /**
   * The name of the agent's folder in `agents/`. For an agent that lost that name when it was archived, this is its id.
   */
  slug: string;
  name: string;
  /** The agent's role, in one sentence. */
  role: string;
  /** The job description: the body of its AGENT.md. */
  description: string;
  level: Level;
  /** @deprecated Always 0: one cost limit holds for the whole workforce. */
  monthlyBudgetEur: number;
  harness: Harness;
  /** The model for tasks. */
  model: string;
  /** The model for chats. Null means the same as `model`. */
  chatModel: string | null;
  effort: Effort;
  /** "linux" means its own desktop with a browser, and "none" means no browser. */
  computer: 'linux' | 'none';
  location: AgentLocation;
  /** "#rrggbb" */
  color: string;
  status: AgentStatus;
  /** The names of the model vendor's hosted connectors that its tasks may use. */
  connectors: string[];
  /**
   * The people who let the agent use logins of their own when it works for them: private apps, connectors, logins for
   * websites or their computer. Logins that are shared with everybody don't count.
   */
  loginsOf: string[];
  /** The error in its AGENT.md. While it is set, no runs start. */
  configError: string | null;
  /** The schedule of its check-ins, as written by the person. Null means none. */
  heartbeat: string | null;
  /** @deprecated Without effect. */
  heartbeatBudgetEur: number;
  /** @deprecated Always false. */
  taskBudget: boolean;
  /** Whether new artifacts are reviewed in a browser before they are shown. */
  artifactReview: boolean;
  /** The agent's department. Null means "Ohne Abteilung". */
  departmentId: string | null;
  /**
   * The agent's access to the requesting person's own computer. Each person has their own values for these four fields.
   */
  computerUse: ComputerUseLevel;
  computerUseApps: string[];
  computerUseDirs: string[];
  computerUseAutonomy: ComputerUseAutonomy;
  /** The figure, from "01" to "14". If it is null, the figure is derived from the id. */
  mascot: string | null;
  created: Timestamp;
  /** "human" or the id of the agent that created it. */
  createdBy: string;
  visibility: AgentVisibility;
  /** The person of a private agent. */
  ownerUserId: string | null;
  /** Whether chats with the agent are kept out of shared knowledge. */
  incognito: boolean;
}

/** The contents of the instruction and memory files that apply to an agent. A missing file counts as an empty text. */
export interface AgentFiles {
  agentId: string;
  /** Absolute path of the agent's folder. */
  path: string;
  agentMd: string;
  memory: string;
  /** Instructions for all agents. */
  norvMd: string;
  /** The shared memory about the owner. */
  norvMemory: string;
  /** The memory about the requesting person. Nobody else receives it. */
  personMemory?: string;
  /** Whether the data folder is versioned with git. */
  git: boolean;
}

/** One commit of the data folder's or a project's git history. */
export interface HistoryEntry {
  hash: string;
  author: string;
  /** Whether a person made the commit. Older daemons leave it out. */
  human?: boolean;
  /** The person who made it. Missing in commits from before people were told apart; `author` is then "ein Mensch". */
  userId?: string;
  /** The task in which the changes were made. */
  taskId?: string;
  /** The person who asked an agent for the changes in a chat. Missing in older commits. */
  requestedBy?: string;
  /** The author date as reported by git, with its time-zone offset. */
  time: string;
  message: string;
  files: string[];
}

/** The fields of a project that the CEO can propose to change with a setting card. */
const PROJECT_SETTING_FIELDS = [
  'goal',
  'status',
  'briefing',
  'lead',
  'members',
  'inherits',
  'project',
] as const;
export type ProjectSettingField = (typeof PROJECT_SETTING_FIELDS)[number];

/** Fields that a setting card may change. */
export const SETTING_FIELDS = [
  'name',
  'role',
  'model',
  'chatModel',
  'effort',
  'heartbeat',
  'instructions',
  'memory',
  'computerUse',
  'computerUseApps',
  'computerUseDirs',
  'computerUseAutonomy',
  'level',
  'monthlyBudgetEur',
  'department',
  ...PROJECT_SETTING_FIELDS,
] as const;
export type SettingField = (typeof SETTING_FIELDS)[number];

/** One changed field on a setting card, in its stored form. */
export interface SettingChange {
  field: SettingField;
  label: string;
  old: string;
  new: string;
}

/** A new agent on one of the reception's cards. */
export interface AgentProposal {
  /** The id of its agent. Stored before the agent is created, so that a second click after a restart finds it. */
  id?: string;
  name: string;
  role: string;
  description: string;
  level: Level;
  /** @deprecated Always 0. */
  monthlyBudgetEur: number;
  /** Sent as the person's first message in the new chat. Nothing is sent if it is blank. */
  firstMessage: string;
  /** If it is missing, the first available harness is used. */
  harness?: Harness;
  /** If it is missing, the wish is derived from name and role. */
  voiceWish?: VoiceWish;
  /** The id of an existing department, or the `key` of one that is proposed on the same card. */
  department?: string | null;
  leads?: boolean;
  /** If it is missing, the agent becomes "norv" if the owner accepts the proposal, and "private" if a member does. */
  visibility?: AgentVisibility;
  incognito?: boolean;
}

/** A new department in a team proposal, created only on acceptance. */
export interface DepartmentProposal {
  /** A temporary key such as "new:1". Ids of departments never contain a colon. */
  key: string;
  name: string;
  /** The id of an existing department as parent. Null means the top level. */
  parentId: string | null;
  /** The id of the created department, set after acceptance. */
  id?: string;
  /**
   * After acceptance, true if a department of this name already existed and is used instead. Also stored before the
   * departments are created, so that a second click after a restart knows which ones this card has made.
   */
  existing?: boolean;
}
