/** The rules with which people wake agents. They fire in the same way as the schema's triggers (`triggers/`). */

import type { Fields } from '@norv/shared/json';
import { isUserRule, LIVE_LIMITS, USER_RULE_PREFIX } from '@norv/shared/live/limits';
import type { LiveRuleSpec, LiveTriggerState } from '@norv/shared/records/live';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { setMembers } from '../members.ts';
import { ruleChanged, ruleHash } from '../triggers/approval.ts';
import { closeFirings } from '../triggers/fire.ts';
import { noTrigger, ruleWorker } from '../triggers/rules.ts';
import { labelIn, newName, readTriggerRule } from './check.ts';
import type { ArtifactRules } from './index.ts';
import { currentState } from './state.ts';
import { bareName, isTriggerRule, type RuleMap, readRules, saveRules } from './stored.ts';

/** Adds a rule that wakes an agent. The values are checked here, so pass them as they were sent. */
export function createRule(
  { engine }: ArtifactRules,
  artifactId: string,
  given: Fields,
  userId: string,
): LiveTriggerState[] {
  const artifact = engine.live.artifact(artifactId);
  const rules = readRules(engine.store, artifactId);
  const max = LIVE_LIMITS.triggerRules;
  // Push rules are in the same map but do not count towards the limit.
  if ([...rules.values()].filter(isTriggerRule).length >= max) {
    throw new HttpError(400, `Höchstens ${max} eigene Trigger pro Artefakt.`);
  }
  const name = newName(labelIn(given), rules);
  return apply(engine, artifact, rules, name, given, userId, 'artifact.rule_created');
}

export function updateRule(
  { engine }: ArtifactRules,
  artifactId: string,
  runtimeName: string,
  given: Fields,
  userId: string,
): LiveTriggerState[] {
  const artifact = engine.live.artifact(artifactId);
  // Only names of people's own rules get past this point. A schema trigger is refused here, before
  // its name is looked up among the stored rules.
  if (!isUserRule(runtimeName)) {
    throw new HttpError(
      400,
      'Diesen Trigger hat der Pfleger angelegt — ändern kann ihn nur er; du kannst ihn pausieren oder löschen.',
    );
  }
  const name = bareName(runtimeName);
  const rules = readRules(engine.store, artifactId);
  // An unknown name and the name of a push rule get the same error, because the map holds both
  // kinds.
  if (!isTriggerRule(rules.get(name))) throw noTrigger(name);
  return apply(engine, artifact, rules, name, given, userId, 'artifact.rule_changed');
}

/**
 * Both `createRule` and `updateRule` end here. The rule is built from `given` alone, so an update
 * replaces the old rule and merges nothing from it. `readTriggerRule` runs before the transaction,
 * so values that it refuses leave nothing written.
 */
function apply(
  { live, store, now }: ArtifactRules['engine'],
  artifact: LiveArtifact,
  rules: RuleMap,
  name: string,
  given: Fields,
  userId: string,
  action: string,
): LiveTriggerState[] {
  const { id } = artifact;
  const updated = now().toISOString();
  // `by` and `updated` come last, so they win over fields of the same name. After an update, `by`
  // is the person who changed the rule last.
  const rule: LiveRuleSpec = { ...readTriggerRule(live, artifact, name, given), by: userId, updated };
  const { when, agent, instruction } = rule;
  store.transaction(() => {
    // Make the chosen agent a member, like an agent that the schema names.
    if (agent && !live.isMember(artifact, agent)) setMembers(live, id, { add: [agent], remove: [] }, 'human');
    closeFirings(live, id, USER_RULE_PREFIX + name);
    // The copy leaves the caller's map as it was. An existing name keeps its place in the order,
    // and a new one goes to the end.
    saveRules(store, id, new Map(rules).set(name, rule), updated);
    // The state is taken at the moment of saving. If the condition already holds, the rule starts
    // as true and waits for the next change. A rule with a schedule starts with null.
    ruleChanged(live, id, USER_RULE_PREFIX + name, currentState(live, artifact, when));
    store.audit('human', action, id, { name, when, agent: agent ?? null, instruction, user: userId });
  });
  return live.triggerStates(artifact);
}

/**
 * Lets people's rules watch the dataset `into`, to which the data of `from` have moved. This includes the rules that
 * only notify people. Approvals and pending firings stay. Call it in a transaction.
 */
export function followRules(live: LiveArtifacts, artifact: LiveArtifact, from: string, into: string): void {
  const { store, now } = live.engine;
  const { id } = artifact;
  const rules = readRules(store, id);
  const team = live.team(artifact);
  // Schedule and task rules have no `dataset` and are left out. The result is a separate array, so
  // the loop can replace entries of `rules`.
  const watching = [...rules].filter(([, { when }]) => 'dataset' in when && when.dataset === from);
  for (const [name, rule] of watching) {
    // The filter has already ensured this, but its result type does not show it. The check narrows
    // `rule.when` for the code below.
    if (!('dataset' in rule.when)) continue;
    if (!isTriggerRule(rule)) {
      rules.set(name, { ...rule, when: { ...rule.when, dataset: into } });
      continue;
    }
    const moved = { ...rule, when: { ...rule.when, dataset: into } };
    const runtimeName = USER_RULE_PREFIX + name;
    // The hash is made from the worker's agent id and the rule, so a rule with another dataset
    // needs its approval rewritten.
    const hash = (spec: LiveRuleSpec) =>
      ruleHash(ruleWorker({ name: runtimeName, spec }, team).agentId, spec);
    const sql = `UPDATE artifact_triggers SET approved_rule = ?
      WHERE artifact_id = ? AND name = ? AND approved_rule = ?`;
    // Replaces the hash only where the stored one belongs to the rule as it was until now. An
    // approval of some other form of the rule stays unmatched, and a NULL never equals the old
    // hash, so moving data approves nothing new.
    statement(store.db, sql).run(hash(moved), id, runtimeName, hash(rule));
    rules.set(name, moved);
  }
  if (watching.length > 0) saveRules(store, id, rules, now().toISOString());
}

export function removeRule(
  { engine: { live, store, now } }: ArtifactRules,
  artifactId: string,
  runtimeName: string,
  userId?: string,
): LiveTriggerState[] {
  const artifact = live.artifact(artifactId);
  const name = bareName(runtimeName);
  const rules = readRules(store, artifactId);
  const rule = rules.get(name);
  if (!isTriggerRule(rule)) throw noTrigger(name);
  // Changes only the map in memory. `saveRules` stores the result below, and deletes the whole
  // entry if this was the last rule.
  rules.delete(name);
  store.transaction(() => {
    closeFirings(live, artifactId, USER_RULE_PREFIX + name);
    saveRules(store, artifactId, rules, now().toISOString());
    ruleChanged(live, artifactId, USER_RULE_PREFIX + name);
    store.audit('human', 'artifact.rule_removed', artifactId, {
      ...{ name, instruction: rule.instruction },
      ...(userId && { user: userId }),
    });
  });
  return live.triggerStates(artifact);
}
