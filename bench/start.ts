import type { TestDaemon } from '../test/daemon/start.ts';
import { type Benchmark, median } from './benchmark.ts';
import { scratchFolder, startBaseline, startBuilt } from './daemons.ts';
import { filledFolder } from './filled.ts';

const TIMES = 15;

type Times = Record<'values' | 'baseline', number[]>;

/**
 * Measures the time from the start of the process to its first answer. The small folder has only what the daemon's
 * first start creates.
 */
export const start: Benchmark = {
  name: 'start',
  async measure() {
    const { dataDir } = await filledFolder({ archive: true });
    const timed = async (begin: typeof startBuilt, dataDir: string) =>
      stopped(await begin({ dataDir, pollMs: 1 }));
    const smallDir = scratchFolder();
    const first: number[] = [];
    // Start each once without measuring, which fills the disk cache.
    for (const folder of [smallDir, dataDir]) {
      await timed(startBuilt, folder);
      await timed(startBaseline, folder);
    }

    const small: Times = { values: [], baseline: [] };
    const full: Times = { values: [], baseline: [] };
    // Alternate between all starts, because they are compared with each other.
    for (let i = 0; i < TIMES; i++) {
      first.push(await timed(startBuilt, scratchFolder()));
      small.values.push(await timed(startBuilt, smallDir));
      small.baseline.push(await timed(startBaseline, smallDir));
      full.values.push(await timed(startBuilt, dataDir));
      full.baseline.push(await timed(startBaseline, dataDir));
    }
    const more = median(full.values) - median(small.values);
    return [
      { name: 'first start, which creates the data folder', unit: 'ms', values: first },
      { name: 'start, small data folder', unit: 'ms', ...small, under: { ratio: 2 } },
      { name: 'start, full data folder', unit: 'ms', ...full, under: { ratio: 2 } },
      { name: 'start, full more than small', unit: 'ms', values: [more], under: { median: 100 } },
    ];
  },
};

async function stopped(daemon: TestDaemon): Promise<number> {
  await daemon.kill();
  return daemon.startMs;
}
