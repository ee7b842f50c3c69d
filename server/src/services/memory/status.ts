/** The memory's status for the settings page. Every person may poll it, so it never counts the rows of long tables. */

import { fields, parseJson } from '@norv/shared/json';
import { lazily } from '@norv/shared/lazily';
import type { MemoryStatus } from '@norv/shared/records/memory';
import { OWNER_ID } from '@norv/shared/team/people';
import { berlinMidnight } from '#base/time/berlin-time.ts';
import { countFacts } from './facts/rows.ts';
import { goldsetCount, MEASURED_KEY } from './goldset.ts';
import type { Memory } from './index.ts';
import type { MemoryEngine } from './types.ts';
import { BACKPRESSURE } from './vectors/index.ts';

const MIB = 1024 * 1024;
/** A search should not take longer while the index is small. */
const SLOW_SEARCH_MS = 40;
/** Below this number of searches the 95th percentile is just the slowest one, which is often the first after a start. */
const MIN_SEARCHES = 20;

/** The numbers of facts include only those that the person can see. */
export function memoryStatus(engine: MemoryEngine, memory: Memory, userId: string = OWNER_ID): MemoryStatus {
  const { models, indexBytes, ...vectors } = memory.vectors.status();
  const { times, timeouts, timeoutMs } = memory.vectors.queries;
  const query = {
    p50: rounded(percentile(times, 0.5), 1),
    p95: rounded(percentile(times, 0.95), 1),
    timeouts,
    timeoutMs,
  };
  const searchTimes = memory.finder.times;
  const search = {
    p50: rounded(percentile(searchTimes, 0.5), 10),
    p95: rounded(percentile(searchTimes, 0.95), 10),
  };
  const tier = vectors.vectors > 3_000_000 ? 'S3' : vectors.vectors > 300_000 ? 'S2' : 'S1';
  const status = {
    ...vectors,
    choice: memory.choice,
    models,
    chunks: memory.chunks.size,
    ...factCounts(engine, userId),
    lastIndexed: memory.chunks.latestTime,
    search,
    query,
    ramMb: Math.round((indexBytes / MIB) * 10) / 10,
    harvest: memory.harvestOn,
    learning: engine.learning.flags(),
    tier,
    goldset: lastMeasurement(engine),
    goldsetCount: goldsetCount(memory.root),
    weights: memory.weights,
  } satisfies Omit<MemoryStatus, 'hint'>;
  if (tier === 'S1' && searchTimes.length >= MIN_SEARCHES && (search.p95 ?? 0) > SLOW_SEARCH_MS) reportSlow();
  return { ...status, hint: hints(status).join(' ') || null };
}

/** Logs once that searches are slow. People can't do anything about that, so the page doesn't show it. */
const reportSlow = lazily(() => {
  console.log(
    '[norvd] Gedächtnis: Suche p95 > 40 ms — S2-Ausbau (Suche in Worker-Threads mit SIMD-WebAssembly) empfohlen.',
  );
});

function hints({ embedder, queue, query }: Pick<MemoryStatus, 'embedder' | 'queue' | 'query'>): string[] {
  const found: string[] = [];
  if (!embedder.ok) {
    const reason = embedder.hint ? ` ${embedder.hint}` : '';
    found.push(`Die Suche findet nur, was wörtlich so dasteht.${reason}`);
  }
  if (queue.open > BACKPRESSURE) {
    found.push(`Gedächtnis holt auf: ${queue.open} offen — Nachlese läuft solange nur für Aufträge.`);
  }
  if (query.timeouts > 0 && (query.p50 ?? 0) > 0.8 * query.timeoutMs) {
    found.push(
      `Anfrage-Einbettung oft zu langsam (> ${query.timeoutMs} ms) — dann nur Stichwortsuche. Natives Ollama (brew install ollama) rechnet mit Metal und ist schneller als der Container.`,
    );
  }
  return found;
}

function factCounts(engine: MemoryEngine, userId: string): { facts: number; factsToday: number } {
  return {
    facts: countFacts(engine, userId),
    factsToday: countFacts(engine, userId, berlinMidnight(engine.now()).toISOString()),
  };
}

function lastMeasurement({ store }: MemoryEngine): MemoryStatus['goldset'] {
  const { recall5, mrr, time } = fields(parseJson(store.readSetting(MEASURED_KEY)?.value));
  if (typeof recall5 !== 'number' || typeof mrr !== 'number' || typeof time !== 'string') return null;
  return { recall5, mrr, time };
}

function percentile(values: readonly number[], share: number): number | null {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? null;
}

/** Rounds a duration to a fraction of a millisecond; 10 `steps` give one decimal place. */
function rounded(ms: number | null, steps: number): number | null {
  return ms === null ? null : Math.round(ms * steps) / steps;
}
