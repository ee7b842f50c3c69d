/**
 * Stores a run's cost estimate until the run has ended. A run may take hours, and without this entry its costs would be
 * lost if the daemon was killed. `Store.endRun` deletes the entry.
 */

import { fields, parseJson } from '@norv/shared/json';
import { attempt } from '#db/attempt.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { ESTIMATE_KEY } from '#db/store/runs.ts';
import type { Engine } from '#engine/index.ts';
import type { RunUsage } from '#runtime/adapter.ts';
import { displayText } from '#services/approval/policy/text.ts';

interface Estimate {
  agentId: string;
  model: string;
  /** The harness's session. Its next report may include these costs. */
  sessionRef: string | null;
  usd: number;
}

export function estimatedUsage(usd: number, model: string): RunUsage {
  return { tokensIn: 0, tokensOut: 0, usd, model, estimated: true };
}

/** Replaces the run's estimate. Does nothing during a storage outage. */
export function storeEstimate({ store }: Pick<Engine, 'store'>, runId: string, estimate: Estimate): void {
  skipDuringOutage(() => store.writeSetting(ESTIMATE_KEY + runId, JSON.stringify(estimate)));
}

/** The stored estimate of a run in US dollars; 0 without one. */
export function storedEstimate({ store }: Pick<Engine, 'store'>, runId: string): number {
  const { usd } = fields(parseJson(store.readSetting(ESTIMATE_KEY + runId)?.value));
  return typeof usd === 'number' ? Math.max(0, usd) : 0;
}

/** Books the estimates of the runs that a stop of the daemon interrupted. Call before any run starts. */
export function bookInterruptedRuns({ store, daemonOptions }: Pick<Engine, 'store' | 'daemonOptions'>): void {
  for (const key of store.heartbeatKeys(ESTIMATE_KEY)) {
    const runId = key.slice(ESTIMATE_KEY.length);
    const entry = store.readSetting(key);
    const { agentId, model, sessionRef, usd } = fields(parseJson(entry?.value));
    attempt('Kosten eines unterbrochenen Laufs buchen', () =>
      store.transaction(() => {
        store.deleteSetting(key);
        if (typeof usd !== 'number' || usd <= 0) return;
        store.bookCosts({
          ...estimatedUsage(usd, displayText(model)),
          runId,
          agentId: displayText(agentId),
          eur: usd * daemonOptions.usdEur,
          sessionRef: displayText(sessionRef) || null,
          // The daemon may start again in another month.
          time: entry?.time,
        });
      }),
    );
  }
}
