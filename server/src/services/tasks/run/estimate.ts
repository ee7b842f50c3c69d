/**
 * Stores a run's cost estimate until the run's end is stored. A task may run for hours, and without this entry its
 * costs would be lost if the daemon stopped.
 */

import { fields, parseJson } from '@norv/shared/json';
import { attempt } from '#db/attempt.ts';
import { ifStorable } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';
import type { RunUsage } from '#runtime/adapter.ts';
import { textOf } from '#services/approval/policy/text.ts';
import type { WorkRun } from './record.ts';

/** The prefix of the key. The run's id follows. */
const ESTIMATE_KEY = 'task:estimate:';

export function estimatedUsage(usd: number, model: string): RunUsage {
  return { tokensIn: 0, tokensOut: 0, usd, model, estimated: true };
}

export function storeEstimate({ store }: Engine, { runId, taskId, agent }: WorkRun, usd: number): void {
  const estimate = { agentId: agent.id, model: agent.model, sessionRef: store.taskSessionRef(taskId), usd };
  ifStorable(() => store.writeHeartbeat(ESTIMATE_KEY + runId, JSON.stringify(estimate)));
}

/** Call in the transaction that books the run's costs. */
export function dropEstimate({ store }: Engine, runId: string): void {
  store.deleteHeartbeat(ESTIMATE_KEY + runId);
}

/** Books the estimates of the runs that a stop of the daemon interrupted. Call before any run starts. */
export function bookInterruptedRuns(engine: Engine): void {
  const { store } = engine;
  for (const key of store.heartbeatKeys(ESTIMATE_KEY)) {
    const runId = key.slice(ESTIMATE_KEY.length);
    const { agentId, model, sessionRef, usd } = fields(parseJson(store.readHeartbeat(key)?.value));
    attempt('Kosten eines unterbrochenen Laufs buchen', () =>
      store.transaction(() => {
        dropEstimate(engine, runId);
        if (typeof usd !== 'number' || usd <= 0) return;
        store.bookCosts({
          ...estimatedUsage(usd, textOf(model)),
          runId,
          agentId: textOf(agentId),
          eur: usd * engine.cfg.usdEur,
          sessionRef: textOf(sessionRef) || null,
        });
      }),
    );
  }
}
