/*
 * Times how long `Office` takes to turn the largest sample workbook into a file, several times in
 * a row. The worker is the built one, so the server must have been built before.
 */
import { ATTACHMENT_MAX } from '@norv/shared/limits';
import { Office } from '../server/src/services/office/index.ts';
import { largestWorkbook } from '../test/peers/spreadsheet-samples.ts';
import type { Benchmark } from './benchmark.ts';

const TIMES = 5;
const BUILT_WORKER = new URL('../server/dist/office-worker.cjs', import.meta.url);

/** The largest allowed workbook, from `runOffice` to its bytes, with the built child. */
export const spreadsheet: Benchmark = {
  name: 'spreadsheet',
  async measure() {
    const office = new Office();
    // Prepared once and outside the clock, so the times leave out making the sample.
    const sheets = JSON.stringify(largestWorkbook());
    const values: number[] = [];
    for (let i = 0; i < TIMES; i++) {
      const started = performance.now();
      const result = await office.runOffice(
        { kind: 'xlsx', sheets, title: 'Plan', author: 'Ada', maxBytes: ATTACHMENT_MAX, today: '2027-01-13' },
        { child: { entry: BUILT_WORKER } },
      );
      // A failed run ends the benchmark, because its time would say nothing about a finished
      // workbook.
      if (!result.ok) throw new Error(result.error);
      values.push(performance.now() - started);
    }
    return [{ name: 'largest workbook', unit: 'ms', values, under: { median: 3000 } }];
  },
};
