/**
 * The rules that will fire soon. The first relevant write queues a firing of the rule, and the reasons of further
 * writes are added to it. When its waiting time is over, the rule fires once for all of them (`fire.ts`).
 *
 * A firing waits for a few seconds, and until the agent that it will wake is free. If an agent caused it, it also waits
 * until five minutes after the rule last fired. This slows down agents that react to each other's changes.
 */

import { LIVE_TIMING } from '@norv/shared/live/limits';
import { StorageError } from '#db/outage.ts';
import { valueStatement } from '#db/statements.ts';
import { describeChange } from '../change.ts';
import { evaluateCondition, triggerWhenText } from '../conditions.ts';
import { storedValue } from '../datasets/stored.ts';
import { isHeld } from '../held/stored.ts';
import type { LiveArtifact, LiveArtifacts, LiveWriter } from '../index.ts';
import { STORE_RETRY_MS, startTimer } from '../timer.ts';
import { fireTrigger } from './fire.ts';
import { findRule, type Rule, rulesOf, type Team, teamOf, triggerRows, wokenAgent } from './rules.ts';

interface PendingFiring {
  /** The reasons. Identical ones count once. */
  reasons: Set<string>;
  /** The dataset's value before the first change. */
  base?: unknown;
  /** Additional text for the woken agent, already marked as data from outside. */
  extra?: string;
  timer?: NodeJS.Timeout;
  /** Whether the firing waits longer than usual because the rule has just fired. */
  isCooling: boolean;
}

interface NewFiring {
  reason: string;
  /** Whether an agent or a machine caused the change, so that the cooldown applies. */
  byAgent: boolean;
  base?: unknown;
  extra?: string;
}

export class PendingFirings {
  readonly #live: LiveArtifacts;
  readonly #pending = new Map<string, PendingFiring>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  queue(artifactId: string, name: string, { reason, byAgent, base, extra }: NewFiring): void {
    const { triggerDelayMs } = LIVE_TIMING;
    const pending = this.#pending.get(keyOf(artifactId, name));
    if (pending) {
      pending.reasons.add(reason);
      if (extra !== undefined) pending.extra = extra;
      if (!byAgent && pending.isCooling) this.#wait(artifactId, name, pending, triggerDelayMs);
      return;
    }
    const firing = { reasons: new Set([reason]), base, extra, isCooling: false };
    this.#pending.set(keyOf(artifactId, name), firing);
    const cooldown = byAgent ? this.#cooldown(artifactId, name) : 0;
    this.#wait(artifactId, name, firing, Math.max(triggerDelayMs, cooldown));
  }

  drop(artifactId: string, name: string): void {
    clearTimeout(this.#pending.get(keyOf(artifactId, name))?.timer);
    this.#pending.delete(keyOf(artifactId, name));
  }

  /** Returns the milliseconds until the rule may fire again for a change by an agent. */
  #cooldown(artifactId: string, name: string): number {
    const { store, now } = this.#live.engine;
    const lastFired = triggerRows(store, artifactId, name).get(name)?.last_fired;
    if (!lastFired) return 0;
    const { triggerCooldownMs } = LIVE_TIMING;
    // Limit the result to the whole cooldown, because the clock may have been set back.
    return Math.min(Date.parse(lastFired) + triggerCooldownMs - now().getTime(), triggerCooldownMs);
  }

  #wait(artifactId: string, name: string, firing: PendingFiring, ms: number): void {
    clearTimeout(firing.timer);
    firing.isCooling = ms > LIVE_TIMING.triggerDelayMs;
    firing.timer = startTimer(this.#live.engine.store, 'Live-Artefakte: Trigger', ms, () => {
      try {
        this.#due(artifactId, name, firing);
      } catch (error) {
        if (error instanceof StorageError) this.#wait(artifactId, name, firing, STORE_RETRY_MS);
        else this.drop(artifactId, name);
        throw error;
      }
    });
  }

  #due(artifactId: string, name: string, firing: PendingFiring): void {
    const live = this.#live;
    const artifact = live.findLive(artifactId);
    const rule = artifact && findRule(live, artifact, name);
    if (artifact && rule) {
      const team = teamOf(live, artifact);
      if (live.engine.agentBusy(wokenAgent(rule, team))) {
        this.#wait(artifactId, name, firing, LIVE_TIMING.triggerDelayMs);
        return;
      }
      const change = changeSince(live, artifact, rule, firing.base);
      if (change !== null) {
        const reasons = [...firing.reasons].join('; ');
        fireTrigger(live, artifact, rule, { reasons, change, extra: firing.extra });
      }
    }
    this.drop(artifactId, name);
  }
}

const keyOf = (artifactId: string, name: string): string => `${artifactId}:${name}`;

/**
 * Returns the description of the changes for a rule that watches changes, and an empty text for other rules. Returns
 * null if the reason for firing no longer exists.
 */
function changeSince(
  { engine }: LiveArtifacts,
  artifact: LiveArtifact,
  { spec: { when } }: Rule,
  base: unknown,
): string | null {
  if ('op' in when) {
    const current = storedValue(engine.store, artifact, when.dataset);
    return current && evaluateCondition(current.value, when) ? '' : null;
  }
  if (!('changed' in when)) return '';
  // The change would list the entries that were there before.
  if (isHeld(engine.store, artifact, when.dataset)) return null;
  return describeChange(base, storedValue(engine.store, artifact, when.dataset)?.value ?? null);
}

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
  const { projectId } = artifact;
  const isArchived = Boolean(projectId && live.engine.store.projectArchived(projectId));
  // Only people start runs for an archived project.
  if (watching.length === 0 || (isArchived && writer.origin !== 'user' && writer.origin !== 'page')) return;
  const team = teamOf(live, artifact);
  for (const rule of watching) {
    const reason = reasonFor(live, artifact, rule, value);
    if (reason === null || isOwnChange(live, artifact, rule, team, writer)) continue;
    const byAgent = isReactive(live, artifact, rule, writer);
    live.pendingFirings.queue(artifact.id, rule.name, { reason, byAgent, base: previous });
  }
}

/** Stores the new state of a rule's condition. Returns the reason for firing, or null if the rule does not fire. */
function reasonFor(
  live: LiveArtifacts,
  { id }: LiveArtifact,
  { name, spec: { when } }: Rule,
  value: unknown,
): string | null {
  if ('changed' in when) return `${when.dataset} hat sich geändert`;
  if (!('op' in when)) return null;
  const before = live.ruleState(id, name);
  const isMet = evaluateCondition(value, when);
  if (isMet !== before) live.setRuleState(id, name, isMet);
  return isMet && before !== true ? conditionMet(triggerWhenText(when)) : null;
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
  const agentId = wokenAgent(rule, team);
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
