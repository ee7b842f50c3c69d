import type { TestDaemon } from '../test/daemon/start.ts';
import { scratchFolder, startBare, startBuilt } from './daemons.ts';
import { type Figure, median } from './figure.ts';
import { filledFolder } from './filled.ts';

const TIMES = 15;

type Times = Record<'values' | 'floor', number[]>;

/** Measures the time from the start of the process to its first answer. */
export const start: Figure = {
  name: 'start',
  async measure() {
    const { dataDir } = await filledFolder({ archive: true });
    const timed = async (begin: typeof startBuilt, dataDir: string) =>
      stopped(await begin({ dataDir, pollMs: 1 }));
    // Start each once without measuring. That fills the disk cache, and git updates its index for the copied files.
    await timed(startBuilt, dataDir);
    await timed(startBare, dataDir);

    const empty: Times = { values: [], floor: [] };
    const full: Times = { values: [], floor: [] };
    // Alternate between all four starts, because they are compared with each other.
    for (let i = 0; i < TIMES; i++) {
      empty.values.push(await timed(startBuilt, scratchFolder()));
      empty.floor.push(await timed(startBare, scratchFolder()));
      full.values.push(await timed(startBuilt, dataDir));
      full.floor.push(await timed(startBare, dataDir));
    }
    const more = median(full.values) - median(empty.values);
    return [
      { name: 'start, empty data folder', unit: 'ms', ...empty, under: { ratio: 2 } },
      { name: 'start, full data folder', unit: 'ms', ...full, under: { ratio: 2 } },
      { name: 'start, full more than empty', unit: 'ms', values: [more], under: { median: 100 } },
    ];
  },
};

async function stopped(daemon: TestDaemon): Promise<number> {
  await daemon.kill();
  return daemon.startMs;
}
