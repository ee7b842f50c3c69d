/** Decides which data a read-only link shows. The page, the data document and the share dialog all use this file. */

import { isRecord } from '@norv/shared/json';
import type { LiveDataset, LiveDatasetSpec, NorvSourceKind } from '@norv/shared/records/live';
import { valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { readDatasets } from '../datasets/read.ts';
import { appDataNames } from '../datasets/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';

/** The datasets that a link may show, each with the source that it had when a person released it. */
export type Release = Record<string, ReleasedSource>;

/** Null means that the dataset has no source. */
export type ReleasedSource = NorvSourceKind | 'app' | null;

export function sourceOfSpec({ source }: LiveDatasetSpec): ReleasedSource {
  if (!source) return null;
  return source.kind === 'app' ? 'app' : source.what;
}

/** Returns the datasets that links may show, which are all without app data. Reads no values. */
export function shareableDatasets(store: Store, artifact: LiveArtifact): string[] {
  const appData = appDataNames(store, artifact);
  return Object.keys(artifact.schema.datasets).filter((name) => !appData.has(name));
}

/**
 * Returns the datasets that a link shows. A person has to release those first that were added after the link, or whose
 * source has changed since. Reads no values.
 */
export function releasedDatasets(store: Store, artifact: LiveArtifact, release: Release): string[] {
  const { datasets } = artifact.schema;
  return shareableDatasets(store, artifact).filter(
    (name) => ownEntry(release, name) === sourceOfSpec(ownEntry(datasets, name) ?? {}),
  );
}

/**
 * Returns the shown datasets with the values for visitors. In the viewer, tasks and routines come from all chats that
 * the page's person can see. A link shows only those of the artifact's own chat.
 */
export function shownDatasets(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  names: readonly string[],
): LiveDataset[] {
  return readDatasets(live, artifact, names)
    .filter(({ bound }) => !bound)
    .map((dataset) => {
      const source = ownEntry(artifact.schema.datasets, dataset.name)?.source;
      const table = source?.kind === 'norv' ? CHAT_TABLES[source.what] : undefined;
      if (!table || !Array.isArray(dataset.value)) return dataset;
      return { ...dataset, value: itemsOfChat(live.engine.store, table, artifact.chatId, dataset.value) };
    });
}

/** The table that contains the chat of each item, for figures that list items of several chats. */
const CHAT_TABLES: Partial<Record<NorvSourceKind, 'tasks' | 'routines'>> = {
  tasks: 'tasks',
  routines: 'routines',
};

function itemsOfChat(store: Store, table: 'tasks' | 'routines', chatId: string, items: unknown[]): unknown[] {
  const idOf = (item: unknown) => (isRecord(item) && typeof item.id === 'string' ? item.id : null);
  const sql = `SELECT id FROM ${table} WHERE chat_id = ? AND id IN (SELECT value FROM json_each(?))`;
  const own = new Set(valueStatement<string>(store.db, sql).all(chatId, JSON.stringify(items.map(idOf))));
  return items.filter((item) => own.has(idOf(item) ?? ''));
}
