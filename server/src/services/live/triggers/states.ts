import { isUserRule } from '@norv/shared/live/limits';
import type { LiveTriggerState } from '@norv/shared/records/live';
import { triggerKind } from '../conditions.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { isObserversSchedule, needsApproval, ruleHash } from './approval.ts';
import {
  labelOf,
  lacksAgent,
  type Rule,
  rulesOf,
  type Team,
  teamOf,
  triggerRows,
  whenText,
  wokenAgent,
} from './rules.ts';

/** Returns all rules of an artifact for its viewers. */
export function triggerStates(live: LiveArtifacts, artifact: LiveArtifact): LiveTriggerState[] {
  const rules = rulesOf(live, artifact);
  if (rules.length === 0) return [];
  const rows = triggerRows(live.engine.store, artifact.id);
  const team = teamOf(live, artifact);
  return rules.map((rule) => {
    const { name, spec } = rule;
    const row = rows.get(name);
    const agentId = wokenAgent(rule, team);
    const isUsers = isUserRule(name);
    const problem = problemOf(live, artifact, rule, team);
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

function problemOf(
  live: LiveArtifacts,
  { schema }: LiveArtifact,
  rule: Rule,
  team: Team,
): string | undefined {
  const { when } = rule.spec;
  if ('dataset' in when && !ownEntry(schema.datasets, when.dataset)) return datasetMissing(when.dataset);
  if (!lacksAgent(rule, team)) return undefined;
  return `${live.agentName(wokenAgent(rule, team))} wirkt nicht mehr mit`;
}

export const datasetMissing = (name: string): string => `Datensatz „${name}“ fehlt`;
