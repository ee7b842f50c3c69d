/**
 * Detects the events for which people's rules fire: finished tasks, datasets that turn red, webhook calls and new data.
 */

import type { ServerEventOf } from '@norv/shared/events';
import { fields, listOf, parseJson } from '@norv/shared/json';
import { PUSH_RULE_PREFIX, USER_RULE_PREFIX } from '@norv/shared/live/limits';
import type { LivePushRuleSpec, LiveRuleSpec } from '@norv/shared/records/live';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { cutWithEllipsis } from '@norv/shared/text';
import { now } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { evaluateCondition, triggerWhenText } from '../conditions.ts';
import { storedValue } from '../datasets/stored.ts';
import { freshnessByDataset } from '../summary.ts';
import { conditionMet } from '../triggers/dataset-changes.ts';
import type { ArtifactRules } from './index.ts';
import { notify } from './push.ts';
import { isRed } from './state.ts';
import { isPushRule, isTriggerRule, readAllRules, readRules } from './stored.ts';

const TITLE_MAX_CHARS = 80;
const DONE_KEY = 'artifact-task-done';
const DONE_IDS_MAX = 100;

// Finished tasks

export function taskUpdated(rules: ArtifactRules, task: Task): void {
  const { store } = rules.engine;
  const { status, finished } = task;
  if (status !== 'done' || !finished) return;
  store.transaction(() => {
    if (isNewlyDone(store, task.id, finished)) queueTaskRules(rules, task, finished);
  });
}

function queueTaskRules(rules: ArtifactRules, task: Task, finished: Timestamp): void {
  const { store, live } = rules.engine;
  const { id, title, agentId, chatId } = task;

  for (const [artifactId, artifactRules] of readAllRules(store)) {
    const matching = [...artifactRules].filter(
      ([, rule]) => isTriggerRule(rule) && watchesTask(rule, task, finished),
    );
    // Tasks that the artifact's own wake-up created must not wake the artifact again.
    if (matching.length === 0 || rules.wokenBy(id) === artifactId) continue;
    const artifact = live.findLive(artifactId);
    if (!artifact || !store.inContext(chatId, live.artifactPrincipal(artifact))) continue;
    const by = agentId ? ` von ${live.agentName(agentId)}` : '';
    const reason = `Auftrag „${cutWithEllipsis(title, TITLE_MAX_CHARS)}“ (id ${id})${by} ist fertig`;
    for (const [name] of matching) {
      live.queueEvent(artifactId, USER_RULE_PREFIX + name, reason, { byAgent: true });
    }
  }
}

function watchesTask({ when, updated }: LiveRuleSpec, task: Task, finished: Timestamp): boolean {
  // Ignore tasks that ended before the rule was changed. If the clock was ahead at that time, the rule's date is in the
  // future and does not count.
  const isNewer = updated && updated > finished && updated <= now();
  if (!('task' in when) || isNewer) return false;
  const { agent, project } = when.task;
  return (!agent || agent === task.agentId) && (!project || project === task.projectId);
}

/**
 * Whether the task has just finished. A finished task is reported again after every change, so the newest end time and
 * its tasks are stored. If the clock was set back and that time is in the future, it is ignored, because no task would
 * count as new until then.
 */
function isNewlyDone(store: Store, taskId: string, finished: Timestamp): boolean {
  const mark = fields(parseJson(store.readSetting(DONE_KEY)?.value));
  const time = now();
  if (finished > time) return false;
  const at = typeof mark.at === 'string' && mark.at <= time ? mark.at : '';
  const ids = listOf(mark.ids);
  if (finished < at || (finished === at && ids.includes(taskId))) return false;
  const handled = finished === at ? [...ids, taskId].slice(-DONE_IDS_MAX) : [taskId];
  store.writeSetting(DONE_KEY, JSON.stringify({ at: finished, ids: handled }));
  return true;
}

// Datasets that turn red

/** Detects datasets that have turned red. Called once a minute. */
export function tickRedRules(rules: ArtifactRules): void {
  const { live, store } = rules.engine;
  for (const [artifactId, artifactRules] of readAllRules(store)) {
    const redRules = [...artifactRules].filter(([, rule]) => 'red' in rule.when);
    const artifact = redRules.length > 0 && live.findLive(artifactId);
    if (!artifact) continue;
    const freshness = freshnessByDataset(live, artifact);
    for (const [name, rule] of redRules) {
      if (!('red' in rule.when)) continue;
      const { dataset } = rule.when;
      const runtimeName = (isPushRule(rule) ? PUSH_RULE_PREFIX : USER_RULE_PREFIX) + name;
      const state = freshness.get(dataset);
      const before = live.ruleState(artifactId, runtimeName);
      if (isRed(state) === before) continue;
      const reason = `${dataset} ist ${state === 'error' ? 'fehlerhaft (Quelle meldet Fehler)' : 'überfällig'}`;
      const fires = isRed(state) && before !== null;
      store.transaction(() => {
        live.setRuleState(artifactId, runtimeName, isRed(state));
        if (fires && !isPushRule(rule)) live.queueEvent(artifactId, runtimeName, reason, { byAgent: false });
      });
      if (fires && isPushRule(rule)) notify(rules, artifact, name, rule, reason);
    }
  }
}

// Webhooks

/**
 * Queues the rules that fire at a webhook call. Call in the transaction that writes its data. `excerpt` is the content
 * of the call, marked as outside data.
 */
export function webhookCalled({ engine }: ArtifactRules, artifactId: string, excerpt: string): void {
  for (const [name, { when }] of readRules(engine.store, artifactId)) {
    if (!('webhook' in when)) continue;
    const occasion = { byAgent: false, extra: excerpt };
    engine.live.queueEvent(artifactId, USER_RULE_PREFIX + name, 'Webhook aufgerufen', occasion);
  }
}

// Push rules after a write

export function dataChanged(rules: ArtifactRules, event: ServerEventOf<'artifact.data'>): void {
  const { live, store } = rules.engine;
  const { artifactId, name: dataset } = event;
  const watching = [...readRules(store, artifactId)].filter(
    (entry): entry is [string, LivePushRuleSpec] =>
      isPushRule(entry[1]) && entry[1].when.dataset === dataset && !('red' in entry[1].when),
  );
  const artifact = watching.length > 0 && live.findLive(artifactId);
  if (!artifact) return;

  const isQuiet = live.quietNow(artifactId);
  const origin = event.dataset?.origin;
  // The event does not contain large values, so read them from the store.
  const value = event.dataset?.large ? storedValue(store, artifact, dataset)?.value : event.dataset?.value;
  for (const [name, rule] of watching) {
    const { when } = rule;
    if ('changed' in when) {
      const isByPerson = origin === 'user' || origin === 'page';
      const isOwnChange = isByPerson && (event.by ?? rule.by) === rule.by;
      if (origin && !isOwnChange && !isQuiet)
        notify(rules, artifact, name, rule, `${dataset} hat sich geändert`);
    } else if ('op' in when) {
      const runtimeName = PUSH_RULE_PREFIX + name;
      const before = live.ruleState(artifactId, runtimeName);
      const isMet = event.dataset !== null && evaluateCondition(value, when);
      if (isMet === before) continue;
      live.setRuleState(artifactId, runtimeName, isMet);
      if (isMet && before === false && !isQuiet) {
        notify(rules, artifact, name, rule, conditionMet(triggerWhenText(when)));
      }
    }
  }
}
