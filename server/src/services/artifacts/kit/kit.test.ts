/*
 * Checks the kit through its public functions: pages go in as short strings, and assertions look
 * at the rendered HTML or at the tool's text. The kit that these imports load is read once at the
 * top, and its section bodies then serve to recognise which parts a page received. Laziness and
 * recovery after a failure need a fresh module instance and a temporary copy of the catalog, so
 * that test imports the kit again for itself.
 */
import { cpSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { rootPath } from '#base/root.ts';
import { renderWithKit, unknownKitIcons } from './index.ts';
import { loadKit } from './sections.ts';
import { kitTool } from './tool.ts';

const { style, script } = loadKit();
const CSS = '<!-- tessel:css -->';
const JS = '<!-- tessel:js -->';

/** Returns the names of the sections in a rendered page, in order. */
function sectionsIn(page: string): string {
  // A section counts as present when its whole body occurs in the page. Names follow the order of
  // the kit's own lists, whatever their position in the page.
  const names = [style, script].map(({ sections }) =>
    sections.filter(({ body }) => page.includes(body)).map(({ name }) => name),
  );
  // Styles stand before the slash and scripts after it, so a page without script yields a text
  // that ends in ` / `.
  return names.map((list) => list.join(' ')).join(' / ');
}

function facesIn(page: string): string[] {
  // Requiring `src` directly after the family skips ordinary `font-family` declarations. The lazy
  // part jumps over the embedded font data to the weight, giving for example `Geist 100 900`.
  return Array.from(
    page.matchAll(/font-family:"([^"]+)";src:.*?font-weight:([\d ]+);/g),
    ([, name, weight]) => `${name} ${weight}`,
  );
}

describe('a page with the kit', () => {
  it('gets core and tail, and the sections whose trigger words it contains', () => {
    // The word `postcards` contains `card` but must not bring in the card section.
    expect(sectionsIn(renderWithKit(`${CSS}${JS}<p>postcards`))).toBe('core / core tail');
    expect(sectionsIn(renderWithKit(`${CSS}${JS}<h1>"chart"</h1>`))).toBe(
      'core typography chart / core chart tail',
    );
    // One trigger word can pull in several sections, and the lists for styles and script may
    // differ.
    expect(sectionsIn(renderWithKit(`${CSS}${JS}<p>data-copy`))).toBe(
      'core button misc toast / core form toast tail',
    );
    expect(sectionsIn(renderWithKit(`${CSS}${JS}<p>combobox`))).toBe(
      'core popover / core popover command tail',
    );
    expect(sectionsIn(renderWithKit(`${CSS}${JS}<p>sidebar`))).toBe(
      'core popover sidebar / core tooltip sidebar tail',
    );
  });

  it('gets styles and script at the first markers, or otherwise before the end tags', () => {
    const marked = renderWithKit(`<head>1${CSS}2${CSS}3</head><body>4${JS}5</BODY>`);
    // The first CSS marker becomes two style elements, the second marker stays as text. The
    // pattern needs the `s` flag because the inserted elements span several lines.
    expect(marked.replace(/<(style|script) .*?<\/\1>/gs, '[$1]')).toBe(
      `<head>1[style]\n[style]2${CSS}3</head><body>4[script]5</BODY>`,
    );
    const unmarked = renderWithKit(`<head>1</HEAD><body>${CSS}</body>`).replace(
      /<(style|script) .*?<\/\1>/gs,
      '[$1]',
    );
    // With no JS marker the script goes before `</body>`, while the styles still go to their
    // marker, even inside the body.
    expect(unmarked).toBe('<head>1</HEAD><body>[style]\n[style][script]\n</body>');
  });

  it('gets inline SVG for icons that are in the kit', () => {
    // The third name is also a property that every plain object inherits; the lookup must not find
    // it, so the tag stays.
    const page = renderWithKit(
      `${CSS}<i data-icon="sun"></i><i class="icon-lg" aria-label="Termin" data-icon="calendar" id="a"> </i><i data-icon="constructor"></i>`,
    );
    const svg =
      'xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"';
    expect(page).toContain(`<svg class="icon" ${svg} aria-hidden="true"><circle`);
    // The tag's own class joins `icon`, the other attributes survive without `data-icon`, and the
    // label turns `aria-hidden` into `role="img"`.
    expect(page).toContain(`<svg class="icon icon-lg" ${svg} role="img" aria-label="Termin" id="a"><`);
    expect(page).toContain('<i data-icon="constructor"></i>');
    expect(
      unknownKitIcons(`${CSS}<i data-icon="dog"></i><i data-icon="x"></i><i data-icon="dog"></i><i></i>`),
    ).toEqual(['dog']);
    expect(unknownKitIcons('<i data-icon="dog"></i>')).toEqual([]);
  });

  it('gets the fonts of its pair, and the craft stylesheet when it asks for it', () => {
    // Display and text share one face in the plain pair, so it is embedded once, and without code
    // or charts the mono font is left out.
    expect(facesIn(renderWithKit(`<html>${CSS}`))).toEqual(['Geist 100 900']);
    // The 600 and 500 700 entries use the same font file but differ in weight, so both remain.
    // `<pre>` adds the mono face last.
    expect(facesIn(renderWithKit(`<html data-fonts="technical">${CSS}<pre>`))).toEqual([
      'IBM Plex Sans 600',
      'IBM Plex Sans 400',
      'IBM Plex Sans 500 700',
      'IBM Plex Mono 400',
    ]);
    // `__proto__` fits the name pattern but is no own key of the pairs, so `plain` applies. The
    // attribute alone still requests the craft stylesheet, and `chart-legend` brings the mono
    // font.
    const unknown = renderWithKit(`<html data-fonts="__proto__">${CSS}<p class="chart-legend">`);
    expect(facesIn(unknown)).toEqual(['Geist 100 900', 'Geist Mono 100 900']);
    expect(unknown).toContain('.timeline');
    expect(renderWithKit(`<html>${CSS}<p class="meta">`)).not.toContain('.timeline');
    expect(renderWithKit(`<html>${CSS}<p class="wide doc">`)).toContain('.timeline');
  });

  it('loses links to web fonts that the embedded fonts replace', () => {
    const hint = '<link rel="preconnect" href="https://fonts.gstatic.com" crossorigin>\n';
    const link = (query: string) =>
      `<link href="https://fonts.googleapis.com/css2?${query}" rel="stylesheet">`;
    const linksIn = (page: string) => renderWithKit(page).match(/<link/g)?.length ?? 0;
    const geist = link('family=Geist:wght@400&amp;family=Geist+Mono');
    expect(linksIn(`<html>${hint}${geist}${CSS}`)).toBe(0);
    // Only the Geist link goes. The Lora link still needs the font server, so the preconnect hint
    // stays with it, which makes two.
    expect(linksIn(`<html>${hint}${geist}${link('family=Lora')}${CSS}`)).toBe(2);
    // The escape is an incomplete UTF-8 sequence, so decoding throws, the raw name does not equal
    // Geist and the link is kept.
    expect(linksIn(`<html>${link('family=%E0%A4')}${CSS}`)).toBe(1);
    expect(linksIn(`<html data-fonts="plain">${hint}${link('family=Lora')}${CSS}`)).toBe(0);
  });
});

describe('a link to norv.css', () => {
  const LINK = `<link rel=stylesheet href='./norv.css'>`;

  it('is replaced by tokens, typography, cards, tables, badges and the reading components', () => {
    // The two links differ in quoting, path prefix and closing slash, and both must be recognised.
    // The sections are a fixed set, since the page itself holds just a heading.
    const page = renderWithKit(`<head>${LINK}<link rel="stylesheet" href="norv.css"/></head><h1>`);
    expect(page).not.toContain('<link');
    expect(sectionsIn(page)).toBe('core typography badge card table / ');
    expect(page).toContain('.timeline');
    expect(facesIn(page)).toEqual(['Geist 100 900']);
  });

  it('stays if it points elsewhere or if the caller asks for that', () => {
    const other = '<link rel="stylesheet" href="css/norv.css"><link rel="icon" href="norv.css">';
    expect(renderWithKit(other)).toBe(other);
    expect(renderWithKit(LINK, { norvCss: false })).toBe(LINK);
    expect(renderWithKit(LINK + CSS, { norvCss: false })).toContain(LINK);
    expect(renderWithKit(LINK + CSS)).not.toContain('norv.css');
  });
});

describe('the files of the kit', () => {
  afterEach(() => {
    // Both resets keep later imports from seeing the temporary root or the modules that were
    // loaded with it.
    vi.unstubAllEnvs();
    vi.resetModules();
  });

  it('are read only for pages that use them, and again after a failure', async () => {
    const root = mkdtempSync(join(tmpdir(), 'norv-kit-'));
    try {
      cpSync(rootPath('server', 'catalog'), join(root, 'server', 'catalog'), { recursive: true });
      const kit = join(root, 'server', 'catalog', 'artifact-kit');
      renameSync(kit, `${kit}.gone`);
      vi.stubEnv('NORV_ROOT', root);
      // Must come before the import: otherwise the already loaded modules, with their cached kit,
      // would answer and the missing folder would go unnoticed.
      vi.resetModules();
      const fresh = await import('./index.ts');
      expect(fresh.renderWithKit('<h1>Plan</h1>')).toBe('<h1>Plan</h1>');
      expect(() => fresh.renderWithKit(CSS)).toThrow('ENOENT');
      renameSync(`${kit}.gone`, kit);
      // Succeeds only if the failed read before it was not cached.
      expect(fresh.renderWithKit(CSS)).toContain('<style data-tessel>');
    } finally {
      rmSync(root, { recursive: true, force: true });
    }
  });

  it('contain nothing that would end the surrounding element or look like a marker', () => {
    const styles = style.sections.map(({ body }) => body).join('\n');
    const scripts = script.sections.map(({ body }) => body).join('\n');
    // Bodies are inserted as raw text, so a closing tag inside one would cut its element short,
    // and a comment opening could be taken for a marker.
    expect(styles + scripts).not.toMatch(/<!--|<\/(?:head|body|style|script)/i);
    expect([...loadKit().icons.values()].join('')).not.toMatch(/['`\n]/);
    // Adding or removing an icon means changing this number.
    expect(loadKit().icons.size).toBe(65);
  });
});

describe('the tool artifact_kit', () => {
  const ask = async (args: Record<string, unknown>) =>
    String(await kitTool().handler(args, { signal: new AbortController().signal }));

  it('gives each page kind its own blueprint with the craft rules and the template', async () => {
    const kinds = ['document', 'overview', 'tool', 'showpiece'];
    const answers = await Promise.all(kinds.map((kind) => ask({ topic: 'start', kind })));
    expect(new Set(answers).size).toBe(4);
    for (const answer of answers) {
      for (const part of ['# Handwerk', 'data-fonts="technical"', '## Tönung', '# Bauplan', CSS, JS]) {
        expect(answer).toContain(part);
      }
      expect(answer).not.toContain('fonts.googleapis.com');
      expect(answer.endsWith('</norv_notes>')).toBe(true);
    }
    // An unknown kind falls back to the answer for `document`, the first in the list.
    expect(await ask({ topic: 'start', kind: 'poster' })).toBe(answers[0]);
  });

  it('answers the other topics, and lists them for an unknown one', async () => {
    expect(await ask({ topic: 'template' })).toMatch(/^Grundgerüst \(.*\):\n\n<!doctype html>/);
    expect(await ask({ topic: 'components' })).toMatch(/^<norv_notes>.*# Components/s);
    expect(await ask({ topic: 'design' })).toMatch(/^<norv_notes>.*# Design guide/s);
    expect(await ask({ topic: 'live' })).toMatch(/subscribe.*Nur-lesen-Link.*<\/norv_notes>$/s);
    expect(await ask({ topic: 'icons' })).toContain('chevron-up, chevrons-up-down');
    expect(await ask({})).toBe(
      'Unbekanntes Thema „“ — eins von: start, template, components, design, icons, live.',
    );
  });
});
