import type { MemorySearchReason, MemoryWeights } from '@norv/shared/records/memory';
import type { ChunkMeta, MemoryScope } from '../types.ts';

/** A found chunk. `relevance` compares it with the best one of its ranking, which has 1. */
export interface RankedChunk {
  chunk: ChunkMeta;
  relevance: number;
  /** Whether the chunk has nothing to do with the question, and is only nearer to it than others. */
  isUnrelated?: boolean;
}

/** The rankings to combine, best first. An absent list was not searched. */
export type RankedLists = Partial<Record<MemorySearchReason, readonly RankedChunk[]>>;

export interface FusedChunk {
  chunk: ChunkMeta;
  score: number;
  /** The lists that hold the chunk, except those in which it is unrelated. */
  reasons: MemorySearchReason[];
}

const REASONS = ['vector', 'keyword', 'substring'] as const;
const DAY_MS = 86_400_000;
const HALF_LIFE_DAYS = 90;
const OLDEST_FACTOR = 0.4;

/**
 * Adds up the chunks' relevance in the lists and raises what belongs to the run's project or agent, important facts
 * and recent chunks. Without weights all lists count alike. Best first.
 */
export function fuse(
  lists: RankedLists,
  weights: MemoryWeights | null,
  { scope, now }: { scope?: MemoryScope; now: Date },
): FusedChunk[] {
  const scored = new Map<ChunkMeta, FusedChunk>();
  for (const reason of REASONS) {
    const weight = weights ? weights[reason] : 1;
    if (weight <= 0) continue;
    for (const { chunk, relevance } of lists[reason] ?? []) {
      const entry = scored.get(chunk) ?? { chunk, score: 0, reasons: [] };
      entry.score += weight * relevance;
      scored.set(chunk, entry);
    }
  }
  const members = REASONS.map((reason) => ({
    reason,
    chunks: new Set(lists[reason]?.flatMap(({ chunk, isUnrelated }) => (isUnrelated ? [] : chunk))),
  }));
  return [...scored.values()]
    .map(({ chunk, score }) => ({
      chunk,
      score: score * scopeBoost(chunk, scope) * sourceBoost(chunk, now),
      reasons: members.flatMap(({ reason, chunks }) => (chunks.has(chunk) ? [reason] : [])),
    }))
    .sort((a, b) => b.score - a.score);
}

function scopeBoost({ projectId, agentId }: ChunkMeta, scope: MemoryScope | undefined): number {
  if (!scope) return 1;
  if (projectId !== null && scope.projectIds.includes(projectId)) return 1.3;
  return agentId === scope.agentId ? 1.15 : 1;
}

function sourceBoost({ fact, time }: ChunkMeta, now: Date): number {
  if (fact) {
    return (0.8 + 0.1 * fact.importance) * (fact.source === 'agent' ? 0.85 : 1) * (fact.valid ? 1 : 0.7);
  }
  const days = Math.max(0, now.getTime() - Date.parse(time)) / DAY_MS;
  return Math.max(OLDEST_FACTOR, 0.5 ** (days / HALF_LIFE_DAYS));
}
