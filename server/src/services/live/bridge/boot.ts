import { appBound, type PageMeta, pageMeta } from '@norv/shared/live/rules';
import type { LiveDataset, LiveSchema } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';

const NONCE = /^[A-Za-z0-9_-]{8,64}$/;

/** The state that is embedded in a delivered page, so that the page shows data even without a viewer. */
export interface BridgeBoot {
  artifactId: string;
  /** Identifies the load of the page. Null if the page was opened without a viewer or with an invalid nonce. */
  nonce: string | null;
  stamp: Timestamp;
  data: Record<string, unknown>;
  /** The filled datasets that are null in `data`, which only a viewer sends to the page. */
  withheld: string[];
  meta: Record<string, PageMeta>;
  writable: string[];
  actions: string[];
  /** Set for visitors of a read-only link, whose browser prints the page with the frame around it. */
  shared?: boolean;
}

/**
 * Builds the embedded state. App data are null here, because only the viewer prevents the page from sending them
 * elsewhere.
 */
export function bridgeBoot(
  artifactId: string,
  schema: LiveSchema,
  datasets: readonly LiveDataset[],
  nonce: string | null,
  now: Date,
): BridgeBoot {
  const isWithheld = ({ bound, name }: LiveDataset) => bound || appBound(schema, name);
  return {
    artifactId,
    nonce: nonce !== null && NONCE.test(nonce) ? nonce : null,
    stamp: now.toISOString(),
    data: Object.fromEntries(
      datasets.map((dataset) => [dataset.name, isWithheld(dataset) ? null : dataset.value]),
    ),
    withheld: datasets.filter((dataset) => dataset.rev > 0 && isWithheld(dataset)).map(({ name }) => name),
    meta: Object.fromEntries(datasets.map((dataset) => [dataset.name, pageMeta(dataset)])),
    writable: Object.entries(schema.datasets).flatMap(([name, { writable }]) =>
      writable === 'user' ? [name] : [],
    ),
    actions: Object.keys(schema.actions ?? {}),
  };
}
