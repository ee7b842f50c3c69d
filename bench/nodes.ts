/** The cost of the folder syncs around a run on a node when nothing has changed. */

import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { answerManifest } from '../server/src/services/node/folders/index.ts';
import { type SyncLink, syncFromNode, syncToNode } from '../server/src/services/node/hub/sync/index.ts';
import type { Benchmark } from './benchmark.ts';
import { scratchFolder } from './daemons.ts';
import { longestBlocks } from './files.ts';

/**
 * With 50 files to a folder, the 20,000 files fill 400 folders, `module-0` to `module-399`.
 */
const FILES = 20_000;
const FILES_PER_FOLDER = 50;
const TIMES = 3;

export const nodes: Benchmark = {
  name: 'nodes',
  async measure() {
    const top = realpathSync(scratchFolder());
    const folder = join(top, 'projects');
    for (let n = 0; n < FILES; n++) {
      const parent = join(folder, 'app', `module-${Math.floor(n / FILES_PER_FOLDER)}`);
      // The first file of each group creates the folder for all 50: file 50 creates `module-1`,
      // and files 51 to 99 rely on it.
      if (n % FILES_PER_FOLDER === 0) mkdirSync(parent, { recursive: true });
      writeFileSync(join(parent, `file-${n}.ts`), String(n));
    }
    // In reality the node is another machine. So its answer is computed in advance, and only the work with it is
    // measured.
    const answer = JSON.stringify(await answerManifest(folder));
    const requests: string[] = [];
    const link: SyncLink = {
      ...{ deviceId: 'dev_1', dataDir: top, hello: { platform: 'mac' } },
      isProtected: () => false,
      isWorking: false,
      hasLeftFiles: () => false,
      async request({ t }) {
        // Each request gets the same manifest, whatever its type. The recorded types show
        // afterwards whether a sync asked for anything else.
        requests.push(t);
        return { fields: JSON.parse(answer) };
      },
    };
    const options = { notice: (line: string) => console.warn(line) };
    const run = async () => {
      await syncToNode(link, folder, options);
      await syncFromNode(link, folder, options);
    };
    // One run goes ahead untimed. Its requests are then dropped by emptying the array in place,
    // because `link` keeps pushing to this same array.
    await run();
    requests.length = 0;
    const times: number[] = [];
    for (let n = 0; n < TIMES; n++) {
      const startedAt = performance.now();
      await run();
      times.push(performance.now() - startedAt);
    }
    // The entries are evaluated in order, so `met` is settled before `longestBlocks` gets `run`.
    // It therefore covers the requests of the three timed runs and no later ones.
    return [
      {
        name: `syncs of a run with ${FILES} unchanged files`,
        unit: 'ms',
        values: times,
        under: { max: 4_000 },
        also: { goal: 'no archive', met: requests.every((type) => type === 'manifest') },
      },
      await longestBlocks(`syncs of a run with ${FILES} unchanged files`, run, 100),
    ];
  },
};
