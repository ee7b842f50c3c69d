import { readFileSync } from 'node:fs';
import { openTagWithin } from '#base/html-scan.ts';
import { craftPath } from './paths.ts';

interface Face {
  family: string;
  /** The file's name in the craft folder's `fonts`, without its extension. */
  file: string;
  /** One weight, or the range of a variable font. */
  weight: string;
}

interface FontPair {
  /** The description for agents. */
  label: string;
  display: Face;
  text: Face;
  mono: Face;
  /** More weights of the same families. */
  extra?: readonly Face[];
}

const GEIST: Face = { family: 'Geist', file: 'geist', weight: '100 900' };
const GEIST_MONO: Face = { family: 'Geist Mono', file: 'geist-mono', weight: '100 900' };
const PLEX_SANS = 'IBM Plex Sans';

/** The font pairs that a page chooses from with `data-fonts`. Stored pages hold these names, so they never change. */
export const FONT_PAIRS = {
  plain: {
    label: 'Geist · Geist — sachlich, für Übersichten und Werkzeuge (Standard)',
    display: GEIST,
    text: GEIST,
    mono: GEIST_MONO,
  },
  editorial: {
    label: 'Fraunces · Source Serif 4 — gesetzt, für Berichte, Konzepte, Essays',
    display: { family: 'Fraunces', file: 'fraunces', weight: '100 900' },
    text: { family: 'Source Serif 4', file: 'source-serif-4', weight: '200 900' },
    mono: GEIST_MONO,
  },
  modern: {
    label: 'Bricolage Grotesque · Inter — eigenwillig, für Pläne, Pitches, Schaustücke',
    display: { family: 'Bricolage Grotesque', file: 'bricolage-grotesque', weight: '200 800' },
    text: { family: 'Inter', file: 'inter', weight: '100 900' },
    mono: GEIST_MONO,
  },
  technical: {
    label: 'IBM Plex Sans · IBM Plex Mono — nüchtern, für Technik, Daten, Protokolle',
    display: { family: PLEX_SANS, file: 'ibm-plex-sans-600', weight: '600' },
    text: { family: PLEX_SANS, file: 'ibm-plex-sans-400', weight: '400' },
    mono: { family: 'IBM Plex Mono', file: 'ibm-plex-mono-400', weight: '400' },
    // Without these weights, browsers would imitate bold text and medium labels by thickening the regular weight.
    extra: [{ family: PLEX_SANS, file: 'ibm-plex-sans-600', weight: '500 700' }],
  },
} satisfies Record<string, FontPair>;

type FontPairName = keyof typeof FONT_PAIRS;

/** Returns the page's `<html …>` tag, or an empty text. */
export function htmlTag(page: string): string {
  return openTagWithin(page, 'html', 500);
}

/** Returns the name of the page's font pair: `plain` unless its html tag names another one. */
function pageFonts(page: string, tag = htmlTag(page)): FontPairName {
  const name = /\sdata-fonts="([\w-]{1,32})"/.exec(tag)?.[1] ?? '';
  return Object.hasOwn(FONT_PAIRS, name) ? (name as FontPairName) : 'plain';
}

/**
 * Returns the rules that embed the page's fonts and name them for `--font-sans`, `--font-display` and `--font-mono`.
 */
export function fontCss(page: string, tag = htmlTag(page)): string {
  const { display, text, mono, extra = [] }: FontPair = FONT_PAIRS[pageFonts(page, tag)];
  const faces = new Map<string, Face>();
  for (const face of [display, text, ...extra, ...(usesMono(page) ? [mono] : [])]) {
    const key = `${face.family} ${face.weight}`;
    if (!faces.has(key)) faces.set(key, face);
  }
  const stacks = `--font-sans:${stack(text)};--font-display:${stack(display)};--font-mono:${stack(mono, MONO)}`;
  return [...[...faces.values()].map(fontFace), `:root{${stacks}}`].join('\n');
}

const SANS = 'ui-sans-serif, system-ui, -apple-system, "Segoe UI", Roboto, sans-serif';
const SERIF = 'ui-serif, Georgia, "Times New Roman", serif';
const MONO = 'ui-monospace, SFMono-Regular, Menlo, Consolas, monospace';
const SERIF_FAMILIES: ReadonlySet<string> = new Set(['Fraunces', 'Source Serif 4']);

function stack({ family }: Face, fallback = SERIF_FAMILIES.has(family) ? SERIF : SANS): string {
  return `"${family}", ${fallback}`;
}

/** Whether the page uses the mono font, which is the font for code and charts. */
function usesMono(page: string): boolean {
  return /<(?:code|pre|kbd|samp)\b|class="[^"]*\b(?:mono|inline-code|chart)/.test(page);
}

function fontFace({ family, file, weight }: Face): string {
  return (
    `@font-face{font-family:"${family}";src:url(${fontUrl(file)}) format("woff2");` +
    `font-weight:${weight};font-style:normal;font-display:swap}`
  );
}

const fontUrls = new Map<string, string>();

function fontUrl(file: string): string {
  let url = fontUrls.get(file);
  if (url === undefined) {
    url = `data:font/woff2;base64,${readFileSync(craftPath('fonts', `${file}.woff2`), 'base64')}`;
    fontUrls.set(file, url);
  }
  return url;
}

/**
 * A link to Google Fonts, with the address as its group. No part of the pattern runs past the next `<`, which keeps
 * the search linear.
 */
const WEB_FONT_LINK =
  /<link\b[^<>]{0,300}?\shref="(https:\/\/fonts\.(?:googleapis|gstatic)\.com(?![\w.-])[^"<>]*)"[^<>]{0,100}>\s*/gi;

/** Removes all links to web fonts. */
export function withoutWebFonts(page: string): string {
  return page.replace(WEB_FONT_LINK, '');
}

/**
 * Removes the web-font links that the embedded fonts replace: all of them when the page names a font pair, otherwise
 * only those of Geist, which older page templates carried. Pages with other web fonts keep their links.
 */
export function withoutTemplateFonts(page: string, tag = htmlTag(page)): string {
  if (/\sdata-fonts(?![\w-])/.test(tag)) return withoutWebFonts(page);
  const rest = page.replace(WEB_FONT_LINK, (link, address: string) => (loadsOnlyGeist(address) ? '' : link));
  // The remaining links only prepare the connection to the font server.
  return /fonts\.googleapis\.com\/css/i.test(rest) ? rest : withoutWebFonts(rest);
}

function loadsOnlyGeist(address: string): boolean {
  if (!/^https:\/\/[^/]+\/css/i.test(address)) return false;
  const families = [...address.matchAll(/family=([^:&]*)/gi)].map(([, name = '']) => tryDecode(name));
  return families.length > 0 && families.every((name) => name === 'Geist' || name === 'Geist Mono');
}

/** Decodes a name. One with a broken percent escape is returned unchanged, so its link is not recognised and stays. */
function tryDecode(name: string): string {
  try {
    return decodeURIComponent(name.replaceAll('+', ' '));
  } catch {
    return name;
  }
}
