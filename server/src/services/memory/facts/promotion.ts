/** Counts how often facts are used, and proposes those that are needed often for a memory file. */

import { listOf, parseJson } from '@norv/shared/json';
import type { MemoryEntry, MemoryHit } from '@norv/shared/records/memory';
import { skipDuringOutage } from '#db/outage.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { MemoryEngine, MemoryScope } from '../types.ts';
import { readFact } from './rows.ts';

const WINDOW_DAYS = 14;
const WINDOW_MS = WINDOW_DAYS * 86_400_000;
const USES_MIN = 5;
const IMPORTANCE_MIN = 4;
const LOG_MAX = 20;

/**
 * Counts a use of the found facts, and proposes those that are used often for a memory file. Counts nothing on a full
 * disk, because the turn must still get its memories.
 */
export function countRetrievals(engine: MemoryEngine, hits: readonly MemoryHit[], scope?: MemoryScope): void {
  const { store } = engine;
  skipDuringOutage(() => {
    for (const { memoryEntry } of hits) {
      const fact = memoryEntry && readFact(store, memoryEntry.id);
      if (!fact) continue;
      const uses = countUse(engine, fact.id);
      if (uses >= USES_MIN && scope?.chatId && propose(engine, fact, uses, scope, scope.chatId)) {
        markPromoted(engine, fact.id);
      }
    }
  });
}

/** Prevents further proposals of the fact for a memory file. */
export function markPromoted({ store, now }: MemoryEngine, factId: string): void {
  const sql = 'UPDATE memory_entries SET promoted = ? WHERE id = ? AND promoted IS NULL';
  statement(store.db, sql).run(now().toISOString(), factId);
}

/** Stores a use of the fact, and returns the number of uses in the last 14 days. */
function countUse({ store, now }: MemoryEngine, factId: string): number {
  const time = now();
  const since = new Date(time.getTime() - WINDOW_MS).toISOString();
  const log = parseJson(
    valueStatement<string>(store.db, 'SELECT retrieval_log FROM memory_entries WHERE id = ?').get(factId),
  );
  const recent = listOf(log).filter((use) => typeof use === 'string' && use >= since);
  recent.push(time.toISOString());
  statement(
    store.db,
    `UPDATE memory_entries SET retrievals = retrievals + 1, last_retrieved = ?, retrieval_log = ? WHERE id = ?`,
  ).run(time.toISOString(), JSON.stringify(recent.slice(-LOG_MAX)), factId);
  return recent.length;
}

/**
 * Proposes the fact for a memory file. Returns whether a card was posted. A personal fact is proposed only in chats of
 * that person.
 */
function propose(
  { store, settings }: MemoryEngine,
  fact: MemoryEntry,
  uses: number,
  scope: MemoryScope,
  chatId: string,
): boolean {
  const { userId: owner = null, agentId, importance, text } = fact;
  if (fact.promoted || fact.validUntil || importance < IMPORTANCE_MIN || fact.scope === 'project')
    return false;
  if (owner !== null && owner !== scope.userId) return false;
  const agent = store.agent(scope.agentId);
  if (!agent) return false;
  const ofAgent = fact.scope === 'agent' && agentId === agent.id;
  const target = owner !== null ? 'person' : ofAgent ? 'agent' : 'norv';
  const rationale = `oft gebraucht (${uses}× in ${WINDOW_DAYS} Tagen)`;
  return settings.proposeRemember(agent, chatId, text, target, rationale);
}
