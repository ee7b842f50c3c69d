/**
 * Removes app sources that can't be confirmed any more, for example because their connection has become private. While
 * such a source waits, the page hides everything that people enter, because its script could have copied app data
 * there.
 */

import { isUnconfirmed } from '@norv/shared/live/rules';
import type { LiveSchema } from '@norv/shared/records/live';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { quoted } from '../text.ts';
import { appState, isAppDataset, resolveTool, sourceRows } from './state.ts';
import { postNote } from './sync.ts';

/** Lets the page go on without its lost sources, because a person wants to get back what people have entered. */
export function goOnWithoutLostSources(live: LiveArtifacts, page: LiveArtifact, user: string): string[] {
  const datasets = removeLostSources(live, page);
  live.engine.store.audit('human', 'artifact.lost_sources_removed', page.id, { datasets, user });
  if (datasets.length > 0) {
    const names = quoted(datasets);
    // An empty calendar looks like one without appointments, also after the connection is shared again.
    const text = `„${page.title}“ bekommt für ${names} keine App-Daten mehr, auch wenn die Verbindung später wieder für alle gilt. Sollen sie zurückkommen, lass den Agenten die Quelle neu anlegen.`;
    postNote(live, page, text, true);
  }
  return datasets;
}

/**
 * Removes the page's lost sources from its schema and returns the names of their datasets. What people have entered is
 * then held until a person has read it and decides (`held/index.ts`).
 */
export function removeLostSources(live: LiveArtifacts, page: LiveArtifact): string[] {
  const rows = sourceRows(live.engine.store, page.id);
  const lost = Object.entries(page.schema.datasets).flatMap(([name, spec]) => {
    if (!isAppDataset(spec)) return [];
    const found = resolveTool(live, page, spec.source.tool);
    const row = rows.get(name);
    const isWaiting = !row || isUnconfirmed({ state: appState(page, spec, row, found) });
    return isWaiting && !found.ok ? [name] : [];
  });
  live.enable(page.id, withoutSources(page.schema, lost));
  return lost;
}

function withoutSources(schema: LiveSchema, names: readonly string[]): LiveSchema {
  const datasets = Object.entries(schema.datasets).map(([name, spec]) => {
    const { source: _source, every: _every, ...rest } = spec;
    return [name, names.includes(name) ? rest : spec];
  });
  return { ...schema, datasets: Object.fromEntries(datasets) };
}
