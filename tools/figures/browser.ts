/*
 * Serves the repository through a local Vite server and drives a Chromium browser whose tabs load
 * page.html. A studio has to be opened first, because the other functions take one of its tabs and
 * run the page's global `tools` inside it. Pixels and pictures cross between Node and the page as
 * base64 text. Closing the studio ends browser and server and gives the port back.
 */
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { createServer } from 'vite';
import type { Mascot } from '../../shared/src/mascots/mascots.ts';
import { findChromium } from '../chromium.mjs';
import { reservePort } from '../port.mjs';
import type { Image } from './glb.ts';
import type { PageTools } from './page.ts';
import type { Picture } from './paint.ts';

/**
 * Exists only in the page, so it may be used only inside functions passed to `evaluate`.
 */
declare const tools: PageTools;

export const ROOT = join(dirname(fileURLToPath(import.meta.url)), '../..');

/** A browser with page.html in it. WebGL runs in software, so that every machine draws the same. */
export async function openStudio(models: ReadonlyMap<string, Uint8Array>) {
  // Tabs build their address from this number, so `strictPort` makes Vite fail rather than move to
  // another one.
  const { port, release } = await reservePort();
  const server = await createServer({
    configFile: false,
    root: ROOT,
    publicDir: false,
    cacheDir: join(ROOT, 'node_modules/.vite-figures'),
    logLevel: 'warn',
    resolve: { conditions: ['norv-source', 'module', 'browser', 'development'] },
    optimizeDeps: { entries: ['tools/figures/page.html'] },
    server: { host: '127.0.0.1', port, strictPort: true, hmr: false, watch: null },
  });
  await server.listen();
  const browser = await chromium.launch({
    executablePath: findChromium(),
    chromiumSandbox: process.getuid?.() !== 0,
    args: ['--use-angle=swiftshader', '--enable-unsafe-swiftshader', '--ignore-gpu-blocklist'],
  });
  const openTab = async (): Promise<Page> => {
    const page = await browser.newPage();
    // Listeners and the route are set before `goto`, so that they also catch what happens while
    // the page loads.
    page.on('console', (message) => {
      if (message.type() === 'error' || message.type() === 'warning') console.warn(message.text());
    });
    page.on('pageerror', (error) => console.error(error));
    // The name without its ending is the key: a request for `/mascots/07.glb` looks up `07`, and
    // an unknown key aborts the request.
    await page.route('**/mascots/*.glb', (route) => {
      const model = models.get(basename(route.request().url(), '.glb'));
      return model ? route.fulfill({ body: Buffer.from(model) }) : route.abort();
    });
    await page.goto(`http://127.0.0.1:${port}/tools/figures/page.html`);
    await page.waitForFunction(() => 'tools' in window);
    return page;
  };
  return {
    openTab,
    async close() {
      await browser.close();
      await server.close();
      release();
    },
  };
}

export async function encode(
  page: Page,
  picture: Picture,
  mimeType: string,
  quality?: number,
): Promise<Image> {
  const pixels = Buffer.from(picture.pixels).toString('base64');
  const data = await page.evaluate(
    ([text, width, height, type, q]) => tools.encode(text, width, height, type, q),
    [pixels, picture.width, picture.height, mimeType, quality] as const,
  );
  return { data: Buffer.from(data, 'base64'), mimeType };
}

export async function draw(
  page: Page,
  ...figure: Parameters<PageTools['draw']>
): Promise<[large: Buffer, small: Buffer]> {
  // `evaluate` passes a single argument, so the parameters travel as one array and are spread
  // again in the page.
  const [large, small] = await page.evaluate((given) => tools.draw(...given), figure);
  return [Buffer.from(large, 'base64'), Buffer.from(small, 'base64')];
}

/** Throws when the tint would miss a figure's cloth or colour its eyes. */
export async function checkTint(page: Page, { id, name, base }: Mascot): Promise<void> {
  const { cloth, eyes } = await page.evaluate((figure) => tools.measure(figure), id);
  // Negating the comparison makes NaN fail too. With a base of 0.5, a measured 0.51 passes and
  // 0.53 throws.
  if (cloth.some((value, part) => !(Math.abs(value - (base[part] ?? 0)) < 0.02))) {
    const found = cloth.map((value) => value.toFixed(4)).join(', ');
    throw new Error(`${id} ${name}: its cloth is ${found}, and not ${base.join(', ')} as in the catalogue`);
  }
  if (eyes > 0.05) throw new Error(`${id} ${name}: its eyes would be tinted with the cloth`);
}
