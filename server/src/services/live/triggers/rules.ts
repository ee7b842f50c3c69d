/**
 * The rules that wake agents: the triggers of the schema, and the rules of people, whose names begin with "~u:". This
 * file finds them, says whom they wake, and reads their stored state.
 */

import { isUserRule, USER_RULE_PREFIX } from '@norv/shared/live/limits';
import type { LivePushWhen, LiveRuleSpec, LiveRuleWhen } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { triggerWhenText } from '../conditions.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';

export interface Rule {
  /** The runtime name. */
  name: string;
  spec: LiveRuleSpec;
}

/** Those of the schema first, in their stored order. */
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

export function labelOf({ name, spec }: Rule): string {
  return spec.label || (isUserRule(name) ? name.slice(USER_RULE_PREFIX.length) : name);
}

/** When the rule fires, with the names of agents and projects. */
export function whenText(live: LiveArtifacts, when: LiveRuleWhen | LivePushWhen): string {
  return triggerWhenText(when, (kind, id) =>
    kind === 'agent' ? live.agentName(id) : (live.engine.store.project(id)?.name ?? id),
  );
}

/** Who works on an artifact, read once for all of its rules. */
export interface Team {
  maintainer: string;
  members: ReadonlySet<string>;
}

export function teamOf(live: LiveArtifacts, artifact: LiveArtifact): Team {
  return {
    maintainer: live.maintainer(artifact),
    members: new Set(live.members(artifact).map(({ agentId }) => agentId)),
  };
}

/** A trigger of the schema falls back to the maintainer when its agent has left. A person's rule does not. */
export function wokenAgent({ name, spec: { agent } }: Rule, { maintainer, members }: Team): string {
  if (!agent) return maintainer;
  return isUserRule(name) || members.has(agent) ? agent : maintainer;
}

/** The person chose an agent that no longer works on the artifact, so the rule wakes nobody. */
export function lacksAgent(rule: Rule, team: Team): boolean {
  return isUserRule(rule.name) && !team.members.has(wokenAgent(rule, team));
}

export interface TriggerRow {
  name: string;
  last_fired: Timestamp | null;
  fired_count: number;
  paused: number;
  last_skipped: Timestamp | null;
  approved_rule: string | null;
  removed: Timestamp | null;
}

/** The stored states by runtime name, of one rule only when `name` is given. */
export function triggerRows(
  store: Store,
  artifactId: string,
  name: string | null = null,
): Map<string, TriggerRow> {
  const rows = statement<TriggerRow>(
    store.db,
    `SELECT name, last_fired, fired_count, paused, last_skipped, approved_rule, removed FROM artifact_triggers
     WHERE artifact_id = @artifactId AND (@name IS NULL OR name = @name)`,
  ).all({ artifactId, name });
  return new Map(rows.map((row) => [row.name, row]));
}
