import { expectedInterval, freshSince, staleAt } from '@norv/shared/live/rules';
import type { LiveDataset, LiveDatasetSpec, LiveFreshness, LiveSchema } from '@norv/shared/records/live';
import { liveFreshness } from '../../widgets/records/live.ts';

/**
 * Returns the schema entry of a dataset. Agents choose the names, so a name may equal that of an inherited property.
 */
export function datasetSpec(
  schema: LiveSchema | null | undefined,
  name: string,
): LiveDatasetSpec | undefined {
  return schema && Object.hasOwn(schema.datasets, name) ? schema.datasets[name] : undefined;
}

/** Returns the names of the datasets without a source. Only these can take entries of people and webhooks. */
export function ownDatasets(schema: LiveSchema | null | undefined): string[] {
  return Object.entries(schema?.datasets ?? {}).flatMap(([name, { source }]) => (source ? [] : [name]));
}

/**
 * How fresh a dataset is now. Data become overdue without any event, so this depends on the time. The daemon uses the
 * same rule for the sidebar.
 */
export function datasetFreshness(
  dataset: LiveDataset,
  schema: LiveSchema | null | undefined,
  now: number,
): LiveFreshness {
  // The daemon's own figures are never overdue, because they change only when something happens.
  const isExpected = dataset.updated && datasetSpec(schema, dataset.name)?.source?.kind !== 'norv';
  const interval = isExpected && schema ? expectedInterval(schema, dataset.name) : null;
  const overdueFrom = interval ? new Date(staleAt(freshSince(dataset), interval)).toISOString() : null;
  return liveFreshness({ freshness: dataset.freshness, staleAt: overdueFrom }, now);
}

/** The state of all datasets together, and the time of the newest. */
export function overallFreshness(
  datasets: readonly LiveDataset[],
  schema: LiveSchema | null | undefined,
  now: number,
): { freshness: LiveFreshness; newest: string | null } {
  const states = new Set(datasets.map((dataset) => datasetFreshness(dataset, schema, now)));
  const times = datasets.filter(({ updated }) => updated).map(freshSince);
  const newest = times.sort().at(-1) ?? null;
  const freshness = states.has('error')
    ? 'error'
    : states.has('overdue')
      ? 'overdue'
      : newest
        ? 'fresh'
        : 'empty';
  return { freshness, newest };
}
