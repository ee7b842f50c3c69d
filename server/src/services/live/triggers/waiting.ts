/**
 * What triggers and people's changes have caused waits in the queue of everything that waits for an agent
 * (`engine/waiting/`). This file says who does it, when its turn may start, and what the agent reads.
 */

import { isDeepStrictEqual } from 'node:util';
import { fields, parseJson, textOf } from '@norv/shared/json';
import { isUserRule, LIVE_LIMITS, LIVE_TIMING } from '@norv/shared/live/limits';
import type { LiveConditionWhen, LiveRuleWhen } from '@norv/shared/records/live';
import type { Store } from '#db/store/index.ts';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { inertText } from '#prompts/result-block.ts';
import { APP_HIDDEN } from '../app-value.ts';
import { evaluateCondition } from '../conditions.ts';
import { storedValue } from '../datasets/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { pageAuthor } from '../members.ts';
import { appReadable } from '../sources/state.ts';
import type { Team, Worker } from '../team.ts';
import { needsApproval } from './approval.ts';
import { findRule, labelOf, type Rule, rulesOf, ruleWorker, triggerRows } from './rules.ts';

/** How long a turn waits after there were too many. */
const LIMIT_DELAY_MS = 60_000;

/** The text of an entry in the queue. A button's or a colleague's request is plain text instead. */
export interface StoredFiring {
  /** The runtime name of the rule. */
  rule: string;
  when: LiveRuleWhen;
  intro: string;
  /** Missing until a person has approved the rule. */
  instruction?: string;
  /** The dataset whose changes are in the details. */
  dataset?: string;
  details: string;
  /** The value before the changes, and when the rule had fired before. Missing if nothing can be added to them. */
  base?: unknown;
  after?: string;
}

export type EditOrigin = 'user' | 'page';

/** The changes of a person in datasets marked with `wake`, as they wait in the queue. */
export interface StoredEdits {
  edits: Readonly<Record<string, EditOrigin>>;
}

type WaitingFiring = Pick<WaitingTurn, 'agentId' | 'text'>;

export const firingOf = ({ text }: Pick<WaitingTurn, 'text'>) => fields(parseJson(text));

/** Returns the firings of a rule that no turn of this agent has taken, oldest first. Without a name, returns edits. */
export function openFirings(
  live: LiveArtifacts,
  artifactId: string,
  name: string | null,
  { agentId, reason }: Worker,
): WaitingTurn[] {
  const whose = reason === null ? agentId : null;
  return live.engine.waiting.open({ ref: artifactId }).filter((entry) => {
    const { rule, edits } = firingOf(entry);
    return entry.agentId === whose && (name === null ? edits !== undefined : rule === name);
  });
}

export function isMet(store: Store, artifact: LiveArtifact, when: LiveConditionWhen): boolean {
  const current = storedValue(store, artifact, when.dataset);
  return current !== null && evaluateCondition(current.value, when);
}

// Who does it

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
    return rule ? firingWorker(live, artifact, rule, team) : team.workerFor();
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
  const isMissing = firing.rule !== undefined && firing.instruction === undefined;
  const rule = isMissing ? presentRule(live, artifact, entry) : null;
  if (!rule) return entry.text;
  const instruction = instructionText(live, rule, live.team(artifact));
  return JSON.stringify({ ...firing, rule: rule.name, instruction });
}

// When its turn may start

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

/** Counts the turn that begins with these entries. Requests were counted when they were made. */
export function countStart(live: LiveArtifacts, entries: readonly WaitingTurn[]): void {
  const firings = entries.filter((entry) => !isRequest(firingOf(entry)));
  const starts = new Map(firings.map((entry) => [entry.cause, startOf(entry)]));
  for (const start of starts.values()) live.starts.take(...start);
}

const isRequest = ({ rule, edits }: ReturnType<typeof firingOf>) => rule === undefined && edits === undefined;

function startOf({ cause, ref, agentId }: WaitingTurn) {
  return [ref, cause === 'trigger' ? 'trigger' : 'user', agentId ?? ''] as const;
}

// What the agent reads

/**
 * Returns the text of a stored firing for the agent that begins now. Empty if its condition is no longer met. Returns
 * null if a person has paused or deleted the rule meanwhile. If they have changed its instruction, the new one holds. A trigger of the schema keeps the instruction
 * with which it fired, because a newer one may lack the person's approval.
 */
export function firingText(live: LiveArtifacts, artifactId: string, entry: WaitingFiring): string | null {
  const { rule: name, edits, intro, instruction, dataset, details } = firingOf(entry);
  const artifact = live.findLive(artifactId);
  if (artifact && edits !== undefined) return editLines(live, artifact, entry.agentId, editsOf(edits));
  if (typeof name !== 'string') return entry.text ?? '';
  const rule = artifact && isUserRule(name) ? findRule(live, artifact, name) : null;
  const isPaused = triggerRows(live.engine.store, artifactId, name).get(name)?.paused === 1;
  if (isPaused || (isUserRule(name) && !rule)) return null;
  const valid = artifact && rule ? instructionText(live, rule, live.team(artifact)) : instruction;
  if (typeof valid !== 'string') return null;
  const { when } = (artifact && findRule(live, artifact, name)?.spec) ?? {};
  if (artifact && when && 'op' in when && !isMet(live.engine.store, artifact, when)) return '';
  // The agent may have taken over from one that could read more.
  const isHidden =
    artifact && typeof dataset === 'string' && !appReadable(live, artifact, dataset, entry.agentId);
  return `${textOf(intro)}${valid}${isHidden ? `\n${APP_HIDDEN}` : textOf(details)}`;
}

export function instructionText(live: LiveArtifacts, rule: Rule, team: Team): string {
  const instruction = inertText(rule.spec.instruction);
  if (isUserRule(rule.name)) {
    return `Der Nutzer hat diesen Trigger selbst angelegt (vom Nutzer, nicht im Schema). Anweisung dafür: ${instruction}`;
  }
  if (ruleWorker(rule, team).agentId === team.maintainer) return `Deine Anweisung dafür: ${instruction}`;
  return (
    `Er steht im Schema des Artefakts (Pfleger: ${live.agentName(team.maintainer)}), der Nutzer hat ihn für dich ` +
    `eingeschaltet. Anweisung dafür: ${instruction}`
  );
}

/** Reads the stored changes of a person. */
export function editsOf(stored: unknown): [name: string, origin: EditOrigin][] {
  return Object.entries(fields(stored)).map(([name, origin]) => [name, origin === 'page' ? 'page' : 'user']);
}

function editLines(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  agentId: string | null,
  edits: readonly [name: string, origin: EditOrigin][],
): string {
  const namesFrom = (origin: EditOrigin): string =>
    edits.flatMap(([name, from]) => (from === origin ? [`„${name}“`] : [])).join(', ');
  const [byUser, byPage] = [namesFrom('user'), namesFrom('page')];
  const author = pageAuthor(live.engine.store, artifact);
  const inPage =
    author === agentId
      ? `In der Seite wurde ${byPage} geändert.`
      : `In der Seite (Fassung von ${live.agentName(author)}) wurde ${byPage} geändert — prüf, ob das plausibel ist.`;
  return [byUser && `Der Nutzer hat ${byUser} im Viewer geändert.`, byPage && inPage]
    .filter(Boolean)
    .join('\n');
}
