/**
 * The hybrid search over all chunks that the searcher may see.
 *
 * 1. Collect the scores of the question's words and of their parts, while the question is being embedded.
 * 2. In one step without pause: take the best allowed chunks of each ranking (by vector, by words, by parts of words),
 *    fuse the rankings, and choose different hits that fit into the budget.
 *
 * Without an embedding model, while its vectors are being loaded, or when the question can't be embedded in time, the
 * search runs on words alone. Each ranking is cut after the filter, so the chunks of other people never displace those
 * of the searcher.
 *
 * Keep in mind:
 * - The search asks SQLite term by term and yields in between, since the whole full-text query would block the event
 *   loop for up to 400 ms; the scores are the same, and a test compares both.
 * - Run `npm run bench -- search` after changing a search.
 */

import type { MemoryHit } from '@norv/shared/records/memory';
import { withTimeout } from '#base/async/with-timeout.ts';
import { statement } from '#db/statements.ts';
import { withoutTitle } from '../archive/heading.ts';
import { countRetrievals } from '../facts/promotion.ts';
import type { Memory } from '../index.ts';
import { excerpt, ftsTerms, trigramTerms } from '../text.ts';
import type { ChunkMeta, MemoryEngine, SearchOptions } from '../types.ts';
import type { QueryVector } from '../vectors/query-vectors.ts';
import { chunkFilter } from '../visibility.ts';
import { chooseHits } from './choose.ts';
import { type FusedChunk, fuse, type RankedChunk, type RankedLists } from './fuse.ts';
import { bestRows, type RowScores, rowScore, TermScores } from './term-scores.ts';

/** The length of each ranking. It holds a year of daily reports, the newest of which may not match best. */
const LIST_MAX = 400;
const HITS = 8;
const HITS_MAX = 20;
const EXCERPT_MAX = 700;
const TIMES_MAX = 500;
/** How long a search that finds nothing by words waits for the vectors after a start. */
const VECTORS_WAIT_MS = 10_000;

export class Search {
  /** The durations of the last searches in milliseconds, without embedding the question. */
  readonly times: number[] = [];
  readonly #engine: MemoryEngine;
  readonly #memory: Memory;
  readonly #terms: TermScores;

  constructor(engine: MemoryEngine, memory: Memory) {
    this.#engine = engine;
    this.#memory = memory;
    this.#terms = new TermScores(engine.store.db);
  }

  async find(question: string, options: SearchOptions): Promise<MemoryHit[]> {
    const memory = this.#memory;
    const { mode, agentId, scope, relevantOnly } = options;
    const viewer = options.userId ?? scope?.userId;
    if (agentId && viewer && !this.#engine.store.seesAgent(agentId, viewer)) return [];
    await memory.searchable();

    const hadVectors = memory.vectors.isLoaded;
    const hits = await this.#find(question, options);
    // The prompt of a run, which gets only relevant hits, doesn't wait. Others would take "nothing" for the truth.
    if (hits.length > 0 || hadVectors || relevantOnly || mode === 'keyword') return hits;
    await withTimeout(VECTORS_WAIT_MS, memory.loaded());
    return this.#find(question, options);
  }

  async #find(question: string, options: SearchOptions): Promise<MemoryHit[]> {
    const memory = this.#memory;
    const { mode = 'hybrid', scope } = options;
    const [query, words] = await Promise.all([
      mode === 'keyword' ? null : memory.vectors.requestVector(this.#masked(question, options)),
      mode === 'vector' ? NO_WORDS : this.#wordScores(question, options),
    ]);
    const start = performance.now();
    const hits = this.#choose(this.#lists(query, words, options), question, options);
    if (options.count) {
      const found = hits.filter(({ reasons }) => reasons.length > 0);
      countRetrievals(this.#engine, found, scope);
    }
    this.times.push(words.durationMs + performance.now() - start);
    if (this.times.length > TIMES_MAX) this.times.shift();
    return hits;
  }

  /**
   * The question without vault values, as the archive's texts are: embedding services may run on other machines. Only
   * the search by words gets the original.
   */
  #masked(question: string, { userId, scope }: SearchOptions): string {
    const { store } = this.#engine;
    const ofChat = scope?.chatId ? store.maskUser({ chatId: scope.chatId }) : scope?.userId;
    return store.mask(question, userId ?? ofChat ?? null);
  }

  async #wordScores(question: string, options: SearchOptions): Promise<WordScores> {
    const { mode = 'hybrid', weights = this.#memory.weights } = options;
    const start = performance.now();
    const lastSerial = this.#memory.chunks.lastSerial;
    const scores: WordScores = { lastSerial, durationMs: 0 };
    const terms = ftsTerms(question);
    if (terms.length > 0) scores.keyword = await this.#terms.collect('words', terms);

    const parts = trigramTerms(question);
    const onlyFallback = weights.substringOnlyFallback && mode === 'hybrid';
    if (parts.length > 0 && weights.substring > 0 && !(onlyFallback && this.#findsWords(scores, options))) {
      scores.substring = await this.#terms.collect('substrings', parts);
    }
    scores.durationMs = performance.now() - start;
    return scores;
  }

  #findsWords(scores: WordScores, options: SearchOptions): boolean {
    return this.#bestByWords(scores.keyword, scores.lastSerial, this.#filter(options), 1).length > 0;
  }

  #lists(query: QueryVector | null, words: WordScores, options: SearchOptions): RankedLists {
    const { chunks, vectors } = this.#memory;
    const allowed = this.#filter(options);
    const nearest = query
      ? vectors.nearest(query, LIST_MAX, (id) => {
          const chunk = chunks.get(id);
          return chunk !== undefined && allowed(chunk);
        })
      : [];
    const [best = 1, least = 0] = [nearest[0]?.cosine, nearest.at(-1)?.cosine];
    return {
      vector: nearest.flatMap(({ chunkId, cosine }) => {
        const chunk = chunks.get(chunkId);
        // Also texts that have nothing to do with the question are similar to it to some degree.
        const relevance = best > least ? (cosine - least) / (best - least) : 1;
        const isUnrelated = query !== null && cosine < query.threshold;
        return chunk ? [{ chunk, relevance, isUnrelated }] : [];
      }),
      keyword: this.#bestByWords(words.keyword, words.lastSerial, allowed, LIST_MAX),
      substring: this.#bestByWords(words.substring, words.lastSerial, allowed, LIST_MAX),
    };
  }

  #filter(options: SearchOptions): (chunk: ChunkMeta) => boolean {
    const allowed = chunkFilter(this.#engine, options);
    return (chunk) => !options.exclude?.(chunk) && allowed(chunk);
  }

  #bestByWords(
    scores: RowScores | undefined,
    lastSerial: number,
    allowed: (chunk: ChunkMeta) => boolean,
    count: number,
  ): RankedChunk[] {
    if (!scores) return [];
    const { chunks } = this.#memory;
    const rows = bestRows(scores, count, (rowid) => {
      const chunk = chunks.atRow(rowid);
      // Skip chunks that are newer than the scores. They may have reused the row of a deleted chunk, and would get its
      // score.
      return chunk !== undefined && (chunk.serial ?? 0) <= lastSerial && allowed(chunk);
    });
    const best = rowScore(scores, rows[0] ?? 0);
    return rows.flatMap((rowid) => {
      const chunk = chunks.atRow(rowid);
      return chunk ? [{ chunk, relevance: rowScore(scores, rowid) / best }] : [];
    });
  }

  #choose(lists: RankedLists, question: string, options: SearchOptions): MemoryHit[] {
    const { mode = 'hybrid', scope, weights = this.#memory.weights } = options;
    const k = hitCount(options);
    let fused = fuse(lists, mode === 'hybrid' ? weights : null, { scope, now: this.#engine.now() });
    if (options.relevantOnly) {
      fused = fused.filter(({ reasons }) => reasons.includes('keyword') || reasons.includes('vector'));
    }
    const candidates = this.#different(fused, Math.max(40, 4 * k));
    const { budget } = options;
    const shown = (text: string) => (budget ? text : excerpt(text, question, EXCERPT_MAX));
    return chooseHits(candidates, k, budget ?? Number.POSITIVE_INFINITY).map((hit) => this.#hit(hit, shown));
  }

  /**
   * The first `count` chunks with different texts. Of a text that was written again and again, such as a daily reminder,
   * that is the newest one.
   */
  #different(fused: readonly FusedChunk[], count: number): FoundChunk[] {
    const byText = new Map<string, FoundChunk>();
    for (let i = 0; i < fused.length && byText.size < count; i += count) {
      for (const found of this.#withTexts(fused.slice(i, i + count))) {
        if (!byText.has(found.text)) byText.set(found.text, found);
      }
    }
    return [...byText.values()].slice(0, count);
  }

  /** Leaves out chunks whose row is gone. */
  #withTexts(fused: readonly FusedChunk[]): FoundChunk[] {
    const ids = JSON.stringify(fused.map(({ chunk }) => chunk.id));
    const rows = statement<{ id: string; heading: string; text: string }>(
      this.#engine.store.db,
      'SELECT id, heading, text FROM chunks WHERE id IN (SELECT value FROM json_each(?))',
    ).all(ids);
    const rowById = new Map(rows.map((row) => [row.id, row]));
    return fused.flatMap((found) => {
      const row = rowById.get(found.chunk.id);
      return row ? [{ ...found, heading: row.heading, text: row.text }] : [];
    });
  }

  /**
   * Masks the values that came into the vault after the chunk was archived. Leaves out titles while some may still hold
   * a part of a value.
   */
  #hit({ chunk, score, reasons, ...found }: FoundChunk, shown: (text: string) => string): MemoryHit {
    const { store } = this.#engine;
    const maskFor = store.maskUser({ chatId: chunk.chatId });
    const heading = this.#memory.hasMaskedHeadings() ? found.heading : withoutTitle(found.heading);
    const text = store.mask(found.text, maskFor);
    const isFact = chunk.sourceType === 'memory_entry';
    const memoryEntry = isFact ? this.#memory.fact(chunk.sourceId) : null;
    return {
      chunkId: chunk.id,
      sourceType: chunk.sourceType,
      sourceId: chunk.sourceId,
      heading: store.mask(heading, maskFor),
      text: isFact ? text : shown(text),
      time: chunk.time,
      agentId: chunk.agentId,
      projectId: chunk.projectId,
      chatId: chunk.chatId,
      link: linkOf(chunk),
      score: Math.round(score * 10_000) / 10_000,
      reasons,
      ...(memoryEntry && { memoryEntry }),
    };
  }
}

interface WordScores {
  keyword?: RowScores;
  substring?: RowScores;
  /** The newest chunk that the scores can be about. */
  lastSerial: number;
  durationMs: number;
}

const NO_WORDS: WordScores = { lastSerial: 0, durationMs: 0 };

interface FoundChunk extends FusedChunk {
  heading: string;
  text: string;
}

function hitCount({ k }: SearchOptions): number {
  return Math.min(HITS_MAX, Math.max(1, Math.floor(k ?? HITS)));
}

function linkOf({ sourceType, sourceId, chatId }: ChunkMeta): string | null {
  if (sourceType === 'task') return `#/tasks/${sourceId}`;
  if (sourceType === 'memory_entry') return `#/memory/${sourceId}`;
  return chatId ? `#/chats/${chatId}` : null;
}
