import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { MASCOT_PALETTE, MASCOTS, mascotImageName } from '../../shared/src/mascots.ts';

const GROUNDS = ['#ffffff', '#111110'];

/** A picture of all pictures, to judge them by: small ones in one colour, and each figure in every colour. */
export async function writeSheet(page: Page, folder: string, path: string): Promise<void> {
  const picture = async (name: string, edge: number) => {
    const data = await readFile(join(folder, name), 'base64');
    return `<img src="data:image/webp;base64,${data}" width="${edge}" height="${edge}">`;
  };
  const rows: string[] = [];
  for (const ground of GROUNDS) {
    const small = MASCOTS.map(({ id }) => picture(mascotImageName(id, '#92C5EE'), 24));
    rows.push(`<p style="background:${ground}">${(await Promise.all(small)).join(' ')}</p>`);
  }
  for (const ground of GROUNDS) {
    for (const [row, { hex }] of MASCOT_PALETTE.entries()) {
      const large = MASCOTS.map(({ id }) => picture(mascotImageName(id, hex, true), 128));
      if (row >= 0) rows.push(`<p style="background:${ground}">${(await Promise.all(large)).join('')}</p>`);
    }
  }
  await page.setViewportSize({ width: 14 * 128, height: 800 });
  await page.setContent(`<style>* { margin: 0 } p { display: flex; gap: 0 }</style>${rows.join('')}`);
  await page.waitForFunction(() => [...document.images].every((image) => image.complete));
  await page.screenshot({ path, fullPage: true });
}
