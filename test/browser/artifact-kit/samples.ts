import { readFileSync } from 'node:fs';
import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { kitPath } from '../../../server/src/services/artifacts/kit/paths.ts';

const WCAG = ['wcag2a', 'wcag2aa', 'wcag21a', 'wcag21aa', 'wcag22aa'];

/** Every component, in the markup that agents are shown. */
export const COMPONENTS = htmlSamples(readFileSync(kitPath('references', 'components.md'), 'utf8')).join(
  '\n',
);

/** Returns the accessibility violations of the page in its present state, including open layers. */
export async function violations(page: Page): Promise<string[]> {
  await page.evaluate(axe.source);
  return page.evaluate(async (tags) => {
    const judge = (window as unknown as { axe: typeof axe }).axe;
    const { violations: found } = await judge.run(document, { preload: false, runOnly: tags });
    return found.flatMap(({ id, nodes }) => nodes.map(({ target }) => `${id}: ${target}`));
  }, WCAG);
}

/** Returns the HTML samples of a guide. */
export function htmlSamples(guide: string): string[] {
  return Array.from(guide.matchAll(/^```html\n(.*?)^```/gms), ([, html = '']) => html);
}
