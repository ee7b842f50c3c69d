/*
 * Checks the Word files made from Markdown by reading their XML. One helper writes a document,
 * passes it through the package check and cuts out the body. Another condenses that body to one
 * short string per paragraph, so that most cases are a table of Markdown and expected strings.
 * Column widths, numbering and relationships are read from the XML directly.
 */
import { describe, expect, test } from 'vitest';
import { attributesOf, checkPackage } from '../ooxml/testing.ts';
import { literalsHint, markdownToDocx } from './index.ts';
import { DOCUMENT_MARKDOWN_MAX } from './limits.ts';

/**
 * A missing part reads as an empty string, so an absent file shows up as a failed comparison and
 * not as an exception.
 */
function write(markdown: string, meta?: Parameters<typeof markdownToDocx>[1]) {
  const parts = checkPackage(markdownToDocx(markdown, meta));
  const part = (name: string) => parts.get(name) ?? '';
  return { parts, part, body: /<w:body>(.*)<w:sectPr>/s.exec(part('word/document.xml'))?.[1] ?? '' };
}

/**
 * Returns each paragraph as text, with the names or values of paragraph properties in [] and of run properties in {}.
 */
function paragraphs(markdown: string): string[] {
  // A property shows its first value, or its name if it has none: `<w:ilvl w:val="0"/><w:numId
  // w:val="1"/>` becomes "0 1", and `<w:b/>` becomes "b". Shading and bottom borders show their
  // name, because their first value alone would say little.
  const summary = (properties: string) =>
    [...properties.matchAll(/<w:(\w+)(?: w:\w+="([^"]*)")?[^>]*\/>/g)]
      .map(([, name, value]) => (name === 'shd' || name === 'bottom' ? name : (value ?? name)))
      .join(' ');
  // The order matters: properties, breaks and tabs become visible signs first, because the last
  // step deletes every remaining tag. Entities stay escaped, so the expected strings contain
  // `&lt;`.
  return (write(markdown).body.match(/<w:p\/>|<w:p>.*?<\/w:p>/gs) ?? []).map((paragraph) =>
    paragraph
      .replace(/<w:pPr>(.*?)<\/w:pPr>/, (_, properties) => `[${summary(properties)}] `)
      .replace(
        /<w:rPr>(.*?)<\/w:rPr>(.*?)<\/w:r>/gs,
        (_, properties, text) => `{${summary(properties)}:${text}}`,
      )
      .replaceAll('<w:br/>', '↵')
      .replaceAll('<w:tab/>', '→')
      .replace(/<[^>]*>/g, ''),
  );
}

describe('blocks and inline content', () => {
  // Some limits shown here: a document without visible content still has one empty paragraph,
  // headings deeper than level 4 use `Heading4`, and a heading inside a quote keeps its own style.
  // Control characters and half surrogate pairs are dropped, while a complete emoji stays.
  test.each<[string, string[]]>([
    ['[a]: https://example.org', ['']],
    ['# a\n#### b\n###### c', ['[Heading1] a', '[Heading4] b', '[Heading4] c']],
    ['a\nb\tc  \nd&#13;e', ['a↵b→c↵d e']],
    ['**a *b ~~c `d\ne`~~***', ['{b:a }{b i:b }{b i strike:c }{CodeChar b i strike:d e}']],
    ['```js\n\ta < b\n\nc\n```', ['[Code shd] {CodeChar:→a &lt; b}↵↵{CodeChar:c}']],
    ['> a\n> > b\n> # c\n\nd', ['[Quote] a', '[Quote] b', '[Heading1] c', 'd']],
    ['---', ['[bottom] ']],
    ['<div>&amp;</div>\n\na <b>c', ['&lt;div&gt;&amp;amp;&lt;/div&gt;', 'a &lt;b&gt;c']],
    ['![Logo](a.png) ![][r] [Text][r]\n\n[r]: https://example.org', ['{i:[Bild: Logo]} {i:[Bild]} Text']],
    ['a[^Eins]\n\n[^Eins]: Quelle\n\nb', ['a[Eins]', '[Eins] Quelle', 'b']],
    ['a\0\x01\ud83d😀', ['a😀']],
    ['a\n\n<br>\n\nb<br>c', ['a', '', 'b↵c']],
  ])('%j', (markdown, expected) => expect(paragraphs(markdown)).toEqual(expected));

  test('the agent reads which pictures and tags stand in the text', () => {
    const hintFor = (markdown: string) => {
      const literals: string[] = [];
      markdownToDocx(markdown, {}, literals);
      return literalsHint(literals);
    };
    const markdown =
      '![Logo](a.png)\n\na<br>b\n\n|c|\n|-|\n|<b>d|\n\n<div style="page-break-after: always">\n</div>';
    // The `<br>` is not listed, because it becomes a real line break. The line break inside the
    // `<div>` block is shown as a space.
    expect(hintFor(markdown)).toContain(
      'wörtlich: „[Bild: Logo]“, „<b>“, „<div style="page-break-after: always"> </div>“. ',
    );
    // A space in the address means that Markdown sees no picture here, so the source text itself
    // stays in the document and is reported.
    expect(hintFor('![Truhe](Foto 1.jpg)')).toContain('wörtlich: „![Truhe](Foto 1.jpg)“. ');
    expect(hintFor('# a\n\nb<br>c `<b>` `![a](b c.png)`')).toBe('');
  });

  test('all three kinds of line ends give the same file', () => {
    const lines = ['a', 'b', '', '```', 'c', '', 'd', '```', '<div>', 'e'];
    // Compares the complete files. The lines include a code block with an empty line and an HTML
    // block, whose raw text would keep different line ends.
    const [lf, crlf, cr] = ['\n', '\r\n', '\r'].map((end) => markdownToDocx(lines.join(end)));
    expect(crlf).toEqual(lf);
    expect(cr).toEqual(lf);
  });

  test('each safe link gets its own relationship, escaped once, and other links stay text', () => {
    const markdown = '[`a`](http://example.org/?x&y) [b](javascript:alert(1)) http://example.org/?x&y';
    expect(paragraphs(markdown)).toEqual(['{Hyperlink:a} b {Hyperlink:http://example.org/?x&amp;y}']);
    const { body, part } = write(markdown);
    expect(attributesOf(body, 'w:hyperlink')).toEqual([{ 'r:id': 'rIdLink1' }, { 'r:id': 'rIdLink2' }]);
    const link = { Target: 'http://example.org/?x&amp;y', TargetMode: 'External' };
    // The first two relationships do not belong to links. Both links have the same address, yet
    // each has its own entry, and `&` must not become `&amp;amp;`.
    expect(attributesOf(part('word/_rels/document.xml.rels'), 'Relationship').slice(2)).toMatchObject([
      link,
      link,
    ]);
  });
});

// A nested list shares the instance of its parent if it has the same kind and start. A bullet list
// inside a numbered one, a nested list that starts at 3, or a second nested list in the same item
// gets a new instance. Levels stop at 8, so ten nested bullets give `[8 1]`. Continuations are
// indented by 720 twips per level.
describe('lists', () => {
  // A numbered paragraph reads [ListParagraph level instance], a continuation [ListParagraph indentation].
  test.each<[string, string[]]>([
    ['1. a\n   1. b\n   - c\n2. d\n\n- e', ['[0 1] a', '[1 1] b', '[1 2] c', '[0 1] d', '[0 3] e']],
    ['- [x] a\n- [ ] b', ['[0 1] ☑ a', '[0 1] ☐ b']],
    ['- a\n  - b\n\n    c\n\n  d', ['[0 1] a', '[1 1] b', '[1440] c', '[720] d']],
    ['- # a\n  b', ['[Heading1] a', '[720] b']],
    ['- - a\n\n  b', ['[1 1] a', '[0 1] b']],
    ['- a\n  > - b', ['[0 1] a', '[0 2] b']],
    ['1. a\n2.\n3. c', ['[0 1] a', '[0 1] ', '[0 1] c']],
    [`${'- '.repeat(10)}a`, ['[8 1] a']],
    ['- 12. Mai: Ausflug\n- 20. Mai: Fest', ['[0 1] 12. Mai: Ausflug', '[0 1] 20. Mai: Fest']],
    ['1. a\n   1. b\n\n   c\n\n   1. d', ['[0 1] a', '[1 1] b', '[720] c', '[1 2] d']],
    ['1. a\n\n   3. b\n   4. c\n2. d', ['[0 1] a', '[1 2] b', '[1 2] c', '[0 1] d']],
  ])('%j', (markdown, expected) => {
    expect(paragraphs(markdown).map((text) => text.replace('ListParagraph ', ''))).toEqual(expected);
  });

  test('each ordered instance restarts at its own level and number', () => {
    // The space in `<w:num ` keeps longer element names from matching. The digits of each piece
    // are the instance, its abstract definition and, for ordered lists, the level and first
    // number: `[3, 1, 1, 7]` is instance 3, which starts at 7 on level 1.
    const instances = write('0. a\n\n- b\n\n  7. c').part('word/numbering.xml').split('<w:num ').slice(1);
    expect(instances.map((instance) => instance.match(/\d+/g)?.map(Number))).toEqual([
      [1, 1, 0, 0],
      [2, 0],
      [3, 1, 1, 7],
    ]);
  });
});

describe('tables', () => {
  test('rows are padded, columns aligned, and a paragraph follows each table', () => {
    // The widest row sets the number of columns: the short row of the first table gets an empty
    // third cell, and the header `f` gets an empty second one.
    const markdown = '| a | b | c |\n|:--|:-:|--:|\n| d | e |\n\n| f |\n|---|\n| g | h |';
    expect(paragraphs(markdown)).toEqual([
      ...['[0] {b:a}', '[0 center] {b:b}', '[0 right] {b:c}', '[0] d', '[0 center] e', '[0 right] ', ''],
      ...['[0] {b:f}', '[0] ', '[0] g', '[0] h', ''],
    ]);
  });

  test('a column is as wide as its content needs, and the text of many columns gets smaller', () => {
    const widths = (...rows: string[][]) => {
      const [header = [], ...others] = rows.map((cells) => `|${cells.join('|')}|`);
      const { body } = write([header, `|${'-|'.repeat(rows[0]!.length)}`, ...others].join('\n'));
      const columns = attributesOf(body, 'w:gridCol').map((column) => Number(column['w:w']));
      const total = columns.reduce((sum, width) => sum + width, 0);
      expect(total).toBeLessThanOrEqual(9070);
      // Rounding down loses less than one twip per column, so three columns must add up to at
      // least 9067 of the 9070 twips.
      expect(total).toBeGreaterThan(9070 - columns.length - 1);
      // The size is written only where it differs from the usual 22 half-points.
      return { columns, size: Number(/<w:sz w:val="(\d+)"/.exec(body)?.[1] ?? 22) };
    };
    const offer = widths(
      ['Pos.', 'Leistung', 'Gesamt'],
      ['1', 'Konzept und Gestaltung der neuen Website mit zwei Entwürfen und Abstimmung', '7.600,00 €'],
    );
    const [position = 0, service = 0, amount = 0] = offer.columns;
    expect([offer.size, position < 800, amount > 1000 && amount < 1600]).toEqual([22, true, true]);
    expect(service).toBeGreaterThan(6500);

    // The long word counts as at most a fifth of the width when the size is chosen, 1814 of 9070
    // twips, so the text stays at 22. The empty column still keeps its two margins of 108, which
    // make 216.
    const long = widths(['a', 'x'.repeat(200), '', 'Gesamtbetrag']);
    expect([long.size, long.columns[3]! > 1400, long.columns[2]! > 200]).toEqual([22, true, true]);
    expect(widths(Array(12).fill('12.345,67')).size).toBeLessThan(18);
    // With 63 columns only about 143 twips remain for each, so the search for a size ends at its
    // lower limit of 12.
    expect(widths(Array(63).fill('63')).size).toBe(12);
  });

  test("columns beyond Word's limit of 63 continue in a second table", () => {
    const cells = Array.from({ length: 65 }, (_, index) => `s${index}`);
    const tables = write(`${cells.join('|')}\n|${'-|'.repeat(65)}`)
      .body.split('<w:tbl>')
      .slice(1);
    // Accepts only text directly after a tag, so the matches are cell contents in their order: 63
    // in the first table and the last two in the second.
    expect(tables.map((table) => table.match(/(?<=>)s\d+/g))).toEqual([cells.slice(0, 63), cells.slice(63)]);
  });
});

test('the package has its seven parts, the whole title and a default author', () => {
  const { parts, part } = write('', { title: 't'.repeat(300) });
  expect([...parts.keys()].slice(3)).toEqual([
    'word/document.xml',
    'word/styles.xml',
    'word/numbering.xml',
    'word/_rels/document.xml.rels',
  ]);
  expect(part('docProps/core.xml')).toContain(`>${'t'.repeat(300)}</dc:title><dc:creator>Norvd<`);
});

test('a text of the largest allowed size is written completely', () => {
  // The `&` grows when it is escaped, so the XML is longer than the Markdown. The closing word
  // stands once in each paragraph, and its count shows that none is lost or cut off.
  const paragraph = `${'Ein Satz mit Zahlen & Zeichen. '.repeat(30)}Schluss\n\n`;
  const count = Math.floor(DOCUMENT_MARKDOWN_MAX / paragraph.length);
  expect(write(paragraph.repeat(count)).body.match(/Schluss</g)).toHaveLength(count);
});
