import type { LivePushWhen } from '@norv/shared/records/live';
import { valueStatement } from '#db/statements.ts';
import { evaluateCondition, triggerWhenText } from '../conditions.ts';
import type { LiveArtifact, LiveArtifacts, LiveWriter } from '../index.ts';
import { readHook } from '../share/hook-record.ts';
import type { Team } from '../team.ts';
import { fireRule } from './fire.ts';
import { type Rule, rulesOf, ruleWorker, triggerRows } from './rules.ts';

/** Fires the rules that watch a dataset. Call after each stored change, in its transaction. */
export function checkDatasetTriggers(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  value: unknown,
  writer: LiveWriter,
  previous: unknown,
): void {
  const watching = rulesOf(live, artifact).filter(
    ({ spec: { when } }) => 'dataset' in when && when.dataset === name && !('red' in when),
  );
  const isByPerson = writer.origin === 'user' || writer.origin === 'page';
  if (watching.length === 0 || (!isByPerson && live.isResting(artifact))) return;
  const team = live.team(artifact);
  const tellsGone = writer.origin === 'app' || readHook(live.engine.store, artifact.id)?.dataset === name;
  for (const rule of watching) {
    const reason = reasonFor(live, artifact, rule, value);
    if (reason === null) continue;
    if (isOwnChange(live, artifact, rule, team, writer)) {
      writer.onOwnTrigger?.(rule.name);
      continue;
    }
    const byAgent = isReactive(live, artifact, rule, writer);
    const base = 'changed' in rule.spec.when ? previous : undefined;
    const isCall = writer.origin === 'webhook';
    fireRule(live, artifact.id, rule.name, { reason, byAgent, base, isCall, tellsGone });
  }
}

/** Stores the new state of a rule's condition. Returns the reason for firing, or null if the rule does not fire. */
function reasonFor(
  live: LiveArtifacts,
  { id }: LiveArtifact,
  { name, spec: { when } }: Rule,
  value: unknown,
): string | null {
  if ('changed' in when) return reasonText(when);
  if (!('op' in when)) return null;
  const before = live.ruleState(id, name);
  const isMet = evaluateCondition(value, when);
  if (isMet !== before) live.setRuleState(id, name, isMet);
  return isMet && before !== true ? reasonText(when) : null;
}

/** Returns why a rule that watches a dataset has fired. */
function reasonText(when: Exclude<LivePushWhen, { red: true }>): string {
  return 'changed' in when ? `${when.dataset} hat sich geändert` : conditionMet(triggerWhenText(when));
}

/** Converts "wenn tickets > 10" to "tickets > 10 ist jetzt erfüllt". */
export function conditionMet(whenText: string): string {
  return `${whenText.replace(/^wenn /, '')} ist jetzt erfüllt`;
}

/**
 * Whether the woken agent caused the change itself. This includes changes of the daemon's own figures during its run.
 */
function isOwnChange(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  rule: Rule,
  team: Team,
  { actor, origin }: LiveWriter,
): boolean {
  const { agentId } = ruleWorker(rule, team);
  if (actor === agentId || live.quietNow(artifact.id)) return true;
  return actor === null && origin !== 'app' && live.engine.agentBusy(agentId);
}

/**
 * Whether an agent or a machine caused the change. This includes a page that writes without a user input after an agent
 * has changed data, because its script may only be reacting.
 */
function isReactive(
  { engine }: LiveArtifacts,
  { id, schema }: LiveArtifact,
  { name }: Rule,
  { origin, gesture }: LiveWriter,
): boolean {
  if (origin === 'user' || (origin === 'page' && gesture)) return false;
  if (origin !== 'page') return true;
  const lastFired = triggerRows(engine.store, id, name).get(name)?.last_fired;
  if (!lastFired) return false;
  const sql = `SELECT
    EXISTS (
      SELECT 1 FROM artifact_data_history
      WHERE artifact_id = @id AND origin = 'agent' AND updated > @lastFired
        AND name IN (SELECT value FROM json_each(@names))
    ) OR EXISTS (
      SELECT 1 FROM artifact_data
      WHERE artifact_id = @id AND origin IN ('agent', 'norv') AND updated > @lastFired
        AND name IN (SELECT value FROM json_each(@names))
    )`;
  const names = JSON.stringify(Object.keys(schema.datasets));
  return valueStatement<number>(engine.store.db, sql).get({ id, lastFired, names }) === 1;
}
