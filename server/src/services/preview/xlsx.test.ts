/*
 * Checks how workbook XML becomes rows of display text. The first half calls the format helpers
 * directly: `customFormat` turns a format code into a description, which `formatNumber` or
 * `excelTime` then applies to a value. The later tests send small workbooks, built in memory by
 * `book`, through `renderXlsx` and compare rows, formulas and the flags for cut content. The tests
 * share constants and that builder but no changing state of their own, so their order does not
 * matter.
 */
import { expect, test } from 'vitest';
import { pack, relationships } from './testing.ts';
import { renderXlsx } from './xlsx.ts';
import { customFormat, excelTime, formatNumber, plainNumber } from './xlsx-formats.ts';
import { filledFormula } from './xlsx-formulas.ts';

const EUR = { kind: 'eur', decimals: 2 } as const;
/**
 * `grouped` is spelled out here because the plain branch of `customFormat` returns it, while the
 * euro branch leaves it out and relies on the default of `formatNumber`.
 */
const PLAIN = { kind: 'plain', decimals: 2, grouped: true } as const;

interface BookOptions {
  strings?: string;
  styles?: string;
  /** The attributes of each sheet besides its name. */
  states?: string[];
}

/** Creates a workbook with one sheet for each text, which is the XML of the sheet's rows. */
function book(sheets: string[], { strings = '', styles = '', states = [] }: BookOptions = {}): Buffer {
  // Sheet names and part names count from 0, but relationship ids from 1: the first sheet is `S0`
  // in `xl/0.xml` with the id `r1`.
  const list = sheets.map(
    (_, index) => `<x:sheet name="S${index}" ${states[index] ?? ''} r:id="r${index + 1}"/>`,
  );
  return pack({
    'xl/workbook.xml': `<x:workbook><x:sheets>${list.join('')}</x:sheets></x:workbook>`,
    'xl/_rels/workbook.xml.rels': relationships(sheets.map((_, index) => ['worksheet', `${index}.xml`])),
    'xl/sharedStrings.xml': strings,
    'xl/styles.xml': styles,
    ...Object.fromEntries(sheets.map((rows, index) => [`xl/${index}.xml`, `<sheetData>${rows}</sheetData>`])),
  });
}

test.each([
  ['dd\\.mm\\.yyyy', { date: true, time: false, seconds: false }],
  ['[$-407]mmmm', { date: true, time: false, seconds: false }],
  ['[h]:mm', { date: false, time: true, seconds: false, elapsed: 'h' }],
  ['[$-F400]h:mm:ss\\ AM/PM', { date: false, time: true, seconds: true }],
])('%j is a time format', (code, time) => {
  // `toEqual` ignores keys that are undefined. `customFormat` returns `elapsed: undefined` for
  // clock times and dates, so `toStrictEqual` would fail here.
  expect(customFormat(code)).toEqual({ time });
});

// Letters in literals and brackets must not count as date codes, such as the "d" in `[Red]"days"
// 0`. The 60,000 open brackets go in a single match that runs to the end of the text; if an
// unclosed bracket did not match, the search would start anew at each one and take quadratic time.
test.each([
  ['#,##0.00\\ "€"', EUR],
  ['_-* #,##0.00\\ [$€-407]_-;\\-* #,##0.00\\ [$€-407]_-', EUR],
  // Gaps that are as wide as "€" or "DM".
  ['_-* #,##0.00\\ _€_-;\\-* #,##0.00\\ _€_-;_-* "-"??\\ _€_-;_-@_-', PLAIN],
  ['_-* #,##0.00\\ _D_M_-', PLAIN],
  ['0;"€"', { kind: 'plain', decimals: 0, grouped: false }],
  ['[Red]"days" 0', { kind: 'plain', decimals: 0, grouped: false }],
  ['0" kg"_);(0" kg")', { kind: 'plain', decimals: 0, grouped: false, suffix: ' kg' }],
  // A format's second part is for negative numbers, so its words are no unit of the others.
  ['0;0" fehlt"', { kind: 'plain', decimals: 0, grouped: false }],
  ['0" H";0" S"', { kind: 'plain', decimals: 0, grouped: false }],
  ['\\+0;\\-0;0', { kind: 'plain', decimals: 0, grouped: false }],
  ['0.0%', { kind: 'percent', decimals: 1 }],
  ['# ?/?', undefined],
  ['0.00E+00', undefined],
  ['#,##0,', undefined],
  ['General" €"', undefined],
  ['['.repeat(60_000), undefined],
])('%j is no time format', (code, number) => {
  expect(customFormat(code)).toEqual(number ? { number } : {});
});

// `Intl.NumberFormat` rounds -1.005 to -1,01, although `toFixed(2)` would give -1.00. Nine
// decimals are capped at four, for the minimum as well, hence 1,0000.
test.each([
  [1234.5, 'eur', 2, '1.234,50 €'],
  [-1.005, 'eur', 2, '-1,01 €'],
  [0.19, 'percent', 0, '19 %'],
  [0.1234, 'percent', 2, '12,34 %'],
  [1, 'eur', 9, '1,0000 €'],
  [1234.567, 'plain', 2, '1.234,57'],
] as const)('shows %d as %s with %d decimals', (value, kind, decimals, text) => {
  expect(formatNumber(value, { kind, decimals })).toBe(text);
});

// In `0.##` no decimal is required, yet amounts keep at least two, so 1234.5 becomes 1.234,50. In
// `0.00##` the minimum is two and the maximum four, with the same result.
test.each([
  ['#,##0.00\\ [$CHF-807]', '1.234,50 CHF'],
  ['"$"#,##0.00', '1.234,50 $'],
  ['_-[$£-809]* #,##0.00_-', '1.234,50 £'],
  ['[$-407]#,##0.00', '1.234,50'],
  ['#,##0.##\\ "€"', '1.234,50 €'],
  ['#,##0.00##\\ "€"', '1.234,50 €'],
  ['#,##0.0\\ "T€"', '1.234,5 T€'],
  ['#,##0.0\\ "Mio. €"', '1.234,5 Mio. €'],
  ['#,##0.00\\ "€/m²"', '1.234,50 €/m²'],
  ['#,##0.00\\ "€ je 1000 Wörter"', '1.234,50 € je 1000 Wörter'],
  ['#,##0.00\\ [$zł-415]', '1.234,50 zł'],
])('an amount with the format %j keeps its currency, its unit and its cents', (code, text) => {
  const { number } = customFormat(code);
  expect(number && formatNumber(1234.5, number)).toBe(text);
});

test.each([
  ['00000', '01067'],
  ['"RE-"00000', 'RE-01067'],
])('a number with the format %j keeps its zeros and the text before them', (code, text) => {
  const { number } = customFormat(code);
  expect(number && formatNumber(1067, number)).toBe(text);
});

// Ten characters are left for digits once the comma is counted. 1234567.891234 has seven before
// the comma, which leaves three decimals: 1234567,891. A minus sign takes no room.
test.each([
  ['1.125', '1,125'],
  ['-0.5', '-0,5'],
  ['1125', '1125'],
  ['0.333333333333333', '0,333333333'],
  ['1234567.891234', '1234567,891'],
  ['1.5e+22', '1,5e+22'],
  ['5.0000000000000003E-2', '0,05'],
  ['-3.3333333333333335E-3', '-0,003333333'],
  ['1.2E-7', '1,2e-7'],
])('shows %s without a format as %s', (stored, text) => {
  expect(plainNumber(stored)).toBe(text);
});

test('shows dates of both date systems, the non-existent 29 February 1900, and durations', () => {
  const date = { date: true, time: false, seconds: false };
  const moment = { date: true, time: true, seconds: false };
  // Serials below 60 are moved by one day, because day 60 is the date that never existed. So 59
  // gives 28 February, 60 a fixed text, and 61 needs no shift.
  expect([1, 59, 60, 61].map((day) => excelTime(day, date, false))).toEqual([
    '01.01.1900',
    '28.02.1900',
    '29.02.1900',
    '01.03.1900',
  ]);
  expect(excelTime(0, date, true)).toBe('01.01.1904');
  expect(excelTime(45_000.75, moment, false)).toBe('15.03.2023 18:00');
  // A serial beyond the range of `Date` comes back as the bare number.
  expect(excelTime(1e20, date, false)).toBe('100000000000000000000');
  // 1.25001 days are 108000.864 seconds, rounded to 108001 before they are split. That is 30 hours
  // and one second, or 1800 minutes and one second.
  const durations = (['h', 'm', 's'] as const).map((elapsed) =>
    [false, true].map((seconds) => excelTime(-1.25001, { ...date, elapsed, seconds }, false)),
  );
  expect(durations).toEqual([
    ['-30:00', '-30:00:01'],
    ['-1800', '-1800:01'],
    ['-108001', '-108001'],
  ]);
});

test('puts values in their places and shows each kind of cell', () => {
  // Row 1 is missing and must still appear as an empty row. Cells without an address follow the
  // one before, so the cell after B2 is C2. AX is the 50th column, which leaves 45 empty places
  // after D. Shared string 7 does not exist and gives an empty text, and the address "5", which
  // has no column letters, yields no cell.
  const rows = `
    <row r="2">
      <c r="B2" t="s"><v>0</v></c><c t="inlineStr"><is><t>in</t></is></c><c t="b"/><c r="AX2" t="b"><v>1</v></c>
    </row>
    <row><c r="A3" s="1"><v>0.5</v></c><c t="e"><v>#DIV/0!</v></c><c t="s"><v>7</v></c><c r="5"><v>9</v></c></row>`;
  const { sheets } = renderXlsx(
    book([rows], {
      strings: '<si><r><t>To</t></r><rPh><t>yomi</t></rPh><r><t>kio_x000A_</t></r></si>',
      styles: '<cellXfs><xf numFmtId="0"/><xf numFmtId="10"/></cellXfs>',
    }),
  );
  expect(sheets).toEqual([
    {
      name: 'S0',
      rows: [[], ['', 'Tokio\n', 'in', 'FALSCH', ...Array(45).fill(''), 'WAHR'], ['50,00 %', '#DIV/0!', '']],
      formulas: {},
      truncated: false,
    },
  ]);
});

test('shows formulas beside their values, or alone if no value was calculated', () => {
  // The ids `__proto__` and `constructor` are names that a plain object inherits, so a lookup in
  // one would find something that no cell declared.
  const rows = `
    <row><c r="A1"><f t="shared" si="__proto__">_xlfn._xlws.SORT(B1)</f><v>1</v></c></row>
    <row><c r="A2"><f t="shared" si="__proto__"/><v>2</v></c><c><f t="shared" si="constructor"/></c></row>
    <row><c><f>SUM(A1:A2)</f><v></v></c><c t="str"><f>""</f><v></v></c><c><f>1&lt;2</f></c></row>`;
  const sheet = renderXlsx(book([rows])).sheets[0];
  expect(sheet?.rows).toEqual([['1'], ['2', ''], ['=SUM(A1:A2)', '', '=1<2']]);
  expect(sheet?.formulas).toEqual({
    '0:0': '=SORT(B1)',
    '1:0': '=SORT(B2)',
    '2:0': '=SUM(A1:A2)',
    '2:1': '=""',
    '2:2': '=1<2',
  });
});

test('a formula that was filled to the right and down names the cells that it reads there', () => {
  // Each pair is filled one column right and two rows down, so `Z9` becomes `AA11`. Quoted texts,
  // sheet names, function names and table columns stay as they are.
  const formulas = [
    ['A1+$A1+A$1+$A$1', 'B3+$A3+B$1+$A$1'],
    ['SUMIF(A:A,$B:$B,1:2)', 'SUMIF(B:B,$B:$B,3:4)'],
    [`SUM(JAN:MAI!Z9,'A1 ''B2'' C'!C3)&"A1 ""B2"" C"`, `SUM(JAN:MAI!AA11,'A1 ''B2'' C'!D5)&"A1 ""B2"" C"`],
    ['LOG10(K1)+Preise[[#This Row],[Q1]]+1E5+Satz_A1', 'LOG10(L3)+Preise[[#This Row],[Q1]]+1E5+Satz_A1'],
  ];
  expect(formulas.map(([formula = '']) => filledFormula(formula, 1, 2))).toEqual(
    formulas.map(([, filled]) => filled),
  );
});

test('marks a sheet that is cut by rows, by columns or by the output budget', () => {
  const long = `<row><c t="inlineStr"><is><t>${'a'.repeat(700)}</t></is></c></row>`;
  // Row 1000 and column AX are the last that fit; row 1001 and column AY cut their sheets. The
  // budget of 6000 has room for the first long text but runs out in the second.
  const sheets = ['<row r="1000"/>', '<row r="1001"/>', '<row><c r="AY1"/></row>', long, long];
  const { sheets: shown } = renderXlsx(book(sheets), undefined, 6000);
  expect(shown.map(({ rows, truncated }) => [rows.length, truncated])).toEqual([
    [1000, false],
    [0, true],
    [1, true],
    [1, false],
    [1, true],
  ]);
  expect(shown[3]?.rows).toEqual([['a'.repeat(700)]]);
});

test('shows 20 visible sheets, and refuses a workbook without one', () => {
  const states = ['state="hidden"', 'state="veryHidden"'];
  // Two of the 25 sheets are hidden, which leaves 23 for 20 places. With 22 sheets exactly 20
  // remain, so hidden ones alone do not set `truncated`.
  const { sheets, truncated } = renderXlsx(book(Array(25).fill('<row/>'), { states }));
  expect(sheets.map(({ name }) => name)).toEqual(Array.from({ length: 20 }, (_, index) => `S${index + 2}`));
  expect(truncated).toBe(true);
  expect(renderXlsx(book(Array(22).fill('<row/>'), { states })).truncated).toBe(false);
  expect(() => renderXlsx(book(['<row/>', '<row/>'], { states }))).toThrow('Keine Tabellenblätter gefunden');
  expect(() => renderXlsx(pack({ 'a.txt': '' }))).toThrow('Keine Excel-Arbeitsmappe (xl/workbook.xml fehlt)');
});

test('shows whole rows of a sheet of more than 48 MiB', () => {
  // The comment pads each row to about 100 kB, so 600 rows make some 57 MiB.
  const row = `<row><c><v>123</v></c><!--${' '.repeat(100_000)}--></row>`;
  const [sheet] = renderXlsx(book([row.repeat(600)])).sheets;
  expect(sheet?.truncated).toBe(true);
  expect(sheet?.rows.length).toBeGreaterThan(100);
  // A row cut in the middle would show up here as a value other than 123.
  expect(new Set(sheet?.rows.flat())).toEqual(new Set(['123']));
  // This row never closes within its 50 MiB, so there is no whole row to show and the sheet is
  // refused.
  expect(() => renderXlsx(book([`<row>${' '.repeat(50 * 2 ** 20)}`]))).toThrow('xl/0.xml: entpackt zu groß');
});
