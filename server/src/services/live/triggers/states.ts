/*
 * Joins the rules of a page with their stored rows, the agents that they wake and whatever is in
 * their way, to give viewers one state per rule. `inactiveText` turns such a finished state into a
 * short text.
 */
import { isUserRule } from '@norv/shared/live/limits';
import type { LiveTriggerState } from '@norv/shared/records/live';
import { triggerKind } from '../conditions.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { isObserversSchedule, needsApproval, ruleHash } from './approval.ts';
import { firedBy, labelOf, type Rule, rulesOf, ruleWorker, triggerRows, whenText } from './rules.ts';

/** Returns all rules of an artifact for its viewers. */
export function triggerStates(live: LiveArtifacts, artifact: LiveArtifact): LiveTriggerState[] {
  const rules = rulesOf(live, artifact);
  if (rules.length === 0) return [];
  const rows = triggerRows(live.engine.store, artifact.id);
  const team = live.team(artifact);
  return rules.map((rule) => {
    const { name, spec } = rule;
    // Undefined until something was stored for the rule. It then counts as not paused, with 0
    // firings and null for both times.
    const row = rows.get(name);
    const { agentId, reason } = ruleWorker(rule, team);
    const isUsers = isUserRule(name);
    const dataset = 'dataset' in spec.when ? spec.when.dataset : null;
    const isGone = dataset !== null && !ownEntry(artifact.schema.datasets, dataset);
    // Only the first obstacle is shown: the missing dataset, then the reason why the agent cannot
    // work, then the archived project.
    const problem = isGone ? datasetMissing(dataset) : (reason ?? restingText(live, artifact, rule));
    return {
      name,
      label: labelOf(rule),
      whenText: whenText(live, spec.when),
      kind: triggerKind(spec.when),
      origin: isUsers ? 'user' : 'agent',
      ...(isUsers && { spec }),
      ...(problem && { problem }),
      agentId,
      paused: row?.paused === 1,
      instruction: spec.instruction,
      rule: ruleHash(agentId, spec),
      needsApproval: needsApproval(rule, row, team),
      ...(agentId === team.maintainer && isObserversSchedule(rule, row) && { isObservers: true }),
      lastFired: row?.last_fired ?? null,
      firedCount: row?.fired_count ?? 0,
      lastSkipped: row?.last_skipped ?? null,
    };
  });
}

/** Returns why a trigger fires only after a person has switched it on. Null if it is active. */
export function inactiveText({ needsApproval, paused }: LiveTriggerState): string | null {
  // Asked first, so a trigger that is both paused and unapproved reads as waiting for approval.
  if (needsApproval) return 'wartet auf Freigabe';
  return paused ? 'pausiert' : null;
}

function restingText(live: LiveArtifacts, artifact: LiveArtifact, rule: Rule): string | null {
  if (!live.isResting(artifact)) return null;
  const { people, others } = firedBy(live, artifact, rule);
  // What only people can set off goes on in an archived project, so there is nothing to tell. If a
  // webhook fills the same dataset, `others` is true too and the text names people as the
  // exception.
  if (!others) return null;
  return `ruht${people ? ' außer bei Eingaben von Menschen' : ''}, weil das Projekt archiviert ist`;
}

export const datasetMissing = (name: string): string => `Datensatz „${name}“ fehlt`;
