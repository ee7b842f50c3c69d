/*
 * Builds small presentations in memory and checks what `renderPptx` takes from them. `shape` makes
 * the XML of one text box, `talk` wraps slides into a package with its relationships, and the
 * tests compare the rendered slides or the error. The limits are tested right at their edges, and
 * `resolvePart` is also tested alone, because slides and notes are found through its paths.
 */
import { expect, test } from 'vitest';
import { resolvePart } from './package.ts';
import { renderPptx } from './pptx.ts';
import { pack, relationships } from './testing.ts';

/** A shape with one paragraph for each text. Without a type, it is a free text box. */
function shape(type: string | undefined, ...paragraphs: string[]): string {
  // Texts go into the XML unescaped. One that starts with `<` is taken as a whole paragraph, which
  // lets a test set levels, breaks and fields itself.
  const placeholder = type === undefined ? '' : `<p:nvPr><p:ph type="${type}"/></p:nvPr>`;
  const body = paragraphs.map((text) =>
    text.startsWith('<') ? text : `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`,
  );
  return `<p:sp>${placeholder}<p:txBody>${body.join('')}</p:txBody></p:sp>`;
}

/** A presentation whose slide list names the slides by number. */
function talk(slides: string[], order = slides.map((_, index) => index), notes = ''): Buffer {
  // An index without a slide is allowed: 9 gives `r10`, an id for which no relationship exists.
  const list = order.map((index) => `<p:sldId id="256" r:id="r${index + 1}"/>`).join('');
  // The spelling of the paths differs on purpose: `/PPT/Main.xml` must find `ppt/main.xml`, which
  // works only if case is ignored. The target `../notes%201.xml` must be decoded to reach
  // `ppt/notes 1.xml`. Only the first slide has notes.
  return pack({
    '_rels/.rels': relationships([['officeDocument', '/PPT/Main.xml']]),
    'ppt/main.xml': `<p:presentation><p:sldIdLst>${list}</p:sldIdLst></p:presentation>`,
    'PPT/_rels/Main.xml.rels': relationships(slides.map((_, index) => ['slide', `slides/${index}.xml`])),
    'ppt/slides/_rels/0.xml.rels': relationships([['notesSlide', '../notes%201.xml']]),
    'ppt/notes 1.xml': notes,
    ...Object.fromEntries(slides.map((xml, index) => [`ppt/slides/${index}.xml`, xml])),
  });
}

// Targets are relative to the folder `ppt/slides`, so two steps up reach the root: `../..` leaves
// no path, and a third step leads out. Encoded dots count like plain ones, while `100%.xml` can't
// be decoded and is used as it stands.
test.each([
  ['../notesSlides/n1.xml', 'ppt/notesSlides/n1.xml'],
  ['/a/./b.xml', 'a/b.xml'],
  ['a%20b.xml', 'ppt/slides/a b.xml'],
  ['100%.xml', 'ppt/slides/100%.xml'],
  ['../../../etc/passwd', undefined],
  ['%2e%2e/%2e%2e/%2e%2e/x', undefined],
  ['..\\x', undefined],
  [' ', undefined],
  ['../..', undefined],
])('resolves the target %j', (target, path) => {
  expect(resolvePart('ppt/slides/s1.xml', target)).toBe(path);
});

test('reads titles, levels, groups and notes, and skips texts that are not part of the slide', () => {
  // The attribute `lvl` counts from 0 and the result from 1, so 8 becomes 9; values outside 0 to 8
  // or without a number fall back to 1. The text under `mc:Fallback` repeats the choice and must
  // not appear, even with an empty element of the same name nested in it.
  const slide = [
    '<mc:AlternateContent><mc:Choice>',
    shape('ctrTitle', 'Jahres<', 'rückblick'),
    '</mc:Choice><mc:Fallback><mc:Fallback/>',
    shape('body', 'doppelt'),
    '</mc:Fallback></mc:AlternateContent>',
    shape('subTitle', ' '),
    shape('sldNum', '7'),
    `<p:graphicFrame>${shape(undefined, 'Tabelle')}</p:graphicFrame>`,
    ...['0', '8', '9', '-1', 'x'].map((level) =>
      shape(
        'body',
        `<a:p><a:pPr lvl="${level}"/><a:r><a:t>L</a:t></a:r><a:br/><a:fld><a:t>${level}</a:t></a:fld></a:p>`,
      ),
    ),
    `<p:grpSp>${shape(undefined, 'Gruppe')}</p:grpSp>`,
  ].join('');
  const notes = shape('sldNum', '7') + shape('body', 'Erst', '  ', 'dann');
  // The bracket is escaped only here, and must come back as a plain `<` in the title. `toEqual`
  // ignores keys that are `undefined`, so lines without a column match.
  expect(renderPptx(talk([slide.replace('Jahres<', 'Jahres&lt;')], undefined, notes))).toEqual({
    slides: [
      {
        title: 'Jahres< rückblick',
        lines: [
          { text: 'L 0', level: 1 },
          { text: 'L 8', level: 9 },
          { text: 'L 9', level: 1 },
          { text: 'L -1', level: 1 },
          { text: 'L x', level: 1 },
          { text: 'Gruppe', level: 1 },
        ],
        notes: 'Erst\ndann',
      },
    ],
    truncated: false,
  });
});

test('gives columns to exactly two content placeholders with text', () => {
  const columnsOf = (...shapes: string[]) =>
    renderPptx(talk([shapes.join('')])).slides[0]?.lines.map(({ column }) => column);
  // `left` has two paragraphs and so gives two lines, both in column 0. The free text box between
  // the placeholders gets no column and doesn't count as one of the two.
  const [left, right, box] = [shape('obj', 'a', 'b'), shape('body', 'c'), shape(undefined, 'd')];
  expect(columnsOf(left, box, right)).toEqual([0, 0, undefined, 1]);
  expect(columnsOf(left, right, left)).toEqual(Array(5).fill(undefined));
  // The blank placeholder doesn't count, which leaves one with text and so no columns.
  expect(columnsOf(left, shape('body', ' '))).toEqual([undefined, undefined]);
});

test('keeps the order of the slide list, and marks everything that is left out', () => {
  const titles = (talkFile: Buffer, outputMax?: number) => {
    const { slides, truncated } = renderPptx(talkFile, undefined, outputMax);
    return [slides.map(({ title }) => title), truncated];
  };
  const slides = ['a', 'b', 'c'].map((title) => shape('title', title));
  expect(titles(talk(slides, [2, 0, 1]))).toEqual([['c', 'a', 'b'], false]);
  expect(titles(talk(slides, [0, 9, 1]))).toEqual([['a', 'b'], true]);
  // The one-letter titles are far below 150 bytes, so it is the charge for the structure around
  // them that drops the third slide.
  expect(titles(talk(slides), 150)).toEqual([['a', 'b'], true]);
  // The limit counts characters, not bytes: 500 of the 501 stay, although each takes two bytes in
  // UTF-8.
  expect(titles(talk([shape('title', 'ä'.repeat(501))]))).toEqual([[`${'ä'.repeat(500)}…`], true]);
  // A slide may be listed repeatedly, so the list itself needs a limit, here 200 slides.
  expect(titles(talk(slides, Array(10_000).fill(0)))).toEqual([Array(200).fill('a'), true]);

  const lines = (count: number) => renderPptx(talk([shape('body', ...Array(count).fill('x'))]));
  expect(lines(100)).toMatchObject({ slides: [{ lines: { length: 100 } }], truncated: false });
  expect(lines(101)).toMatchObject({ slides: [{ lines: { length: 100 } }], truncated: true });
});

test('refuses a package that is not a presentation or is too large when unpacked', () => {
  // No relationship names a main part here, so the message gives the usual path.
  expect(() => renderPptx(pack({ a: '' }))).toThrow(
    'Keine PowerPoint-Präsentation (ppt/presentation.xml fehlt)',
  );
  // The slide alone exceeds the total of 4000 bytes, and the error names the part that failed.
  expect(() => renderPptx(talk(['x'.repeat(5000)]), 4000)).toThrow('ppt/slides/0.xml: entpackt zu groß');
});
