import type { LiveFreshness, LivePushWhen, LiveRuleWhen } from '@norv/shared/records/live';
import { evaluateCondition } from '../conditions.ts';
import { storedValue } from '../datasets/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { freshnessByDataset } from '../summary.ts';

/**
 * Returns whether a rule's condition is true or its dataset is red now. A new rule starts with this state, so that it
 * fires only at the next change.
 */
export function currentState(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  when: LiveRuleWhen | LivePushWhen,
): boolean | null {
  if ('op' in when) {
    return evaluateCondition(storedValue(live.engine.store, artifact, when.dataset)?.value ?? null, when);
  }
  return 'red' in when ? isRed(freshnessByDataset(live, artifact).get(when.dataset)) : null;
}

export const isRed = (freshness: LiveFreshness | undefined): boolean =>
  freshness === 'error' || freshness === 'overdue';
