/**
 * Occasions of rules. A write that a rule watches queues one; further ones join it, and when its time is up, the rule
 * fires once for all of them (`fire.ts`).
 *
 * An occasion waits for a few seconds, and for as long as the woken agent works. One that an agent caused also waits
 * until five minutes after the rule's last firing, which slows down agents that answer each other's changes.
 */

import { LIVE_TIMING } from '@norv/shared/live/limits';
import { NotStored } from '#db/outage.ts';
import { valueStatement } from '#db/statements.ts';
import { describeChange } from '../change.ts';
import { evaluateCondition, triggerWhenText } from '../conditions.ts';
import { storedValue } from '../datasets.ts';
import type { LiveArtifact, LiveArtifacts, LiveWriter } from '../index.ts';
import { STORE_RETRY_MS, startTimer } from '../timer.ts';
import { fireTrigger } from './fire.ts';
import { findRule, type Rule, rulesOf, type Team, teamOf, triggerRows, wokenAgent } from './rules.ts';

interface Occasion {
  /** Equal reasons count once. */
  reasons: Set<string>;
  /** The dataset's value before the first change. */
  base?: unknown;
  /** Further text for the woken agent, already marked as outside data. */
  extra?: string;
  timer?: NodeJS.Timeout;
  /** Waits longer than usual because the rule has just fired. */
  isCooling: boolean;
}

interface NewOccasion {
  reason: string;
  /** An agent or a machine caused it, so the cooldown applies. */
  byAgent: boolean;
  base?: unknown;
  extra?: string;
}

export class Occasions {
  readonly #live: LiveArtifacts;
  readonly #pending = new Map<string, Occasion>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  queue(artifactId: string, name: string, { reason, byAgent, base, extra }: NewOccasion): void {
    const { triggerDelayMs } = LIVE_TIMING;
    const pending = this.#pending.get(keyOf(artifactId, name));
    if (pending) {
      pending.reasons.add(reason);
      if (extra !== undefined) pending.extra = extra;
      if (!byAgent && pending.isCooling) this.#wait(artifactId, name, pending, triggerDelayMs);
      return;
    }
    const occasion = { reasons: new Set([reason]), base, extra, isCooling: false };
    this.#pending.set(keyOf(artifactId, name), occasion);
    const cooldown = byAgent ? this.#cooldown(artifactId, name) : 0;
    this.#wait(artifactId, name, occasion, Math.max(triggerDelayMs, cooldown));
  }

  drop(artifactId: string, name: string): void {
    clearTimeout(this.#pending.get(keyOf(artifactId, name))?.timer);
    this.#pending.delete(keyOf(artifactId, name));
  }

  /** The milliseconds until the rule may fire again for an agent. */
  #cooldown(artifactId: string, name: string): number {
    const { store, now } = this.#live.engine;
    const lastFired = triggerRows(store, artifactId, name).get(name)?.last_fired;
    if (!lastFired) return 0;
    const { triggerCooldownMs } = LIVE_TIMING;
    // Never more than the whole time, even if the clock was set back.
    return Math.min(Date.parse(lastFired) + triggerCooldownMs - now().getTime(), triggerCooldownMs);
  }

  #wait(artifactId: string, name: string, occasion: Occasion, ms: number): void {
    clearTimeout(occasion.timer);
    occasion.isCooling = ms > LIVE_TIMING.triggerDelayMs;
    occasion.timer = startTimer(this.#live.engine.store, 'Live-Artefakte: Trigger', ms, () => {
      try {
        this.#due(artifactId, name, occasion);
      } catch (error) {
        if (error instanceof NotStored) this.#wait(artifactId, name, occasion, STORE_RETRY_MS);
        else this.drop(artifactId, name);
        throw error;
      }
    });
  }

  #due(artifactId: string, name: string, occasion: Occasion): void {
    const live = this.#live;
    const artifact = live.findLive(artifactId);
    const rule = artifact && findRule(live, artifact, name);
    if (artifact && rule) {
      const team = teamOf(live, artifact);
      if (live.engine.agentBusy(wokenAgent(rule, team))) {
        this.#wait(artifactId, name, occasion, LIVE_TIMING.triggerDelayMs);
        return;
      }
      const change = changeSince(live, artifact, rule, occasion.base);
      if (change !== null) {
        const reasons = [...occasion.reasons].join('; ');
        fireTrigger(live, artifact, rule, { reasons, change, extra: occasion.extra });
      }
    }
    this.drop(artifactId, name);
  }
}

const keyOf = (artifactId: string, name: string): string => `${artifactId}:${name}`;

/** The text for a rule that watches changes; empty for other rules. Null when the occasion has passed by now. */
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
  return describeChange(base, storedValue(engine.store, artifact, when.dataset)?.value ?? null);
}

/** Called after each stored change. Conditions remember their state, and fire only when it turns true. */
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
  if (watching.length === 0) return;
  const team = teamOf(live, artifact);
  for (const rule of watching) {
    const reason = reasonFor(live, artifact, rule, value);
    if (reason === null || isOwnChange(live, artifact, rule, team, writer)) continue;
    const byAgent = isReactive(live, artifact, rule, writer);
    live.occasions.queue(artifact.id, rule.name, { reason, byAgent, base: previous });
  }
}

/** Stores the new state of a condition. Null when the rule doesn't fire. */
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

/** Makes "tickets > 10 ist jetzt erfüllt" of "wenn tickets > 10". */
export function conditionMet(whenText: string): string {
  return `${whenText.replace(/^wenn /, '')} ist jetzt erfüllt`;
}

/** An agent isn't woken for what it did itself, which includes what its run changes in the daemon's own figures. */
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

/** Whether an agent or a machine caused the change. A page that writes without a person may be answering an agent. */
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
