/*
 * Checks the workbooks that `spreadsheetToXlsx` writes, and the messages with which it refuses bad
 * input. Most tests pass sheets to `written`, which builds the package, runs `checkPackage` on it
 * and returns the XML parts with the formats and widths of the first sheet. The assertions then
 * compare exact markup, format numbers or widths, so a change of style order or attribute order
 * shows up here. Refusals are listed in one table and compared word for word through `refusalOf`.
 */
import { describe, expect, test } from 'vitest';
import { attributesOf, checkPackage } from '../ooxml/testing.ts';
import { roundedHint, spreadsheetToXlsx } from './index.ts';
import { refusalOf } from './testing.ts';

const f = (formula: string) => ({ formula });
/**
 * Every slot holds the same value, so a large grid built from one filled row takes little memory.
 */
const filled = (length: number, value: unknown) => Array(length).fill(value);
const named = (...names: unknown[]) => names.map((name) => ({ name, rows: [[1]] }));
/**
 * The given fields come last, so a case can replace the default `rows`.
 */
const oneSheet = (fields: object) => [{ name: 'S', rows: [[1]], ...fields }];

/** Writes and checks a workbook. Returns its parts and the content of the first sheet. */
function written(...sheets: object[]) {
  // The sheets pass through JSON text here, so the values have to survive `JSON.stringify`. A case
  // with an infinite number, for example, must be given as text instead.
  const parts = checkPackage(spreadsheetToXlsx(JSON.stringify(sheets)));
  const sheet = parts.get('xl/worksheets/sheet1.xml') ?? '';
  // Only the part after `<cellXfs` counts, because the `s` of a cell is an index into that list
  // and other `xf` elements may stand before it. A cell without `s` uses entry 0.
  const formats = attributesOf(parts.get('xl/styles.xml')?.split('<cellXfs')[1] ?? '', 'xf');
  return {
    parts,
    sheet,
    workbook: parts.get('xl/workbook.xml') ?? '',
    strings: parts.get('xl/sharedStrings.xml') ?? '',
    formats: attributesOf(sheet, 'c').map(({ s }) => formats[Number(s ?? 0)]!),
    widths: attributesOf(sheet, 'col').map(({ width }) => Number(width)),
  };
}

describe('a workbook', () => {
  test('has a bold, frozen and filtered header above typed cells', () => {
    // The null row and the empty row still take up rows 3 and 5, so the dimension ends at C5
    // although neither is written. The formula sees 1200 in B2 and nothing in B3, which gives the
    // cached text `1200<`. The filter ends at row 3, just above the row with the sum.
    const rows = [['Posten', 'Betrag'], ['Miete', 1200, true], null, ['Miete', f('SUM(B2:B3)&"<"'), ''], []];
    const { parts, sheet, workbook, strings, formats } = written({ name: "A&B's", rows }, { rows: [] });
    expect(sheet).toContain(
      '<sheetData><row r="1"><c r="A1" s="1" t="s"><v>0</v></c><c r="B1" s="1" t="s"><v>1</v></c></row>' +
        '<row r="2"><c r="A2" t="s"><v>2</v></c><c r="B2"><v>1200</v></c><c r="C2" t="b"><v>1</v></c></row>' +
        '<row r="4"><c r="A4" t="s"><v>2</v></c><c r="B4" t="str"><f>SUM(B2:B3)&amp;&quot;&lt;&quot;</f><v>1200&lt;</v></c></row>' +
        '</sheetData><autoFilter ref="A1:C3"/>',
    );
    expect(sheet).toMatch(/<dimension ref="A1:C5"\/>.*tabSelected="1".*<pane ySplit="1" [^>]*state="frozen"/);
    expect(formats[0]).toMatchObject({ fontId: '1', applyFont: '1' });
    // Four cells hold shared texts, but `Miete` occurs twice, so three entries remain. The
    // formula's text result is stored in its own cell and is not counted.
    expect(strings).toContain('count="4" uniqueCount="3"');
    expect(workbook).toContain(
      `<definedNames><definedName name="_xlnm._FilterDatabase" localSheetId="0" hidden="1">'A&amp;B''s'!$A$1:$C$3</definedName>` +
        `<definedName name="_xlnm.Print_Titles" localSheetId="0">'A&amp;B''s'!$1:$1</definedName></definedNames><calcPr calcId="191029" fullCalcOnLoad="1"/>`,
    );
    const empty = parts.get('xl/worksheets/sheet2.xml');
    expect(empty).toMatch(/<dimension ref="A1"\/>.*<sheetData\/>/);
    expect(empty).not.toMatch(/tabSelected|pane|cols|autoFilter/);
  });

  test('wraps long texts that the next cell would cut off', () => {
    // The sentence has 40 characters, so the text has 120. It stays unwrapped in the first row,
    // where no cell follows it.
    const long = 'Der Hausmeister schließt um 18 Uhr auf. '.repeat(3);
    const { parts, sheet } = written({
      header: false,
      rows: [[long], [1, long, 'Huber'], ['a\nb'], [1, 'kurz']],
    });
    const formats = parts.get('xl/styles.xml')?.split('<cellXfs')[1]?.split('<xf').slice(1) ?? [];
    // One entry per cell in reading order. All three cells of the second row wrap, including the
    // number and the short name, and so does the text with a line break, while the last row stays
    // plain.
    const wraps = attributesOf(sheet, 'c').map(({ s }) => formats[Number(s ?? 0)]?.includes('wrapText="1"'));
    expect(wraps).toEqual([false, true, true, true, true, false, false]);
  });

  // The argument is the row in the sheet. The header takes row 1, so the first data row is 2, and
  // a wrong number would make the formula point at another line.
  const position = (row: number) => ['Beratung', 2, 450, f(`B${row}*C${row}`)];
  // This formula contains a SUM over the column but also covers its own row, so it must not be
  // taken for a total.
  const share = (row: number) => ['x', row, f(`B${row}/SUM(B$2:B$4)`)];
  // The last value of each case is the final row of the filter. In the first offer the items fill
  // rows 2 and 3, row 4 is blank and the sum stands in row 5, so the filter ends at 4. Shares and
  // running balances are ordinary rows and stay inside. If the only data row is a total, the
  // filter still includes it and ends at row 2.
  test.each([
    [
      'an offer with notes below its totals',
      [
        position(2),
        position(3),
        null,
        ['Summe netto', null, null, f('SUM(D2:D3)')],
        ['Umsatzsteuer', null, null, f('ROUND(D5*0.19,2)')],
        ['Gesamtbetrag', null, null, f('D5+D6')],
        null,
        ['Gültig bis', '2026-12-01'],
      ],
      4,
    ],
    [
      'an offer with its rates in cells, a fixed discount and a term of payment',
      [
        position(2),
        position(3),
        ['Summe', null, null, f('SUM(D2:D3)')],
        ['Rabatt', null, null, -500],
        ['Umsatzsteuer', null, 0.19, f('ROUND((D4+D5)*C6,2)')],
        ['Gesamtbetrag', null, null, f('D4+D5+D6')],
        ['Zahlbar in Tagen', 14],
      ],
      3,
    ],
    [
      'an offer in two sections',
      [
        position(2),
        position(3),
        ['Planung', null, null, f('SUM(D2:D3)')],
        position(5),
        ['Betrieb', null, null, f('SUM(D5:D5)')],
        ['Gesamt', null, null, f('D4+D6')],
      ],
      3,
    ],
    ['shares of a sum', [share(2), share(3), share(4)], 4],
    ['a running balance', [['a', 5], ...[3, 4].map((row) => ['b', 1, f(`C${row - 1}+B${row}`)])], 4],
    [
      'a total with a margin',
      [
        ['a', 5, 2, f('(B2-C2)/B2')],
        ['Summe', f('SUM(B2:B2)'), f('SUM(C2:C2)'), f('(B3-C3)/B3')],
      ],
      2,
    ],
    [
      'figures of other sheets',
      [
        ['Anfang', 5],
        ['Mai', f('Mai!A1')],
        ['Juni', f('Mai!A2')],
        ['Summe', f('SUM(B2:B4)')],
      ],
      4,
    ],
    ['texts only', [['a'], ['b']], 3],
    ['nothing but a total', [['Summe', f('SUM(B3:B4)')]], 2],
  ])('has a filter without the totals: %s', (_, rows, last) => {
    // The four header cells fix the filter's last column at D, even for rows with fewer cells. The
    // second sheet exists so that references such as `Mai!A1` can be resolved.
    const { sheet } = written(
      { rows: [['Was', 'Menge', 'Preis', 'Gesamt'], ...rows] },
      { name: 'Mai', rows: [[1]] },
    );
    expect(sheet).toContain(`<autoFilter ref="A1:D${last}"/>`);
  });

  test('without header and texts has no pane, filter, bold row or shared strings', () => {
    const { parts, sheet, workbook } = written({ header: false, rows: [[1e21, 1e-7]] });
    expect(sheet).toContain('<c r="A1"><v>1e+21</v></c><c r="B1"><v>1e-7</v></c>');
    expect(sheet + workbook).not.toMatch(/pane|autoFilter|definedName/);
    expect(parts.has('xl/sharedStrings.xml')).toBe(false);
  });

  test('corrects the given sheet names and adds missing ones', () => {
    // The second name loses its outer space, line break and control character and becomes
    // `tabelle1`. That takes the first default name regardless of case, so the null name becomes
    // `Tabelle2` and the name left empty by its tab becomes `Tabelle3`. A name of 31 characters is
    // still allowed.
    const { workbook } = written(...named(null, ' tabelle\n1\x7f', '\t', 'x'.repeat(31), 'U\u0308'));
    expect(attributesOf(workbook, 'sheet').map(({ name }) => name)).toEqual([
      ...['Tabelle2', 'tabelle1', 'Tabelle3', 'x'.repeat(31), 'Ü'],
    ]);
  });

  test('has the same bytes from JSON text and from a list, and carries title and author', () => {
    const sheets = [{ rows: [['a', '2026-03-29', f('1/3')]] }];
    const file = spreadsheetToXlsx(sheets, { title: 'Plan <1>' });
    // A cap equal to the file's own length must pass, so the limit is inclusive.
    expect(spreadsheetToXlsx(JSON.stringify(sheets), { title: 'Plan <1>', maxBytes: file.length })).toEqual(
      file,
    );
    expect(checkPackage(file).get('docProps/core.xml')).toMatch(/>Plan &lt;1&gt;<.*>Norvd</);
  });
});

describe('cells', () => {
  test('only real calendar days from 1900 on become dates', () => {
    // Excel counts a 29 February 1900 that never existed, so the serial numbers jump from 59 to 61
    // between 28 February and 1 March.
    const dates = {
      '2026-11-11': 46337,
      '1900-01-01': 1,
      '1900-02-28': 59,
      '1900-03-01': 61,
      '2024-02-29': 45351,
      '29.02.2024': 45351,
      '1.3.1900': 61,
    };
    // These stay texts: days that do not exist, years before 1900, a leading space and a year of
    // two digits.
    const texts = [
      '1900-02-29',
      '2026-02-30',
      '2026-13-01',
      '2026-01-00',
      '1899-12-31',
      '0099-01-01',
      ' 2026-01-01',
      '30.02.2026',
      '15.01.26',
    ];
    // The dates stand in the header row, so they share one style that is both bold and a date.
    // That is why the pattern below can pick them out by `s="1"`.
    const { sheet, strings, formats } = written({ rows: [Object.keys(dates), texts] });
    expect(sheet.match(/(?<=s="1"><v>)\d+/g)?.map(Number)).toEqual(Object.values(dates));
    expect(formats[0]).toMatchObject({ numFmtId: '14', fontId: '1' });
    expect(strings.match(/[^>]+(?=<\/t>)/g)).toEqual(texts);
  });

  test('a text that looks like a formula gets a quote prefix', () => {
    // Blanks, invisible characters and control characters before the sign must not hide it, and
    // the full-width equals sign counts as well. In `a=1` the sign is not at the start, so that
    // cell gets no prefix.
    const risky = ['=SUM(A1)', '+49 40', ' -1', '\u200B\uFEFF@x', '\uFF1D1', '\tx', '\u0001=1'];
    const { sheet, formats } = written({ header: false, rows: [[...risky, 'a=1']] });
    expect(formats.map(({ quotePrefix }) => quotePrefix)).toEqual([...filled(risky.length, '1'), undefined]);
    expect(sheet).not.toContain('<f>');
  });

  // A text that already looks like `_xHHHH_` gets its first underscore escaped, or Excel would
  // decode it. In the third case the carriage return turns into `_x000D_`, whose underscore would
  // complete `_x0041_`, so the escape is needed there too. The last case drops the null character
  // and the lone surrogate but keeps the emoji.
  test.each([
    ['_x0041_X004a_', '<t>_x005F_x0041_x005F_X004a_</t>'],
    ['a\r\nb', '<t xml:space="preserve">a_x000D_\nb</t>'],
    ['_x0041\rb', '<t>_x005F_x0041_x000D_b</t>'],
    ['<&>\u0000\ud83d😀 ', '<t xml:space="preserve">&lt;&amp;&gt;😀 </t>'],
  ])('the text %j is escaped', (text, markup) => {
    expect(written({ rows: [[text]] }).strings).toContain(`<si>${markup}</si>`);
  });

  test('a column format applies to numbers and formulas below the header', () => {
    const { formats } = written({
      formats: ['currency_eur', 'percent', 'percent', 'integer', 'number', 'date'],
      rows: [
        [2026, 0.123],
        [f('1+1'), 0.07, f('0.39/2'), 'Text', '2026-01-01', 46000, 1],
        [true, 0.19, 0.2, 1, 1],
      ],
    });
    // The first two zeros are the header, which takes no column format. Column B holds 7 % and 19
    // % and gets 9, without decimals. Column C contains 0.39/2 = 19.5 %, so both of its cells get
    // 10, with two decimals. The date text keeps 14 although its column asks for `number`.
    expect(formats.map(({ numFmtId }) => Number(numFmtId))).toEqual([
      0, 0, 164, 9, 10, 0, 14, 14, 0, 0, 9, 10, 3, 4,
    ]);
  });

  test('the agent reads which quantities appear as whole numbers', () => {
    const hintFor = (...rows: unknown[][]) => {
      // The third argument is a list that the call fills with the rounded cells.
      const rounded: string[] = [];
      spreadsheetToXlsx([{ name: 'Rechnung', formats: ['integer', 'currency_eur'], rows }], {}, rounded);
      return roundedHint(rounded);
    };
    // A3 is calculated as 1.5 + 3 = 4.5 and is reported like a typed number. The 2 in A4 is whole,
    // and 90.5 stands in a `currency_eur` column, so neither appears.
    expect(hintFor(['Stunden', 'Betrag'], [1.5, 90], [f('A2+3'), 90.5], [2, 120])).toContain(
      'wegen integer: „Rechnung“ A2 (1.5), „Rechnung“ A3 (4.5). ',
    );
    expect(hintFor(['Umsatz'], [1234.5], [3], [f('0.1+0.2+0.7')])).toBe('');
  });

  test('the price of a word keeps its decimals, and calculated amounts have two', () => {
    const { formats } = written({
      formats: ['currency_eur', 'number'],
      header: false,
      rows: [
        [0.085, 0.125],
        [f('A1'), f('VLOOKUP(0.085,A1:B1,2,FALSE)')],
        [f('A1*1.19'), 1 / 3],
        [0.12, 797.745],
      ],
    });
    // Two entries per row. The plain reference and the lookup return 0.085 and 0.125 unchanged and
    // take over the formats 165 and 166 of those cells. The product and 1/3 get the ordinary
    // formats 164 and 4, as do the typed 0.12 and 797.745.
    expect(formats.map(({ numFmtId }) => Number(numFmtId))).toEqual([165, 166, 165, 166, 164, 4, 164, 4]);
  });

  test.each([
    ['B1+14', true],
    ['IF(B1="","",EDATE(B1,1)-1)', true],
    ['MIN(B1:B2)', true],
    ['MAX(E:E)', true],
    ['TODAY()', true],
    ['D1', true],
    ['B1+2*C1', true],
    ['TODAY()-B1', false],
    ['TODAY()-B2', false],
    ['(TODAY()-B1)/365', false],
    ['C1+C1', false],
    ['A1+B1', false],
  ])('the result of %s is shown as a day: %s', (formula, isDay) => {
    // B1 is a date, C1 a number, D1 a date by calculation and E1 a text, while B2 is empty. The
    // third row puts a date into each column, so `MAX(E:E)` finds one in E3. `A1+B1` refers to its
    // own cell and is not shown as a day.
    const { formats } = written({
      header: false,
      rows: [[f(formula), '2026-12-30', 14, f('B1+C1'), 'Fällig'], [], Array(5).fill('2027-01-13')],
      formats: ['number'],
    });
    // Column A asks for `number`, so 4 appears unless the result is a day, which takes precedence.
    expect(formats[0]?.numFmtId).toBe(isDay ? '14' : '4');
  });

  test('a long chain of nested formulas does not overflow the stack', () => {
    // Each of the 200 formulas refers to the row below, down to the date in A201. With 60 calls in
    // each, evaluation by plain recursion would go about 12,000 calls deep. The 60 stays under the
    // parser's limit of 64 levels.
    const rows = Array.from({ length: 200 }, (_, row) => [
      f(`${'IF(1,'.repeat(60)}A${row + 2}+1${',1)'.repeat(60)}`),
    ]);
    expect(() => written({ header: false, rows: [...rows, ['2026-12-30']] })).not.toThrow();
  });

  test('a long number is shown with all its digits', () => {
    const { formats, widths } = written({ header: false, rows: [[4006381333931, 12345678901]] });
    // Excel's general format shows at most 11 digits before it switches to exponents. The number
    // with 13 digits therefore needs format 1, while the one with 11 can keep format 0.
    expect(formats.map(({ numFmtId }) => numFmtId)).toEqual(['1', '0']);
    expect(widths).toEqual([16, 14]);
  });

  // The smallest automatic width is 8 and the largest 60. For a text with line breaks the longest
  // line counts: `zwölf Zeiche` has 12 characters and leads to 15.
  test.each([
    [null, null, 8],
    ['x'.repeat(500), null, 60],
    ['zwölf Zeiche\r\nkurz', null, 15],
    ['2026-01-01', null, 12],
    [1 / 3, null, 14],
    [-999999.999, 'currency_eur', 18],
    [f('1234567'), 'integer', 11],
    [12.3456, 'percent', 12],
    [1e308, 'percent', 60],
    [f('ABS(1)'), null, 8],
    [f('ABS(1)'), 'currency_eur', 17],
  ])('automatic width %#', (cell, format, width) => {
    // The fixed 30.5 must come through unchanged. The third column has no cells, yet its null in
    // `widths` still yields an entry with the smallest width.
    const sheet = { header: false, rows: [[cell, 1]], formats: [format], widths: [null, 30.5, null] };
    expect(written(sheet).widths).toEqual([width, 30.5, 8]);
  });

  test('a given width is kept unless a number or a date would not fit', () => {
    const rows = [
      ['Beschreibung', 'Betrag', 'Summe', 'Fällig', 'Nr.'],
      ['x'.repeat(50), 123456.78, f('B2*2'), '2026-12-31', 7],
    ];
    const formats = [null, 'currency_eur', 'currency_eur'];
    // The text column keeps 5 although its text has 50 characters. The amount needs 15 instead of
    // 10 and the date 12 instead of 6, because Excel shows number signs when such a value does not
    // fit. The other two are wide enough.
    expect(written({ rows, formats, widths: [5, 10, 20, 6, 4] }).widths).toEqual([5, 15, 20, 12, 4]);
  });
});

/**
 * The case puts 27 numbers before the bad cell, so it is the 28th, and its column name has two
 * letters.
 */
const UNKNOWN_CELL =
  'Blatt „S“, Zelle AB1: unbekannter Zellwert — erlaubt sind Zahl, Text, true/false, null oder { "formula": "SUM(B2:B9)" }.';
/**
 * The index in the message counts from 0. In the first case 255 is accepted as the upper bound and
 * 0.5 is refused; in the second, `'30'` fails because it is a text.
 */
const BAD_WIDTH = 'Blatt „S“: widths[1] muss zwischen 1 und 255 (Zeichen) liegen oder null sein.';
const unknownFormat = (shown: string) =>
  `Blatt „S“: formats[0] „${shown}“ unbekannt — erlaubt: number, integer, percent, currency_eur, date oder null.`;

/**
 * Several inputs fill a limit exactly and go over it by one. 2000 rows of 100 nulls are 200,000
 * cells, and 64 formulas of 8192 characters are 512 KB; both pass until the second sheet adds one
 * more. The infinite number is given as JSON text, because `JSON.stringify` would turn it into
 * null.
 */
const REFUSALS: [message: string, input: unknown][] = [
  ['sheets ist kein gültiges JSON.', '[{'],
  ['sheets fehlt — mindestens ein Blatt mit rows angeben.', '[]'],
  ['sheets fehlt — mindestens ein Blatt mit rows angeben.', { rows: [[1]] }],
  ['Zu viele Blätter (21, höchstens 20).', filled(21, null)],
  ['Blatt 2 ist kein Objekt mit rows.', [{ name: 1 }, []]],
  ['Blatt 2: name muss Text sein.', named('a', 1)],
  [`Blattname „${'x'.repeat(32)}“ ist zu lang (32 Zeichen, höchstens 31).`, named('x'.repeat(32))],
  ['Blattname „a/b“ enthält ein Zeichen, das Excel nicht erlaubt ([ ] : * ? / \\).', named('a/b')],
  ["Blattname „a'“ darf nicht mit ' beginnen oder enden.", named("a' ")],
  ['Blattname „HISTORY“ ist in Excel reserviert.', named('HISTORY')],
  ['Blattname „_x005B_“ darf kein „_xHHHH_“ enthalten — Excel liest es als Zeichencode.', named('_x00\t5B_')],
  ['Blattname „kosten“ kommt doppelt vor (Groß-/Kleinschreibung zählt nicht).', named('Kosten', 'kosten')],
  ['Blatt „Tabelle1“: rows fehlt (Liste von Zeilen, jede Zeile eine Liste von Zellen).', [{}]],
  [
    'Blatt „S“: zu viele Zeilen (10.001, höchstens 10.000) — auf mehrere Blätter oder Dateien aufteilen.',
    oneSheet({ rows: filled(10_001, null) }),
  ],
  ['Blatt „S“, Zeile 2: keine Liste von Zellen.', oneSheet({ rows: [null, 0] })],
  ['Blatt „S“, Zeile 1: zu viele Spalten (101, höchstens 100).', oneSheet({ rows: [filled(101, 1)] })],
  [
    'Zu viele Zellen (mehr als 200.000) — auf mehrere Dateien aufteilen.',
    [{ rows: filled(2000, filled(100, null)) }, { rows: [[1]] }],
  ],
  [
    'Zu viel Formeltext (mehr als 512 KB insgesamt) — auf mehrere Dateien aufteilen oder Formeln kürzer fassen.',
    [{ rows: [filled(64, f('1'.repeat(8192)))] }, { rows: [[f('1')]] }],
  ],
  ['Blatt „Tabelle1“, Zelle A1: Zahl ist ungültig (-Infinity).', '[{"rows":[[-1e999]]}]'],
  [
    'Blatt „S“, Zelle B1: Text zu lang (32.768 Zeichen, höchstens 32.767 — Grenze von Excel).',
    oneSheet({ rows: [[`${'x'.repeat(32_767)}\u0000`, 'x'.repeat(32_768)]] }),
  ],
  [UNKNOWN_CELL, oneSheet({ rows: [[...filled(27, 1), { formula: 1 }]] })],
  ['Blatt „S“: header muss true oder false sein.', oneSheet({ header: null })],
  ['Blatt „S“: widths muss eine Liste je Spalte sein.', oneSheet({ widths: 30, formats: 1 })],
  ['Blatt „S“: formats hat mehr als 100 Spalten.', oneSheet({ formats: filled(101, null) })],
  [BAD_WIDTH, oneSheet({ widths: [255, 0.5] })],
  [BAD_WIDTH, oneSheet({ widths: [1, '30'] })],
  [unknownFormat('constructor'), oneSheet({ formats: ['constructor'] })],
  [unknownFormat('{"a":["date"]}'), oneSheet({ formats: [{ a: ['date'] }] })],
  [
    unknownFormat(`${'['.repeat(40)}…`),
    `[{"name":"S","rows":[],"formats":[${'['.repeat(50_000)}${']'.repeat(50_000)}]}]`,
  ],
  ['Die Tabelle ist leer — rows enthält keine Zelle mit Inhalt.', oneSheet({ rows: [[null, '', '\u0000']] })],
];

// The messages also fix the order of the checks. The 21 null sheets are refused for their count
// before their content, and bad `widths` are reported before bad `formats`. Names are cleaned
// first: `_x00\t5B_` is refused only because removing the tab completes the code. `constructor`
// must be unknown although plain objects inherit a property of that name.
test.each(REFUSALS)('refusal %#: %s', (message, input) => {
  expect(refusalOf(input)).toBe(message);
});

test('a file above the size cap is refused', () => {
  // The actual size may vary by a digit as the package changes, so only its form is checked.
  expect(refusalOf(named('a'), { maxBytes: 1024 })).toMatch(
    /^Die Excel-Datei wäre zu groß \(\d KB, max\. 1 KB\) — auf mehrere Dateien aufteilen\.$/,
  );
});
