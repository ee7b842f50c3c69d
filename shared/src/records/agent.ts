import type { ComputerUseAutonomy, ComputerUseLevel } from '../computer-use/settings.ts';
import type { VoiceWish } from '../voice.ts';
import type { Timestamp } from './timestamp.ts';

/** How much an agent may do without asking. */
export const LEVELS = ['L0', 'L1', 'L2', 'L3'] as const;
export type Level = (typeof LEVELS)[number];

/** The daemon no longer sets "blocked"; stored agents and older daemons may still carry it. */
export const AGENT_STATUSES = ['working', 'waiting', 'sleeping', 'blocked'] as const;
export type AgentStatus = (typeof AGENT_STATUSES)[number];

/** The agent command lines that can run an agent's turns. */
export const HARNESS_IDS = ['claude', 'codex', 'grok'] as const;
export type Harness = (typeof HARNESS_IDS)[number];

export const EFFORTS = ['low', 'medium', 'high'] as const;
export type Effort = (typeof EFFORTS)[number];

/** Where an agent works; "auto" is the connected Mac while it is awake, else the server. */
export const AGENT_LOCATIONS = ['server', 'mac', 'auto'] as const;
export type AgentLocation = (typeof AGENT_LOCATIONS)[number];

/** "norv": for every person of the workforce; "private": only for its own person. */
export const AGENT_VISIBILITIES = ['norv', 'private'] as const;
export type AgentVisibility = (typeof AGENT_VISIBILITIES)[number];

/** An agent as the receiving person sees it: the index of its folder and its run state. */
export interface Agent {
  id: string;
  workspaceId: string;
  /** Folder name under `agents/`; the id for agents that have lost theirs by being archived. */
  slug: string;
  name: string;
  /** One sentence. */
  role: string;
  /** The job description: the body of its AGENT.md. */
  description: string;
  level: Level;
  /** @deprecated Always 0: one cost limit holds for the whole workforce. */
  monthlyBudgetEur: number;
  harness: Harness;
  /** Model for work runs. */
  model: string;
  /** Model for short chat runs; null is the same as `model`. */
  chatModel: string | null;
  effort: Effort;
  /** "linux" is its own desktop with a browser, "none" no browser. */
  computer: 'linux' | 'none';
  location: AgentLocation;
  /** "#rrggbb" */
  color: string;
  status: AgentStatus;
  /** Names of the model vendor's hosted connectors that are on for its work runs. */
  connectors: string[];
  /** Set while its AGENT.md is faulty; no runs start then. */
  configError: string | null;
  /** Schedule on which it looks for work by itself, as written; null is off. */
  heartbeat: string | null;
  /** @deprecated Without effect. */
  heartbeatBudgetEur: number;
  /** @deprecated Always false. */
  taskBudget: boolean;
  /** New artifacts are looked at in a browser before they are shown. */
  artifactReview: boolean;
  /** Null is "Ohne Abteilung". */
  departmentId: string | null;
  /** What it may do on the receiving person's own computer; each person has their own four values. */
  computerUse: ComputerUseLevel;
  computerUseApps: string[];
  computerUseDirs: string[];
  computerUseAutonomy: ComputerUseAutonomy;
  /** Figure "01" to "14"; null is derived from the id. */
  mascot: string | null;
  created: Timestamp;
  /** "human" or the id of the agent that created it. */
  createdBy: string;
  visibility: AgentVisibility;
  /** The person of a private agent. */
  ownerUserId: string | null;
  /** Chats with it leave nothing in shared knowledge. */
  incognito: boolean;
}

/** The instruction and memory files shown for an agent; a missing file reads as the empty text. */
export interface AgentFiles {
  agentId: string;
  /** Absolute path of the agent's folder. */
  path: string;
  agentMd: string;
  memory: string;
  /** Instructions for all agents. */
  norvMd: string;
  /** What the workforce knows about its owner. */
  norvMemory: string;
  /** What it knows about the asking person; nobody else receives it. */
  personMemory?: string;
  /** The data folder is versioned. */
  git: boolean;
}

/** One commit of the data folder's or a project's git history. */
export interface HistoryEntry {
  hash: string;
  author: string;
  /** Made by a person; missing on older daemons. */
  human?: boolean;
  /** Author date as git gives it, with its time-zone offset. */
  time: string;
  message: string;
  files: string[];
}

/** Fields that only the CEO's project cards change. */
export const PROJECT_SETTING_FIELDS = [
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
  name: string;
  role: string;
  description: string;
  level: Level;
  /** @deprecated Always 0. */
  monthlyBudgetEur: number;
  /** Sent as the person's first message in the new chat; nothing when blank. */
  firstMessage: string;
  /** Missing is the first one available. */
  harness?: Harness;
  /** Missing is derived from name and role. */
  voiceWish?: VoiceWish;
  /** An existing department, or the `key` of one that is proposed beside it. */
  department?: string | null;
  leads?: boolean;
  /** Missing is "norv" when the owner accepts and "private" when a member does. */
  visibility?: AgentVisibility;
  incognito?: boolean;
}

/** A new department in a team proposal, created only on acceptance. */
export interface DepartmentProposal {
  /** Placeholder such as "new:1"; the colon never occurs in a department's id. */
  key: string;
  name: string;
  /** An existing department as parent; null is the top level. */
  parentId: string | null;
  /** After acceptance: the department it became. */
  id?: string;
  /** After acceptance: one of this name existed and was taken. */
  existing?: boolean;
}
