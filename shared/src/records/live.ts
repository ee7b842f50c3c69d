import type { Timestamp } from './timestamp.ts';

/** The origin of a dataset's value. "norv" is the daemon itself, and "webhook" and "app" are external sources. */
const LIVE_ORIGINS = ['agent', 'user', 'page', 'norv', 'webhook', 'app'] as const;
export type LiveOrigin = (typeof LIVE_ORIGINS)[number];

export type LiveFreshness = 'fresh' | 'overdue' | 'error' | 'empty';

/** The kinds of the daemon's own data, which is calculated without a model. */
export const NORV_KINDS = ['agents', 'tasks', 'costs', 'routines'] as const;
export type NorvSourceKind = (typeof NORV_KINDS)[number];

export type LiveSource = LiveNorvSource | LiveAppSource;

interface LiveNorvSource {
  kind: 'norv';
  what: NorvSourceKind;
}

/** A fixed query of a connected app that the daemon runs itself. */
export interface LiveAppSource {
  kind: 'app';
  /** The gateway name of a reading tool: the connection's slug, two underscores and the tool's name. */
  tool: string;
  input: Record<string, unknown>;
  /** A dot path to the part of the answer that is kept. */
  pick?: string;
}

export interface LiveDatasetSpec {
  description?: string;
  /** Who may write the dataset: only agents, or also the person from the page. */
  writable?: 'agent' | 'user';
  /** The agent that is responsible for the dataset. */
  owner?: string;
  /** Whether a change in the viewer or the page wakes the owner or, without one, the maintainer. */
  wake?: boolean;
  /** The expected time between changes, in seconds. For an app source, this is the query interval. */
  every?: number;
  source?: LiveSource;
  /** Only in the schema that an agent sends: the dataset's earlier name, whose data it takes over. It is not stored. */
  renamedFrom?: string;
}

/** An action that the page can start. The page can only choose the action; the instruction was written by the agent. */
export interface LiveActionSpec {
  label?: string;
  instruction: string;
  /** The agent that carries out the action. If it is missing, this is the maintainer. */
  agent?: string;
  /** Whether the person has to confirm the action before the agent starts. */
  confirm?: boolean;
}

export const TRIGGER_OPS = ['>', '>=', '<', '<=', '==', '!=', 'contains', 'empty', 'notEmpty'] as const;
export type LiveTriggerOp = (typeof TRIGGER_OPS)[number];

/** Fires when the dataset has changed. */
interface LiveChangedWhen {
  dataset: string;
  changed: true;
}

/** Fires when the condition becomes true. */
export interface LiveConditionWhen {
  dataset: string;
  /** Dot path into the value, such as "summary.total". */
  path?: string;
  op: LiveTriggerOp;
  /** The value to compare with, which can be any JSON. */
  value?: unknown;
}

/** Fires when the dataset has an error or is overdue. */
interface LiveRedWhen {
  dataset: string;
  red: true;
}

/** The event that fires a trigger of the maintainer. `schedule` uses the same language as the schedules of routines. */
export type LiveTriggerWhen = LiveChangedWhen | LiveConditionWhen | { schedule: string };

/**
 * Events that only people's rules can use: a task is finished, a dataset has an error or is overdue, or the webhook is
 * called.
 */
type LiveEventWhen = { task: { agent?: string; project?: string } } | LiveRedWhen | { webhook: true };

export type LiveRuleWhen = LiveTriggerWhen | LiveEventWhen;

export type LivePushWhen = LiveChangedWhen | LiveConditionWhen | LiveRedWhen;

/** A rule of the maintainer: when this happens, wake that agent with this instruction. */
export interface LiveTriggerSpec {
  label?: string;
  when: LiveTriggerWhen;
  /** The agent to wake. If it is missing, this is the maintainer. */
  agent?: string;
  instruction: string;
}

/** The definition of a live page's data and behaviour. The maintainer replaces it completely with every revision. */
export interface LiveSchema {
  datasets: Record<string, LiveDatasetSpec>;
  actions?: Record<string, LiveActionSpec>;
  triggers?: Record<string, LiveTriggerSpec>;
  /** All renamed datasets, the earliest first. Set by the daemon. */
  renamed?: LiveRename[];
}

/** A dataset got a new name with this version of the page. Open pages of earlier versions still use the former one. */
interface LiveRename {
  from: string;
  into: string;
  version: number;
}

/** A person's rule that wakes an agent. */
export interface LiveRuleSpec {
  label?: string;
  when: LiveRuleWhen;
  /** The agent to wake. If it is missing, this is the maintainer. */
  agent?: string;
  instruction: string;
  /** The person who created or last changed the rule. */
  by?: string;
  updated?: Timestamp;
}

/** A person's rule that notifies them. */
export interface LivePushRuleSpec {
  type: 'push';
  label?: string;
  when: LivePushWhen;
  /** The person who created the rule, and who receives its notifications. */
  by: string;
  updated: Timestamp;
}

export type LiveTriggerKind = 'schedule' | 'changed' | 'condition' | 'task' | 'red' | 'webhook';

/** The state of a trigger for the viewer. */
export interface LiveTriggerState {
  /** The runtime name. For people's rules, it is "~u:" and the rule's name; names in a schema can't start like this. */
  name: string;
  label: string;
  whenText: string;
  kind: LiveTriggerKind;
  /** Whether it comes from the maintainer's schema or from a person's rule. */
  origin: 'agent' | 'user';
  /** Only for people's rules: the definition of the rule, for editing. */
  spec?: LiveRuleSpec;
  /** The reason why it can't fire at the moment. */
  problem?: string;
  /** The agent that is woken. */
  agentId: string;
  paused: boolean;
  instruction: string;
  /** The fingerprint of agent, event and instruction. An approval applies only to exactly this fingerprint. */
  rule: string;
  needsApproval: boolean;
  /** A schedule for the maintainer itself, which needs an approval because an observer (L0) saved it. */
  isObservers?: boolean;
  lastFired: Timestamp | null;
  firedCount: number;
  /** The last time that a schedule was due and nobody could do the work. */
  lastSkipped: Timestamp | null;
}

/** The state of a push rule for the viewer. */
export interface LivePushRuleState {
  /** The runtime name: "~push:" and the rule's name. */
  name: string;
  label: string;
  whenText: string;
  kind: 'changed' | 'condition' | 'red';
  spec: LivePushRuleSpec;
  problem?: string;
  lastFired: Timestamp | null;
  firedCount: number;
  /** The number of notifications today. `maxPerDay` is the maximum per day. */
  today: number;
  maxPerDay: number;
  lastSkipped: Timestamp | null;
}

/** The state of an app source; never sent over read-only links. */
export interface LiveAppSourceState {
  /**
   * "pending" means that the person hasn't confirmed the source yet, and "paused" that the page has changed since the
   * confirmation.
   */
  state: 'pending' | 'ok' | 'error' | 'paused';
  /** If it is paused: the version of the page that caused this, and its author. */
  pageChanged?: { version: number; by: string };
  tool: string;
  /** The tool's title. This field and `connection` are null if the tool is currently unavailable. */
  toolTitle: string | null;
  connection: string | null;
  /** Who has classified the tool as reading only. */
  classifiedBy: 'provider' | 'human' | 'norv' | null;
  input: Record<string, unknown>;
  pick: string | null;
  /** The time between queries in seconds. Null means that queries run only on request. */
  every: number | null;
  /** The fingerprint of everything that the person confirms, including the page version. */
  hash: string;
  approvedAt: Timestamp | null;
  /** The time of the last query, even if it failed. */
  lastRun: Timestamp | null;
  today: number;
  maxPerDay: number;
  /** The reason why it can't run at the moment. */
  problem?: string;
}

export interface LiveDataset {
  name: string;
  /** The value, which can be any JSON. Null if it is empty, withheld, or too large for an event. */
  value: unknown;
  /** Only in events: the value was left out because of its size. */
  large?: boolean;
  /** The number of changes so far, which prevents overwriting somebody else's change. 0 if it was never written. */
  rev: number;
  origin: LiveOrigin;
  /** The agent or person that wrote it. */
  actor: string | null;
  /** The time of the last change. Empty if the dataset was never written. */
  updated: Timestamp | '';
  freshness: LiveFreshness;
  /** The source's last error. */
  error?: string | null;
  /** Only for app sources: the time of the last successful query. `app` is the state of the source. */
  checked?: Timestamp | null;
  app?: LiveAppSourceState;
  /** Set for app data, which is not included in share links or embeddings until the person releases it. */
  bound?: true;
  /** How full a dataset of people or a webhook is, such as "450 von 500 Einträgen". Set once little room is left. */
  filling?: string;
  /** The number of older entries for which the value has no room. Sums on the page are then too small. */
  older?: number;
}

/** Entries that the page does not show. */
export interface LiveKeptDataset {
  /** Identifies the entries among all that the page does not show. */
  name: string;
  /** The name of the dataset to which they belong. */
  dataset: string;
  /**
   * - `undecided`: people made them while the page also showed app data. A person decides whether they stay, and nobody
   *   else gets them before that.
   * - `older`: their list has no room for them.
   * - `kept`: the page no longer contains their dataset.
   */
  place: 'undecided' | 'older' | 'kept';
  /** The value, which can be any JSON. */
  value: unknown;
  updated: Timestamp;
}

/** A live artifact in the sidebar. */
export interface LiveSummary {
  artifactId: string;
  chatId: string;
  title: string;
  /** The maintainer. */
  agentId: string;
  pinned: boolean;
  /** The worst freshness of all its datasets. */
  freshness: LiveFreshness;
  /** The time of the newest change, or null if it contains no data yet. */
  updated: Timestamp | null;
  /**
   * The time from which a dataset is overdue if no update arrives. Clients change the display at that time by
   * themselves.
   */
  staleAt: Timestamp | null;
}

/** An agent's current work on an artifact. */
export interface LiveActivity {
  artifactId: string;
  agentId: string;
  /** The agent's name, for the page, which has no list of agents. */
  agentName?: string;
  state: 'working' | 'idle';
  label?: string | null;
  /** The last sentence of the agent's answer, after the run. */
  reply?: string | null;
  at: Timestamp;
}
