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
import { monthKey } from '../server/src/db/store/core.ts';
import { CACHE, scratchFolder, startBuilt } from './daemons.ts';
import { type Contents, fill } from './fill.ts';

const CONTENTS = 'bench.json';

/** A copy of the data folder of a busy year, for one figure. The original is made once and kept. */
export async function filledFolder(): Promise<Contents & { dataDir: string }> {
  const original = join(CACHE, `filled-${edition()}`);
  if (!existsSync(original)) await make(original);
  const dataDir = scratchFolder();
  cpSync(join(original, 'data'), dataDir, { recursive: true, preserveTimestamps: true });
  return { ...JSON.parse(readFileSync(join(original, CONTENTS), 'utf8')), dataDir };
}

/** Changes with the schema, with what is filled in, and with the month, whose costs the daemon sums. */
function edition(): string {
  const schema = new URL('../server/src/db/schema/', import.meta.url);
  const files = [
    ...readdirSync(schema).map((name) => new URL(name, schema)),
    new URL('fill.ts', import.meta.url),
  ];
  const hash = createHash('sha256').update(monthKey());
  for (const file of files) hash.update(readFileSync(file));
  return hash.digest('hex').slice(0, 12);
}

async function make(original: string): Promise<void> {
  console.error('Filling a data folder, once …');
  mkdirSync(CACHE, { recursive: true });
  for (const name of readdirSync(CACHE)) {
    if (name.startsWith('filled-')) rmSync(join(CACHE, name), { recursive: true, force: true });
  }
  const dataDir = scratchFolder();
  const contents = fill(dataDir);
  // It gives the agents their folders, and commits them.
  const daemon = await startBuilt({ dataDir });
  await daemon.kill();

  // It gets its name when it is whole.
  const unfinished = join(CACHE, `unfinished-${process.pid}`);
  cpSync(dataDir, join(unfinished, 'data'), { recursive: true, preserveTimestamps: true });
  writeFileSync(join(unfinished, CONTENTS), JSON.stringify(contents));
  if (existsSync(original)) rmSync(unfinished, { recursive: true });
  else renameSync(unfinished, original);
}
