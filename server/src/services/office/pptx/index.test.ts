/*
 * Tests the presentation writer from its input to the finished package. `write` builds a file and
 * opens it again, so that the tests can compare the markup and relationships of single parts, with
 * `paragraphs` reducing the markup to short text. `refusal` covers the opposite outcome and
 * returns the message of a rejected input. The fullness hint is tested on the input alone, without
 * writing a file.
 */
import { describe, expect, test } from 'vitest';
import { attributesOf, checkPackage } from '../ooxml/testing.ts';
import { fullnessHint, PresentationError, presentationToPptx } from './index.ts';

function write(slides: unknown, meta?: Parameters<typeof presentationToPptx>[1]) {
  const parts = checkPackage(presentationToPptx(slides, meta));
  // A part that does not exist reads as empty text. A test for absence must therefore ask
  // `parts.has`.
  const part = (name: string) => parts.get(name) ?? '';
  // Gives "Id Target" in file order. Targets stay escaped as in the XML, so `&` appears as
  // `&amp;`.
  const relationships = (folder: string, file: string) =>
    attributesOf(part(`ppt/${folder}/_rels/${file}.xml.rels`), 'Relationship').map(
      ({ Id, Target }) => `${Id} ${Target}`,
    );
  return { parts, part, relationships };
}

/**
 * Returns each paragraph as text. A sub-point starts with "> ", and a formatted run has the form {properties:text}.
 */
function paragraphs(markup: string): string[] {
  // The order matters: runs and line breaks are rewritten first, because the last step removes all
  // tags that are left. Levels count from 0 in the markup, so `lvl="1"` is a point of level 2.
  return (markup.match(/<a:p>.*?<\/a:p>/gs) ?? []).map((paragraph) =>
    paragraph
      .replace(/<a:r><a:rPr lang="de-DE"(.*?)<a:t>(.*?)<\/a:t>/gs, (_, properties: string, text) => {
        // Collects attribute names in front of `=`, the code font and link ids. A bold and italic
        // run `c` becomes `{b i:c}`, and a run without any of these stays bare text.
        const flags = properties.match(/\b(b|i|strike)(?==)|Consolas|rId\d+/g);
        return flags ? `{${flags.join(' ')}:${text}}` : text;
      })
      .replaceAll('<a:br>', '↵')
      .replace(/<[^>]*>/g, (tag) => (tag === '<a:pPr lvl="1"/>' ? '> ' : '')),
  );
}

function refusal(input: unknown, maxBytes?: number): string {
  try {
    presentationToPptx(input, { maxBytes });
  } catch (error) {
    if (error instanceof PresentationError) return error.message;
    // Other errors are passed on, so that a crash in the writer is not mistaken for a refusal.
    throw error;
  }
  return 'accepted';
}

describe('slides', () => {
  // Null and blank fields count as absent, but an empty list still selects its layout: `bullets:
  // []` gives layout 2, with no placeholder for the points. One column is enough for layout 3.
  test.each<[object, number, string[]]>([
    [{ layout: null, subtitle: ' ', bullets: null }, 1, ['ctrTitle']],
    [{ subtitle: 'a' }, 1, ['ctrTitle', 'subTitle 1']],
    [{ bullets: [] }, 2, ['title']],
    [{ layout: 'content', bullets: ['a'] }, 2, ['title', '1']],
    [{ left: ['a'] }, 3, ['title', 'half 1']],
    [{ right: ['a'] }, 3, ['title', 'half 2']],
  ])('%j uses layout %d and only placeholders of that layout', (fields, layout, expected) => {
    const { part, relationships } = write([{ title: 'T', ...fields }]);
    const placeholders = (name: string) =>
      attributesOf(part(name), 'p:ph').map((ph) => Object.values(ph).join(' '));
    expect(relationships('slides', 'slide1')).toEqual([`rId1 ../slideLayouts/slideLayout${layout}.xml`]);
    expect(placeholders('ppt/slides/slide1.xml')).toEqual(expected);
    // A slide placeholder takes its position and format from the layout placeholder that it
    // matches, so each one must exist there too. The layout may have more, such as the second
    // column.
    expect(placeholders(`ppt/slideLayouts/slideLayout${layout}.xml`)).toEqual(
      expect.arrayContaining(expected),
    );
  });

  // A content line takes 24 × 1.2 = 28.8 points, plus 10 between points. Six lines need 222.8 of
  // the 345 points available, twelve need 455.6. In the column, eight single lines would need only
  // 262, so that case depends on the text being wrapped at the narrower width.
  test.each([
    ['six short points', { bullets: Array(6).fill('Ein Punkt, der in eine Zeile passt') }, ''],
    ['twelve points', { bullets: Array(12).fill('Ein Punkt') }, 'Zu voll: Folie 2 —'],
    [
      'long points',
      { bullets: Array(5).fill('Ein Satz, der sehr viel erklärt. '.repeat(6)) },
      'Zu voll: Folie 2 —',
    ],
    [
      'a narrow column',
      { left: Array(8).fill('Was vorher auf einer Seite stand, jetzt schmal') },
      'Zu voll: Folie 2 —',
    ],
    ['a long title', { title: 'Ein langer Titel '.repeat(10) }, 'Zu voll: Folie 2 —'],
  ])('names a slide with %s if it is too full', (_name, slide, hint) => {
    // The fitting slide in front shows that numbers count from 1 and that only the full slide is
    // named.
    expect(fullnessHint([{ title: 'Anfang' }, { title: 'Titel', ...slide }])).toContain(hint);
    // Any text contains the empty string, so the case without a hint needs this exact comparison.
    if (!hint) expect(fullnessHint([{ title: 'Titel', ...slide }])).toBe('');
  });

  // A dash needs a space after it to be a list mark, so `-5 Grad` stays, while `•` needs none.
  // Nested formats add up in the inner runs. An image leaves only its description, and the NUL
  // character disappears. The title is not parsed at all, so its `#` stays.
  test('points lose one list mark and keep inline Markdown, and other Markdown is written as it is', () => {
    const cases: [unknown, string][] = [
      [' - a', 'a'],
      ['*\ta', 'a'],
      ['•a', 'a'],
      ['-5 Grad', '-5 Grad'],
      ['- - a', '- a'],
      ['1. *Quartal*', '1. {i:Quartal}'],
      ['a\r\n b\rc', 'a↵b↵c'],
      ['*a* \r\n\r\n b', '*a* b'],
      ['a  \nb\tc', 'a↵b\tc'],
      ['**a *b ~~`c`~~***', '{b:a }{b i:b }{b i strike Consolas:c}'],
      ['![Logo](a.png) <b>&\0', '{i:[Bild: Logo]} &lt;b&gt;&amp;'],
      [{ text: 'a', level: 2 }, '> a'],
      [{ text: 'a', level: null }, 'a'],
    ];
    const { part } = write([{ title: '# 1', bullets: cases.map(([point]) => point) }]);
    expect(paragraphs(part('ppt/slides/slide1.xml'))).toEqual(['# 1', ...cases.map(([, text]) => text)]);
  });

  // A dash before a number may be a minus sign, even with bold marks between them. On the left,
  // `Umsatz` has no mark, so `- 5 %` keeps its dash while `- Kosten` loses it. On the right, both
  // points have a mark, so `- 5 Messen` is read as a list item.
  test('a minus sign stays unless all points of a column begin with a list mark', () => {
    const { part } = write([
      { title: 'T', left: ['Umsatz', '- **5 %** zum Vorjahr', '- Kosten'], right: ['- 5 Messen', '- Büro'] },
    ]);
    const texts = ['T', 'Umsatz', '- {b:5 %} zum Vorjahr', 'Kosten', '5 Messen', 'Büro'];
    expect(paragraphs(part('ppt/slides/slide1.xml'))).toEqual(texts);
  });

  // A link with another scheme keeps its label and loses its target. Titles and subtitles get no
  // hyperlinks.
  test('only https and mail links in points become hyperlinks, counted per slide', () => {
    const link = '[a](https://example.org/?x&y)';
    const { part, relationships } = write([
      { title: link, left: [link, '[b](http://example.org) [c](javascript:a)'], right: ['ada@example.org'] },
      { title: 'T', bullets: [link] },
      { title: 'T', subtitle: link },
    ]);
    expect(paragraphs(part('ppt/slides/slide1.xml'))).toEqual([
      'a',
      '{rId3:a}',
      'b c',
      '{rId4:ada@example.org}',
    ]);
    // `slice(1)` skips the layout. Link ids start at `rId3` even without notes, because `rId2`
    // belongs to the notes slide, and they start again on the next slide.
    expect([1, 2, 3].map((n) => relationships('slides', `slide${n}`).slice(1))).toEqual([
      ['rId3 https://example.org/?x&amp;y', 'rId4 mailto:ada@example.org'],
      ['rId3 https://example.org/?x&amp;y'],
      [],
    ]);
  });

  // Blank notes create no notes slide, so slides 2 and 4 get notes slides 1 and 2, and each pair
  // must be linked by these differing numbers. A written-out `\n` breaks the line only if the text
  // has no real line break; in the last notes it stays as text.
  test('notes are plain lines, and notes slides are numbered without gaps', () => {
    const notes = [' \n', '**a**\\n\\nb', undefined, 'c\\n\r\nd\re'];
    const { parts, part, relationships } = write(notes.map((text) => ({ title: 'T', notes: text })));
    expect(paragraphs(part('ppt/notesSlides/notesSlide1.xml'))).toEqual(['**a**', '', 'b']);
    expect(paragraphs(part('ppt/notesSlides/notesSlide2.xml'))).toEqual(['c\\n', 'd', 'e']);
    expect(relationships('slides', 'slide4')).toContain('rId2 ../notesSlides/notesSlide2.xml');
    expect(relationships('notesSlides', 'notesSlide2')).toContain('rId2 ../slides/slide4.xml');
    expect(parts.has('ppt/notesSlides/notesSlide3.xml')).toBe(false);
  });

  // These are 1 + 1 + 98 = 100 slides. The space and NUL around the title and the list marks of
  // the points do not count towards the limits. Slide ids start at 256 in this format, so the last
  // one is 256 + 99 = 355.
  test('input exactly at the limits is accepted, and the document properties are cut', () => {
    const slides = [
      { title: ` ${'t'.repeat(200)}\0`, subtitle: 's'.repeat(300), notes: 'n'.repeat(5000) },
      { title: 'T', bullets: Array(20).fill(`- ${'p'.repeat(500)}`) },
      ...Array(98).fill({ title: 'T' }),
    ];
    const { part } = write(JSON.stringify(slides), { title: 't'.repeat(300), author: 'a'.repeat(300) });
    expect(attributesOf(part('ppt/presentation.xml'), 'p:sldId').at(-1)).toEqual({
      id: '355',
      'r:id': 'rId106',
    });
    expect(part('docProps/core.xml')).toContain(
      `>${'t'.repeat(255)}</dc:title><dc:creator>${'a'.repeat(255)}<`,
    );
  });
});

describe('refusals', () => {
  const HINT = 'ein Punkt ist Text oder { "text": "…", "level": 1 oder 2 }.';
  const FIELDS =
    'erlaubt sind layout, title, subtitle, bullets, left, right, notes. Bilder, Tabellen und Diagramme auf Folien gehen noch nicht.';
  const LAYOUTS = 'gibt es nicht — erlaubt: title, content, two_columns (oder weglassen).';
  // The faulty slide, and below the faulty point, comes second, so that the message has to give
  // the right position.
  const second = (fields: object) => [{ title: 'T' }, { title: 'T', ...fields }];
  const point = (entry: unknown) => second({ right: ['a', entry] });

  // Some inputs have two faults and fix which one is reported: an unknown field before a wrong
  // layout, and a field that does not fit the layout before a missing title. The size counts in
  // UTF-8 bytes, so 600,000 `ä` are 1.2 million, but text lengths count UTF-16 units, so 3,000
  // emoji are 6,000. `__proto__` has to come from JSON text, because in an object literal it would
  // set the prototype instead of a field.
  test.each<[string, unknown]>([
    [
      'Die Präsentation ist zu groß (1,1 MB, max. 1,0 MB) — auf mehrere Dateien aufteilen.',
      'ä'.repeat(600_000),
    ],
    ['slides ist kein gültiges JSON.', '[{'],
    ['slides fehlt — mindestens eine Folie mit title angeben.', 'null'],
    ['slides fehlt — mindestens eine Folie mit title angeben.', []],
    ['Zu viele Folien (101, höchstens 100) — auf mehrere Präsentationen aufteilen.', Array(101).fill(0)],
    ['Folie 1 ist kein Objekt mit title.', [[]]],
    [`Folie 2: unbekanntes Feld „image“ — ${FIELDS}`, second({ layout: 'x', image: null })],
    [`Folie 1: unbekanntes Feld „__proto__“ — ${FIELDS}`, '[{"__proto__":{"title":"T"}}]'],
    [`Folie 2: unbekanntes Feld „“ — ${FIELDS}`, second({ '': 1 })],
    [`Folie 2: unbekanntes Feld „${'k'.repeat(40)}…“ — ${FIELDS}`, second({ ['k'.repeat(41)]: 1 })],
    [`Folie 2: layout „constructor“ ${LAYOUTS}`, second({ layout: 'constructor' })],
    [`Folie 2: layout „["title"]“ ${LAYOUTS}`, second({ layout: ['title'] })],
    [
      'Folie 2: subtitle passt nicht zum Layout „content“ (Inhalt: title + bullets).',
      second({ title: '', subtitle: 'a', bullets: [] }),
    ],
    [
      'Folie 2: bullets passt nicht zum Layout „two_columns“ (zwei Spalten: title + left + right).',
      second({ bullets: [], left: [] }),
    ],
    ['Folie 2: title fehlt.', second({ title: ' \0 ' })],
    ['Folie 2: title ist zu lang (201 Zeichen, höchstens 200).', second({ title: 't'.repeat(201) })],
    ['Folie 2: subtitle muss Text sein.', second({ subtitle: 0 })],
    ['Folie 2: notes ist zu lang (6.000 Zeichen, höchstens 5.000).', second({ notes: '😀'.repeat(3000) })],
    [`Folie 2: left muss eine Liste sein — ${HINT}`, second({ left: 'a', notes: 1 })],
    [
      'Folie 2: bullets: zu viele Punkte (21, höchstens 20) — auf mehrere Folien aufteilen, Details in die Notizen.',
      second({ bullets: Array(21).fill('a') }),
    ],
    [`Folie 2: right, Punkt 2: unbekanntes Feld „constructor“ — ${HINT}`, point({ constructor: 1 })],
    [`Folie 2: right, Punkt 2: Text fehlt — ${HINT}`, point(['a'])],
    [
      'Folie 2: right, Punkt 2: level "2" gibt es nicht — nur 1 (Hauptpunkt) oder 2 (Unterpunkt).',
      point({ text: '', level: '2' }),
    ],
    ['Folie 2: right, Punkt 2 ist leer.', point('- ')],
    [
      'Folie 2: right, Punkt 2 ist zu lang (501 Zeichen, höchstens 500) — kürzer fassen, Details in die Notizen.',
      point('p'.repeat(501)),
    ],
  ])('%s', (message, input) => expect(refusal(input)).toBe(message));

  test('a file is refused only when it is larger than maxBytes', () => {
    const slides = [{ title: 'T' }];
    // The same slides give the same bytes, so the length of one file is the exact limit for the
    // next.
    expect(refusal(slides, presentationToPptx(slides).length)).toBe('accepted');
    expect(refusal(slides, 2048)).toMatch(
      /^Die PowerPoint-Datei wäre zu groß \(\d+ KB, max\. 2 KB\) — auf mehrere Dateien aufteilen\.$/,
    );
  });
});
