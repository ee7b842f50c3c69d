/**
 * The rules that will fire soon. The first relevant write queues a firing of the rule, and the reasons of further
 * writes are added to it. When its waiting time is over, the rule fires once for all of them (`fire.ts`).
 *
 * Changes are collected for a few seconds. If an agent caused them, they also wait until five minutes after the rule last
 * fired. This slows down agents that react to each other's changes. Nothing else holds up a firing here: everything that
 * can be in the way of its agent is asked for in the queue of waiting turns (`waiting.ts`).
 */

import { LIVE_TIMING } from '@norv/shared/live/limits';
import type { LivePushWhen } from '@norv/shared/records/live';
import { StorageError } from '#db/outage.ts';
import { valueStatement } from '#db/statements.ts';
import { evaluateCondition, triggerWhenText } from '../conditions.ts';
import type { LiveArtifact, LiveArtifacts, LiveWriter } from '../index.ts';
import type { Team } from '../team.ts';
import { STORE_RETRY_MS, startTimer } from '../timer.ts';
import { fireTrigger } from './fire.ts';
import { addPending, allPending, EDITS, type NewPending, readPending, removePending } from './pending.ts';
import { findRule, type Rule, rulesOf, ruleWorker, triggerRows } from './rules.ts';

interface Timer {
  timer: NodeJS.Timeout;
  /** Whether the firing waits longer than usual because the rule has just fired. */
  isCooling: boolean;
}

interface NewFiring extends NewPending {
  /** Whether an agent or a machine caused the change, so that the cooldown applies. */
  byAgent: boolean;
}

export class PendingFirings {
  readonly #live: LiveArtifacts;
  /** By rule: when to look at its stored firing. */
  readonly #timers = new Map<string, Timer>();

  constructor(live: LiveArtifacts) {
    this.#live = live;
  }

  /**
   * Call in the transaction of the cause, so that a restart does not lose it. A paused rule queues nothing, so what waits
   * for one was there before the pause.
   */
  queue(artifactId: string, name: string, { byAgent, ...firing }: NewFiring): void {
    const { store, now } = this.#live.engine;
    if (triggerRows(store, artifactId, name).get(name)?.paused === 1) return;
    const { triggerDelayMs } = LIVE_TIMING;
    const isFirst = addPending(store, artifactId, name, firing, now().toISOString());
    store.afterCommit(() => {
      const known = this.#timers.get(keyOf(artifactId, name));
      if (known && !isFirst) {
        if (!byAgent && known.isCooling) this.#wait(artifactId, name, triggerDelayMs);
        return;
      }
      const cooldown = byAgent ? this.#cooldown(artifactId, name) : 0;
      this.#wait(artifactId, name, Math.max(triggerDelayMs, cooldown));
    });
  }

  drop(artifactId: string, name: string): void {
    clearTimeout(this.#timers.get(keyOf(artifactId, name))?.timer);
    this.#timers.delete(keyOf(artifactId, name));
    removePending(this.#live.engine.store, artifactId, name);
  }

  /** Drops the firings of all rules of these artifacts. */
  dropAll(isConcerned: (artifactId: string) => boolean): void {
    for (const { artifactId, name } of allPending(this.#live.engine.store)) {
      if (name !== EDITS && isConcerned(artifactId)) this.drop(artifactId, name);
    }
  }

  /** Goes on with the firings that were stored before a restart. Call at each tick. */
  resume(): void {
    for (const { artifactId, name } of allPending(this.#live.engine.store)) {
      if (name === EDITS || this.#timers.has(keyOf(artifactId, name))) continue;
      this.#wait(artifactId, name, LIVE_TIMING.triggerDelayMs);
    }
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

  #wait(artifactId: string, name: string, ms: number): void {
    const key = keyOf(artifactId, name);
    clearTimeout(this.#timers.get(key)?.timer);
    const timer = startTimer(this.#live.engine.store, 'Live-Artefakte: Trigger', ms, () => {
      try {
        this.#live.engine.store.transaction(() => this.fireNow(artifactId, name));
      } catch (error) {
        if (error instanceof StorageError) this.#wait(artifactId, name, STORE_RETRY_MS);
        else this.drop(artifactId, name);
        throw error;
      }
    });
    this.#timers.set(key, { timer, isCooling: ms > LIVE_TIMING.triggerDelayMs });
  }

  /**
   * Fires the rule for what was collected, without waiting for more. Call in a transaction. Call it before a person's
   * deletion of the rule, so that the page's people read that nobody will work on this.
   */
  fireNow(artifactId: string, name: string): void {
    const live = this.#live;
    const pending = readPending(live.engine.store, artifactId, name);
    const artifact = live.findStored(artifactId);
    const rule = artifact && findRule(live, artifact, name);
    this.drop(artifactId, name);
    if (!pending || !rule) return;
    fireTrigger(live, artifact, rule, { ...pending, reasons: pending.reasons.join('; ') });
  }
}

const keyOf = (artifactId: string, name: string): string => `${artifactId}:${name}`;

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
  if ('changed' in when) return reasonText(when);
  if (!('op' in when)) return null;
  const before = live.ruleState(id, name);
  const isMet = evaluateCondition(value, when);
  if (isMet !== before) live.setRuleState(id, name, isMet);
  return isMet && before !== true ? reasonText(when) : null;
}

/** Returns why a rule that watches a dataset has fired. */
export function reasonText(when: Exclude<LivePushWhen, { red: true }>): string {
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
