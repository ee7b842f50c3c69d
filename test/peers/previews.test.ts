/*
 * Compares what `renderPreview` shows for files from openpyxl, python-docx and the project's own
 * writers with what it shows after LibreOffice has saved them again. Each test writes a file,
 * converts it and previews both versions, so differences between the writing programs must not
 * reach the preview. The one intended difference is a formula result, which only LibreOffice
 * calculates.
 */
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { describe, expect, test } from 'vitest';
import { markdownToDocx } from '../../server/src/services/office/docx/index.ts';
import { presentationToPptx } from '../../server/src/services/office/pptx/index.ts';
import { renderPreview } from '../../server/src/services/preview/render.ts';
import { hasOfficeJudges, officeJudges } from './libreoffice.ts';
import { AWKWARD_SHOWN, OFFER, TALK } from './office-samples.ts';

const judges = officeJudges();

/**
 * Passes on the bare name and the bytes, so the preview cannot depend on the folder.
 */
const previewOf = (path: string) => renderPreview(basename(path), readFileSync(path));

/** German Excel's format with thousands separators: "_€" is a gap that is as wide as the sign. */
const WORKBOOK = String.raw`
import datetime, openpyxl, sys
book = openpyxl.Workbook()
sheet = book.active
sheet.title = 'Aufträge'
def put(cell, value, number_format='General'):
    sheet[cell] = value
    sheet[cell].number_format = number_format
put('A1', 'Termin'); put('B1', 'Dauer'); put('C1', 'Betrag'); put('D1', 'Menge')
put('A2', datetime.date(2026, 3, 14), 'dd/mm/yyyy')
put('B2', 1.25, '[h]:mm')
put('C2', -1234.5, '#,##0.00\\ "€"')
put('D2', 1234, '_-* #,##0.00\\ _€_-;\\-* #,##0.00\\ _€_-;_-* "-"??\\ _€_-;_-@_-')
put('A4', datetime.datetime(2026, 3, 14, 18, 30), 'dd.mm.yyyy hh:mm')
put('C4', 2000, '#,##0.00\\ "€"')
put('C5', '=SUM(C2:C4)', '#,##0.00\\ "€"')
hidden = book.create_sheet('Geheim')
hidden['A1'] = 'verborgen'
hidden.sheet_state = 'hidden'
book.save(sys.argv[1])`;

/**
 * Level 0 makes python-docx use the style Title and level 1 the style Heading 1. The preview is
 * expected to show both as `h1`.
 */
const REPORT = `
import docx, sys
report = docx.Document()
report.add_heading('Bericht zur Sanierung', 0)
report.add_heading('Ausgangslage', 1)
paragraph = report.add_paragraph('Die Schule wurde ')
paragraph.add_run('1974').bold = True
run = paragraph.add_run(' gebaut')
run.italic = run.underline = True
for text, style in [('Dach', 'List Bullet'), ('Vergeben', 'List Number'), ('Es zieht.', 'Quote')]:
    report.add_paragraph(text, style=style)
table = report.add_table(rows=1, cols=2)
table.cell(0, 0).text, table.cell(0, 1).text = 'Dach', '84.000 €'
report.save(sys.argv[1])`;

describe.runIf(hasOfficeJudges())('previews of files from other programs', () => {
  test('a workbook shows what LibreOffice calculated, and the formula where openpyxl calculated nothing', async () => {
    // Saving an empty file is a way to get a path, which the script then overwrites.
    const written = await judges.save('auftraege.xlsx', '');
    await judges.python(WORKBOOK, written);
    const [saved = ''] = await judges.convert('xlsx', [written]);
    // Both previews may differ only in the sum. The duration 1.25 is in days, and `[h]` counts
    // hours beyond a day: 1.25 × 24 gives 30:00. Row 3 of the sheet is empty but keeps its place
    // as `[]`. The key `4:2` counts from zero and means row 5, column C. The hidden sheet appears
    // by name only, without its cells.
    const sheetWith = (sum: string) => ({
      kind: 'xlsx',
      sheets: [
        {
          name: 'Aufträge',
          rows: [
            ['Termin', 'Dauer', 'Betrag', 'Menge'],
            ['14.03.2026', '30:00', '-1.234,50 €', '1.234,00'],
            [],
            ['14.03.2026 18:30', '', '2.000,00 €'],
            ['', '', sum],
          ],
          formulas: { '4:2': '=SUM(C2:C4)' },
          truncated: false,
        },
      ],
      truncated: false,
      hiddenSheets: ['Geheim'],
    });
    // openpyxl stores a formula without a result, so the formula itself is shown. After
    // LibreOffice has calculated, the cell shows -1234.5 + 2000 = 765.5 in the cell's format.
    expect(await previewOf(written)).toEqual(sheetWith('=SUM(C2:C4)'));
    expect(await previewOf(saved)).toEqual(sheetWith('765,50 €'));
  });

  test('a presentation shows the same texts after LibreOffice has written it anew', async () => {
    const written = await judges.save('vortrag.pptx', presentationToPptx(TALK));
    // The detour through flat ODP makes LibreOffice write the new file from its own format.
    const [saved = ''] = await judges.convert('pptx', await judges.convert('fodp', [written]));
    const preview = await previewOf(written);
    // Covers an empty result too and narrows the type, so that `slides` can be used below.
    if (preview?.kind !== 'pptx') throw new Error('no presentation');
    expect(preview.slides.map(({ title }) => title)).toEqual(
      TALK.map(({ title }) => (title.startsWith('<&>') ? AWKWARD_SHOWN : title)),
    );
    // `toMatchObject` compares only the properties given, so the third line may have any text. The
    // number of lines must still be exactly five.
    expect(preview.slides[1]).toMatchObject({
      lines: [
        { text: 'Der Umsatz wuchs um 18 %', level: 1 },
        { text: 'Wartung: plus 31 %', level: 2 },
        { level: 2 },
        { text: 'Alle Zahlen im Bericht' },
        { text: 'Kostenstelle K-410' },
      ],
      notes: 'Mit dem Umsatz beginnen.\nFragen erst am Schluss.',
    });
    // On the fourth slide, three lines belong to the first column and two to the second.
    expect(preview.slides[3]?.lines.map(({ column }) => column)).toEqual([0, 0, 0, 1, 1]);
    // Compares everything, including the fields that the partial checks above leave open.
    expect(await previewOf(saved)).toEqual(preview);
  });

  test('a Word file shows its structure, whoever has written it', async () => {
    const report = await judges.save('bericht.docx', '');
    await judges.python(REPORT, report);
    const offer = await judges.save(
      'angebot.docx',
      markdownToDocx(OFFER, { title: 'Angebot', author: 'Ada' }),
    );
    const [savedReport = '', savedOffer = ''] = await judges.convert('docx', [report, offer]);
    // The title, the bullet, the number and the quote come from paragraph styles alone. A bullet
    // becomes a list element, but a numbered item becomes a paragraph with its number as text.
    const html =
      '<h1>Bericht zur Sanierung</h1><h1>Ausgangslage</h1>' +
      '<p>Die Schule wurde <strong>1974</strong><em><u> gebaut</u></em></p>' +
      '<ul class="level-1"><li>Dach</li></ul><p class="level-1">1. Vergeben</p><blockquote><p>Es zieht.</p></blockquote>' +
      '<table><tr><td><p>Dach</p></td><td><p>84.000 €</p></td></tr></table>';
    expect(await previewOf(report)).toMatchObject({ html });
    expect(await previewOf(savedReport)).toMatchObject({ html });
    const preview = await previewOf(offer);
    // The flag `s` lets `.*` run across line breaks. The pattern thus checks that the inline code,
    // the quote and the code block appear in this order.
    expect(preview).toMatchObject({
      html: expect.stringMatching(/<code>AN-2026-117<\/code>.*<blockquote><p>Wir .*<pre><code>\[wechsel/s),
    });
    expect(await previewOf(savedOffer)).toEqual(preview);
  });
});
