/** One monthly limit for everybody's runs, and the one place where costs are booked. */

import type { RunDone, RunEnd } from '../runtime/adapter.ts';
import type { Engine } from './index.ts';

/**
 * The most dollars for one harness process; undefined while the limit is off. The harness counts only what this
 * process spends, also in a resumed session: so it is the whole remainder, whatever earlier turns cost.
 */
export function maxBudgetUsd({ cfg }: Pick<Engine, 'cfg'>, restEur: number): number | undefined {
  return Number.isFinite(restEur) ? Math.max(0.01, restEur / cfg.usdEur) : undefined;
}

export function bookCosts(
  engine: Pick<Engine, 'store' | 'cfg' | 'budgetWarning'>,
  runId: string,
  agentId: string | null,
  { usage, sessionRef }: Pick<RunDone, 'usage' | 'sessionRef'>,
): void {
  engine.store.bookCosts({ ...usage, runId, agentId, eur: usage.usd * engine.cfg.usdEur, sessionRef });
  engine.budgetWarning();
}

/** A run that was stopped at its cap counts as well, or the next one would get the whole remainder again. */
export function bookFailed(
  engine: Pick<Engine, 'store' | 'bookCosts' | 'emit'>,
  runId: string,
  agentId: string | null,
  end: RunEnd | null,
): void {
  if (end?.type !== 'error' || !end.usage) return;
  engine.bookCosts(runId, agentId, { usage: end.usage, sessionRef: end.sessionRef ?? null });
  engine.emit({ type: 'costs.updated', costs: engine.store.costs(null) });
}
