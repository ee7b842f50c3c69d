/*
 * Times the conversion of a Markdown page to a Word document in a child process, next to the bare
 * start of Node. Both pieces of work are wrapped into functions that return their own duration,
 * and `alternate` calls these to collect the values and the baseline.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { Office } from '../server/src/services/office/index.ts';
import { alternate, type Benchmark } from './benchmark.ts';

const TIMES = 20;
const BUILT_WORKER = new URL('../server/dist/office-worker.cjs', import.meta.url);
const PARAGRAPH =
  'Wir liefern und montieren die **Anlage** auf dem Dach des *Bürogebäudes* bis Ende März. '.repeat(4);
/**
 * Blank lines separate the blocks, while the list and the table keep single line breaks inside, so
 * that each stays one block.
 */
const PAGE = [
  '# Angebot',
  ...Array.from({ length: 5 }, () => PARAGRAPH),
  '- Module\n- Wechselrichter\n- Montage',
  '| Leistung | Preis |\n| --- | ---: |\n| Module | 8.400 € |\n| Montage | 2.100 € |',
].join('\n\n');

/**
 * Measures the time from `runOffice` to the bytes of a one-page document, with the built worker. The baseline is the
 * start of an empty Node process.
 */
export const office: Benchmark = {
  name: 'office',
  async measure() {
    const jobs = new Office();
    const write = async () => {
      const job = { kind: 'docx', markdown: PAGE, title: 'Angebot', author: 'Ada' } as const;
      // A failed job comes back as a result, not as an exception. Without the check below, its
      // time would count as that of a document.
      const result = await jobs.runOffice(job, { child: { entry: BUILT_WORKER } });
      if (!result.ok) throw new Error(result.error);
    };
    // The empty environment keeps settings such as `NODE_OPTIONS` from changing the baseline.
    const startNode = () => once(spawn(process.execPath, ['-e', ''], { env: {}, stdio: 'ignore' }), 'exit');
    const times = await alternate(TIMES, timed(write), timed(startNode));
    return [{ name: 'Word document of one page', unit: 'ms', ...times, under: { median: 400 } }];
  },
};

function timed(work: () => Promise<unknown>): () => Promise<number> {
  return async () => {
    const begun = performance.now();
    await work();
    return performance.now() - begun;
  };
}
