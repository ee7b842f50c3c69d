/**
 * `npm run bench` runs all benchmarks, `npm run bench -- start lists` those with such a name. `BENCH_SIZE` changes how
 * much data there is (`size.ts`).
 */

import type { Benchmark, Reading } from './benchmark.ts';
import { ceo } from './ceo.ts';
import { cleanUp } from './daemons.ts';
import { fanOut } from './fan-out.ts';
import { files } from './files.ts';
import { firstQuestion } from './first-question.ts';
import { firstSound } from './first-sound.ts';
import { firstWord } from './first-word.ts';
import { idle } from './idle.ts';
import { memory } from './memory.ts';
import { mirror } from './mirror.ts';
import { nodes } from './nodes.ts';
import { office } from './office.ts';
import { page } from './page.ts';
import { pageLoads } from './page-loads.ts';
import { previews } from './previews.ts';
import { projects } from './projects.ts';
import { lists, manyChats, state } from './reads.ts';
import { search } from './search.ts';
import { spreadsheet } from './spreadsheet.ts';
import { start } from './start.ts';
import { table } from './table.ts';
import { tasks } from './tasks.ts';
import { wakeWord } from './wake-word.ts';

/**
 * Benchmarks run, and their readings are collected, in this order. Arguments only filter the list,
 * so `lists start` still runs `start` first.
 */
const BENCHMARKS: Benchmark[] = [
  start,
  firstQuestion,
  projects,
  firstWord,
  firstSound,
  state,
  manyChats,
  lists,
  fanOut,
  pageLoads,
  tasks,
  idle,
  memory,
  page,
  office,
  spreadsheet,
  previews,
  files,
  mirror,
  nodes,
  search,
  ceo,
  wakeWord,
];

const wanted = process.argv.slice(2);
/**
 * A part of a name is enough, and upper and lower case differ: `page` picks both `page` and `page
 * loads`. Several arguments add to each other.
 */
const chosen = BENCHMARKS.filter(
  ({ name }) => wanted.length === 0 || wanted.some((part) => name.includes(part)),
);
if (chosen.length === 0) {
  console.error(`No such benchmark. There are: ${BENCHMARKS.map(({ name }) => name).join(', ')}`);
  process.exit(1);
}

// Exit regularly on Ctrl-C, so that the exit handlers stop the daemons and remove their data.
process.on('SIGINT', () => process.exit(130));

const readings: Reading[] = [];
// The benchmarks run one after the other, because parallel ones would compete for the processor
// and distort each other's times.
for (const benchmark of chosen) {
  console.error(`Measuring ${benchmark.name} …`);
  try {
    readings.push(...(await benchmark.measure()));
  } catch (error) {
    console.error(`${benchmark.name} could not be measured:`, error);
    // Setting the code instead of exiting lets the remaining benchmarks run and the table appear,
    // while the process still reports the failure. A benchmark that throws adds no readings.
    process.exitCode = 1;
  }
  // This also runs after a failure, before the next benchmark starts.
  await cleanUp();
}
// Only the table goes to standard output here. Progress and errors go to standard error, so the
// output can be redirected without them.
console.log(table(readings));
