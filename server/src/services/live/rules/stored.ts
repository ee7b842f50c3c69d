/** Stores people's rules. All rules of an artifact are in one entry of the key-value table. */

import { isRecord, parseJson } from '@norv/shared/json';
import { PUSH_RULE_PREFIX, USER_RULE_PREFIX } from '@norv/shared/live/limits';
import type { LivePushRuleSpec, LiveRuleSpec } from '@norv/shared/records/live';
import { statement } from '#db/statements.ts';
import { now } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';

/** A rule that wakes an agent, or one that notifies its person. */
export type StoredRule = LiveRuleSpec | LivePushRuleSpec;
/** The rules by name, in the order of their creation. */
export type RuleMap = Map<string, StoredRule>;

const PREFIX = 'artifact-rules:';

export const isPushRule = (rule: StoredRule | undefined): rule is LivePushRuleSpec =>
  rule !== undefined && 'type' in rule;

export const isTriggerRule = (rule: StoredRule | undefined): rule is LiveRuleSpec =>
  rule !== undefined && !('type' in rule);

export function readRules(store: Store, artifactId: string): RuleMap {
  return parseRules(store.readSetting(PREFIX + artifactId)?.value);
}

/** Returns the rules of all artifacts that have any, by artifact id. */
export function readAllRules(store: Store): Map<string, RuleMap> {
  const rows = statement<{ key: string; value: string | null }>(
    store.db,
    "SELECT key, value FROM heartbeat WHERE key > 'artifact-rules:' AND key < 'artifact-rules;'",
  ).all();
  return new Map(rows.map(({ key, value }) => [key.slice(PREFIX.length), parseRules(value)]));
}

export function saveRules(store: Store, artifactId: string, rules: RuleMap, time: string): void {
  const key = PREFIX + artifactId;
  if (rules.size === 0) store.deleteSetting(key);
  else store.writeSetting(key, JSON.stringify(Object.fromEntries(rules)), time);
}

/** Lets the rules that watch the tasks of one project watch those of another. */
export function moveTaskRules(store: Store, from: string, to: string): void {
  for (const [artifactId, rules] of readAllRules(store)) {
    const watching = [...rules.values()].flatMap((rule) =>
      isTriggerRule(rule) && 'task' in rule.when && rule.when.task.project === from ? [rule.when.task] : [],
    );
    for (const task of watching) task.project = to;
    if (watching.length > 0) saveRules(store, artifactId, rules, now());
  }
}

function parseRules(json: string | null | undefined): RuleMap {
  const stored = parseJson(json);
  // The cast is safe, because only `saveRules` writes these entries, and the rules were checked before.
  return new Map(isRecord(stored) ? (Object.entries(stored) as [string, StoredRule][]) : []);
}

/** Returns the stored name for a runtime name, which has a prefix. */
export function bareName(name: string): string {
  const prefix = [USER_RULE_PREFIX, PUSH_RULE_PREFIX].find((known) => name.startsWith(known));
  return prefix ? name.slice(prefix.length) : name;
}
