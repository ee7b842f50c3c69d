/**
 * Passes on the pending firings of rules that no longer watch their dataset. An order often comes while its agent is
 * busy with rebuilding the page, and must reach the agent also if the new schema has another name for its trigger, or
 * leaves out its dataset for now.
 */

import { isDeepStrictEqual } from 'node:util';
import type { LiveRuleWhen, LiveSchema } from '@norv/shared/records/live';
import { keepUnchecked } from '../held/late.ts';
import { isShown } from '../held/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { readPending, removePending } from './pending.ts';
import { reasonText } from './pending-firings.ts';
import { findRule, rulesOf } from './rules.ts';

/**
 * Gives the pending firings of rules that no longer watch their dataset to new triggers with the same condition. If the
 * page does not show the dataset, the value that triggers know is stored beside its data (`late.ts`). Call this in the
 * transaction that stores the schema, after the data have moved and before the state of removed triggers is deleted.
 * `renamed` has the new names of datasets by their earlier ones.
 */
export function passOnFirings(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  previous: LiveSchema | null,
  renamed: ReadonlyMap<string, string>,
): void {
  const { store } = live.engine;
  const { id } = artifact;
  const rules = rulesOf(live, { ...artifact, schema: previous ?? { datasets: {} } });
  const earlier = new Map(rules.map(({ name, spec: { when } }) => [name, withNewName(when, renamed)]));
  for (const [name, when] of earlier) {
    if (!('dataset' in when) || 'red' in when) continue;
    const { dataset } = when;
    const isVisible = isShown(store, artifact, dataset);
    const isSame = (other: LiveRuleWhen | undefined) => isDeepStrictEqual(other, when);
    if (isVisible && isSame(findRule(live, artifact, name)?.spec.when)) continue;
    const pending = readPending(store, id, name);
    if (!pending) continue;
    const { base } = pending;
    removePending(store, id, name);
    if (!isVisible) {
      keepUnchecked(store, id, dataset, base);
      continue;
    }
    // A trigger that already watched the dataset has fired for this change, or has a pending firing of its own.
    const heir = rulesOf(live, artifact).find(
      (rule) => isSame(rule.spec.when) && !isSame(earlier.get(rule.name)),
    );
    if (heir) live.pendingFirings.queue(id, heir.name, { reason: reasonText(when), base, byAgent: false });
  }
}

/**
 * Returns a rule's condition with the new name of its dataset. The rules of people already have that name, because they
 * follow their datasets.
 */
function withNewName(when: LiveRuleWhen, renamed: ReadonlyMap<string, string>): LiveRuleWhen {
  const dataset = 'dataset' in when ? renamed.get(when.dataset) : undefined;
  return dataset === undefined ? when : { ...when, dataset };
}
