import { createHash } from 'node:crypto';
import { craftStyle } from './craft.ts';
import { htmlTag, withoutTemplateFonts } from './fonts.ts';
import { replaceIcons } from './icons.ts';
import { KIT_CSS_MARKER, KIT_JS_MARKER, loadKit, pickSections, usesKit } from './sections.ts';
import { inlineNorvCss, replaceNorvCssLinks, usesNorvCss } from './shared-stylesheet.ts';

export interface RenderOptions {
  /** False leaves links to `norv.css` alone. */
  norvCss?: boolean;
}

/** Chat cards load the same small pages again and again. */
const CACHE_MAX_SOURCE_BYTES = 300_000;
const CACHE_MAX_PAGES = 100;
/** Ordered by last use, the oldest first. */
const cache = new Map<string, string>();

/** Returns the page as browsers get it. A page without the kit's markers and without `norv.css` is returned unchanged. */
export function renderWithKit(page: string, { norvCss = true }: RenderOptions = {}): string {
  if (!usesKit(page)) return norvCss ? inlineNorvCss(page) : page;
  if (page.length > CACHE_MAX_SOURCE_BYTES) return assemble(page, norvCss);

  const key = `${norvCss ? 'c' : 'n'}:${createHash('sha256').update(page).digest('hex')}`;
  const rendered = cache.get(key) ?? assemble(page, norvCss);
  cache.delete(key);
  if (cache.size >= CACHE_MAX_PAGES) cache.delete(cache.keys().next().value ?? '');
  cache.set(key, rendered);
  return rendered;
}

/** Sections, fonts and the craft layer are chosen by the page as it was written, never by what was put into it. */
function assemble(page: string, norvCss: boolean): string {
  const { style, script, icons } = loadKit();
  const tag = htmlTag(page);
  const shared = norvCss && usesNorvCss(page);
  const styles = `<style data-tessel>\n${pickSections(style, page)}\n</style>\n${craftStyle(page, shared, tag)}`;
  const scripts = `<script data-tessel>\n${pickSections(script, page)}\n</script>`;

  let output = withoutTemplateFonts(replaceIcons(page, icons));
  if (shared) output = replaceNorvCssLinks(output, '');
  output = insert(output, styles, KIT_CSS_MARKER, /<\/head>/i);
  return insert(output, scripts, KIT_JS_MARKER, /<\/body>/i);
}

/** Puts a text in the marker's place, or before the end tag where the marker is missing. */
function insert(page: string, text: string, marker: string, endTag: RegExp): string {
  const at = page.indexOf(marker);
  if (at >= 0) return page.slice(0, at) + text + page.slice(at + marker.length);
  const end = page.search(endTag);
  return end < 0 ? page : `${page.slice(0, end)}${text}\n${page.slice(end)}`;
}
