/**
 * Makes the figures: a model of each, and its pictures in every palette colour. Run it by hand after a change to a
 * figure, to its material or to the light, and commit what it writes: `npm run figures`, or `npm run figures 03 11` for
 * some of them.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  isMascotId,
  MASCOT_PALETTE,
  MASCOTS,
  type Mascot,
  mascotImageName,
} from '../../shared/src/mascots/mascots.ts';
import { checkTint, draw, encode, openStudio, ROOT } from './browser.ts';
import { buildModel } from './model.ts';
import { paintEye, paintKnit } from './paint.ts';
import { writeSheet } from './sheet.ts';

const TARGET = join(ROOT, 'web/public/mascots');

async function make(figures: readonly Mascot[]): Promise<void> {
  await mkdir(TARGET, { recursive: true });
  const models = new Map<string, Uint8Array>();
  const studio = await openStudio(models);
  try {
    const page = await studio.openTab();
    const knit = paintKnit();
    const shared = {
      eye: await encode(page, paintEye(), 'image/png'),
      knit: await encode(page, knit.normals, 'image/jpeg', 0.9),
      light: await encode(page, knit.light, 'image/jpeg', 0.8),
    };
    let changed = 0;
    for (const mascot of figures) {
      const model = await buildModel(mascot, (...picture) => encode(page, ...picture), shared);
      models.set(mascot.id, model);
      await checkTint(page, mascot);
      changed += await write(`${mascot.id}.glb`, model);
      for (const { hex } of MASCOT_PALETTE) {
        const [large, small] = await draw(page, mascot.id, hex);
        changed += await write(mascotImageName(mascot.id, hex, true), large);
        changed += await write(mascotImageName(mascot.id, hex), small);
      }
      console.log(`${mascot.id} ${mascot.name}`);
    }
    console.log(changed === 0 ? 'Nothing has changed' : `${changed} files have changed`);
    const sheet = join(tmpdir(), 'figures.png');
    for (const { id } of MASCOTS) {
      if (!models.has(id)) models.set(id, await readFile(join(TARGET, `${id}.glb`)));
    }
    await writeSheet(page, await studio.openTab(), TARGET, sheet);
    console.log(`All figures together: ${sheet}`);
  } finally {
    await studio.close();
  }
}

/** Writes a file unless it is there already, and answers how many were written. */
async function write(name: string, data: Uint8Array): Promise<number> {
  const path = join(TARGET, name);
  const old = await readFile(path).catch(() => null);
  if (old?.equals(data)) return 0;
  await writeFile(path, data);
  return 1;
}

const asked = process.argv.slice(2);
const unknown = asked.filter((id) => !isMascotId(id));
if (unknown.length > 0) throw new Error(`No such figure: ${unknown.join(', ')}`);
await make(asked.length > 0 ? MASCOTS.filter(({ id }) => asked.includes(id)) : MASCOTS);
