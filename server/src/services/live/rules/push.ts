/** Push rules, with which people get notifications about an artifact. They wake no agent. */

import type { Fields } from '@norv/shared/json';
import { LIVE_LIMITS, PUSH_RULE_PREFIX } from '@norv/shared/live/limits';
import type { LivePushRuleSpec, LivePushRuleState } from '@norv/shared/records/live';
import { HttpError } from '#base/http-error.ts';
import { berlinDay } from '#base/time/berlin-time.ts';
import { statement } from '#db/statements.ts';
import { dayCount, setDayCount } from '#db/store/core.ts';
import { triggerSlotKey } from '#db/store/live-artifact-keys.ts';
import { tellPerson } from '#services/announce.ts';
import { triggerKind } from '../conditions.ts';
import type { LiveArtifact } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { noteSkipTime, removeTriggerRow, triggerRows, whenText } from '../triggers/rules.ts';
import { datasetMissing } from '../triggers/states.ts';
import { labelIn, newName, readPushWhen } from './check.ts';
import type { ArtifactRules } from './index.ts';
import { currentState } from './state.ts';
import {
  bareName,
  isPushRule,
  type RuleMap,
  readAllRules,
  readRules,
  type StoredRule,
  saveRules,
} from './stored.ts';

type RulesEngine = ArtifactRules['engine'];

/** The limits for the notifications of one rule. */
const PUSH_LIMITS = { perDay: 20, everyMs: 5 * 60_000 };
/** A change that comes this soon after a notification is on the page by the time the person looks. */
const UNREAD_MS = 30_000;

/** The key-value entry with the number of a rule's notifications today. */
const countKey = (artifactId: string, name: string): string =>
  triggerSlotKey(artifactId, PUSH_RULE_PREFIX + name);

export function createPush(
  { engine }: ArtifactRules,
  artifactId: string,
  given: Fields,
  userId: string,
): void {
  const artifact = engine.live.artifact(artifactId);
  const rules = readRules(engine.store, artifactId);
  const max = LIVE_LIMITS.triggerRules;
  if ([...rules.values()].filter((rule) => isOwn(rule, userId)).length >= max) {
    throw new HttpError(400, `Höchstens ${max} Push-Regeln pro Artefakt.`);
  }
  const name = newName(labelIn(given), rules);
  apply(engine, artifact, rules, name, given, userId, 'artifact.push_rule_created');
}

/** Changes a person's push rule. Its limits are not reset. */
export function updatePush(
  { engine }: ArtifactRules,
  artifactId: string,
  runtimeName: string,
  given: Fields,
  userId: string,
): void {
  const artifact = engine.live.artifact(artifactId);
  const rules = readRules(engine.store, artifactId);
  const name = mustFind(rules, runtimeName, userId);
  apply(engine, artifact, rules, name, given, userId, 'artifact.push_rule_changed');
}

function apply(
  { live, store, now }: RulesEngine,
  artifact: LiveArtifact,
  rules: RuleMap,
  name: string,
  given: Fields,
  userId: string,
  action: string,
): void {
  const { id } = artifact;
  const label = labelIn(given);
  const when = readPushWhen(live, artifact, name, given.when);
  const updated = now().toISOString();
  const rule: LivePushRuleSpec = { type: 'push', ...(label && { label }), when, by: userId, updated };
  const state = currentState(live, artifact, when);
  store.transaction(() => {
    saveRules(store, id, new Map(rules).set(name, rule), updated);
    statement(
      store.db,
      `INSERT INTO artifact_triggers (artifact_id, name, state) VALUES (?, ?, ?)
       ON CONFLICT (artifact_id, name) DO UPDATE SET state = excluded.state, last_skipped = NULL`,
    ).run(id, PUSH_RULE_PREFIX + name, state === null ? null : Number(state));
    store.audit('human', action, id, { name, when, user: userId });
  });
}

export function removePush(
  { engine: { live, store, now } }: ArtifactRules,
  artifactId: string,
  runtimeName: string,
  userId: string,
): void {
  live.artifact(artifactId);
  const rules = readRules(store, artifactId);
  const name = mustFind(rules, runtimeName, userId);
  rules.delete(name);
  store.transaction(() => {
    saveRules(store, artifactId, rules, now().toISOString());
    removeTriggerRow(store, artifactId, PUSH_RULE_PREFIX + name);
    store.deleteSetting(countKey(artifactId, name));
    store.audit('human', 'artifact.push_rule_removed', artifactId, { name, user: userId });
  });
}

/** People see and change only their own push rules, because a rule notifies the person who made it. */
const isOwn = (rule: StoredRule | undefined, userId: string): rule is LivePushRuleSpec =>
  isPushRule(rule) && rule.by === userId;

function mustFind(rules: RuleMap, runtimeName: string, userId: string): string {
  const name = bareName(runtimeName);
  if (!isOwn(rules.get(name), userId)) throw new HttpError(404, `Push-Regel „${name}“ gibt es nicht.`);
  return name;
}

/** Resets the limits of the push rules. Called when a person switches live off. */
export function resetPush({ engine: { store } }: ArtifactRules, artifactId: string): void {
  store.transaction(() => {
    statement(
      store.db,
      `UPDATE artifact_triggers SET last_fired = NULL, last_skipped = NULL
       WHERE artifact_id = ? AND substr(name, 1, length(?)) = ?`,
    ).run(artifactId, PUSH_RULE_PREFIX, PUSH_RULE_PREFIX);
    for (const key of store.heartbeatKeys(countKey(artifactId, ''))) store.deleteSetting(key);
  });
}

/** Returns a person's push rules. */
export function pushStatesFor(
  { engine: { live, store, now } }: ArtifactRules,
  artifactId: string,
  userId: string,
): LivePushRuleState[] {
  const artifact = live.artifact(artifactId);
  const rows = triggerRows(store, artifactId);
  const today = berlinDay(now());
  return [...readRules(store, artifactId)].flatMap(([name, rule]): LivePushRuleState[] => {
    if (!isOwn(rule, userId)) return [];
    const { when } = rule;
    const kind = triggerKind(when);
    if (kind !== 'changed' && kind !== 'condition' && kind !== 'red') return [];
    const row = rows.get(PUSH_RULE_PREFIX + name);
    return [
      {
        name: PUSH_RULE_PREFIX + name,
        label: rule.label || name,
        whenText: whenText(live, when),
        kind,
        spec: rule,
        ...(!ownEntry(artifact.schema.datasets, when.dataset) && { problem: datasetMissing(when.dataset) }),
        lastFired: row?.last_fired ?? null,
        firedCount: row?.fired_count ?? 0,
        today: dayCount(store, countKey(artifactId, name), today),
        maxPerDay: PUSH_LIMITS.perDay,
        lastSkipped: row?.last_skipped ?? null,
      },
    ];
  });
}

/** Tells people which of their rules can't notify them any more, because an agent has left out the dataset. */
export function tellEndedPush(
  { engine }: ArtifactRules,
  { id, title }: LiveArtifact,
  isLeftOut: (dataset: string) => boolean,
): void {
  const { store } = engine;
  for (const [name, rule] of readRules(store, id)) {
    if (!isPushRule(rule) || !isLeftOut(rule.when.dataset) || !store.seesArtifact(id, rule.by)) continue;
    const text =
      `„${title}“: „${rule.label || name}“ meldet sich nicht mehr, weil die neue Fassung „${rule.when.dataset}“ nicht ` +
      'mehr hat. Unter „Live“ über der Seite änderst du die Regel bei „Push an dich“.';
    tellPerson(engine, rule.by, text);
  }
}

/**
 * Notifies the rule's person, unless they can no longer see the artifact or the rule's limits are reached. An open page
 * shows the notification only for a moment, so it also stays in the person's own conversation with the CEO.
 */
export function notify(
  rules: ArtifactRules,
  artifact: LiveArtifact,
  name: string,
  rule: LivePushRuleSpec,
  reason: string,
): void {
  const { engine } = rules;
  const { store } = engine;
  const { id, title } = artifact;
  const { by: userId } = rule;
  if (!store.seesArtifact(id, userId)) return;

  const now = engine.now();
  const time = now.toISOString();
  const runtimeName = PUSH_RULE_PREFIX + name;
  const row = triggerRows(store, id, runtimeName).get(runtimeName);
  const today = berlinDay(now);
  const count = dayCount(store, countKey(id, name), today);
  if (isLimited(row?.last_fired, count, now)) {
    store.transaction(() => {
      noteSkipTime(store, id, runtimeName, time);
      // Log only the first blocked notification in a row, because a dataset may change every second.
      if (!row?.last_skipped) store.audit('norv', 'artifact.push_skipped', id, { name, user: userId }, time);
    });
    return;
  }

  const isLast = count + 1 === PUSH_LIMITS.perDay;
  const text = `${rule.label || name}: ${reason}${isLast ? ' (letzte Mitteilung dieser Regel für heute)' : ''}`;
  store.transaction(() => {
    statement(
      store.db,
      `INSERT INTO artifact_triggers (artifact_id, name, last_fired, fired_count) VALUES (?, ?, ?, 1)
       ON CONFLICT (artifact_id, name) DO UPDATE SET last_fired = excluded.last_fired,
         fired_count = fired_count + 1, last_skipped = NULL`,
    ).run(id, runtimeName, time);
    setDayCount(store, countKey(id, name), today, count + 1);
    store.audit('norv', 'artifact.push', id, { name, user: userId }, time);
    tellPerson(engine, userId, `„${title}“ — ${text}`, { isPushed: true });
  });
  const states = pushStatesFor(rules, id, userId);
  engine.emit({
    type: 'artifact.push',
    artifactId: id,
    userId,
    rule: runtimeName,
    title,
    text,
    rules: states,
  });
  engine.push?.artifact(userId, { artifactId: id, title, text });
}

function isLimited(lastFired: string | null | undefined, today: number, now: Date): boolean {
  // Use the absolute difference, because the clock may have been set back.
  const hasRested = !lastFired || Math.abs(now.getTime() - Date.parse(lastFired)) >= PUSH_LIMITS.everyMs;
  return !hasRested || today >= PUSH_LIMITS.perDay;
}

/**
 * Notifies people of what their rules have held back since the last notification, such as the second of two orders.
 * Called once a minute.
 */
export function tickHeldBack(rules: ArtifactRules): void {
  const { live, store, now } = rules.engine;
  const time = now();
  const today = berlinDay(time);
  for (const [artifactId, artifactRules] of readAllRules(store)) {
    const rows = triggerRows(store, artifactId);
    for (const [name, rule] of artifactRules) {
      const { last_fired: fired = null, last_skipped: skipped = null } =
        rows.get(PUSH_RULE_PREFIX + name) ?? {};
      if (!isPushRule(rule) || !fired || !skipped || berlinDay(new Date(skipped)) !== today) continue;
      const isUnseen = Date.parse(skipped) - Date.parse(fired) > UNREAD_MS;
      if (!isUnseen || isLimited(fired, dayCount(store, countKey(artifactId, name), today), time)) continue;
      const artifact = live.findLive(artifactId);
      if (artifact)
        notify(rules, artifact, name, rule, 'seit der letzten Mitteilung noch einmal eingetreten');
    }
  }
}
