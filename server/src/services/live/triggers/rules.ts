/**
 * Finds the rules that wake agents, determines whom each one wakes, and reads their stored state. These are the
 * triggers of the schema, and people's own rules, whose names begin with "~u:".
 */

import { isUserRule, USER_RULE_PREFIX } from '@norv/shared/live/limits';
import type { LivePushWhen, LiveRuleSpec, LiveRuleWhen } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { triggerWhenText } from '../conditions.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { readHook } from '../share/hook-record.ts';
import type { Team, Worker } from '../team.ts';

export interface Rule {
  /** The name with its prefix, if it is a person's rule. */
  name: string;
  spec: LiveRuleSpec;
}

/** Returns all rules in their stored order, first those of the schema. */
export function rulesOf({ engine }: LiveArtifacts, { id, schema }: LiveArtifact): Rule[] {
  return [...Object.entries(schema.triggers ?? {}), ...engine.rules.entries(id)].map(([name, spec]) => ({
    name,
    spec,
  }));
}

export function findRule({ engine }: LiveArtifacts, { id, schema }: LiveArtifact, name: string): Rule | null {
  const spec = isUserRule(name) ? engine.rules.spec(id, name) : ownEntry(schema.triggers, name);
  return spec ? { name, spec } : null;
}

export function noTrigger(name: string): HttpError {
  return new HttpError(404, `Trigger „${name}“ gibt es nicht.`);
}

export function labelOf({ name, spec }: Rule): string {
  return spec.label || (isUserRule(name) ? name.slice(USER_RULE_PREFIX.length) : name);
}

/** Describes when the rule fires, with the names of agents and projects. */
export function whenText(live: LiveArtifacts, when: LiveRuleWhen | LivePushWhen): string {
  return triggerWhenText(when, (kind, id) =>
    kind === 'agent' ? live.agentName(id) : (live.engine.store.project(id)?.name ?? id),
  );
}

/** Returns who is woken by the rule. An agent that a person has chosen for their own rule is never replaced. */
export function ruleWorker(rule: Rule, team: Team): Worker {
  const { agent } = rule.spec;
  if (!agent || !isUserRule(rule.name)) return team.workerFor(agent);
  const worker = team.only(agent);
  if (worker.reason === null) return worker;
  return {
    ...worker,
    remedy: `wähl auf der Seite unter „Live“ im Trigger „${labelOf(rule)}“ jemand anderen aus`,
  };
}

/**
 * Returns who can make a rule fire: people with what they enter, or others, such as the clock, a webhook or an agent.
 * While the page's project is archived, the rule rests for these others.
 */
export function firedBy(
  { engine }: LiveArtifacts,
  { id, schema }: LiveArtifact,
  { spec: { when } }: Rule,
): { people: boolean; others: boolean } {
  if (!('dataset' in when) || 'red' in when) return { people: false, others: true };
  const spec = ownEntry(schema.datasets, when.dataset);
  const people = spec?.writable === 'user' && !spec.source;
  // Agents rarely write what people enter, so people need not read that the rule rests for agents.
  return { people, others: !people || readHook(engine.store, id)?.dataset === when.dataset };
}

export interface TriggerRow {
  name: string;
  last_fired: Timestamp | null;
  fired_count: number;
  paused: number;
  last_skipped: Timestamp | null;
  approved_rule: string | null;
  removed: Timestamp | null;
  /** The fingerprint of a schedule that an observer (L0) saved. */
  observed_rule: string | null;
}

/** Returns the stored states by runtime name. With `name`, returns only that rule's state. */
export function triggerRows(
  store: Store,
  artifactId: string,
  name: string | null = null,
): Map<string, TriggerRow> {
  const rows = statement<TriggerRow>(
    store.db,
    `SELECT name, last_fired, fired_count, paused, last_skipped, approved_rule, removed, observed_rule
     FROM artifact_triggers
     WHERE artifact_id = @artifactId AND (@name IS NULL OR name = @name)`,
  ).all({ artifactId, name });
  return new Map(rows.map((row) => [row.name, row]));
}

/** Stores when a rule last had a reason to fire and did not. */
export function noteSkipTime({ db }: Store, artifactId: string, name: string, time: Timestamp): void {
  statement(
    db,
    `INSERT INTO artifact_triggers (artifact_id, name, last_skipped) VALUES (?, ?, ?)
     ON CONFLICT (artifact_id, name) DO UPDATE SET last_skipped = excluded.last_skipped`,
  ).run(artifactId, name, time);
}

/** Removes the stored state of a rule. */
export function removeTriggerRow({ db }: Store, artifactId: string, name: string): void {
  statement(db, 'DELETE FROM artifact_triggers WHERE artifact_id = ? AND name = ?').run(artifactId, name);
}
