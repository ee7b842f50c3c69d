/*
 * Hands the output of `markdownToDocx` and `presentationToPptx` to other programs and compares
 * what they read with the samples `OFFER` and `TALK`. In the conditional block, a written file
 * goes through `saveChecked`, and its path then goes to python-docx or to a LibreOffice
 * conversion, whose result is read as PDF or as flat XML. The test at the end stands outside that
 * block because it needs only Node: it compares hashes from several processes.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';
import { describe, expect, test } from 'vitest';
import { markdownToDocx } from '../../server/src/services/office/docx/index.ts';
import { checkPackage } from '../../server/src/services/office/ooxml/testing.ts';
import { presentationToPptx } from '../../server/src/services/office/pptx/index.ts';
import { hasOfficeJudges, officeJudges } from './libreoffice.ts';
import { AWKWARD, AWKWARD_SHOWN, OFFER, TALK } from './office-samples.ts';

const judges = officeJudges();
const meta = { title: AWKWARD, author: 'Jördis & Co' };

/**
 * The result of `checkPackage` is ignored, so only an exception from it stops a test, and it does
 * so before another program sees the file.
 */
function saveChecked(name: string, file: Uint8Array): Promise<string> {
  checkPackage(file);
  return judges.save(name, file);
}

describe.runIf(hasOfficeJudges())('Word and PowerPoint files in other programs', () => {
  test('LibreOffice numbers the lists, repeats the table header and shows every slide', async () => {
    const [offerPdf, talkPdf] = await judges.convert('pdf', [
      await saveChecked('offer.docx', markdownToDocx(OFFER, meta)),
      await saveChecked('talk.pptx', presentationToPptx(TALK, meta)),
    ]);

    // Takes single-character list numbers at the start of a line, each with the first word after
    // it. `\w` would match a letter too, so a list numbered "a." would fail the comparison. The
    // expected order shows the nesting: 3, 4, then an inner 1, 2, then the outer list goes on with
    // 5.
    const pages = await judges.pdfPages(offerPdf!);
    expect(
      pages
        .join('')
        .replace(/ +/g, ' ')
        .match(/(?<=^ ?)\w\. \S+/gm),
    ).toEqual([
      ...['3. Aufmaß', '4. Montage', '1. Unterkonstruktion', '2. Module', '5. Abnahme', '1. Protokoll'],
      ...['1. Anzahlung', '2. Schlussrechnung'],
    ]);
    // The table must fill more than two pages, or the check for a repeated header would prove
    // little. On each of these pages a row has to follow the header directly, and the count of 120
    // shows that no row is lost or printed twice at a page break.
    const tablePages = pages.filter((page) => /Bauteil \d+/.test(page));
    expect(tablePages.length).toBeGreaterThan(2);
    for (const page of tablePages) expect(page).toMatch(/Position +Menge +Preis\s+Bauteil/);
    expect(tablePages.join('').match(/Bauteil \d+/g)).toHaveLength(120);

    const slides = await judges.pdfPages(talkPdf!);
    expect(slides.map((slide) => slide.trim().split('\n')[0])).toEqual(
      TALK.map(({ title }) => (title === AWKWARD ? expect.stringContaining('<&>" Anfang') : title)),
    );
    const [, width, height] = /Page size: +([\d.]+) x ([\d.]+)/.exec(
      await judges.run('pdfinfo', [talkPdf!]),
    )!;
    expect(Number(width) / Number(height)).toBeCloseTo(16 / 9);
    // The sixth point of slide 3 ends above the bottom margin.
    const words = await judges.run('pdftotext', ['-bbox', '-f', '3', '-l', '3', talkPdf!, '-']);
    // `pdftotext -bbox` measures from the top of the page, so a smaller `yMax` lies higher. With a
    // page height of 540, the word would have to end above 486. If the word is missing, `exec`
    // gives null and the test fails as well.
    expect(Number(/yMax="([\d.]+)">Zehntel</.exec(words)![1])).toBeLessThan(0.9 * Number(height));
  });

  test('python-docx finds styles, cells, properties and only the safe link', async () => {
    // `target_ref` is read from external relationships only, so the single expected link also
    // proves that no other link of the sample became one.
    const script = `
import docx, json, sys
d = docx.Document(sys.argv[1])
print(json.dumps({
  'headings': [[p.style.name, p.text] for p in d.paragraphs if p.style.name.startswith('Heading')],
  'cells': [[c.text for c in row.cells] for row in d.tables[0].rows],
  'links': [r.target_ref for r in d.part.rels.values() if r.is_external],
  'title': d.core_properties.title,
  'author': d.core_properties.author,
}))`;
    expect(await judges.python(script, await saveChecked('read.docx', markdownToDocx(OFFER, meta)))).toEqual({
      headings: [
        ['Heading 1', 'Angebot: Solaranlage für das Bürogebäude'],
        ['Heading 2', 'Ablauf'],
        ['Heading 3', 'Zahlung'],
        ['Heading 4', AWKWARD_SHOWN],
        ['Heading 2', 'Stückliste'],
      ],
      cells: [
        ['Leistung', 'Hinweis'],
        ['Planung', AWKWARD_SHOWN],
        ['Gerüst', ''],
      ],
      links: ['https://example.org/agb?stand=2026&lang=de'],
      title: AWKWARD_SHOWN,
      author: 'Jördis & Co',
    });
  });

  test('LibreOffice finds the notes on their slides, and links and awkward text in the points', async () => {
    const [flat] = await judges.convert('fodp', [
      await saveChecked('notes.pptx', presentationToPptx(TALK, meta)),
    ]);
    // The space in the separator matters: without it, elements such as `<draw:page-thumbnail`
    // would split a slide too. `slice(1)` drops everything before the first slide, so index 1 is
    // the second slide.
    const slides = readFileSync(flat!, 'utf8').split('<draw:page ').slice(1);
    // Strips the tags but leaves XML entities as they are, which is why the awkward text is
    // expected in escaped form below. The default covers a slide without notes: it gives no lines,
    // which join to the empty string.
    const lines = (markup = '') =>
      (markup.match(/<text:p[ >].*/g) ?? []).map((paragraph) => paragraph.replace(/<[^>]*>/g, ''));
    const notes = slides.map((slide) => lines(slide.split('<presentation:notes')[1]).join('\n'));
    expect(notes).toEqual(TALK.map((slide) => slide.notes ?? ''));
    expect(slides[1]).toContain('xlink:href="https://example.org/bericht?jahr=2026&amp;teil=2"');
    expect(lines(slides[10])).toEqual(Array(2).fill('&lt;&amp;&gt;&quot; Anfang 😀 Schluss'));
  });
});

test('processes in different time zones write the same bytes', async () => {
  const script = `
    import { createHash } from 'node:crypto';
    import { markdownToDocx } from '../../server/src/services/office/docx/index.ts';
    import { presentationToPptx } from '../../server/src/services/office/pptx/index.ts';
    import { OFFER, TALK } from './office-samples.ts';
    const hash = createHash('sha256').update(markdownToDocx(OFFER)).update(presentationToPptx(TALK));
    process.stdout.write(hash.digest('hex'));`;
  // `--eval` code has no file of its own, so its relative imports resolve against the working
  // directory set below.
  const args = ['--conditions=norv-source', '--import', 'tsx', '--input-type=module', '--eval', script];
  const hashes = await Promise.all(
    ['UTC', 'Asia/Tokyo', 'America/Los_Angeles'].map(async (TZ) => {
      // The child gets nothing but `PATH` and `TZ`, so no other setting of the parent's
      // environment can influence the bytes.
      const options = { cwd: import.meta.dirname, env: { PATH: process.env.PATH, TZ } };
      return (await promisify(execFile)(process.execPath, args, options)).stdout;
    }),
  );
  // The order of the two updates must match the script, as both files go into a single hash.
  const own = createHash('sha256')
    .update(markdownToDocx(OFFER))
    .update(presentationToPptx(TALK))
    .digest('hex');
  expect(hashes).toEqual([own, own, own]);
});
