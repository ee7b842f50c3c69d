import { HARNESSES } from '@norv/shared/harness';
import { limitOf } from '#runtime/adapter.ts';
import type { Engine } from '../index.ts';
import type { RunAgentOptions } from '../types.ts';
import { type Answer, isStopped, type Turn } from './turn.ts';

const MAX_RETRIES = 2;

/**
 * Handles an exhausted quota, and the loss of the person's machine. If another harness, another model or this machine
 * can take over, closes this run and returns the options for a retry in the same bubble; otherwise returns null. A run
 * that has produced text or called a tool is never retried.
 */
export function nextAttempt(
  engine: Engine,
  turn: Turn,
  { text, toolCalled, end, lostMachine }: Answer,
): RunAgentOptions | null {
  const { chat, agent, storedAgent, forOwner, runId, bubble, external, options } = turn;
  const limit = end && limitOf(end);
  if (end?.type !== 'error' || !(limit || lostMachine)) return null;
  const { harnessOrder, store } = engine;
  if (limit) harnessOrder.markExhausted(agent.harness, limit);

  const count = options.retry?.count ?? 0;
  if (text || toolCalled || count >= MAX_RETRIES || isStopped(turn)) return null;
  if (harnessOrder.resolve(storedAgent, forOwner).harness === null) return null;
  // Only a harness with tools can carry out what was approved.
  if (options.cards && engine.chatRun.toolsObstacle(chat.id)) return null;

  if (end.usage) {
    engine.bookCosts(runId, agent.id, { usage: end.usage, sessionRef: end.sessionRef ?? null });
  }
  store.endRun(runId, 'error', { error: end.message });
  const why = limit
    ? `${HARNESSES[agent.harness].name}-Kontingent erschöpft vor dem ersten Text — Lauf wird wiederholt`
    : 'Rechner vor dem ersten Text verloren — Lauf wird wiederholt';
  console.warn(`[norvd] ${agent.name}: ${why}`);
  return {
    ...options,
    ...(external && { external }),
    retry: { count: count + 1, responseId: bubble?.messageId ?? null },
  };
}
