import { readdirSync, readFileSync } from 'node:fs';
import { escapeRegExp } from '@norv/shared/text';
import { kitPath } from './paths.ts';

/** A piece of the kit's stylesheet or script. Pages receive only the pieces that they use. */
export interface KitSection {
  /** The component's name, or `core` or `tail`. */
  name: string;
  /** True for core and tail, which every page with the kit receives. */
  always: boolean;
  /** A page uses the section when one of these words occurs anywhere in its source, between word boundaries. */
  words: readonly string[];
  body: string;
}

export interface KitFile {
  /** The comment before the core section, or an empty text. */
  header: string;
  sections: readonly KitSection[];
}

export interface Kit {
  style: KitFile;
  script: KitFile;
  /** The inner markup of each built-in icon. */
  icons: ReadonlyMap<string, string>;
}

export const KIT_CSS_MARKER = '<!-- tessel:css -->';
export const KIT_JS_MARKER = '<!-- tessel:js -->';

let loaded: Kit | undefined;

/** Returns the kit, which is read on first use. After an error, the next call reads it again. */
export function loadKit(): Kit {
  loaded ??= {
    style: parseSections('style', readFolder('style', '.css'), STYLE_FORMAT),
    script: parseSections('script', readFolder('script', '.js'), SCRIPT_FORMAT),
    icons: new Map<string, string>(Object.entries(JSON.parse(readFileSync(kitPath('icons.json'), 'utf8')))),
  };
  return loaded;
}

export function usesKit(page: string): boolean {
  return page.includes(KIT_CSS_MARKER) || page.includes(KIT_JS_MARKER);
}

/** Returns a function that joins a file's header and the sections that the page uses, in file order. */
export function sectionPicker(page: string): (file: KitFile) => string {
  // Cache the results, because style and script share most trigger words and each search reads the whole page.
  const found = new Map<string, boolean>();
  const isUsed = (word: string): boolean => {
    const known = found.get(word);
    if (known !== undefined) return known;
    // Search for the plain word first, which is much faster. Most words do not occur in most pages.
    const occurs = page.includes(word) && new RegExp(`\\b${escapeRegExp(word)}\\b`).test(page);
    found.set(word, occurs);
    return occurs;
  };
  return ({ header, sections }) =>
    joinSections(
      header,
      sections.filter(({ always, words }) => always || words.some(isUsed)),
    );
}

export function joinSections(header: string, sections: readonly KitSection[]): string {
  return [...(header ? [header] : []), ...sections.map(({ body }) => body)].join('\n');
}

interface SectionFormat {
  core: string;
  /** Matches a section. Its groups are `core` or `tail`, a component's name, its trigger words, and the body. */
  section: RegExp;
}

const STYLE_FORMAT: SectionFormat = {
  core: '/* @core */',
  section: /\/\* @(?:(core|tail)|component ([\w-]+) \| ([^*]+)) \*\/([\s\S]*?)\/\* @end \*\//g,
};

const SCRIPT_FORMAT: SectionFormat = {
  core: '// @core',
  section: /^\/\/ @(?:(core|tail)|component ([\w-]+) \| (.+))$([\s\S]*?)^\/\/ @end$/gm,
};

function parseSections(file: string, text: string, { core, section }: SectionFormat): KitFile {
  const sections = [...text.matchAll(section)].map(([, fixed, name = '', words = '', body = '']) => ({
    name: fixed ?? name,
    always: fixed !== undefined,
    words: words.split(/\s+/).filter(Boolean),
    body: body.trim(),
  }));
  if (sections.length === 0) throw new Error(`Artefakt-Kit: ${file} ohne Abschnitte`);
  return { header: text.slice(0, Math.max(0, text.indexOf(core))).trim(), sections };
}

/** Joins the files of a kit folder, sorted by name. Each file contains one section. */
function readFolder(folder: string, extension: string): string {
  return readdirSync(kitPath(folder))
    .filter((name) => name.endsWith(extension))
    .sort()
    .map((name) => readFileSync(kitPath(folder, name), 'utf8'))
    .join('\n');
}
