import { craftCss } from './craft.ts';
import { fontCss } from './fonts.ts';
import { joinSections, loadKit } from './sections.ts';

/** The component sections that pages without the kit get through a link to `norv.css`. */
const NORV_CSS_COMPONENTS: ReadonlySet<string> = new Set(['typography', 'card', 'table', 'badge']);

/** Matches a link tag. The pattern stops at the next `<`, which keeps the search linear. */
const LINK_TAG = /<link\b[^<>]{0,300}>/gi;

/** Says whether the page links `norv.css` as a stylesheet. */
export function usesNorvCss(page: string): boolean {
  return page.includes('norv.css') && (page.match(LINK_TAG) ?? []).some(isNorvCssLink);
}

/** Puts the shared stylesheet into the page in place of its link to `norv.css`. Other pages stay as they are. */
export function inlineNorvCss(page: string): string {
  return usesNorvCss(page) ? replaceNorvCssLinks(page, norvStylesheet(page)) : page;
}

/** Replaces the first link to `norv.css` by a text and removes the others. */
export function replaceNorvCssLinks(page: string, by: string): string {
  let next = by;
  return page.replace(LINK_TAG, (link) => {
    if (!isNorvCssLink(link)) return link;
    const text = next;
    next = '';
    return text;
  });
}

/**
 * Returns tokens, typography, cards, tables, badges, the reading components and the page's fonts as a style element.
 */
function norvStylesheet(page: string): string {
  const { header, sections } = loadKit().style;
  const shared = sections.filter(({ name }) => name === 'core' || NORV_CSS_COMPONENTS.has(name));
  return `<style data-norv-css>\n${joinSections(header, shared)}\n${craftCss()}\n${fontCss(page)}\n</style>`;
}

function isNorvCssLink(link: string): boolean {
  return (
    /\shref\s*=\s*["']?(?:\.\/)?norv\.css(?=["'\s>/])/i.test(link) &&
    /\srel\s*=\s*["']?stylesheet\b/i.test(link)
  );
}
