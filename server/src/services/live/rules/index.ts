/**
 * People's own rules for a live artifact: when to wake an agent, and when to send the person a notification.
 *
 * The rules are not part of the schema, because the maintainer replaces the schema with every revision and must not
 * change them. A rule that wakes an agent has the same delays, limits and approvals as a trigger of the schema. A push
 * rule only sends its person a notification.
 *
 * The service listens to events of tasks and data. An error in it does not affect the write that caused the event.
 */

import type { ServerEvent } from '@norv/shared/events';
import { USER_RULE_PREFIX } from '@norv/shared/live/limits';
import type { LiveRuleSpec } from '@norv/shared/records/live';
import { attempt } from '#db/attempt.ts';
import type { Engine } from '#engine/index.ts';
import * as events from './events.ts';
import { bareName, isTriggerRule, type RuleMap, readAllRules, readRules } from './stored.ts';

const WOKEN_TASKS_MAX = 5000;

export class ArtifactRules {
  readonly engine: Pick<Engine, 'bus' | 'emit' | 'emitMessage' | 'live' | 'now' | 'push' | 'store'>;
  /** The artifact whose wake-up created a task, by task id. */
  readonly #wokenTasks = new Map<string, string>();

  constructor(engine: ArtifactRules['engine']) {
    this.engine = engine;
    engine.bus.on('event', (event) => this.#listen(event));
  }

  // Rules that wake agents

  /** Returns the rules that wake agents, by runtime name and in the order of their creation. */
  entries(artifactId: string): [string, LiveRuleSpec][] {
    return triggerRules(readRules(this.engine.store, artifactId));
  }

  /** Like `entries`, for all artifacts with rules in one query. */
  allTriggerRules(): Map<string, [string, LiveRuleSpec][]> {
    const all = [...readAllRules(this.engine.store)];
    return new Map(all.map(([artifactId, rules]) => [artifactId, triggerRules(rules)]));
  }

  spec(artifactId: string, name: string): LiveRuleSpec | null {
    const rule = readRules(this.engine.store, artifactId).get(bareName(name));
    return isTriggerRule(rule) ? rule : null;
  }

  // Events for which rules fire

  /**
   * Records that the artifact's own wake-up created a task, so that the end of the task does not wake the artifact
   * again.
   */
  noteWakeTask(taskId: string, artifactId: string): void {
    this.#wokenTasks.set(taskId, artifactId);
    if (this.#wokenTasks.size <= WOKEN_TASKS_MAX) return;
    const [oldest] = this.#wokenTasks.keys();
    if (oldest) this.#wokenTasks.delete(oldest);
  }

  /** Returns the artifact whose wake-up created the task. */
  wokenBy(taskId: string): string | undefined {
    return this.#wokenTasks.get(taskId);
  }

  /** Receives every event, including each streamed word, so it checks the type first. */
  #listen(event: ServerEvent): void {
    if (event.type === 'task.updated') {
      this.#check('Auftrag-fertig-Trigger', () => events.taskUpdated(this, event.task));
    } else if (event.type === 'artifact.data' && !event.same) {
      this.#check('Push-Regeln', () => events.dataChanged(this, event));
    }
  }

  #check(what: string, work: () => void): void {
    if (this.engine.store.db.open) attempt(`Live-Artefakte: ${what} nicht geprüft`, work);
  }
}

function triggerRules(rules: RuleMap): [string, LiveRuleSpec][] {
  return [...rules].flatMap(([name, rule]): [string, LiveRuleSpec][] =>
    isTriggerRule(rule) ? [[USER_RULE_PREFIX + name, rule]] : [],
  );
}
