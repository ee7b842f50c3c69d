/** An archive of 100,000 chunks whose words follow Zipf's law, as those of real texts do. */

import { createHash } from 'node:crypto';
import type { DB } from '../server/src/db/open.ts';
import { statement } from '../server/src/db/statements.ts';
import type { Store } from '../server/src/db/store/index.ts';
import { tx } from '../server/src/db/tx.ts';
import { HashEmbedder } from '../server/src/services/memory/vectors/embedders/hash.ts';
import {
  binBlob,
  int8Blob,
  normalizeVector,
  quantize,
} from '../server/src/services/memory/vectors/quantize.ts';
import { scaled } from './size.ts';

export const CHUNKS = scaled(100_000);
const CHUNK_LENGTH = 500;
const VOCABULARY = 50_000;
/** Skips the ranks of the function words, so that the commonest content word stands in a third of the chunks. */
const FIRST_RANK = 20;
const CHUNKS_PER_COMMIT = 5000;

const ONSETS =
  'b br d dr f fl g gl gr h j k kl kn kr l m n p pf pr r s sch schl schw sp st str t tr v w z zw'.split(' ');
const VOWELS = 'a e i o u ä ö ü au ei eu ie'.split(' ');
const CODAS = 'b ch ck f g k l ld lt m mm n nd ng nk nt p r rb rd rk rn rt s ss st t tz'.split(' ');
const ENDINGS = ['', '', 'e', 'en', 'er', 'ung', 'heit', 'lich'];

/** Generates the archive's words and texts, and questions for it. Each new instance gives the same sequence. */
export class TextGenerator {
  readonly #words: string[];
  /** For each rank, the share of the text that the words up to this rank make up. */
  readonly #shares: Float64Array;
  #seed = 1;

  constructor() {
    const words = new Set<string>();
    while (words.size < VOCABULARY) words.add(this.#newWord());
    this.#words = [...words];
    this.#shares = new Float64Array(VOCABULARY);
    let sum = 0;
    for (let rank = 0; rank < VOCABULARY; rank++) {
      sum += 1 / (rank + 1 + FIRST_RANK);
      this.#shares[rank] = sum;
    }
    this.#shares = this.#shares.map((share) => share / sum);
  }

  text(length: number): string {
    let text = this.#word();
    while (text.length < length) text += ` ${this.#word()}`;
    return text;
  }

  /** Distinct content words, drawn like those of the texts. */
  question(wordCount: number): string {
    const words = new Set<string>();
    while (words.size < wordCount) words.add(this.#word());
    return [...words].join(' ');
  }

  random(): number {
    this.#seed = (this.#seed * 48_271) % 2_147_483_647;
    return this.#seed / 2_147_483_647;
  }

  #word(): string {
    const drawn = this.random();
    let [low, high] = [0, VOCABULARY - 1];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.#shares[middle]! < drawn) low = middle + 1;
      else high = middle;
    }
    return this.#words[low]!;
  }

  #newWord(): string {
    const syllables = 1 + Math.floor(this.random() * 2);
    const root = Array.from({ length: syllables }, () =>
      [ONSETS, VOWELS, CODAS].map((parts) => this.#pick(parts)).join(''),
    );
    return root.join('') + this.#pick(ENDINGS);
  }

  #pick(list: readonly string[]): string {
    return list[Math.floor(this.random() * list.length)]!;
  }
}

/**
 * Fills the archive and adds a vector for each chunk. The numbers in a vector don't matter, because the time of a
 * comparison doesn't depend on them.
 */
export function fillArchiveWithVectors(store: Store): void {
  const { db } = store;
  const { id, provider, name, dim } = new HashEmbedder();
  statement(
    db,
    `INSERT INTO embedding_models (id, provider, name, dim, status, created)
     VALUES (?, ?, ?, ?, 'active', ?) ON CONFLICT (id) DO UPDATE SET status = 'active'`,
  ).run(id, provider, name, dim, new Date().toISOString());
  const insert = statement(
    db,
    'INSERT INTO chunk_vectors (chunk_id, model_id, int8, scale, bin) VALUES (?, ?, ?, ?, ?)',
  );
  const generator = new TextGenerator();
  fillArchive(db, store.bootstrap().workspace.id, generator, (chunkId) => {
    const vector = normalizeVector(Array.from({ length: dim }, () => generator.random() - 0.5));
    const { int8, scale, bin } = quantize(vector);
    insert.run(chunkId, id, int8Blob(int8), scale, binBlob(bin));
  });
}

/** Writes the chunks as shared task results, which every person's search finds. Calls `written` for each chunk. */
function fillArchive(
  db: DB,
  workspaceId: string,
  generator: TextGenerator,
  written: (chunkId: string) => void,
): void {
  const insert = statement(
    db,
    `INSERT INTO chunks (id, workspace_id, source_type, source_id, heading, text, hash, time)
     VALUES (?, ?, 'task', ?, ?, ?, ?, ?)`,
  );
  for (let first = 0; first < CHUNKS; first += CHUNKS_PER_COMMIT) {
    tx(db, () => {
      for (let i = first; i < first + CHUNKS_PER_COMMIT; i++) {
        const chunkId = `chk_${i.toString(16).padStart(16, '0')}`;
        const text = generator.text(CHUNK_LENGTH);
        const heading = `Auftrag „${generator.text(20)}“ · 12.07.2026`;
        const hash = createHash('sha256').update(`${heading}\n${text}`).digest('hex');
        const time = new Date(Date.now() - i * 300_000).toISOString();
        insert.run(chunkId, workspaceId, `task_${i}`, heading, text, hash, time);
        written(chunkId);
      }
    });
  }
}
