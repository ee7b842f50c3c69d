import { readFileSync } from 'node:fs';
import { hasClass } from '#base/html-scan.ts';
import { fontCss, htmlTag } from './fonts.ts';
import { craftPath } from './paths.ts';

let stylesheet: string | undefined;

/** Returns the craft stylesheet, which is read on the first call. */
export function craftCss(): string {
  stylesheet ??= readFileSync(craftPath('craft.css'), 'utf8').trim();
  return stylesheet;
}

/**
 * Whether the page asks for the craft stylesheet. Others must not get it, because older pages define classes such as
 * `.meta` themselves.
 */
function usesCraft(page: string, tag = htmlTag(page)): boolean {
  return /\sdata-(?:tint|fonts)(?![\w-])/.test(tag) || hasClass(page, 'doc');
}

/**
 * Returns the style element with the page's fonts. Includes the craft stylesheet if the page asks for it or `withDoc`
 * is set.
 */
export function craftStyle(page: string, withDoc = false, tag = htmlTag(page)): string {
  const craft = withDoc || usesCraft(page, tag) ? `${craftCss()}\n` : '';
  return `<style data-norv-craft>\n${craft}${fontCss(page, tag)}\n</style>`;
}
