import { sha256Hex } from '#base/sha256.ts';
import { craftStyle } from './craft.ts';
import { htmlTag, withoutTemplateFonts } from './fonts.ts';
import { replaceIcons } from './icons.ts';
import { KIT_CSS_MARKER, KIT_JS_MARKER, loadKit, sectionPicker, usesKit } from './sections.ts';
import { inlineNorvCss, replaceNorvCssLinks, usesNorvCss } from './shared-stylesheet.ts';

export interface RenderOptions {
  /** False keeps links to `norv.css` unchanged. */
  norvCss?: boolean;
}

/** Cache only small pages, which chat cards load again and again. */
const CACHE_MAX_SOURCE_BYTES = 300_000;
const CACHE_MAX_PAGES = 100;
/** The rendered pages, ordered by last use with the oldest first. */
const cache = new Map<string, string>();

/**
 * Returns the page as browsers get it. A page without the kit's markers and without `norv.css` is returned unchanged.
 */
export function renderWithKit(page: string, { norvCss = true }: RenderOptions = {}): string {
  if (!usesKit(page)) return norvCss ? inlineNorvCss(page) : page;
  if (page.length > CACHE_MAX_SOURCE_BYTES) return assemble(page, norvCss);

  const key = `${norvCss ? 'c' : 'n'}:${sha256Hex(page)}`;
  const rendered = cache.get(key) ?? assemble(page, norvCss);
  cache.delete(key);
  if (cache.size >= CACHE_MAX_PAGES) cache.delete(cache.keys().next().value ?? '');
  cache.set(key, rendered);
  return rendered;
}

/**
 * Inserts the kit into a page. Sections, fonts and the craft layer depend only on the original page, and not on what
 * was inserted before.
 */
function assemble(page: string, norvCss: boolean): string {
  const { style, script, icons } = loadKit();
  const tag = htmlTag(page);
  const shared = norvCss && usesNorvCss(page);
  const pick = sectionPicker(page);
  const styles = `<style data-tessel>\n${pick(style)}\n</style>\n${craftStyle(page, shared, tag)}`;
  const scripts = `<script data-tessel>\n${pick(script)}\n</script>`;

  let source = withoutTemplateFonts(page, tag);
  if (shared) source = replaceNorvCssLinks(source, '');
  const insertions = [
    { ...placeFor(source, KIT_CSS_MARKER, /<\/head>/i), text: styles },
    { ...placeFor(source, KIT_JS_MARKER, /<\/body>/i), text: scripts },
  ].filter(({ start }) => start >= 0);

  let output = '';
  let copied = 0;
  for (const { start, end, text } of insertions.sort((a, b) => a.start - b.start)) {
    output += replaceIcons(source.slice(copied, start), icons) + text + (start === end ? '\n' : '');
    copied = end;
  }
  return output + replaceIcons(source.slice(copied), icons);
}

/**
 * Returns the position of the marker, which the inserted text replaces, or else the position before the end tag.
 * `start` is -1 if there is neither.
 */
function placeFor(page: string, marker: string, endTag: RegExp): { start: number; end: number } {
  const start = page.indexOf(marker);
  if (start >= 0) return { start, end: start + marker.length };
  const before = page.search(endTag);
  return { start: before, end: before };
}
