/*
 * Builds rows of inline images as HTML strings, loads them into `page` and saves a screenshot of
 * it to `path`. Small and recoloured pictures are read from `folder`, which must already hold
 * them, while the poses are drawn afresh in `studio`.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { MASCOT_PALETTE, MASCOTS, type MascotId, mascotImageName } from '../../shared/src/mascots/mascots.ts';
import { draw } from './browser.ts';

const GROUNDS = ['#ffffff', '#111110'];
/**
 * Taken by position, so reordering the palette changes the colour of the small rows.
 */
const BLUE = MASCOT_PALETTE[2].hex;
const EDGE = 128;

/**
 * A picture to judge the figures by: small ones in one colour, each one speaking and turned to the side, and all in every
 * colour. `studio` draws, `page` is filled.
 */
export async function writeSheet(studio: Page, page: Page, folder: string, path: string): Promise<void> {
  const stored = (id: MascotId, color: string, large: boolean) =>
    readFile(join(folder, mascotImageName(id, color, large)));
  const row = async (
    ground: string,
    edge: number,
    picture: (id: MascotId, color: string) => Promise<Buffer>,
  ) => {
    const images: string[] = [];
    // Awaiting each picture in turn keeps calls to `draw` from overlapping on the shared `studio`
    // page.
    for (const { id, color } of MASCOTS) {
      const data = (await picture(id, color)).toString('base64');
      images.push(`<img src="data:image/webp;base64,${data}" width="${edge}" height="${edge}">`);
    }
    return `<p style="background: ${ground}">${images.join('')}</p>`;
  };

  const rows: string[] = [];
  for (const ground of GROUNDS) rows.push(await row(ground, 24, (id) => stored(id, BLUE, false)));
  // Uses each mascot's own colour, unlike the stored rows, which ignore it.
  const pose = (mouth: number, turn: number) => async (id: MascotId, color: string) =>
    (await draw(studio, id, color, mouth, turn))[0];
  rows.push(await row('#ffffff', EDGE, pose(0, 0)));
  rows.push(await row('#ffffff', EDGE, pose(1, 0)));
  rows.push(await row('#ffffff', EDGE, pose(0, 0.6)));
  for (const ground of GROUNDS) {
    for (const { hex } of MASCOT_PALETTE) rows.push(await row(ground, EDGE, (id) => stored(id, hex, true)));
  }
  // One large row fits the width exactly; `fullPage` captures whatever exceeds the height.
  await page.setViewportSize({ width: MASCOTS.length * EDGE, height: 800 });
  await page.setContent(`<style>* { margin: 0 } p { display: flex }</style>${rows.join('')}`);
  // `complete` is also true for images that failed to load, so a broken one does not block here.
  await page.waitForFunction(() => [...document.images].every((image) => image.complete));
  await page.screenshot({ path, fullPage: true });
}
