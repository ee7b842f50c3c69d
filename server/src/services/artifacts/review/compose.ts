/** Puts the first screens of some passes side by side into one picture. */

import type { Browser } from 'playwright-core';
import type { TrackContext } from './reviewer.ts';
import { type ReviewPassResult, SCHEME_WORDS } from './types.ts';

/** Models reduce larger pictures to this size. */
const REVIEW_IMAGE_MAX_SIDE = 1568;
const MARGIN = 16;
const CAPTION = 22;
const FONT_SIZE = 13;
const JPEG_QUALITY = 80;

/**
 * The screenshot covers just the viewport, so the viewport takes the exact size that `layOut`
 * computed. The page runs without scripts or network because its images are embedded as data URLs.
 */
export async function compose(
  browser: Browser,
  track: TrackContext,
  shots: readonly ReviewPassResult[],
): Promise<Buffer> {
  const { width, height, html } = layOut(shots);
  const context = await track(
    browser.newContext({
      viewport: { width, height },
      deviceScaleFactor: 1,
      javaScriptEnabled: false,
      offline: true,
    }),
  );
  const page = await context.newPage();
  await page.setContent(html);
  return page.screenshot({ type: 'jpeg', quality: JPEG_QUALITY });
}

/**
 * Needs at least one shot, since `Math.max` of an empty list is -Infinity and gives no usable
 * height.
 */
function layOut(shots: readonly ReviewPassResult[]): { width: number; height: number; html: string } {
  const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
  // One margin before each shot and one after the last, matching the padding and gap in the style
  // below.
  const fullWidth = MARGIN * (shots.length + 1) + sum(shots.map(({ pass }) => pass.width));
  const fullHeight = 2 * MARGIN + CAPTION + Math.max(...shots.map(({ pass }) => pass.height));
  // Shrinks but never enlarges. Passes 1280 and 390 wide give 48 + 1670 = 1718, so the scale is
  // 1568 / 1718, about 0.91, and the picture becomes 1568 wide.
  const scale = Math.min(1, REVIEW_IMAGE_MAX_SIDE / Math.max(fullWidth, fullHeight));
  const scaled = (length: number) => Math.round(length * scale);

  const figures = shots.map(({ pass, screen }) => {
    const data = Buffer.from(screen).toString('base64');
    // Sized by the pass, not by the pixels of the screenshot, so the image fills the space
    // reserved for it.
    const size = `width="${scaled(pass.width)}" height="${scaled(pass.height)}"`;
    const caption = `${pass.width} px · ${SCHEME_WORDS[pass.scheme]}`;
    return `<figure><figcaption>${caption}</figcaption><img ${size} src="data:image/png;base64,${data}"></figure>`;
  });
  // Captions stay at 11 px or more: at scale 0.5, 13 would round to 7.
  const style = `
    body { margin: 0; padding: ${scaled(MARGIN)}px; display: flex; align-items: flex-start; gap: ${scaled(MARGIN)}px; background: #e4e4e7; }
    figure { margin: 0; flex: none; }
    figcaption { height: ${scaled(CAPTION)}px; color: #18181b; font: 600 ${Math.max(11, scaled(FONT_SIZE))}px/1.2 system-ui, sans-serif; }
    img { display: block; outline: 1px solid #a1a1aa; }`;
  const html = `<!doctype html><meta charset="utf-8"><style>${style}</style>${figures.join('')}`;
  return { width: scaled(fullWidth), height: scaled(fullHeight), html };
}
