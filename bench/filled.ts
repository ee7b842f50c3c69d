import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { openDb } from '../server/src/db/open.ts';
import { monthKey } from '../server/src/db/store/core.ts';
import { Store } from '../server/src/db/store/index.ts';
import { fillArchiveWithVectors } from './archive.ts';
import { CACHE, scratchFolder, startBuilt } from './daemons.ts';
import { type Contents, fill } from './fill.ts';
import { SIZE } from './size.ts';

const CONTENTS = 'bench.json';
/** How the names of the cached folders of this size begin. */
const FILLED = `filled-${SIZE}-`;

/**
 * Returns a copy of a data folder with a busy year in it, for one benchmark. The original is created once and cached.
 * With `archive` it also has a long-term memory of 100,000 chunks, whose search would hide what the other steps of a
 * turn cost.
 */
export async function filledFolder({ archive = false } = {}): Promise<Contents & { dataDir: string }> {
  const plain = join(CACHE, `${FILLED}${cacheVersion()}`);
  if (!existsSync(plain)) await make(plain);
  const original = archive ? `${plain}-archive` : plain;
  if (!existsSync(original)) addArchive(plain, original);
  const dataDir = scratchFolder();
  cpSync(join(original, 'data'), dataDir, { recursive: true, preserveTimestamps: true });
  return { ...JSON.parse(readFileSync(join(original, CONTENTS), 'utf8')), dataDir };
}

/**
 * The version of the cached folder. It changes with the schema, with the scripts that fill the folder, and with the
 * month, because the daemon sums up the costs of the present one.
 */
function cacheVersion(): string {
  const schema = new URL('../server/src/db/schema/', import.meta.url);
  const files = [
    ...readdirSync(schema).map((name) => new URL(name, schema)),
    ...['fill.ts', 'fill-services.ts', 'archive.ts'].map((name) => new URL(name, import.meta.url)),
  ];
  const hash = createHash('sha256').update(monthKey());
  for (const file of files) hash.update(readFileSync(file));
  return hash.digest('hex').slice(0, 12);
}

async function make(original: string): Promise<void> {
  console.error('Filling a data folder, once …');
  mkdirSync(CACHE, { recursive: true });
  for (const name of readdirSync(CACHE)) {
    if (name.startsWith(FILLED)) rmSync(join(CACHE, name), { recursive: true, force: true });
  }
  const dataDir = scratchFolder();
  const contents = fill(dataDir);
  // The daemon's first start creates the agents' folders and commits them, which takes minutes for a large folder.
  const daemon = await startBuilt({ dataDir, limitMs: 1_800_000 });
  await daemon.kill();

  // The folder gets its final name once it is complete, so an interrupted run leaves no partial one.
  const unfinished = join(CACHE, `unfinished-${process.pid}`);
  cpSync(dataDir, join(unfinished, 'data'), { recursive: true, preserveTimestamps: true });
  writeFileSync(join(unfinished, CONTENTS), JSON.stringify(contents));
  if (existsSync(original)) rmSync(unfinished, { recursive: true });
  else renameSync(unfinished, original);
}

function addArchive(plain: string, original: string): void {
  console.error('Filling its long-term memory, once …');
  const unfinished = join(CACHE, `unfinished-${process.pid}`);
  cpSync(plain, unfinished, { recursive: true, preserveTimestamps: true });
  const store = new Store(openDb(join(unfinished, 'data', 'norv.db')));
  fillArchiveWithVectors(store);
  store.db.close();
  if (existsSync(original)) rmSync(unfinished, { recursive: true });
  else renameSync(unfinished, original);
}
