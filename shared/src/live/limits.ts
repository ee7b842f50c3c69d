/** Limits, timings and fixed names of live artifacts. Sizes in bytes refer to the value's JSON text in UTF-8. */

export const LIVE_LIMITS = {
  /** The value of one dataset. */
  datasetBytes: 1_000_000,
  /** All listed datasets of one artifact together. */
  artifactBytes: 5_000_000,
  datasets: 20,
  actions: 20,
  /** History entries per dataset, and the entries of a webhook's list or of an agent's list of numbers or texts. */
  history: 500,
  historyDays: 30,
  historyBytes: 10_000_000,
  /**
   * The maximum number of runs started by pages, by requests and by triggers. Each of the three is counted separately.
   */
  triggersPerMinute: 6,
  triggersPerHour: 30,
  /** Trigger runs of one agent at one artifact per Berlin day. */
  triggersPerDay: 100,
  /** The largest value inside an event; clients fetch a larger one. */
  eventValueBytes: 16_000,
  triggerRules: 20,
  /** Characters of the JSON text of a condition's value. */
  triggerValueBytes: 500,
  triggerMinIntervalMs: 15 * 60_000,
  /** The shortest interval in which an app is asked. */
  appMinEverySec: 300,
  /** Queries per artifact, connection and tool on a Berlin day. */
  appPerDay: 288,
  appButtonMs: 30_000,
  appTimeoutMs: 30_000,
  /** Time limit of the sample query when a page is saved. */
  appProbeMs: 20_000,
  /** The largest answer of a tool before a part of it is picked. */
  appRawBytes: 4_000_000,
  /** The maximum number of due queries that one tick starts. */
  appPerTick: 4,
  /** The number of page loads whose nonce the daemon remembers. */
  bridgeNonces: 5000,
} as const;

export const LIVE_TIMING = {
  /** How long a person's changes are collected before the responsible agent is woken. */
  wakeDelayMs: 20_000,
  /** The window in which the daemon's own sources are computed once. */
  norvDebounceMs: 500,
  /** Triggers for the same agent and artifact within this time share a run. */
  mergeMs: 250,
  triggerDelayMs: 5000,
  /** The pause after a firing before a change by an agent fires the same trigger again. */
  triggerCooldownMs: 5 * 60_000,
} as const;

/** The maximum number of live artifacts that an agent's heartbeat mentions. */
export const HEARTBEAT_MAX = 5;

/** The runtime names of people's rules begin with these prefixes. Names in a schema can't begin with "~". */
export const USER_RULE_PREFIX = '~u:';
export const PUSH_RULE_PREFIX = '~push:';

export const isUserRule = (name: string): boolean => name.startsWith(USER_RULE_PREFIX);

export const LIVE_DATA_TOOL = 'artifact_data';
export const LIVE_TEAM_TOOL = 'artifact_team';
export const LIVE_ASK_TOOL = 'artifact_ask';
