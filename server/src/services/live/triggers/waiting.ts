/**
 * Work that triggers and people's changes have caused waits in the queue of everything that waits for an agent
 * (`engine/waiting/`). This file says which agent does the work, when its turn may start, and what it then reads.
 */

import { isDeepStrictEqual } from 'node:util';
import { type Fields, fields, parseJson, textOf } from '@norv/shared/json';
import { isUserRule, LIVE_LIMITS, LIVE_TIMING } from '@norv/shared/live/limits';
import { statement } from '#db/statements.ts';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { APP_HIDDEN } from '../app-value.ts';
import { isWithheld } from '../datasets/read.ts';
import { keepUnchecked } from '../held/late.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { appReadable } from '../sources/state.ts';
import type { Team, Worker } from '../team.ts';
import { firingWorker } from './approval.ts';
import { type ClosedFiring, closedFiring, editLines, instructionText } from './firing-text.ts';
import { findRule, type Rule, rulesOf, ruleWorker, triggerRows } from './rules.ts';

/** How long a turn waits after there were too many. */
const LIMIT_DELAY_MS = 60_000;

type WaitingFiring = Pick<WaitingTurn, 'agentId' | 'text'>;

/**
 * Reads the text of an entry: a firing (`firing-text.ts`), or `edits` with the origins of a person's changes by
 * dataset. Empty for a button's or a colleague's request, which is plain text.
 */
export const firingOf = ({ text }: Pick<WaitingTurn, 'text'>): Fields => fields(parseJson(text));

/** Whether further changes still belong to the firing. */
export const isOpen = ({ until, intro }: Fields): boolean => until !== undefined && intro === undefined;

// The agent that does the work

/**
 * Returns who does what waits for an agent: the same agent, or if it has left, who works on the page now. Nobody takes
 * over from an agent that a person has chosen for their rule.
 */
export function waitingWorker(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  entry: WaitingFiring,
  team: Team = live.team(artifact),
): Worker {
  if (entry.agentId === null) {
    const rule = presentRule(live, artifact, entry);
    if (rule) return firingWorker(live, artifact, rule, team);
    const [edited = ''] = Object.keys(fields(firingOf(entry).edits));
    return team.workerFor(ownEntry(artifact.schema.datasets, edited)?.owner);
  }
  const own = team.only(entry.agentId);
  if (own.reason === null) return own;
  const name = textOf(firingOf(entry).rule);
  const rule = isUserRule(name) ? findRule(live, artifact, name) : null;
  return rule ? ruleWorker(rule, team) : team.workerFor();
}

/** Returns the rule that has fired, also if an agent has given it another name before its approval. */
function presentRule(live: LiveArtifacts, artifact: LiveArtifact, entry: WaitingFiring): Rule | null {
  const { rule: name, when } = firingOf(entry);
  const isSame = ({ spec }: Rule) => when !== undefined && isDeepStrictEqual(spec.when, when);
  return findRule(live, artifact, textOf(name)) ?? rulesOf(live, artifact).find(isSame) ?? null;
}

/** Returns the text of an entry that gets its agent now, with the instruction that a person has approved meanwhile. */
export function assignedText(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  entry: WaitingFiring,
): string | null {
  const firing = firingOf(entry);
  const isMissing = firing.intro !== undefined && firing.instruction === undefined;
  const rule = isMissing ? presentRule(live, artifact, entry) : null;
  if (!rule) return entry.text;
  const instruction = instructionText(live, rule, live.team(artifact));
  return JSON.stringify({ ...firing, rule: rule.name, instruction });
}

// The start of the agent's turn

/** Returns for how many milliseconds more changes are collected before an agent is woken. */
export function collectingMs({ engine }: LiveArtifacts, entry: WaitingTurn): number {
  const { until } = firingOf(entry);
  const leftMs = typeof until === 'string' ? Date.parse(until) - engine.now().getTime() : 0;
  // The clock may have been set back.
  return leftMs > LIVE_TIMING.triggerCooldownMs ? 0 : Math.max(leftMs, 0);
}

/** Returns why the page's triggers can't wake the agent before tomorrow. */
export function dayObstacle(live: LiveArtifacts, { cause, ref, agentId }: WaitingTurn): string | null {
  if (cause !== 'trigger' || !agentId || !live.starts.isDayFull(ref, agentId)) return null;
  return `${live.agentName(agentId)} hat heute schon ${LIVE_LIMITS.triggersPerDay}-mal daran gearbeitet`;
}

/**
 * Returns after how many milliseconds to ask again whether the turn for these entries may start; 0 if it may start now.
 * Requests of people and colleagues never wait.
 */
export function startDelayMs(live: LiveArtifacts, entries: readonly WaitingTurn[]): number {
  const firings = entries.map(firingOf);
  if (firings.some(isRequest)) return 0;
  if (entries.some((entry) => live.starts.refusal(...startOf(entry)) !== null)) return LIMIT_DELAY_MS;
  // A schedule does not wait until its agent has finished other work.
  if (firings.some(({ when }) => 'schedule' in fields(when))) return 0;
  return live.engine.agentBusy(entries[0]?.agentId ?? '') ? LIVE_TIMING.triggerDelayMs : 0;
}

/** Records the firings with which a turn begins, and counts the turn. Requests were counted when they were made. */
export function firingsBegin(live: LiveArtifacts, entries: readonly WaitingTurn[]): void {
  const { store, now } = live.engine;
  const time = now().toISOString();
  const firings = entries.filter((entry) => !isRequest(firingOf(entry)));
  const starts = new Map(firings.map((entry) => [entry.cause, startOf(entry)]));
  store.transaction(() => {
    for (const start of starts.values()) live.starts.take(...start);
    for (const { ref: id, agentId: agent, text, answerId } of firings) {
      const { rule: name } = firingOf({ text });
      if (typeof name !== 'string' || answerId !== null) continue;
      statement(
        store.db,
        `INSERT INTO artifact_triggers (artifact_id, name, last_fired, fired_count) VALUES (@id, @name, @time, 1)
         ON CONFLICT (artifact_id, name) DO UPDATE SET last_fired = excluded.last_fired, fired_count = fired_count + 1`,
      ).run({ id, name, time });
      store.audit('norv', 'artifact.trigger', id, { name, agent }, time);
      store.afterCommit(() => live.emitTriggers(id));
    }
  });
}

const isRequest = ({ rule, edits }: ReturnType<typeof firingOf>) => rule === undefined && edits === undefined;

function startOf({ cause, ref, agentId }: WaitingTurn) {
  return [ref, cause === 'trigger' ? 'trigger' : 'user', agentId ?? ''] as const;
}

// The texts for the agent

/**
 * Returns the stored text of an entry that a turn takes now. Later changes get a firing of their own, also if this turn
 * fails. Returns null if the agent has nothing to read now.
 */
export function takenText(
  live: LiveArtifacts,
  { ref, text }: Pick<WaitingTurn, 'ref' | 'text'>,
): string | null {
  const firing = firingOf({ text });
  if (!isOpen(firing) || firing.edits !== undefined) return text ?? '';
  const closed = readableFiring(live, live.artifact(ref), firing);
  return closed && JSON.stringify(closed);
}

/**
 * Returns a firing with its text. Returns null if the reason for it no longer exists, or if the page hides the changes
 * from everybody now. The rules then fire again once the page shows them.
 */
export function readableFiring(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  firing: Fields,
): ClosedFiring | null {
  const closed = closedFiring(live, artifact, firing);
  if (closed?.dataset === undefined || !isWithheld(live, artifact, closed.dataset)) return closed;
  keepUnchecked(live.engine.store, artifact.id, closed.dataset, firing.base);
  return null;
}

/**
 * Returns the text of a firing for the agent that begins now. Returns null if a person has paused or deleted the rule
 * meanwhile. If they have changed its instruction, the new one holds. A trigger of an earlier schema keeps its
 * instruction, because a newer one may lack the person's approval.
 */
export function firingText(live: LiveArtifacts, artifactId: string, entry: WaitingFiring): string | null {
  const artifact = live.artifact(artifactId);
  const { rule: name, edits, intro, instruction, dataset, details } = firingOf(entry);
  if (edits !== undefined) return editLines(live, artifact, entry.agentId, fields(edits));
  if (typeof name !== 'string') return entry.text ?? '';
  const rule = isUserRule(name) ? findRule(live, artifact, name) : null;
  const isPaused = triggerRows(live.engine.store, artifactId, name).get(name)?.paused === 1;
  if (isPaused || (isUserRule(name) && !rule)) return null;
  const valid = rule ? instructionText(live, rule, live.team(artifact)) : instruction;
  if (typeof valid !== 'string') return null;
  // The agent may have taken over from one that could read more.
  const isHidden = typeof dataset === 'string' && !appReadable(live, artifact, dataset, entry.agentId);
  return `${textOf(intro)}${valid}${isHidden ? `\n${APP_HIDDEN}` : textOf(details)}`;
}
