import axe from 'axe-core';
import type { Page } from 'playwright-core';

/**
 * The serious and critical findings of axe-core on the present screen, one line per element. The page behind an open
 * menu is left out: it is hidden and the focus can't get there, which axe only recognises behind a dialog.
 */
export async function accessibilityFaults(page: Page): Promise<string[]> {
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source);
  const violations = await page.evaluate(
    `axe.run({ exclude: '[data-aria-hidden]' }, ${JSON.stringify(OPTIONS)}).then((found) => found.violations)`,
  );
  return (violations as axe.Result[]).flatMap(({ id, nodes }) =>
    nodes
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .map(({ html }) => `${id}: ${html.slice(0, 200)}`),
  );
}

/** With `preload` and `iframes` off, axe sends no request of its own and doesn't wait for sandboxed frames. */
const OPTIONS: axe.RunOptions = { resultTypes: ['violations'], preload: false, iframes: false };
