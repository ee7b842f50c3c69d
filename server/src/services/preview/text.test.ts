/*
 * Checks the plain text that `previewText` makes of a preview. Most tests write a small Word file,
 * workbook or mail in memory, render it and compare the text with the expected German output.
 * Others hand a preview straight to `previewText`, which leaves the renderers out of the test. The
 * packed files hold just the few parts that matter to a test, and no state passes from one test to
 * the next.
 */
import { expect, test } from 'vitest';
import { spreadsheetToXlsx } from '#services/office/xlsx/index.ts';
import { renderDocx } from './docx.ts';
import { renderPreview } from './render.ts';
import { pack, relationships } from './testing.ts';
import { previewText } from './text.ts';
import { renderXlsx } from './xlsx.ts';

/** Packs a workbook that has one sheet. */
function workbookOf(sheetName: string, parts: Record<string, string>): Buffer {
  // The id `r1` is the one that `relationships` gives to its first pair, so the sheet is found
  // only while both agree. The caller supplies the sheet itself as `xl/worksheets/sheet1.xml`. Its
  // parts are spread last, so they would also replace a default of the same name. The sheet name
  // goes into the markup as it is and must not need escaping.
  return pack({
    'xl/workbook.xml': `<workbook><sheets><sheet name="${sheetName}" r:id="r1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': relationships([['worksheet', 'worksheets/sheet1.xml']]),
    ...parts,
  });
}

test('a form is read with its ticks, and texts that were crossed out or coloured are marked', async () => {
  const run = (text: string, format = '') => `<w:r><w:rPr>${format}</w:rPr><w:t>${text}</w:t></w:r>`;
  const box = (checked: 0 | 1) =>
    `<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="${checked}"/></w14:checkbox></w:sdtPr>
      <w:sdtContent>${run(checked ? '☒' : '☐')}</w:sdtContent></w:sdt>`;
  const yellow = '<w:highlight w:val="yellow"/>';
  // Each line covers one rule. A text that is split over runs is joined again, so ' 5' and '.250'
  // give 5.250. A strike with the value false does not count, but the double strike beside it
  // does. A raised 2 becomes ². In the last line, highlighting and yellow shading count as the
  // same mark, so two runs share one pair of brackets.
  const lines = [
    box(1) + run(' Erdbestattung ') + box(0) + run(' Feuerbestattung'),
    run('Preis: ') + run('4.000 €', '<w:strike/>') + run(' 5') + run('.250', '<w:b/>') + run(' €'),
    run('Rabatt: ') + run('200 €', '<w:strike w:val="false"/><w:dstrike/>') + run(' 100 €'),
    run('Porto: 45') + run('2)', '<w:b/><w:vertAlign w:val="superscript"/>'),
    run('Nur ', yellow) +
      run('dies', '<w:b/><w:shd w:fill="FFFF00" w:val="clear"/>') +
      run(' neu', '<w:color w:val="FF0000"/>') +
      run('!', `<w:color w:val="FF0000"/><w:sz w:val="24"/>${yellow}`),
  ];
  const document = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"
    xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml">
    <w:body>${lines.map((line) => `<w:p>${line}</w:p>`).join('')}</w:body></w:document>`;
  const preview = await renderDocx(pack({ 'word/document.xml': document }));
  expect(previewText({ kind: 'docx', ...preview })).toBe(
    '☒ Erdbestattung ☐ Feuerbestattung\nPreis: ~~4.000 €~~ 5.250 €\nRabatt: ~~200 €~~ 100 €\nPorto: 45²)\n[gelb markiert: Nur dies][rote Schrift: neu][gelb markiert: !]',
  );
});

// The notes are numbered by their place in the list and not by their ids: `footnote-2` comes first
// and gets [1], `footnote-3` gets [2]. That agrees with the [2] that the link to `footnote-3`
// already shows in the text. The tab before each note must disappear.
test('footnotes are read with their numbers', () => {
  const note = (id: number, text: string) => `<li id="footnote-${id}"><p>\t${text}</p></li>`;
  const html = `<p>7,90 €<sup><a href="#footnote-3">[2]</a></sup></p><ol>${note(2, 'Bio')}${note(3, 'ab 12')}</ol>`;
  expect(previewText({ kind: 'docx', html, imagesOmitted: 0 })).toBe('7,90 € [2]\n- [1] Bio\n\n- [2] ab 12');
});

test('an order that a customer has corrected within the cells is read with its units and notes', () => {
  // Without a format the run has no `rPr` at all, while an empty format writes an empty element.
  // The difference matters because a run without `rPr` takes over the format of its cell.
  const run = (text: string, format?: string) =>
    `<r>${format === undefined ? '' : `<rPr>${format}</rPr>`}<t>${text}</t></r>`;
  const strings = [
    run('12', '<strike/>') + run('6', '<b/>'),
    run('12') + run('6', '<b/>'),
    run('126', '<strike/>'),
    run('45', '') + run('2', '<vertAlign val="superscript"/>'),
    run('Rot | trocken'),
  ];
  // Each entry breaks off inside the value, and the template below adds the closing tags. The
  // numbers are indexes into `strings`, except in the fifth cell, which has no `t="s"` and so
  // holds the plain number 3.
  const cells = [
    's="1" t="s"><v>0',
    's="1" t="s"><v>1',
    't="s"><v>2',
    't="s"><v>3',
    's="2"><v>3',
    't="s"><v>4',
  ];
  const workbook = workbookOf('Wein', {
    'xl/sharedStrings.xml': strings.map((text) => `<si>${text}</si>`).join(''),
    'xl/styles.xml': `<numFmts><numFmt numFmtId="164" formatCode="0&quot; Kartons&quot;"/></numFmts>
      <fonts><font/><font><strike/></font></fonts>
      <cellXfs><xf/><xf fontId="1"/><xf numFmtId="164"/></cellXfs>`,
    'xl/worksheets/sheet1.xml': `<sheetData><row>${cells.map((cell) => `<c ${cell}</v></c>`).join('')}</row></sheetData>`,
  });
  // The first two cells have the crossed-out style 1. In the first, both runs bring their own
  // format, so only the 12 is struck. In the second, the 12 has none and inherits the strike,
  // while the bold 6 does not. Style 2 turns the number 3 into '3 Kartons'. The bar in the last
  // text is escaped, because a bare one separates cells.
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toBe(
    '## Tabellenblatt „Wein“\n1: ~~12~~6 | ~~12~~6 | ~~126~~ | 45² | 3 Kartons | Rot \\| trocken',
  );
});

test('a letter is read with its letterhead, and with an amount that a field takes from its properties', async () => {
  const part = (name: string, body: string) =>
    `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"
      xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006">${body}</w:${name}>`;
  // Puts a tab between the texts. The expected output shows it as a space.
  const line = (...texts: string[]) =>
    `<w:p>${texts.map((text) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`).join('<w:r><w:tab/></w:r>')}</w:p>`;
  const box = `<w:txbxContent>${line('Reitstall Kühn &amp; Co.')}</w:txbxContent>`;
  // Word writes a text box twice, once for current programs and once as a fallback for older ones.
  // The letterhead must still be read only once.
  const boxes = `<mc:Choice>${box}</mc:Choice><mc:Fallback>${box}</mc:Fallback>`;
  const amount = '<w:fldSimple w:instr="DOCPROPERTY Summe"><w:r><w:t>1.250,50 €</w:t></w:r></w:fldSimple>';
  // The header and the footers are packed without relationships that point to them. Both footers
  // have the same text, which must appear once. The field's saved result is read, and its
  // instruction is not.
  const preview = await renderDocx(
    pack({
      'word/document.xml': part(
        'document',
        `<w:body><w:p><w:r><w:t>Summe: </w:t></w:r>${amount}</w:p></w:body>`,
      ),
      'word/header1.xml': part('hdr', `<w:p><mc:AlternateContent>${boxes}</mc:AlternateContent></w:p>`),
      'word/footer1.xml': part('ftr', line('IBAN', 'DE02 1203 0000 0000 2020 51')),
      'word/footer2.xml': part('ftr', line('IBAN', 'DE02 1203 0000 0000 2020 51')),
    }),
  );
  expect(previewText({ kind: 'docx', ...preview })).toBe(
    '(In Kopf- und Fußzeilen: Reitstall Kühn & Co. · IBAN DE02 1203 0000 0000 2020 51)\n\nSumme: 1.250,50 €',
  );
});

test('a total that a field calculates from another field is read without that one', async () => {
  const run = (body: string) => `<w:r>${body}</w:r>`;
  const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
  const text = (words: string) => run(`<w:t xml:space="preserve">${words}</w:t>`);
  const field = (instruction: string, result: string) =>
    `${mark('begin')}${instruction}${mark('separate')}${text(result)}${mark('end')}`;
  const code = (words: string) => run(`<w:instrText>${words}</w:instrText>`);
  // The inner field stands in the instruction of the outer one, before its separator. Its result
  // 1000 is therefore part of the calculation and not of the visible text, and a reader that
  // forgets the outer field at the inner end mark would print it. Only 1.190,00 comes after the
  // outer separator.
  const total = field(code('= ') + field(code('DOCPROPERTY Netto'), '1000') + code(' * 1,19'), '1.190,00');
  const document = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">
    <w:body><w:p>${text('Brutto: ')}${total}${text(' €')}</w:p></w:body></w:document>`;
  const preview = await renderDocx(pack({ 'word/document.xml': document }));
  expect(previewText({ kind: 'docx', ...preview })).toBe('Brutto: 1.190,00 €');
});

test('the choice in a drop-down list is read, and a formula leaves a mark', async () => {
  const entries = ['Herr', 'Frau &amp; Herr'].map((name) => `<w:listEntry w:val="${name}"/>`).join('');
  // The chosen entry is counted from 0, so 1 means the second one, 'Frau & Herr'. The field has no
  // separator and no result text, so the choice can come only from this list.
  const list = `<w:ffData><w:ddList><w:result w:val="1"/>${entries}</w:ddList></w:ffData>`;
  const field = `<w:r><w:fldChar w:fldCharType="begin">${list}</w:fldChar></w:r>
    <w:r><w:instrText>FORMDROPDOWN</w:instrText></w:r><w:r><w:fldChar w:fldCharType="end"/></w:r>`;
  // The content x=5 is not read, but the mark [Formel] tells the reader that something stood here.
  const formula = '<m:oMathPara><m:oMath><m:r><m:t>x=5</m:t></m:r></m:oMath></m:oMathPara>';
  const document = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"
    xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math">
    <w:body><w:p>${field}</w:p><w:p>${formula}</w:p></w:body></w:document>`;
  const preview = await renderDocx(pack({ 'word/document.xml': document }));
  expect(previewText({ kind: 'docx', ...preview })).toBe('Frau & Herr\n[Formel]');
});

test('the lessons of a timetable keep their days beside double lessons', async () => {
  const cell = (text: string, merge = '') =>
    `<w:tc><w:tcPr>${merge}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
  // The second row continues the merged cell of the first, and the third has one cell across two
  // columns. Without a mark for each, 'Kunst' would move to the column of 'Mathe', and 'Pause'
  // would seem to belong to one day only.
  const rows = [
    cell('8:00') + cell('Mathe', '<w:vMerge w:val="restart"/>') + cell('Sport'),
    cell('8:50') + cell('', '<w:vMerge/>') + cell('Kunst'),
    cell('9:35') + cell('Pause', '<w:gridSpan w:val="2"/>'),
  ];
  const table = `<w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join('')}</w:tbl>`;
  const namespace = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
  const document = `<w:document xmlns:w="${namespace}"><w:body>${table}</w:body></w:document>`;
  const preview = await renderDocx(pack({ 'word/document.xml': document }));
  expect(previewText({ kind: 'docx', ...preview })).toBe(
    '| 8:00 | Mathe | Sport\n| 8:50 | ↑ | Kunst\n| 9:35 | (über 2 Spalten) Pause',
  );

  // A workbook says the same in another way: the range stands once in `mergeCells`, and the
  // covered cell B2 is present but empty. The range is named at its first cell, and the second row
  // keeps its separator, so the columns still line up.
  const sheet = `<worksheet><sheetData>
    <row r="1"><c r="A1" t="str"><v>8:00</v></c><c r="B1" t="str"><v>Mathe</v></c></row>
    <row r="2"><c r="A2" t="str"><v>8:50</v></c><c r="B2"/></row>
    </sheetData><mergeCells count="1"><mergeCell ref="B1:B2"/></mergeCells></worksheet>`;
  const workbook = workbookOf('7b', {
    'xl/worksheets/sheet1.xml': sheet,
  });
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toBe(
    '## Tabellenblatt „7b“\n1: 8:00 | Mathe (verbunden: B1:B2)\n2: 8:50 | ',
  );
});

test('a sheet whose last rows are missing says so before its first row', () => {
  // With 1001 rows the sheet is long enough to be cut. The pattern wants the warning in the
  // heading itself, so that it is read before the first customer.
  const rows = Array.from({ length: 1001 }, (_, index) => [`Kunde ${index + 1}`]);
  const text = previewText({
    kind: 'xlsx',
    ...renderXlsx(Buffer.from(spreadsheetToXlsx([{ name: 'Kunden', rows }]))),
  });
  expect(text).toMatch(/^## Tabellenblatt „Kunden“ — nur der Anfang, .*\n1: Kunde 1\n/);
});

test('the formulas of a price list are read below its rows, and its hidden sheets are named', () => {
  const cell = (name: string, value: number, formula = '') => `<c r="${name}">${formula}<v>${value}</v></c>`;
  // The values are the saved ones and are not calculated: B1 refers to D1, which the sheet does
  // not have, and still shows 4. Cells with `si` and no text of their own share the formula that
  // was given with the same number.
  const sheet = `<worksheet><sheetData>
    <row r="1">${cell('A1', 2)}${cell('B1', 4, '<f t="shared" ref="B1:B3" si="0">A1*$D$1</f>')}${cell('C1', 5, '<f>B1+1</f>')}</row>
    <row r="2">${cell('A2', 3)}${cell('B2', 6, '<f t="shared" si="0"/>')}${cell('C2', 7, '<f>B2+1</f>')}</row>
    <row r="3">${cell('A3', 5, '<f>SUM(A1:A2)</f>')}${cell('B3', 10, '<f t="shared" si="0"/>')}${cell('C3', 7, '<f>B2+1</f>')}</row>
    <row r="4">${cell('A4', 10, '<f t="shared" ref="A4:B4" si="1">SUM(A1:A3)</f>')}${cell('B4', 20, '<f t="shared" si="1"/>')}</row>
    </sheetData></worksheet>`;
  // The hidden sheet points to `r2`, for which there is no relationship. Its name must be reported
  // all the same.
  const workbook = pack({
    'xl/workbook.xml':
      '<workbook><sheets><sheet name="Preise" r:id="r1"/><sheet name="Einkauf" state="hidden" r:id="r2"/></sheets></workbook>',
    'xl/_rels/workbook.xml.rels': relationships([['worksheet', 'worksheets/sheet1.xml']]),
    'xl/worksheets/sheet1.xml': sheet,
  });
  const [hidden, rows, formulas] = previewText({ kind: 'xlsx', ...renderXlsx(workbook) }).split('\n\n');
  expect(hidden).toContain('die hier fehlen: Einkauf.');
  expect(rows).toBe('## Tabellenblatt „Preise“\n1: 2 | 4 | 5\n2: 3 | 6 | 7\n3: 5 | 10 | 7\n4: 10 | 20');
  // Cells in a column are joined if their formulas are the same relative to the cell. C1 and C2
  // both add 1 to their left neighbour, so they form one range, although each has its own text. C3
  // refers to B2 and not to B3, so it stands alone. A4 and B4 share a formula but lie side by
  // side, so they are listed apart, and the one for B4 is shifted to B1:B3.
  expect(formulas?.split('\n').slice(1)).toEqual([
    'B1:B3: =A1*$D$1',
    'C1:C2: =B1+1',
    'A3: =SUM(A1:A2)',
    'C3: =B2+1',
    'A4: =SUM(A1:A3)',
    'B4: =SUM(B1:B3)',
  ]);
});

test('a number is read with the decimals that its format hides, unless a formula calculates it or it has none', () => {
  // The first value hides decimals that matter, so 0,0345 is added without the noise of the binary
  // number. The second differs from 19,99 only by such noise and gets no addition. The third is
  // 7.5 percent, which its format rounds to 8. The fourth comes from a formula, where the rounded
  // result is enough. The last has 16 digits and no decimals, and must be printed in full.
  const cells = [
    '<c s="1"><v>3.4500000000000003E-2</v></c>',
    '<c s="1"><v>19.989999999999998</v></c>',
    '<c s="2"><v>0.075</v></c>',
    '<c s="1"><f>1/3</f><v>0.3333333333333333</v></c>',
    '<c s="3"><v>4711000000123456</v></c>',
  ];
  const workbook = workbookOf('Preise', {
    'xl/styles.xml': `<styleSheet><numFmts><numFmt numFmtId="164" formatCode="0.00 &quot;€&quot;"/></numFmts>
      <cellXfs><xf/><xf numFmtId="164"/><xf numFmtId="9"/><xf numFmtId="1"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData><row>${cells.join('')}</row></sheetData></worksheet>`,
  });
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toContain(
    '1: 0,03 € (genau 0,0345) | 19,99 € | 8 % (genau 0,075) | 0,33 € | 4711000000123456\n',
  );
});

test('an overdue list names the day for which its results hold', () => {
  const rows = [['Fällig'], ['2027-01-10', { formula: 'IF(A2<TODAY(),"überfällig","")' }]];
  // The fixed `today` is three days after the due date, so the saved result is 'überfällig' on
  // whatever day the test runs. The preview must warn that this result holds for the day on which
  // the file was saved.
  const workbook = Buffer.from(spreadsheetToXlsx([{ name: 'Offen', rows }], { today: '2027-01-13' }));
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toMatch(
    /^## Tabellenblatt „Offen“\n\(.+ gilt für den Tag, an dem die Datei gespeichert wurde.+\)\n1: Fällig\n2: .+ \| überfällig\n/,
  );
});

test('the rows of a sheet that were crossed out are marked', () => {
  const row = (at: number, style: number, ...cells: string[]) =>
    `<row r="${at}">${cells.map((cell) => `<c s="${style}" t="str"><v>${cell}</v></c>`).join('')}</row>`;
  // Font 0 has a strike element that is switched off by its value, so the first row stays
  // unmarked. The empty cell in the crossed-out row gets no marks around nothing, but keeps its
  // place between the separators.
  const workbook = workbookOf('Offen', {
    'xl/styles.xml': `<styleSheet><fonts><font><strike val="0"/></font><font><strike/></font></fonts>
      <cellXfs><xf fontId="0"/><xf fontId="1"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>
      ${row(1, 0, 'Krüger', '89,90')}${row(2, 1, 'Özdemir', '', '1.250,50')}</sheetData></worksheet>`,
  });
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toBe(
    '## Tabellenblatt „Offen“\n1: Krüger | 89,90\n2: ~~Özdemir~~ |  | ~~1.250,50~~',
  );
});

test('the days off in a holiday planner are read, although their cells have only a colour', () => {
  // The first cell of each row is the name, in column A, and the styles fill the cells from B
  // onwards. Those cells have no value, so their colour is all there is to read.
  const row = (at: number, ...styles: number[]) =>
    `<row r="${at}"><c t="str"><v>${['Gisela', 'Heinz', 'Traudl'][at - 1]}</v></c>${styles.map((style) => `<c s="${style}"/>`).join('')}</row>`;
  const workbook = workbookOf('August', {
    'xl/theme/theme1.xml': `<a:clrScheme name="Office"><a:dk1><a:sysClr val="windowText" lastClr="000000"/></a:dk1>
      <a:lt1><a:sysClr val="window" lastClr="FFFFFF"/></a:lt1><a:dk2><a:srgbClr val="44546A"/></a:dk2></a:clrScheme>`,
    'xl/styles.xml': `<styleSheet><fonts><font><color theme="1"/></font><font><color rgb="FFFF0000"/></font></fonts>
      <fills><fill><patternFill patternType="none"/></fill>
      <fill><patternFill patternType="solid"><fgColor rgb="FF92D050"/></patternFill></fill>
      <fill><patternFill patternType="solid"><fgColor theme="0" tint="-0.2"/></patternFill></fill></fills>
      <cellXfs><xf/><xf fillId="1"/><xf fillId="2"/><xf fontId="1"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${row(1, 0, 1, 1)}${row(2, 0, 1, 1, 2)}${row(3, 1, 0, 3)}</sheetData></worksheet>`,
  });
  // Green fills C and D in rows 1 and 2, which are joined to the block C1:D2, and B3 on its own.
  // The grey is the theme's colour 0, which is the window white `lt1` and not the `dk1` that is
  // written first. Darkened by a fifth it gives 255 × 0.8 = 204, or CC. The default font is the
  // theme's black and is not mentioned.
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toMatch(
    /„August“\n\(Füllfarbe #92D050: C1:D2, B3\)\n\(Füllfarbe #CCCCCC: E2\)\n\(Schriftfarbe #FF0000: D3\)\n1: Gisela/,
  );
});

test('the colours of an ordinary long list do not crowd out its rows', () => {
  // `at` counts from 0, so the yellow style 1 falls on the even rows: A2, A4 and so on up to
  // A1000, 500 cells that cannot be joined.
  const row = (_: unknown, at: number) => `<row r="${at + 1}"><c s="${at % 2}" t="str"><v>Ware</v></c></row>`;
  const workbook = workbookOf('Preise', {
    // Files of old programs give the black of their texts by its number.
    'xl/styles.xml': `<styleSheet><fonts><font><color indexed="8"/></font></fonts>
      <fills><fill/><fill><patternFill patternType="solid"><fgColor indexed="13"/></patternFill></fill></fills>
      <cellXfs><xf/><xf fillId="1"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${Array.from({ length: 1000 }, row).join('')}</sheetData></worksheet>`,
  });
  // The list stops at A600, after 300 cells, and the other 200 are only counted. The rows follow
  // directly, and the black text is not reported.
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toMatch(
    /„Preise“\n\(Füllfarbe #FFFF00: A2, A4, .{1000,2000}, A600 und 200 weitere Bereiche\)\n1: Ware/,
  );
});

test('rows behind a filter and hidden columns are named as such', () => {
  const row = (at: number, attributes: string, ...cells: string[]) =>
    `<row r="${at}" ${attributes}>${cells.map((cell) => `<c t="str"><v>${cell}</v></c>`).join('')}</row>`;
  // `hidden="0"` means visible, so row 3 gets no remark. Hidden cells are not dropped: the
  // purchase prices in column B and the whole of row 2 are still read, and only named as hidden.
  const workbook = workbookOf('Preise', {
    'xl/worksheets/sheet1.xml': `<worksheet><cols><col min="1" max="1"/><col min="2" max="2" hidden="1"/></cols>
      <sheetData>${row(1, '', 'Artikel', 'Einkauf')}${row(2, 'hidden="1"', 'Sattel', '210')}${row(3, 'hidden="0"', 'Zaum', '35')}
      </sheetData></worksheet>`,
  });
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toBe(
    [
      '## Tabellenblatt „Preise“',
      '(In Excel ausgeblendete Spalten: B)',
      '1: Artikel | Einkauf',
      '2 (ausgeblendet): Sattel | 210',
      '3: Zaum | 35',
    ].join('\n'),
  );
});

test('cells with several lines keep the columns of their row', () => {
  // Paragraphs, list items and line breaks would each start a new line, which would tear the row
  // apart. Inside a cell they become ' / ', while the paragraph after the table stays a block of
  // its own.
  const cells = ['<p>Mathe</p><p>Raum 5</p>', '<ul><li>Sport</li></ul>Halle<br />Nord', '<p>Kunst</p>'];
  const html = `<table><tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr></table><p>Stand: Mai</p>`;
  expect(previewText({ kind: 'docx', html, imagesOmitted: 0 })).toBe(
    '| Mathe / Raum 5 | Sport / Halle / Nord | Kunst\n\nStand: Mai',
  );
});

test('a letter that was pasted as a picture does not seem empty', () => {
  // The paragraph holds nothing but the picture, so without a mark the text would be empty.
  // `imagesOmitted` is 0 because the picture is still in the markup. Its alternative text is not
  // used.
  const html = '<p><img alt="Scan" src="data:image/png;base64,cG5n" /></p>';
  expect(previewText({ kind: 'docx', html, imagesOmitted: 0 })).toBe('[Bild, hier nicht lesbar]');
});

test('the notes on the cells of a sheet, its text boxes and its ticks are read', () => {
  // The anchor counts columns and rows from 0, so column 3 and row 8 mean the cell D9.
  const shape = (id: number, row: number, ...lines: string[]) => `<xdr:twoCellAnchor>
    <xdr:from><xdr:col>3</xdr:col><xdr:row>${row}</xdr:row></xdr:from>
    <xdr:sp><xdr:cNvPr id="${id}"/>${lines.map((line) => `<a:p><a:r><a:t>${line}</a:t></a:r></a:p>`).join('')}</xdr:sp>
    </xdr:twoCellAnchor>`;
  const control = (state: string) => `<formControlPr objectType="CheckBox" ${state}/>`;
  const workbook = workbookOf('Miete', {
    'xl/worksheets/sheet1.xml':
      '<worksheet><sheetData><row r="1"><c r="A1"><v>385</v></c></row></sheetData><controls><control shapeId="3" r:id="r3"/><control shapeId="4" r:id="r4"/></controls></worksheet>',
    'xl/worksheets/_rels/sheet1.xml.rels': relationships([
      ['comments', '../comments1.xml'],
      ['drawing', '../drawings/drawing1.xml'],
      ['ctrlProp', '../ctrlProps/1.xml'],
      ['ctrlProp', '../ctrlProps/2.xml'],
    ]),
    'xl/drawings/drawing1.xml':
      shape(2, 8, 'Erst', 'im April') + shape(3, 9, 'Abholung') + shape(4, 10, 'Versand'),
    'xl/ctrlProps/1.xml': control('checked="Checked"'),
    'xl/ctrlProps/2.xml': control(''),
    'xl/comments1.xml': `<comments><commentList><comment ref="A1"><text><r><t>Uwe:</t></r><r><t>
Bar bezahlt</t></r></text></comment></commentList></comments>`,
  });
  // A tick belongs to a shape through the number that its control names. Shapes 3 and 4 have
  // controls, one ticked and one not, while shape 2 has none and is read as a plain text box. Line
  // breaks within a note become spaces.
  expect(previewText({ kind: 'xlsx', ...renderXlsx(workbook) })).toBe(
    '## Tabellenblatt „Miete“\n(Notiz an A1: Uwe: Bar bezahlt)\n(Notiz an D9: Erst im April)\n(Notiz an D10: ☒ Abholung)\n(Notiz an D11: ☐ Versand)\n1: 385',
  );
});

test('an agent learns that a workbook has more sheets than it can read', () => {
  // Only the workbook is truncated, not the sheet. The warning must therefore stand above the
  // first heading, and the heading itself must stay without one.
  const sheet = { name: 'Tag 1', rows: [['12']], formulas: {}, truncated: false };
  expect(previewText({ kind: 'xlsx', sheets: [sheet], truncated: true })).toMatch(
    /^\(Es gibt weitere Tabellenblätter, die hier fehlen.*\n\n## Tabellenblatt „Tag 1“\n1: 12$/,
  );
});

test('an agent reads the comments of reviewers, and learns that it does not see their changes', async () => {
  const part = (name: string, body: string) =>
    `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${body}</w:${name}>`;
  const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
  // A tracked change: ' brutto' is deleted and ' netto' inserted. The text must read as if the
  // change were accepted, and the hint must say that deleted text is missing.
  const changed = `<w:del w:id="1"><w:r><w:delText> brutto</w:delText></w:r></w:del><w:ins w:id="2">${run(' netto')}</w:ins>`;
  const preview = await renderDocx(
    pack({
      'word/document.xml': part(
        'document',
        `<w:body><w:p>${run('Preis: 500 €')}<w:r><w:commentReference w:id="0"/></w:r>${changed}</w:p></w:body>`,
      ),
      'word/_rels/document.xml.rels': relationships([['comments', 'comments.xml']]),
      'word/comments.xml': part(
        'comments',
        `<w:comment w:id="0" w:author="Uwe Krüger" w:initials="UK"><w:p>${run('Bitte auf 600 erhöhen')}</w:p></w:comment>`,
      ),
    }),
  );
  const [hint, text] = previewText({ kind: 'docx', ...preview }).split('\n\n');
  expect(hint).toContain('Gelöschtes fehlt');
  // The mark is made of the author's initials and a number, here 1 for the comment with the id 0.
  // The same mark stands in the sentence and before the comment, so that the two can be matched.
  expect(text).toBe('Preis: 500 € [Kommentar UK1] netto\n[Kommentar UK1]\nBitte auf 600 erhöhen ↑');
});

test('a saved mail is read with its encoded text, and its attachments are named', async () => {
  const base64 = (text: string) => Buffer.from(text).toString('base64');
  // `more` has to end with its own line break, because the template adds just the one that makes
  // the empty line between headers and body.
  const part = (type: string, body: string, more = '') =>
    `--b\r\nContent-Type: ${type}\r\nContent-Transfer-Encoding: base64\r\n${more}\r\n${base64(body)}\r\n`;
  // The sender and the subject use the two encodings for words in headers, Base64 and Q. In the
  // latter, an underscore stands for a space and =FC for the ü of its character set.
  const mail = [
    `From: =?utf-8?B?${base64('Jörg Müller')}?= <jm@kunde.example>`,
    'Reply-To: buero@kunde.example',
    'To: post@firma.example',
    'Date: Mon, 4 May 2026 10:00:00 +0200',
    'Subject: =?iso-8859-1?Q?Zahlung_f=FCr_Mai?=',
    'Content-Type: multipart/mixed; boundary=b',
    '',
    part('text/html; charset=utf-8', '<p>Ich überweise</p><p><del>1.300 €</del> 1.250,50 €</p>') +
      part('application/pdf', '%PDF', 'Content-Disposition: attachment; filename="Beleg.pdf"\r\n') +
      '--b--',
  ].join('\r\n');
  const preview = await renderPreview('Zahlung.eml', Buffer.from(mail));
  // The attachment is given only by name, and its content does not appear. The pattern for the
  // date leaves open what follows the time. If there were no preview, undefined would be compared
  // with the list and the test would fail.
  expect(preview && previewText(preview).split('\n')).toEqual([
    'Von: Jörg Müller <jm@kunde.example>',
    'Antworten an: buero@kunde.example',
    'An: post@firma.example',
    expect.stringMatching(/^Datum: Mo\., 04\.05\.26, 10:00/),
    'Betreff: Zahlung für Mai',
    'Anhänge, die hier fehlen: Beleg.pdf',
    '',
    'Ich überweise',
    '~~1.300 €~~ 1.250,50 €',
  ]);
});

// In windows-1252 the byte 96 is a dash and 80 the euro sign, but in ISO-8859-1 both are control
// characters. The subject and the body are decoded separately, so each has such a byte, and the
// body is tried as both text types.
test.each(['plain', 'html'])('a saved %s mail from Windows keeps its dashes and euro signs', async (type) => {
  const mail = [
    'Subject: =?windows-1252?Q?8=9610_Schl=E4uche?=',
    `Content-Type: text/${type}; charset=windows-1252`,
    'Content-Transfer-Encoding: quoted-printable',
    '',
    'Am 12.=9614. Mai f=FCr 5=967 =80',
  ].join('\r\n');
  const preview = await renderPreview('Abholung.eml', Buffer.from(mail));
  expect(preview && previewText(preview)).toBe('Betreff: 8–10 Schläuche\n\nAm 12.–14. Mai für 5–7 €');
});

test('a file with a password is named as such', async () => {
  // The signature alone decides, whatever the name says. The zeros after it are no readable
  // workbook, so the expected message shows that the check comes before the renderer.
  const locked = Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.alloc(600)]);
  await expect(renderPreview('Gehälter.xlsx', locked)).rejects.toThrow('mit einem Passwort geschützt');
});
