/** Measures a search in a large archive. One runs before every answer, so it must neither take long nor block. */

import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as turnOfLoop } from 'node:timers/promises';
import { OWNER_ID } from '@norv/shared/team/people';
import { openDb } from '../server/src/db/open.ts';
import { valueStatement } from '../server/src/db/statements.ts';
import { Store } from '../server/src/db/store/index.ts';
import { ftsQuery, trigramQuery } from '../server/src/services/memory/text.ts';
import { CHUNKS, fillArchiveWithVectors, TextGenerator } from './archive.ts';
import { alternate, type Benchmark } from './benchmark.ts';
import { CACHE } from './daemons.ts';
import { closeEngine, openEngine } from './engine.ts';
import { SIZE } from './size.ts';

/** How the names of the cached archives of this size begin. */
const ARCHIVE = `archive-${SIZE}-`;
/**
 * Question i takes the length at i % 3, so 3, 6 and 16 words take turns and the 45 questions hold
 * 15 of each length.
 */
const QUESTION_WORDS = [3, 6, 16];
const QUESTIONS_PER_LENGTH = 15;

export const search: Benchmark = {
  name: 'search',
  async measure() {
    const dataDir = filledArchive();
    const engine = openEngine(dataDir);
    const { memory, store } = engine;
    await memory.loaded();

    const generator = new TextGenerator();
    const questions = Array.from({ length: QUESTIONS_PER_LENGTH * QUESTION_WORDS.length }, (_, i) =>
      generator.question(QUESTION_WORDS[i % QUESTION_WORDS.length]!),
    );
    const blocks: number[] = [];
    let next = 0;
    // Reads the question at `next` without moving on; `baseline` uses the same one and then
    // advances. Both measure the same question only while `own` runs first in each pair.
    const own = async () => {
      const question = questions[next]!;
      // Compute the question's vector first, so that the search finds it in the cache.
      await memory.vectors.requestVector(question);
      const { ms, longestBlockMs } = await timed(() => memory.search(question, { userId: OWNER_ID }));
      blocks.push(longestBlockMs);
      return ms;
    };
    const baseline = () => baselineMs(store, questions[next++]!);
    const times = await alternate(questions.length, own, baseline);
    closeEngine(engine);
    return [
      {
        name: `search in ${CHUNKS.toLocaleString('en-US')} chunks`,
        unit: 'ms',
        ...times,
        under: { ratio: 2 },
      },
      {
        name: 'longest block of the event loop per search',
        unit: 'ms',
        values: blocks,
        under: { median: 30, max: 75 },
      },
    ];
  },
};

/** Measures the two full-text queries with SQLite's own ranking. */
function baselineMs({ db }: Store, question: string): number {
  const start = performance.now();
  valueStatement(
    db,
    'SELECT rowid FROM chunks_fts WHERE chunks_fts MATCH ? ORDER BY bm25(chunks_fts, 0.4, 1.0) LIMIT 400',
  ).all(ftsQuery(question));
  valueStatement(
    db,
    'SELECT rowid FROM chunks_tri WHERE chunks_tri MATCH ? ORDER BY bm25(chunks_tri) LIMIT 400',
  ).all(trigramQuery(question));
  return performance.now() - start;
}

async function timed(work: () => Promise<unknown>): Promise<{ ms: number; longestBlockMs: number }> {
  let isDone = false;
  let longestBlockMs = 0;
  const watch = async () => {
    // Each pass waits for one turn of the event loop and takes the time since the last pass. Work
    // that holds the thread for 40 ms delays the next pass by as much, so the maximum comes out at
    // 40 ms or slightly more.
    for (let last = performance.now(); !isDone; ) {
      await turnOfLoop();
      const now = performance.now();
      longestBlockMs = Math.max(longestBlockMs, now - last);
      last = now;
    }
  };
  // Runs up to its first wait before `work` begins, so a block at the very start of the work is
  // counted too.
  const watching = watch();
  const start = performance.now();
  await work();
  const ms = performance.now() - start;
  isDone = true;
  // The watcher is still waiting for its turn here. Its last pass adds the block in which the work
  // ended, which would be lost if the result were returned at once.
  await watching;
  return { ms, longestBlockMs };
}

/**
 * Returns a data folder with the large archive. It is filled once and cached, because a search changes nothing in it.
 */
function filledArchive(): string {
  const schema = new URL('../server/src/db/schema/', import.meta.url);
  // The folder's name depends on the generator's source and the schema files, so a change to
  // either leads to a new archive instead of a stale one.
  const hash = createHash('sha256').update(readFileSync(new URL('archive.ts', import.meta.url)));
  for (const name of readdirSync(schema)) hash.update(readFileSync(new URL(name, schema)));
  const folder = join(CACHE, `${ARCHIVE}${hash.digest('hex').slice(0, 12)}`);
  if (existsSync(folder)) return folder;

  console.error(`Filling an archive with ${CHUNKS} chunks, once …`);
  mkdirSync(CACHE, { recursive: true });
  // Removes the outdated archives of this size and keeps those of other sizes. The dash that ends
  // the prefix matters: `archive-1-` doesn't match `archive-10-`.
  for (const name of readdirSync(CACHE)) {
    if (name.startsWith(ARCHIVE)) rmSync(join(CACHE, name), { recursive: true, force: true });
  }
  // Filled under another name and renamed at the end, so an interrupted run leaves no half-filled
  // folder that `existsSync` would take for a finished archive.
  const unfinished = join(CACHE, `unfinished-archive-${process.pid}`);
  const store = new Store(openDb(join(unfinished, 'norv.db')));
  fillArchiveWithVectors(store);
  store.db.close();
  renameSync(unfinished, folder);
  return folder;
}
