/*
 * Writes one workbook with formulas to a scratch folder, then has the built worker preview it ten
 * times. Each round passes the same path to a new call of `runPreviewWorker`, and its time counts
 * only if the answer has all the rows.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { spreadsheetToXlsx } from '../server/src/services/office/xlsx/index.ts';
import { runPreviewWorker } from '../server/src/services/preview/index.ts';
import type { Benchmark } from './benchmark.ts';
import { scratchFolder } from './daemons.ts';

const TIMES = 10;
const ROWS = 1000;
const BUILT_WORKER = new URL('../server/dist/preview-worker.cjs', import.meta.url);

/** Measures the first preview of a workbook, from the start of the built child to its answer. */
export const previews: Benchmark = {
  name: 'previews',
  async measure() {
    const path = join(scratchFolder(), 'Plan.xlsx');
    // Sheet rows count from 1 and there is no header, so the row for `n` = 0 holds `=B1*C1`, which
    // multiplies its own second and third cells.
    const rows = Array.from({ length: ROWS }, (_, n) => [`Bauteil ${n}`, n, n / 7, `=B${n + 1}*C${n + 1}`]);
    writeFileSync(path, spreadsheetToXlsx([{ name: 'Plan', rows }]));
    const values: number[] = [];
    for (let i = 0; i < TIMES; i++) {
      const started = performance.now();
      const job = { name: 'Plan.xlsx', source: { path, anchor: null } };
      const preview = await runPreviewWorker(job, { entry: BUILT_WORKER });
      // The check of `kind` comes first, because only then may `sheets` be read.
      if (preview.kind !== 'xlsx' || preview.sheets[0]?.rows.length !== ROWS)
        throw new Error('Rows are missing');
      values.push(performance.now() - started);
    }
    return [{ name: `preview of a workbook with ${ROWS} rows`, unit: 'ms', values, under: { median: 500 } }];
  },
};
