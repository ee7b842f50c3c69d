/** The same German text in the chat, on a page, in a Word file, in its preview and on paper. */
import { readFileSync } from 'node:fs';
import { describe, expect, test, vi } from 'vitest';
import { markdownBody } from '../../server/src/services/artifacts/markdown/convert.ts';
import { markdownToDocx } from '../../server/src/services/office/docx/index.ts';
import { renderDocx } from '../../server/src/services/preview/docx.ts';
import { chatHtml } from '../../web/src/widgets/markdown/testing.tsx';
import { hasOfficeJudges, officeJudges } from './libreoffice.ts';

/**
 * Called at the top level because it registers an `afterAll` hook for the whole file.
 */
const judges = officeJudges();

/** Markdown texts, each with the lines that must appear in every place that shows it. Bullets are not compared. */
const TEXTS: [markdown: string, ...lines: string[]][] = [
  [
    '- 12. Mai: Ausflug\n- 20. Mai: Elternabend\n- 2. Juli: Sommerfest',
    '12. Mai: Ausflug',
    '20. Mai: Elternabend',
    '2. Juli: Sommerfest',
  ],
  [
    '3. Juni im Westbad\n10. Juni im Westbad\n24. Juni im Ostbad',
    '3. Juni im Westbad',
    '10. Juni im Westbad',
    '24. Juni im Ostbad',
  ],
  [
    '1. Klasse: Frau Öz\n3. Klasse: Herr Lang\n4. Klasse: Frau Kühn',
    '1. Klasse: Frau Öz',
    '3. Klasse: Herr Lang',
    '4. Klasse: Frau Kühn',
  ],
  ['1. Mai ist frei', '1. Mai ist frei'],
  ['2. Angebot', '2. Angebot'],
  ['10. bis 12. Juni', '10. bis 12. Juni'],
  ['2026. Das war ein gutes Jahr.', '2026. Das war ein gutes Jahr.'],
  ['3. Aufmaß\n4. Montage\n5. Abnahme', '3. Aufmaß', '4. Montage', '5. Abnahme'],
  ['1. Wahl\n   1. Vorsitz\n   2. Kasse\n2. Ausklang', '1. Wahl', '1. Vorsitz', '2. Kasse', '2. Ausklang'],
  ['1. Wahl\n\n   3. Vorsitz\n   4. Kasse\n2. Ausklang', '1. Wahl', '3. Vorsitz', '4. Kasse', '2. Ausklang'],
  ['Termine:\n12. Mai: Ausflug\n20. Mai: Fest', 'Termine:', '12. Mai: Ausflug', '20. Mai: Fest'],
  [
    'Wir treffen uns mit allen Kindern und ihren Eltern wie immer am\n12. Mai im Westbad.',
    'Wir treffen uns mit allen Kindern und ihren Eltern wie immer am 12. Mai im Westbad.',
  ],
  ['Viele Grüße\nAnna Müller\n--\nSchulstr. 5', 'Viele Grüße', 'Anna Müller', 'Schulstr. 5'],
  ['- 1. Stock: Labor\n- 2. Stock: Büro', '1. Stock: Labor', '2. Stock: Büro'],
  ['- 12. Mai: Ausflug\n\n  20. Mai: Fest', '12. Mai: Ausflug', '20. Mai: Fest'],
  ['12. 5. Geburtstag Oma\n20. 5. Elternabend', '12. 5. Geburtstag Oma', '20. 5. Elternabend'],
  ['1. Platz: Anna\n1. Platz: Ben\n3. Platz: Cem', '1. Platz: Anna', '1. Platz: Ben', '3. Platz: Cem'],
  ['12. **Mai**, 8 Uhr<br>am Tor', '12. Mai, 8 Uhr', 'am Tor'],
];
/**
 * All texts share one document, because each conversion takes seconds. The headings keep a list at
 * the end of one text from running into a list at the start of the next.
 */
const MARKDOWN = TEXTS.map(([markdown], index) => `## Text ${index + 1}\n\n${markdown}`).join('\n\n');
/**
 * Built in the same order as the document: `Text 1`, `12. Mai: Ausflug`, `20. Mai: Elternabend`
 * and so on.
 */
const LINES = TEXTS.flatMap(([, ...lines], index) => [`Text ${index + 1}`, ...lines]);

/** Reads HTML as a browser shows it, with the numbers of its lists. */
function linesOfHtml(html: string): string[] {
  // A stack with the next number of each open list, the innermost last. NaN stands for a bulleted
  // list.
  const lists: number[] = [];
  // Line breaks in the source turn into spaces first, so that afterwards only tags can start a new
  // line.
  const text = html
    .replace(/\s*\n\s*/g, ' ')
    .replace(/<(\/?)(\w+)([^>]*)>/g, (_, end: string, tag: string, rest: string) => {
      // A list without `start` begins at 1.
      if (tag === 'ol' && !end) lists.push(Number(/start="(\d+)"/.exec(rest)?.[1] ?? 1));
      if (tag === 'ul' && !end) lists.push(Number.NaN);
      if (/^[uo]l$/.test(tag) && end) lists.pop();
      if (tag === 'li' && !end) {
        // Takes the current number and puts back the next one. With `start="3"` the first item
        // becomes `3. ` and leaves 4 on the stack. For bullets NaN + 1 stays NaN, so no number is
        // written.
        const number = lists.pop() ?? Number.NaN;
        lists.push(number + 1);
        return Number.isNaN(number) ? '\n' : `\n${number}. `;
      }
      // Block tags break the line, and other tags vanish without a space, so a bold `Mai` stays
      // within `12. Mai, 8 Uhr`.
      return /^(?:p|li|h\d|br|[uo]l|div)$/.test(tag) ? '\n' : '';
    });
  // An item whose text sits in a paragraph yields its number, a line break and then the text. This
  // joins them again into `3. Aufmaß`.
  return linesOf(text.replace(/(\n\d+\. )\s*\n/g, '$1'));
}

/**
 * Brings all sources to one form: drops a byte order mark, splits at form feeds as well, removes a
 * leading bullet sign and squeezes spaces, so `•  12. Mai: Ausflug` becomes `12. Mai: Ausflug`.
 * Empty lines are dropped.
 */
const linesOf = (text: string): string[] =>
  text
    .replace(/^\ufeff/, '')
    .split(/[\n\f]/)
    .map((line) =>
      line
        .replace(/^\s*[•◦▪]\s*/, '')
        .replace(/\s+/g, ' ')
        .trim(),
    )
    .filter(Boolean);

describe.runIf(hasOfficeJudges())('German dates and lists', () => {
  test('read the same everywhere', async () => {
    // Node has no global `location`, so a page address is set before the chat text is rendered.
    vi.stubGlobal('location', new URL('http://127.0.0.1:4317/'));
    const file = markdownToDocx(MARKDOWN);
    const path = await judges.save('brief.docx', file);
    const [text = ''] = await judges.convert('txt:Text (encoded):UTF8', [path]);
    const [pdf = ''] = await judges.convert('pdf', [path]);
    expect(linesOfHtml(chatHtml(MARKDOWN))).toEqual(LINES);
    expect(linesOfHtml(markdownBody(MARKDOWN))).toEqual(LINES);
    expect(linesOfHtml((await renderDocx(Buffer.from(file))).html)).toEqual(LINES);
    expect(linesOf(readFileSync(text, 'utf8'))).toEqual(LINES);
    // Pages are joined with a line break, so a page end never merges two lines. A line too long
    // for the paper would come back as two and fail the comparison.
    expect(linesOf((await judges.pdfPages(pdf)).join('\n'))).toEqual(LINES);
  });
});
