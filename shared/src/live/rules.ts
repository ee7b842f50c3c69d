/** Rules for live data that the daemon and all viewers share. */

import type { LiveAppSourceState, LiveDataset, LiveSchema } from '../records/live.ts';
import type { Timestamp } from '../records/timestamp.ts';
import { LIVE_LIMITS } from './limits.ts';

/** Whether the page shows data from connected apps. Such a page is sealed: nothing may leave it. */
export function hasAppSource(schema: LiveSchema | null | undefined): boolean {
  return Object.values(schema?.datasets ?? {}).some(({ source }) => source?.kind === 'app');
}

/**
 * Whether a dataset counts as app data: it comes from an app, or the page may write it while it shows app data, which
 * its script could copy there.
 */
export function appBound(schema: LiveSchema | null | undefined, name: string): boolean {
  if (!schema || !Object.hasOwn(schema.datasets, name)) return false;
  const dataset = schema.datasets[name];
  return dataset?.source?.kind === 'app' || (dataset?.writable === 'user' && hasAppSource(schema));
}

/**
 * Returns the present name of the dataset that a page of an earlier version means by `name`. The schema may no longer
 * have it.
 */
export function presentName({ datasets, renamed = [] }: LiveSchema, version: number, name: string): string {
  let present = name;
  for (const rename of renamed) {
    if (rename.from !== present) continue;
    // Another dataset may have got the former name since.
    if (rename.version > version || !Object.hasOwn(datasets, present)) present = rename.into;
  }
  return present;
}

/** Returns the names by which a page of an earlier version may mean a dataset. */
export function namesInPage(schema: LiveSchema, version: number, name: string): string[] {
  const names = new Set([name, ...(schema.renamed ?? []).map(({ from }) => from)]);
  return [...names].filter((used) => presentName(schema, version, used) === name);
}

/**
 * Whether an app source waits for a person's approval. Until then the daemon doesn't query the app, and nobody sees the
 * page's app data. A source that fails goes on showing its last values.
 */
export const isUnconfirmed = ({ state }: Pick<LiveAppSourceState, 'state'>): boolean =>
  state === 'pending' || state === 'paused';

const DAY_SEC = 86_400;

/**
 * Returns after how many seconds a dataset is to get new data, or null if it has no interval. The datasets of a page with
 * the same tool share its queries of a day. Datasets with long intervals get all the queries that they need. The others
 * share the rest evenly, so that it lasts until midnight.
 */
export function expectedInterval({ datasets }: LiveSchema, name: string): number | null {
  const { every, source } = (Object.hasOwn(datasets, name) && datasets[name]) || {};
  if (!every || source?.kind !== 'app') return every ?? null;
  const intervals = Object.values(datasets)
    .flatMap((other) =>
      other.source?.kind === 'app' && other.source.tool === source.tool ? (other.every ?? []) : [],
    )
    .sort((a, b) => b - a);
  let queriesLeft: number = LIVE_LIMITS.appPerDay;
  const shareOf = (index: number) => (DAY_SEC * (intervals.length - index)) / queriesLeft;
  const own = intervals.indexOf(every);
  for (let index = 0; index < own; index++) {
    queriesLeft -= DAY_SEC / Math.max(intervals[index] ?? 0, shareOf(index));
  }
  return Math.max(every, shareOf(own));
}

/** Returns the query interval of an app source as German text. */
export function sourceTakt(everySec: number | null | undefined): string {
  if (!everySec) return 'nur auf Knopfdruck';
  return everySec % 3600 === 0 ? `alle ${everySec / 3600} h` : `alle ${Math.round(everySec / 60)} min`;
}

/** A dataset is overdue after this many expected intervals without an update. */
const STALE_FACTOR = 2;

/**
 * Returns the time at which the value was last known to be current: its last change, or a later successful query of its
 * app.
 */
export function freshSince({ updated, checked }: Pick<LiveDataset, 'updated' | 'checked'>): Timestamp | '' {
  return checked && checked > updated ? checked : updated;
}

/** The facts about a dataset that a page gets beside its value. */
export type PageMeta = Pick<LiveDataset, 'freshness' | 'updated' | 'origin'>;

/** Pages show `updated` as the date of their data, so a later query of an app that found nothing new counts too. */
export function pageMeta(dataset: PageMeta & Pick<LiveDataset, 'checked'>): PageMeta {
  const { freshness, origin } = dataset;
  return { freshness, updated: freshSince(dataset), origin };
}

/** Returns the time in milliseconds from which a value of that age is overdue. */
export function staleAt(updated: Timestamp, everySec: number): number {
  return Date.parse(updated) + STALE_FACTOR * everySec * 1000;
}
