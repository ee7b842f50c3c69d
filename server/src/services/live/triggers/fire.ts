/**
 * Lets rules and people's changes wake agents. Each occasion enters the queue of everything that waits for an agent in
 * the transaction of its cause. There, further changes belong to it until its agent begins.
 *
 * Keep in mind:
 * - Nothing that can be in the way of the agent is asked for here, but only in the queue (`waiting.ts`).
 * - Every run that somebody else than a trigger starts has to pass `live.allowTrigger` first.
 * - `contextText` shortens values and replaces angle brackets, so an agent that is to change data gets `live.readText`.
 * - In tests, `wakeScene()` notes the wake-ups and moves clock and timers together.
 */

import { fields, textOf, textsOf } from '@norv/shared/json';
import { LIVE_TIMING } from '@norv/shared/live/limits';
import type { Artifact } from '@norv/shared/records/artifact';
import { cutWithEllipsis } from '@norv/shared/text';
import type { WaitingTurn } from '#db/store/waiting-turns.ts';
import { inertText } from '#prompts/result-block.ts';
import { missedText } from '#services/routines/missed.ts';
import { areDeleted, givenIds, missingEntries } from '../datasets/lists.ts';
import { storedValue } from '../datasets/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { tellPagePeople } from '../news.ts';
import { ownEntry } from '../schema.ts';
import type { MissingWorker } from '../team.ts';
import { jsonText } from '../text.ts';
import { firingWorker } from './approval.ts';
import { closedFiring, type OpenFiring } from './firing-text.ts';
import { findRule, noteSkipTime, triggerRows } from './rules.ts';
import { firingOf, isOpen, readableFiring } from './waiting.ts';

/** An agent can read the text of a longer firing only in part, so further changes get a firing of their own. */
const LONG_FIRING_CHARS = 2000;
const LONG_FIRING_LINES = 30;
const DAY_MS = 24 * 60 * 60_000;

interface Occasion {
  reason: string;
  /** Whether an agent or a machine caused the change, so that the rule has to rest after its last firing. */
  byAgent?: boolean;
  /** The value of the dataset before the change. */
  base?: unknown;
  /** Whether a call of the webhook changed the dataset. The agent has to read of each one. */
  isCall?: boolean;
  /**
   * Whether the agent has to read of entries that have come and gone again while it was busy. These are the older mails
   * of an app that lists only the newest ones, and orders that a colleague has moved to another list.
   */
  tellsGone?: boolean;
  /**
   * More text for the agent: the call of the webhook, already marked as data from outside, or the times that a schedule
   * has missed. The occasion is then work of its own.
   */
  extra?: string | undefined;
}

/**
 * Fires a rule. Call in the transaction of the cause, so that a restart does not lose it. A paused rule does nothing,
 * so what waits for one was there before the pause.
 *
 * Changes are collected for a few seconds. If an agent caused them, they also wait until five minutes after the rule
 * last fired. This slows down agents that react to each other's changes.
 */
export function fireRule(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  { reason, byAgent = false, base, isCall = false, tellsGone = false, extra }: Occasion,
): void {
  const row = triggerRows(live.engine.store, artifactId, name).get(name);
  const artifact = live.findStored(artifactId);
  const rule = artifact && findRule(live, artifact, name);
  if (!rule || row?.paused === 1) return;
  const { when } = rule.spec;
  const worker = firingWorker(live, artifact, rule, live.team(artifact));
  const isScheduled = 'schedule' in when;
  if (isScheduled && worker.reason !== null) {
    noteSkip(live, artifact, name, worker);
    return;
  }
  const after = row?.last_fired ?? '';
  const now = live.engine.now().getTime();
  const { triggerCooldownMs, triggerDelayMs } = LIVE_TIMING;
  const rested = byAgent && after ? Date.parse(after) + triggerCooldownMs : 0;
  // The clock may have been set back since the last firing.
  const due = Math.max(now + triggerDelayMs, Math.min(rested, now + triggerCooldownMs));
  const until = new Date(isScheduled ? now : due).toISOString();
  const entry = openEntries(live, artifactId).find((one) => firingOf(one).rule === name);
  const isClosed = tellsGone && entry !== undefined && closeBeforeLoss(live, artifact, entry, base);
  if (entry && extra === undefined && !isClosed) {
    join(live, artifact, entry, { reason, until, isCall });
    return;
  }
  const firing: OpenFiring = { ...{ rule: name, when, reasons: [reason], base, extra, after, until } };
  live.wakeFor(artifact, worker, JSON.stringify(firing), { byTrigger: true });
}

/** Adds an occasion to a firing that waits. Many changes cause one run, however long the agent can't begin. */
function join(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  entry: WaitingTurn,
  { reason, until, isCall }: { reason: string; until: string; isCall: boolean },
): void {
  const { now, waiting } = live.engine;
  const firing = firingOf(entry);
  const reasons = textsOf(firing.reasons);
  const before = textOf(firing.until);
  const joined = {
    ...firing,
    reasons: [...new Set([...reasons, reason])],
    until: until < before ? until : before,
  };
  // A page may write all the time, and causes one firing. Calls of the webhook are limited in number.
  const mayClose = isCall || before < now().toISOString();
  const closed = mayClose ? closedFiring(live, artifact, joined) : null;
  // A firing is dropped after three days of waiting, so new changes must not join one from long ago.
  const isFull = now().getTime() - Date.parse(entry.created) > DAY_MS || isLong(closed?.details ?? '');
  if (closed && isFull) waiting.rewrite(entry, JSON.stringify({ ...closed, until: joined.until }));
  else if (!reasons.includes(reason) || until < before) waiting.rewrite(entry, JSON.stringify(joined));
}

/**
 * Gives a waiting firing its text from the value before the change if new entries have left the list since. Otherwise
 * the agent would never read of them. Returns whether it did.
 */
function closeBeforeLoss(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  entry: WaitingTurn,
  previous: unknown,
): boolean {
  const firing = firingOf(entry);
  const current = storedValue(live.engine.store, artifact, textOf(fields(firing.when).dataset))?.value;
  const gone = missingEntries(missingEntries(previous, current), firing.base);
  const closed = areDeleted(gone, previous, current) ? closedFiring(live, artifact, firing, previous) : null;
  if (!closed) return false;
  const names = gone.map((entry) => givenIds(entry)[0] ?? jsonText(entry)).join(', ');
  // People may have answered a mail themselves.
  const note = `Inzwischen nicht mehr in der Liste, vielleicht schon erledigt: ${inertText(cutWithEllipsis(names, 500))}`;
  const details = `${closed.details}\n${note}`;
  live.engine.waiting.rewrite(entry, JSON.stringify({ ...closed, details, until: firing.until }));
  return true;
}

const isLong = (details: string): boolean =>
  details.length > LONG_FIRING_CHARS || details.split('\n').length > LONG_FIRING_LINES;

/** Wakes the responsible agent after a person has changed a dataset. Call in the transaction that stores the change. */
export function fireEdit(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  origin: 'user' | 'page',
): void {
  const { now, waiting } = live.engine;
  const artifact = live.artifact(artifactId);
  const worker = live.team(artifact).workerFor(ownEntry(artifact.schema.datasets, name)?.owner);
  const agentId = worker.reason === null ? worker.agentId : null;
  const entry = openEntries(live, artifactId).find(
    (one) => one.agentId === agentId && firingOf(one).edits !== undefined,
  );
  const stored = entry ? firingOf(entry) : {};
  const edits = fields(stored.edits);
  if (edits[name] === origin) return;
  const until = stored.until ?? new Date(now().getTime() + LIVE_TIMING.wakeDelayMs).toISOString();
  const text = JSON.stringify({ edits: { ...edits, [name]: origin }, until });
  if (entry) waiting.rewrite(entry, text);
  else live.wakeFor(artifact, worker, text);
}

/** Returns what no turn has taken yet, and to which further changes belong. */
function openEntries(live: LiveArtifacts, artifactId: string): WaitingTurn[] {
  return live.engine.waiting.open({ ref: artifactId }).filter((entry) => isOpen(firingOf(entry)));
}

/** Changes the lists with which waiting firings will compare a dataset. */
export function changeFirings(
  live: LiveArtifacts,
  artifactId: string,
  dataset: string,
  change: (before: unknown[]) => unknown[],
): void {
  for (const entry of openEntries(live, artifactId)) {
    const firing = firingOf(entry);
    if (fields(firing.when).dataset !== dataset || !Array.isArray(firing.base)) continue;
    live.engine.waiting.rewrite(entry, JSON.stringify({ ...firing, base: change(firing.base) }));
  }
}

/**
 * Gives the waiting firings their texts. Call before the schema or a rule changes, so that each order reaches its agent
 * as it came, whatever the page looks like later. Without a name, this concerns all rules of the page.
 */
export function closeFirings(live: LiveArtifacts, artifactId: string, name?: string): void {
  const { waiting } = live.engine;
  const artifact = live.findStored(artifactId);
  if (!artifact) return;
  for (const entry of openEntries(live, artifactId)) {
    const firing = firingOf(entry);
    if (firing.edits !== undefined || firing.rule !== (name ?? firing.rule)) continue;
    const closed = (name === undefined ? readableFiring : closedFiring)(live, artifact, firing);
    if (closed) waiting.rewrite(entry, JSON.stringify({ ...closed, until: firing.until }));
    else waiting.drop([entry]);
  }
}

/**
 * Notes that a schedule was due and woke nobody. It goes on with its next time. The people of the page read one line
 * until the schedule has fired again.
 */
function noteSkip(live: LiveArtifacts, artifact: LiveArtifact, name: string, worker: MissingWorker): void {
  const { store, now } = live.engine;
  const { id, title } = artifact;
  const { agentId: agent, reason, remedy } = worker;
  const row = triggerRows(store, id, name).get(name);
  if ((row?.last_skipped ?? '') > (row?.last_fired ?? '')) return;
  const time = now().toISOString();
  store.transaction(() => {
    noteSkipTime(store, id, name, time);
    store.audit('norv', 'artifact.trigger_skipped', id, { name, agent, reason }, time);
    const text = `„${title}“ hat ausgelöst, und niemand kümmert sich darum: ${reason} — ${remedy}.`;
    tellPagePeople(live.engine, artifact, text);
    store.afterCommit(() => live.emitTriggers(id));
  });
}

/** Tells the people of a page at which times a schedule did not wake its agent, because the daemon was not running. */
export function tellMissed(
  { engine }: LiveArtifacts,
  { id, title, chatId }: Pick<Artifact, 'id' | 'title' | 'chatId'>,
  name: string,
  planned: readonly Date[],
): void {
  if (triggerRows(engine.store, id, name).get(name)?.paused === 1) return;
  tellPagePeople(engine, { chatId }, missedText(engine, `„${title}“`, planned));
}
