/**
 * The stored record of a page's webhook: its secret, the dataset to which it writes, and what is known about its calls.
 * It is one entry of the key-value table, whose format must not change; new fields are optional.
 */

import type { HookTarget } from '@norv/shared/api/live-artifacts';
import { fields, parseJson, textOf } from '@norv/shared/json';
import type { LiveSchema } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { HookSecret } from '#base/webhook-intake.ts';
import type { Store } from '#db/store/index.ts';
import { entriesIn, type Filler } from '../datasets/lists.ts';
import { type EnteredBy, readRows } from '../datasets/stored.ts';
import { ownEntry } from '../schema.ts';

export interface HookRecord extends HookSecret, HookTarget {
  /** The date in Berlin for which `count` counts the calls. Empty before the first call. */
  day: string;
  count: number;
  lastCall: Timestamp | null;
  /** The person who last configured the webhook. */
  by: string;
  created: Timestamp;
  /** The reasons for which calls were refused on `day`, by kind. People have been told of each. */
  refused: { day: string; reasons: Record<string, string> };
}

const keyOf = (artifactId: string): string => `artifact-hook:${artifactId}`;

export function readHook(store: Store, artifactId: string): HookRecord | null {
  const stored = fields(parseJson(store.readSetting(keyOf(artifactId))?.value));
  if (typeof stored.hash !== 'string') return null;
  const refused = fields(stored.refused);
  return {
    hash: stored.hash,
    sealed: textOf(stored.sealed),
    dataset: textOf(stored.dataset),
    mode: stored.mode === 'append' ? 'append' : 'set',
    day: textOf(stored.day),
    count: Number(stored.count) || 0,
    lastCall: textOf(stored.lastCall) || null,
    by: textOf(stored.by),
    created: textOf(stored.created),
    refused: {
      day: textOf(refused.day),
      reasons: Object.fromEntries(
        Object.entries(fields(refused.reasons)).map(([kind, reason]) => [kind, textOf(reason)]),
      ),
    },
  };
}

export function saveHook(store: Store, artifactId: string, hook: HookRecord): void {
  store.writeSetting(keyOf(artifactId), JSON.stringify(hook));
}

export function deleteHook(store: Store, artifactId: string): void {
  store.deleteSetting(keyOf(artifactId));
}

/**
 * Returns the webhook's dataset if the schema does not contain it, or has a source for it that would replace the
 * entries. What the webhook sends is then kept (`held/kept.ts`). Null if the webhook can write to its dataset.
 */
export function missingTarget(hook: HookRecord | null, schema: LiveSchema | null): string | null {
  const spec = hook && ownEntry(schema?.datasets, hook.dataset);
  return hook && (!spec || spec.source) ? hook.dataset : null;
}

/**
 * Returns who adds entries to a dataset. Orders count as entered by a webhook also in the list to which agents move
 * them, so only the list to which the webhook appends is its own.
 */
export function fillerOf(
  store: Store,
  artifactId: string,
  name: string,
  enteredBy: EnteredBy | null,
): Filler {
  if (enteredBy !== 'webhook') return enteredBy;
  return hookAppendsTo(store, artifactId, name) ? 'webhook' : 'agents';
}

/** Whether the webhook adds entries to this dataset, such as the orders of a shop. */
export function hookAppendsTo(store: Store, artifactId: string, name: string): boolean {
  const hook = readHook(store, artifactId);
  return hook?.dataset === name && hook.mode === 'append';
}

/**
 * Lets the webhook write to the dataset `into`, to which the data of `from` move. Call it before they do. A webhook
 * that replaces everything does not follow to entries of others, because its next call would delete them.
 */
export function followData(store: Store, artifactId: string, from: string, into: string): void {
  const hook = readHook(store, artifactId);
  if (hook?.dataset !== from) return;
  const [row] = hook.mode === 'set' && from !== into ? readRows(store, artifactId, [into]) : [];
  if (row?.entered_by && entriesIn(parseJson(row.value)).length > 0) return;
  saveHook(store, artifactId, { ...hook, dataset: into });
}
