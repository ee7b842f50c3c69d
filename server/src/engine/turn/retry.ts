import { HARNESSES } from '@norv/shared/harness';
import { limitOf } from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import type { RunAgentOptions } from '../types.ts';
import { type Answer, isStopped, type Turn } from './turn.ts';

const REPETITIONS = 2;

/**
 * The next attempt, when the harness had no quota left to answer at all: on the next harness, in the same bubble.
 * Once there was a word or a tool call, nothing is repeated.
 */
export function nextAttempt(
  engine: Engine,
  turn: Turn,
  { text, toolCalled, end }: Answer,
): RunAgentOptions | null {
  const { agent, stored, forOwner, runId, bubble, external, options } = turn;
  const limit = end && limitOf(end);
  if (end?.type !== 'error' || !limit) return null;
  const { harnessOrder, store } = engine;
  harnessOrder.markExhausted(agent.harness, limit);

  const count = options.retry?.count ?? 0;
  if (text || toolCalled || count >= REPETITIONS || isStopped(turn)) return null;
  if (harnessOrder.resolve(stored, forOwner).harness === null) return null;

  if (end.usage) {
    engine.bookCosts(runId, agent.id, { usage: end.usage, sessionRef: end.sessionRef ?? null });
  }
  store.endRun(runId, 'error', { error: end.message });
  console.warn(
    `[norvd] ${agent.name}: ${HARNESSES[agent.harness].name}-Kontingent erschöpft vor dem ersten Text — Lauf wird mit dem nächsten Harness wiederholt`,
  );
  return {
    ...options,
    ...(external && { external }),
    retry: { count: count + 1, responseId: bubble?.messageId ?? null },
  };
}
