import type { Timestamp } from './timestamp.ts';

/** Where a dataset's value came from; "norv" is the daemon itself, "webhook" and "app" are outside sources. */
export const LIVE_ORIGINS = ['agent', 'user', 'page', 'norv', 'webhook', 'app'] as const;
export type LiveOrigin = (typeof LIVE_ORIGINS)[number];

export type LiveFreshness = 'fresh' | 'overdue' | 'error' | 'empty';

/** The daemon's own data, computed without a model. */
export const NORV_SOURCE_KINDS = ['agents', 'tasks', 'costs', 'routines'] as const;
export type NorvSourceKind = (typeof NORV_SOURCE_KINDS)[number];

export type LiveSource = LiveNorvSource | LiveAppSource;

export interface LiveNorvSource {
  kind: 'norv';
  what: NorvSourceKind;
}

/** A fixed query of a connected app that the daemon runs itself. */
export interface LiveAppSource {
  kind: 'app';
  /** Gateway name of a reading tool: connection slug, two underscores, tool name. */
  tool: string;
  input: Record<string, unknown>;
  /** Dot path that keeps only this part of the answer. */
  pick?: string;
}

export interface LiveDatasetSpec {
  description?: string;
  /** Who may write: only agents, or also the person from the page. */
  writable?: 'agent' | 'user';
  /** The responsible agent. */
  owner?: string;
  /** A change in the viewer or from the page wakes the owner, else the maintainer. */
  wake?: boolean;
  /** Expected seconds between changes; for an app source the query interval. */
  every?: number;
  source?: LiveSource;
}

/** A job that the page may start: the page only names it, and the instruction is the agent's own. */
export interface LiveActionSpec {
  label?: string;
  instruction: string;
  /** Who carries it out; missing is the maintainer. */
  agent?: string;
  /** The person confirms before the agent starts. */
  confirm?: boolean;
}

export const LIVE_TRIGGER_OPS = ['>', '>=', '<', '<=', '==', '!=', 'contains', 'empty', 'notEmpty'] as const;
export type LiveTriggerOp = (typeof LIVE_TRIGGER_OPS)[number];

/** The dataset changed. */
export interface LiveChangedWhen {
  dataset: string;
  changed: true;
}

/** The condition became true. */
export interface LiveConditionWhen {
  dataset: string;
  /** Dot path into the value, such as "summary.total". */
  path?: string;
  op: LiveTriggerOp;
  /** Any JSON. */
  value?: unknown;
}

/** The dataset is in error or overdue. */
export interface LiveRedWhen {
  dataset: string;
  red: true;
}

/** When a trigger of the maintainer fires; `schedule` is in the schedule language. */
export type LiveTriggerWhen = LiveChangedWhen | LiveConditionWhen | { schedule: string };

/** Occasions that only people's rules have: a task is finished, a dataset turns red, the webhook is called. */
export type LiveEventWhen = { task: { agent?: string; project?: string } } | LiveRedWhen | { webhook: true };

export type LiveRuleWhen = LiveTriggerWhen | LiveEventWhen;

export type LivePushWhen = LiveChangedWhen | LiveConditionWhen | LiveRedWhen;

/** A rule of the maintainer: when this happens, wake that agent with this instruction. */
export interface LiveTriggerSpec {
  label?: string;
  when: LiveTriggerWhen;
  /** Who is woken; missing is the maintainer. */
  agent?: string;
  instruction: string;
}

/** The definition of a live page's data and behaviour. The maintainer replaces it whole with every revision. */
export interface LiveSchema {
  datasets: Record<string, LiveDatasetSpec>;
  actions?: Record<string, LiveActionSpec>;
  triggers?: Record<string, LiveTriggerSpec>;
}

/** A person's rule that wakes an agent. */
export interface LiveRuleSpec {
  label?: string;
  when: LiveRuleWhen;
  /** Who is woken; missing is the maintainer. */
  agent?: string;
  instruction: string;
  /** Who created or last changed it. */
  by?: string;
  updated?: Timestamp;
}

/** A person's rule that notifies them. */
export interface LivePushRuleSpec {
  type: 'push';
  label?: string;
  when: LivePushWhen;
  /** Who created or last changed it, and receives the notices. */
  by: string;
  updated: Timestamp;
}

export type LiveTriggerKind = 'schedule' | 'changed' | 'condition' | 'task' | 'red' | 'webhook';

/** One trigger as the viewer shows it. */
export interface LiveTriggerState {
  /** Runtime name: "~u:" and the name for people's rules, which no schema can hold. */
  name: string;
  label: string;
  whenText: string;
  kind: LiveTriggerKind;
  /** From the maintainer's schema, or a person's rule. */
  origin: 'agent' | 'user';
  /** Only for people's rules: the rule for editing. */
  spec?: LiveRuleSpec;
  /** Why it can't fire now. */
  problem?: string;
  /** Who is woken. */
  agentId: string;
  paused: boolean;
  instruction: string;
  /** Fingerprint of agent, occasion and instruction; an approval holds for exactly this one. */
  rule: string;
  needsApproval: boolean;
  lastFired: Timestamp | null;
  firedCount: number;
  /** Last occasion dropped because a cap was reached. */
  lastSkipped: Timestamp | null;
}

/** One push rule as the viewer shows it. */
export interface LivePushRuleState {
  /** "~push:" and the name. */
  name: string;
  label: string;
  whenText: string;
  kind: 'changed' | 'condition' | 'red';
  spec: LivePushRuleSpec;
  problem?: string;
  lastFired: Timestamp | null;
  firedCount: number;
  /** Notices today, and how many a day may have. */
  today: number;
  maxPerDay: number;
  lastSkipped: Timestamp | null;
}

/** The state of an app source; never sent over read-only links. */
export interface LiveAppSourceState {
  /** "pending": not confirmed yet; "paused": the page has changed since it was. */
  state: 'pending' | 'ok' | 'error' | 'paused';
  /** When paused: which page version by whom. */
  pageChanged?: { version: number; by: string };
  tool: string;
  /** Null when not available right now, as is `connection`. */
  toolTitle: string | null;
  connection: string | null;
  /** Who says that the tool only reads. */
  classifiedBy: 'provider' | 'human' | 'norv' | null;
  input: Record<string, unknown>;
  pick: string | null;
  /** Seconds between queries; null is only on request. */
  every: number | null;
  /** Fingerprint of what the person confirms, the page version included. */
  hash: string;
  approvedAt: Timestamp | null;
  /** Last query, also an unsuccessful one. */
  lastRun: Timestamp | null;
  today: number;
  maxPerDay: number;
  /** Why it can't run now. */
  problem?: string;
}

export interface LiveDataset {
  name: string;
  /** Any JSON; null when empty, withheld, or too large for an event. */
  value: unknown;
  /** Only in events: the value was left out for its size. */
  large?: boolean;
  /** Counts every change, so that nobody overwrites another one's; 0 when never written. */
  rev: number;
  origin: LiveOrigin;
  /** The agent or person that wrote it. */
  actor: string | null;
  /** Empty when never written. */
  updated: Timestamp | '';
  freshness: LiveFreshness;
  /** The source's last error. */
  error?: string | null;
  /** Only for app sources: the last successful query, and the source's state. */
  checked?: Timestamp | null;
  app?: LiveAppSourceState;
  /** App data: it never goes into a link or an embedding until the person clears it. */
  bound?: true;
}

/** A live artifact in the sidebar. */
export interface LiveSummary {
  artifactId: string;
  title: string;
  /** The maintainer. */
  agentId: string;
  pinned: boolean;
  /** The worst over its datasets. */
  freshness: LiveFreshness;
  /** The newest change; null while there is nothing in it. */
  updated: Timestamp | null;
  /** When one of its datasets becomes overdue if nothing comes; clients switch by themselves. */
  staleAt: Timestamp | null;
}

/** An agent's current work on an artifact. */
export interface LiveActivity {
  artifactId: string;
  agentId: string;
  /** For the page, which has no list of agents. */
  agentName?: string;
  state: 'working' | 'idle';
  label?: string | null;
  /** The agent's last sentence after the run. */
  reply?: string | null;
  at: Timestamp;
}
