import { setImmediate } from 'node:timers/promises';
import type { DB } from '#db/open.ts';
import { statement, valueStatement } from '#db/statements.ts';
import { isYear } from '../text.ts';

/** Which full-text index is asked: whole words, or any part of a word from three letters on. */
export type TextIndex = 'words' | 'substrings';

/** How well each row matches, by row id. Higher is better, and 0 stands for no match. */
export interface RowScores {
  /** SQLite's score, which is higher for a short text with one of the terms than for a long one with two. */
  bm25: Float64Array;
  /** How much of the question a text has, whatever its length: the sum of the best scores of its terms in any text. */
  covered: Float64Array;
}

/** The target duration of one query, during which it blocks the event loop. */
const QUERY_MS = 20;
/** After queries shorter than this the event loop needs no pause. */
const PAUSE_AFTER_MS = 0.5;
/** How many matching rows the first query for a term may have. Its duration tells how many the next one may have. */
const FIRST_MATCHES = 12_000;
/** Each query for a term counts all of its matches first, so more queries than this cost too much. */
const QUERIES_MAX = 4;
/** Up to this length a word is a part of so many others that the word index can't tell how common it is. */
const SHORT_WORD = 4;

/**
 * The same scores as SQLite's `bm25`, without blocking the event loop for the whole query. A BM25 score is the sum over
 * the terms of the query, so each term is asked for by itself, and a common one in several ranges of row ids.
 */
export class TermScores {
  readonly #db: DB;
  /** Receives the scores of the query that is running. SQLite calls a function faster than it returns rows. */
  #target = new Float64Array();
  /** Receives the rows that the running query finds, and their best score. */
  #found: FoundRows = { rows: [], best: 0 };
  /** Whether the running query only raises the scores of rows that another term has found. */
  #raisesOnly = false;

  constructor(db: DB) {
    this.#db = db;
    db.function('memory_score', { directOnly: true }, (rowid: number, bm25: number) => {
      const score = this.#target[rowid] ?? 0;
      if (score > 0 || !this.#raisesOnly) this.#target[rowid] = score - bm25;
      this.#found.rows.push(rowid);
      this.#found.best = Math.max(this.#found.best, -bm25);
      return 0;
    });
  }

  /** `terms` are quoted strings of the full-text query language. */
  async collect(index: TextIndex, terms: readonly string[]): Promise<RowScores> {
    const lastRow = valueStatement<number | null>(this.#db, 'SELECT max(rowid) FROM chunks').get() ?? 0;
    const bm25 = new Float64Array(lastRow + 1);
    const covered = new Float64Array(lastRow + 1);
    const fewestRows = lastRow / QUERIES_MAX;
    // The index of substrings has no headings, so a year finds only the texts that name it.
    const { finding, raising } = index === 'words' ? byEffect(terms) : { finding: terms, raising: [] };
    for (const term of [...finding, ...raising]) {
      const raisesOnly = raising.includes(term);
      const found: FoundRows = { rows: [], best: 0 };
      let rows = Math.max(fewestRows, lastRow * this.#firstShare(index, term));
      for (let first = 1; first <= lastRow; ) {
        const last = Math.min(lastRow, first + Math.ceil(rows) - 1);
        const start = performance.now();
        this.#raisesOnly = raisesOnly;
        this.#target = bm25;
        this.#found = found;
        this.#score(index, term, first, last);
        const queryMs = performance.now() - start;
        rows = Math.max(fewestRows, (rows * QUERY_MS) / queryMs);
        first = last + 1;
        if (queryMs > PAUSE_AFTER_MS) await setImmediate();
      }
      for (const row of found.rows) covered[row] = (covered[row] ?? 0) + found.best;
    }
    return { bm25, covered };
  }

  /** The share of all rows that the first query for a term covers. Counting words is fast, unlike counting parts. */
  #firstShare(index: TextIndex, term: string): number {
    const isShort = term.length - QUOTES.length <= SHORT_WORD;
    if (index === 'substrings' && isShort) return 0;
    const matches = valueStatement<number>(
      this.#db,
      'SELECT count(*) FROM chunks_fts WHERE chunks_fts MATCH ?',
    ).get(term);
    return FIRST_MATCHES / Math.max(FIRST_MATCHES, matches ?? 0);
  }

  #score(index: TextIndex, term: string, first: number, last: number): void {
    // The index uses the range only for integers, and a JavaScript number is bound as a real.
    statement(this.#db, QUERIES[index]).get(term, BigInt(first), BigInt(last));
  }
}

interface FoundRows {
  rows: number[];
  best: number;
}

const QUOTES = '""';

/**
 * Separates the terms that find texts from those that only put found texts first. A year beside other terms finds the
 * texts that name it, but not by their headings, which all have the year of their day. The year in a date or in the
 * number of an invoice finds nothing by itself.
 */
function byEffect(terms: readonly string[]): { finding: readonly string[]; raising: readonly string[] } {
  const others = terms.filter((term) => !isYear(term));
  if (others.length === 0) return { finding: terms, raising: [] };
  const years = terms.filter(isYear);
  const isPart = (year: string) => others.some((other) => other.includes(year.slice(1, -1)));
  const named = years.filter((year) => !isPart(year));
  return {
    finding: [...others, ...named.map((year) => `text : ${year}`)],
    raising: [...years.filter(isPart), ...named.map((year) => `heading : ${year}`)],
  };
}

/** The last condition never holds. Evaluating it collects the score of each row as a side effect. */
const QUERIES: Record<TextIndex, string> = {
  words: `SELECT 1 FROM chunks_fts WHERE chunks_fts MATCH ? AND rowid BETWEEN ? AND ?
    AND memory_score(rowid, bm25(chunks_fts, 0.4, 1.0))`,
  substrings: `SELECT 1 FROM chunks_tri WHERE chunks_tri MATCH ? AND rowid BETWEEN ? AND ?
    AND memory_score(rowid, bm25(chunks_tri))`,
};

/** The score of a row in a ranking. */
export function rowScore({ bm25, covered }: RowScores, rowid: number): number {
  return (bm25[rowid] ?? 0) * (covered[rowid] ?? 0);
}

/**
 * The best `count` rows that pass the filter, best first, and the newest first among equals. The filter is asked only
 * about rows that are good enough.
 */
export function bestRows(scores: RowScores, count: number, allowed: (rowid: number) => boolean): number[] {
  let best: { rowid: number; score: number }[] = [];
  let lowest = 0;
  const keepBest = () => {
    best = best.sort((a, b) => b.score - a.score).slice(0, count);
    if (best.length === count) lowest = best.at(-1)?.score ?? 0;
  };
  for (let rowid = scores.bm25.length - 1; rowid > 0; rowid--) {
    const score = rowScore(scores, rowid);
    if (score <= lowest || !allowed(rowid)) continue;
    best.push({ rowid, score });
    if (best.length === 2 * count) keepBest();
  }
  keepBest();
  return best.map(({ rowid }) => rowid);
}
