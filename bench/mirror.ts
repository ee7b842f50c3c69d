/** The cost of a mirror's sync when nothing has changed. */

import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { NodeConnection } from '../server/src/services/node/hub/connection.ts';
import { addRoot } from '../server/src/services/node/project-folders/index.ts';
import { FakeComputers } from '../test/fakes/computers.ts';
import { FakeDevice } from '../test/fakes/device.ts';
import type { Benchmark } from './benchmark.ts';
import { scratchFolder } from './daemons.ts';
import { closeEngine, openEngine } from './engine.ts';
import { longestBlocks } from './files.ts';

/**
 * 20,000 files at 50 per folder give 400 folders and 80 MB of content.
 */
const FILES = 20_000;
const FILES_PER_FOLDER = 50;
const FILE_BYTES = 4_000;
const TIMES = 3;

export const mirror: Benchmark = {
  name: 'mirror',
  async measure() {
    // Symbolic links are resolved first, so every path derived from `top` is a real one.
    const top = realpathSync(scratchFolder());
    const folder = join(top, 'device', 'app');
    for (let n = 0; n < FILES; n++) {
      const parent = join(folder, 'src', `module-${Math.floor(n / FILES_PER_FOLDER)}`);
      // The folder is created with its first file: n = 50 opens `module-1`, which then takes files
      // 50 to 99.
      if (n % FILES_PER_FOLDER === 0) mkdirSync(parent, { recursive: true });
      // The number at the start makes each file's content different, while the padding keeps all
      // at 4,000 bytes.
      writeFileSync(join(parent, `file-${n}.ts`), String(n).padEnd(FILE_BYTES, '.'));
    }
    execFileSync('git', ['init', '-q'], { cwd: folder });
    execFileSync('git', ['add', '.'], { cwd: folder });
    const rootsFile = join(top, 'node', 'roots.json');
    addRoot(rootsFile, folder);

    const engine = openEngine(top);
    const device = new FakeDevice(rootsFile);
    const computer = new FakeComputers();
    computer.nodes.push(device as unknown as NodeConnection);
    engine.computer = computer;
    const place = { id: 'prj_app', path: folder, location: 'external', deviceId: device.deviceId } as const;
    // The store now reports just this one place, whose id `sync` passes on.
    engine.store.projectPlaces = () => [place];

    const times: number[] = [];
    const readBytes: number[] = [];
    const sync = async () => {
      const [startedAt, before] = [performance.now(), bytesRead()];
      const { error } = await engine.mirror.sync(place.id);
      // A failed sync ends the benchmark before its time is recorded.
      if (error !== null) throw new Error(error);
      times.push(performance.now() - startedAt);
      readBytes.push(bytesRead() - before);
    };
    // These syncs bring the mirror up to date, and their readings are dropped, so that the timed
    // ones find nothing changed.
    await sync();
    await sync();
    times.length = 0;
    readBytes.length = 0;
    for (let n = 0; n < TIMES; n++) await sync();
    // `splice` takes the three times out and empties the list, but `readBytes` stays, so later
    // syncs count towards the reading goal too.
    const ownTimes = times.splice(0);

    // In reality the device is another machine. So its answer is computed in advance, and only the work with it is
    // measured.
    const answer = JSON.stringify(await device.mirrorManifest(folder));
    const repository = JSON.stringify(await device.gitManifest(folder));
    // Parsing on each call hands out a fresh object, so no sync sees changes that an earlier one
    // made to it.
    device.mirrorManifest = async () => JSON.parse(answer);
    device.gitManifest = async () => JSON.parse(repository);
    const holds = await longestBlocks(`quiet sync of ${FILES} mirrored files`, sync, 50);
    closeEngine(engine);
    return [
      {
        name: `quiet sync of ${FILES} mirrored files`,
        unit: 'ms',
        values: ownTimes,
        under: { max: 5_000 },
        also: { goal: 'no content read', met: Math.max(...readBytes) < (FILES * FILE_BYTES) / 2 },
      },
      holds,
    ];
  },
};

/** Returns the number of bytes that this process has read since its start, from files as well as from pipes. */
function bytesRead(): number {
  // Without a match this gives NaN, and the comparison with half the content, 40 MB, then fails.
  return Number(/rchar: (\d+)/.exec(readFileSync('/proc/self/io', 'utf8'))?.[1]);
}
