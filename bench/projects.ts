/** Measures what many projects cost while nobody changes them: at the daemon's start, and at every poll. */

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { alternate, type Benchmark, median } from './benchmark.ts';
import { scratchFolder, startBuilt } from './daemons.ts';
import { closeEngine, openEngine } from './engine.ts';
import { writeProject } from './fill-services.ts';

const COUNT = 200;

export const projects: Benchmark = {
  name: 'projects',
  async measure() {
    const [full, empty] = [scratchFolder(), scratchFolder()];
    for (let n = 0; n < COUNT; n++) writeProject(full, n);
    // The first start creates the database and the index.
    await startMs(full);
    await startMs(empty);
    const starts = await alternate(
      15,
      () => startMs(full),
      () => startMs(empty),
    );
    return [
      {
        name: `start, ${COUNT} projects more than none`,
        unit: 'ms',
        values: [median(starts.values) - median(starts.baseline)],
        under: { median: 50 },
        // Every git command for a project works in a private copy below this folder.
        also: { goal: 'no git process', met: !existsSync(join(full, 'project-git')) },
      },
      {
        name: `quiet poll over ${COUNT} projects`,
        unit: 'ms',
        values: pollTimes(full),
        under: { median: 20 },
      },
    ];
  },
};

async function startMs(dataDir: string): Promise<number> {
  const daemon = await startBuilt({ dataDir, pollMs: 1 });
  await daemon.kill();
  return daemon.startMs;
}

/** Returns the durations of polls. They cannot be measured from outside, so the engine runs in this process. */
function pollTimes(dataDir: string): number[] {
  const engine = openEngine(dataDir);
  const times = Array.from({ length: 50 }, () => {
    const begun = performance.now();
    engine.projects.poll();
    return performance.now() - begun;
  });
  closeEngine(engine);
  return times;
}
