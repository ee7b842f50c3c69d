/**
 * Lets people approve and pause triggers. A trigger that wakes another agent than the maintainer, and a schedule
 * that an observer (L0) saved, fire only after the person has approved exactly this version of it.
 */

import type { LiveRuleSpec, LiveSchema, LiveTriggerState } from '@norv/shared/records/live';
import { HttpError } from '#base/http-error.ts';
import { sha256Hex } from '#base/sha256.ts';
import { statement } from '#db/statements.ts';
import { triggerSlotKey } from '#db/store/live-artifact-keys.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import type { Team, Worker } from '../team.ts';
import {
  findRule,
  labelOf,
  noTrigger,
  type Rule,
  removeTriggerRow,
  ruleWorker,
  type TriggerRow,
  triggerRows,
} from './rules.ts';

/** Returns the fingerprint of what a person approves. It is stored, so its calculation must never change. */
export function ruleHash(agentId: string, { when, instruction }: LiveRuleSpec): string {
  const approved = JSON.stringify([agentId, when, instruction]);
  return sha256Hex(approved).slice(0, 16);
}

export function needsApproval(rule: Rule, row: TriggerRow | undefined, team: Team): boolean {
  const { agentId } = ruleWorker(rule, team);
  if (row?.approved_rule === ruleHash(agentId, rule.spec)) return false;
  return agentId !== team.maintainer || isObserversSchedule(rule, row);
}

export function isUnapproved(live: LiveArtifacts, { id }: LiveArtifact, rule: Rule, team: Team): boolean {
  const row = triggerRows(live.engine.store, id, rule.name).get(rule.name);
  // Pausing a rule ends what waits for it, so it needs no approval any more.
  return row?.paused !== 1 && needsApproval(rule, row, team);
}

/** Returns who does what the rule has fired for. Nobody does before a person has approved the rule. */
export function firingWorker(live: LiveArtifacts, artifact: LiveArtifact, rule: Rule, team: Team): Worker {
  const worker = ruleWorker(rule, team);
  if (!isUnapproved(live, artifact, rule, team)) return worker;
  const { agentId } = worker;
  return {
    agentId,
    reason: `Der Trigger „${labelOf(rule)}“ ist neu oder geändert`,
    remedy: `er weckt ${live.agentName(agentId)} erst, wenn du ihn auf der Seite unter „Live“ einschaltest`,
  };
}

/** Whether an observer saved this schedule. The level at that time counts, so that schedules that run today go on. */
export function isObserversSchedule({ spec }: Rule, row: TriggerRow | undefined): boolean {
  return row !== undefined && row.observed_rule === observedHash(spec);
}

/** Marks the schedules that an observer has added or changed. Call in the transaction that stores the schema. */
export function markObserversSchedules(
  { store }: Pick<LiveArtifacts['engine'], 'store'>,
  artifactId: string,
  { triggers = {} }: LiveSchema,
  previous: LiveSchema | null,
): void {
  for (const [name, spec] of Object.entries(triggers)) {
    const before = ownEntry(previous?.triggers, name);
    if (!('schedule' in spec.when) || (before && observedHash(before) === observedHash(spec))) continue;
    statement(
      store.db,
      `INSERT INTO artifact_triggers (artifact_id, name, observed_rule) VALUES (?, ?, ?)
       ON CONFLICT (artifact_id, name) DO UPDATE SET observed_rule = excluded.observed_rule, approved_rule = NULL`,
    ).run(artifactId, name, observedHash(spec));
  }
}

/** Leaves the woken agent out, so that a schedule still waits when the page gets another maintainer. */
function observedHash(spec: LiveRuleSpec): string {
  return ruleHash('', spec);
}

export function setTriggerPaused(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  paused: boolean,
  seen?: string,
): LiveTriggerState[] {
  const { store } = live.engine;
  const artifact = live.artifact(artifactId);
  const rule = findRule(live, artifact, name);
  if (!rule) throw noTrigger(name);
  const team = live.team(artifact);
  const { agentId } = ruleWorker(rule, team);
  const hash = ruleHash(agentId, rule.spec);
  const label = `Trigger „${labelOf(rule)}“`;
  if (!paused && seen !== undefined && seen !== hash) {
    throw new HttpError(409, `${label} wurde inzwischen geändert — sieh ihn dir neu an.`);
  }
  const row = triggerRows(store, artifactId, name).get(name);
  if (!paused && seen === undefined && needsApproval(rule, row, team)) {
    throw new HttpError(
      400,
      `${label} weckt ${live.agentName(agentId)} — zum Freigeben die gesehene Fassung (rule) mitschicken.`,
    );
  }

  store.transaction(() => {
    statement(
      store.db,
      `INSERT INTO artifact_triggers (artifact_id, name, paused, approved_rule) VALUES (@artifactId, @name, @paused, @approved)
       ON CONFLICT (artifact_id, name) DO UPDATE SET paused = excluded.paused,
         approved_rule = coalesce(excluded.approved_rule, approved_rule),
         removed = CASE WHEN excluded.paused THEN removed END`,
    ).run({ artifactId, name, paused: Number(paused), approved: paused ? null : hash });
    if (paused) store.audit('human', 'artifact.trigger_paused', artifactId, { name });
    else {
      const { instruction } = rule.spec;
      store.audit('human', 'artifact.trigger_resumed', artifactId, {
        ...{ name, agent: agentId, rule: hash, instruction },
      });
    }
    live.afterCommit(artifactId, () => live.emitTriggers(artifactId));
  });
  return live.triggerStates(artifact);
}

/**
 * Resets the stored state of a person's rule. Call after it was created, changed or removed. `state` is the current
 * state of its condition. The rule is approved immediately, because a person wrote it. If it was paused, it stays
 * paused.
 */
export function ruleChanged(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  state: boolean | null = null,
): void {
  const { store } = live.engine;
  const artifact = live.findLive(artifactId);
  const rule = artifact && findRule(live, artifact, name);
  store.transaction(() => {
    store.deleteSetting(triggerSlotKey(artifactId, name));
    if (artifact && rule) {
      const approved = ruleHash(ruleWorker(rule, live.team(artifact)).agentId, rule.spec);
      statement(
        store.db,
        `INSERT INTO artifact_triggers (artifact_id, name, state, approved_rule) VALUES (?, ?, ?, ?)
         ON CONFLICT (artifact_id, name) DO UPDATE SET state = excluded.state,
           approved_rule = excluded.approved_rule, last_skipped = NULL`,
      ).run(artifactId, name, state === null ? null : Number(state), approved);
    } else {
      removeTriggerRow(store, artifactId, name);
    }
    store.afterCommit(() => live.emitTriggers(artifactId));
  });
}
