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

/** Older pages have classes such as `.meta` of their own, so only pages that ask for the craft stylesheet get it. */
export function usesCraft(page: string, tag = htmlTag(page)): boolean {
  return /\sdata-(?:tint|fonts)(?![\w-])/.test(tag) || hasClass(page, 'doc');
}

/** Returns the style element with the page's fonts, and with the craft stylesheet if the page or `withDoc` asks for it. */
export function craftStyle(page: string, withDoc = false, tag = htmlTag(page)): string {
  const craft = withDoc || usesCraft(page, tag) ? `${craftCss()}\n` : '';
  return `<style data-norv-craft>\n${craft}${fontCss(page, tag)}\n</style>`;
}
