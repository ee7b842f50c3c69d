/*
 * Writes small workbooks through the whole export and checks two outcomes: the values stored
 * beside the formulas, and the refusal of sheets whose numbers or days were written as text. The
 * first group goes through `cachedValues`, which reads the values back from the markup of the
 * first sheet, so every expected value is a string, and `undefined` means that the formula was
 * written without one. The second group uses `refusalOf` or checks that nothing is thrown. Where
 * formulas stand in the rows matters, because a range that includes its own formula is a cycle.
 */
import { expect, test } from 'vitest';
import { checkPackage } from '../ooxml/testing.ts';
import { spreadsheetToXlsx } from './index.ts';
import { refusalOf } from './testing.ts';

const f = (formula: string) => ({ formula });

/** The cached values of all formula cells of the first sheet, as written in the file. */
function cachedValues(rows: unknown[][], today?: string): (string | undefined)[] {
  // The second sheet refers back to the first: with 5 in Eigen!A1, Fremd!A2 is 5 - 1 = 4. Its own
  // formulas do not appear in the returned list.
  const sheets = [
    { name: 'Eigen', rows },
    { name: 'Fremd', rows: [[1], [f('Eigen!A1-A1')]] },
  ];
  const file = spreadsheetToXlsx(sheets, { today });
  const sheet = checkPackage(file).get('xl/worksheets/sheet1.xml') ?? '';
  // The group for `<v>` is optional, so that a formula without a value still takes its place in
  // the list as `undefined`. An empty text is different: it has a `<v>` and yields ''.
  return [...sheet.matchAll(/<\/f>(?:<v>([^<]*)<\/v>)?/g)].map(([, value]) => value);
}

/**
 * As row 1 this gives three numbers: 5, the date in E1, which counts as serial number 2, and -3.
 * So SUM(A1:Z1,10) is 4 + 10 = 14. D1 is empty and counts as 0 in arithmetic.
 */
const DATA = [5, 'Text', true, null, '1900-01-02', -3];

test.each<[string, string | undefined]>([
  ['1+2*3-8/4/2', '6'],
  ['-(A1-F1)+-+-A1', '-3'],
  ['D1+Z99+E1+eigen!A1', '7'],
  ['SUM(A1:Z1,10)', '14'],
  ['COUNT(1:1)+COUNT(B1)', '3'],
  ['AVERAGE(A:A,1)', '3'],
  ['AVERAGE((D1),2)', '2'],
  ['MIN(1:1)*MAX(1:1)', '-15'],
  ['MIN(B1:D1)+MAX(B1:D1)+COUNT(B1:D1)', '0'],
  ['0.1+0.2', '0.3'],
  ['-D1', '0'],
  ['1234567890123456', '1234567890123460'],
  ['1e21*10', '1e+22'],
  ['1/(1e308*10)', '0'],
  ['Fremd!A1+SUM(fremd!A:A)', '6'],
  ['Fremd!A2*2', '8'],
  ['ROUND(2.675,2)+ROUND(1.005,2)', '3.69'],
  ['ROUND(-2.5,0)-ROUND(0.5,0)', '-4'],
  ['ROUND(1234.5,-2)+ROUND(7,20)+ROUND(1e300,2)*0', '1207'],
  ['ROUND(17116*0.19,2)', '3252.04'],
  // Whole boards for 12.1 m², and 3.3, which is stored as a little more.
  ['ROUNDUP(12.1/5.8,0)*89', '267'],
  ['ROUNDUP(-1.21,1)+ROUNDDOWN(1.29,1)+ROUNDUP(1.1*3,1)', '3.2'],
  ['IF(A1<=0,"ja","nein")', 'nein'],
  ['IF(D1="",IF(B1="text",1,1/0),2)', '1'],
  ['IF(A1>100,1)', '0'],
  // The remainder of a paid bill, whose binary fractions leave 0.000000000000004.
  ['IF(30.3-10.1-20.2<=0,"ja","nein")', 'ja'],
  ['IF(0.1+0.2=0.3,"ja","nein")', 'ja'],
  ['COUNTA(A1:Z9)&""', undefined],
  ['COUNTA(A1:Z1)+COUNTA("x")', '6'],
  ['COUNTBLANK(A1:H1)', '3'],
  ['COUNTIF(A1:F1,">0")+COUNTIF(A1:F1,"te?t")+COUNTIF(A1:F1,"T*")', '4'],
  ['COUNTIF(A1:H1,"<>Text")', '7'],
  ['COUNTIF(A1:F1,TRUE)+COUNTIF(A1:F1,5)', '2'],
  ['COUNTIF(A1:F1,">2026-01-01")', undefined],
  ['ROUND(350.14*19%,2)', '66.53'],
  // 46053 is 31 January 2026, and 46081 the last day of that February.
  ['EDATE(46053,1)-46081', '0'],
  ['EDATE(46081,-1)', '46050'],
  ['EOMONTH(46050,0)', '46053'],
  ['EDATE(G1,42)', undefined],
])('%s is cached as %s', (formula, value) => {
  // The formula stands in B2, outside row 1 and column A, so `1:1` and `A:A` do not include it.
  // `A1:Z9` does, and therefore has no value.
  expect(cachedValues([DATA, [null, f(formula)]])).toEqual([value]);
});

test.each([
  ['SUMIF(A:A,"Miete",C:C)', '1250.5'],
  ['SUMIF(A2:A5,A2,C2)+SUMIF(C:C,"<0")', '950.5'],
  ['SUMIFS(C2:C5,A2:A5,"Miete",B2:B5,">1")', '500'],
  ['AVERAGEIF(A:A,"M*",C:C)-MAXIFS(C:C,A:A,"Miete")', '-125.25'],
  ['SUMIF(A:A,"Spende",C:C)', '0'],
  ['SUMPRODUCT(B2:B5,C2:C5)', '1471.5'],
  ['SUMPRODUCT(B:B,C:C)-IFERROR(SUM(C:C),0)', '514'],
  ['SUMPRODUCT(B2:B5,C2:C4)', undefined],
  ['ROUND(VLOOKUP("strom",A2:C5,3,FALSE)*1.19,2)', '-357'],
  ['VLOOKUP("Miete",A:C,3)', undefined],
  ['VLOOKUP("Spende",A:C,3,0)', undefined],
  ['IFERROR(1/0,7)', undefined],
  ['SUMIF(A2:A6,"",D2)', undefined],
  ['AVERAGEIF(A:A,"Spende",C:C)', undefined],
  ['SUMIF(B:B,">2026-01-01",C:C)', undefined],
])('%s is cached as %s', (formula, value) => {
  const entries = [
    ['Miete', 1, 750.5],
    ['Strom', 1, -300],
    ['Miete', 2, 500],
    [null, 3, 7],
  ];
  // The formula stands in D6, below and to the right of the entries, so that whole columns from A
  // to C can be read without a cycle.
  expect(cachedValues([['Posten', 'Monat', 'Betrag'], ...entries, [null, null, null, f(formula)]])).toEqual([
    value,
  ]);
});

test('customer numbers and postcodes are found as text and as numbers', () => {
  const conditions = ['A1', '"01067"', 'A3', '"<>10023"', '">10000"'];
  const formulas = conditions.map((condition) => [null, null, f(`SUMIF(A1:A5,${condition},B1:B5)`)]);
  // The amounts are powers of two, so each sum shows which rows matched: 5 is 1 + 4, the text and
  // the number 10023, and 26 is 2 + 8 + 16. For ">10000" only the real number counts, which gives
  // 4.
  const rows = [['10023', 1], ['01067', 2], [10023, 4], ['Bar', 8], [null, 16], ...formulas];
  expect(cachedValues(rows)).toEqual(['5', '2', '5', '26', '4']);
});

test('hours are calculated from times that were written as text', () => {
  const rows = [
    ['08:00', '16:30', f('(B1-A1)*24')],
    ['9:15', '10:00', f('(B2-A2)*24')],
    ['Frei', '08:60', f('(B3-A3)*24')],
    ['22:00', '24:00', f('(B4-A4)*24')],
    [null, '38:30', f('B5*24')],
    [null, null, f('SUM(C1:C2)')],
  ];
  // "08:60" is no time and stays text, so the third row has no value. "24:00" counts as a whole
  // day, which makes the fourth one 2 hours.
  expect(cachedValues(rows)).toEqual(['8.5', '0.75', undefined, '2', '38.5', '9.25']);
});

test('a list of open bills says which ones are overdue on the day on which it is written', () => {
  const rows = [
    ['Fällig', 'Betrag', 'Bezahlt'],
    ...[
      ['2027-01-10', 100, null],
      ['2027-01-11', 200, 'ja'],
      ['2027-01-13', 400, null],
    ].map((bill, at) => [...bill, f(`IF(AND(A${at + 2}<TODAY(),C${at + 2}=""),"überfällig","")`)]),
    [f('TODAY()-A2'), f('SUMIF(A2:A4,"<"&TODAY(),B2:B4)'), f('IF(OR(A2=TODAY(),A4=TODAY()),1,0)')],
  ];
  // The second bill is paid and the third is due on the day itself, so both get an empty text,
  // which is still a value. The sum of 300 includes the paid bill, because it only looks at the
  // dates.
  expect(cachedValues(rows, '2027-01-13')).toEqual(['überfällig', '', '', '3', '300', '1']);
});

test('a due date that was written as text is refused where it would never be overdue', () => {
  // The header "1. Januar" also looks like a day, but the header row is skipped, so the refusal
  // must name A2 even for `A:A`.
  const sheet = (due: string, formula: string) => [
    { rows: [['1. Januar', 'Offen'], [due, 100], [f(formula)]] },
  ];
  const today = { today: '2027-01-13' };
  const formulas = [
    'IF(A2<TODAY(),1,0)',
    'IF(TODAY()>=A2,1,0)',
    'SUMIF(A:A,"<"&TODAY(),B:B)',
    'COUNTIF(A2,TODAY())',
  ];
  for (const formula of formulas) {
    expect(refusalOf(sheet('10.01.27', formula), today)).toContain('Zelle A2: „10.01.27“ ist Text');
    for (const due of ['10.01.2027', 'offen', '1. Mahnung']) {
      expect(() => spreadsheetToXlsx(sheet(due, formula), today)).not.toThrow();
    }
  }
  for (const due of ['10.1.', '10. Januar 2027', '10. Jan.']) {
    expect(refusalOf(sheet(due, 'A2<TODAY()'), today)).toContain(due);
  }
  // An item of a tender is no day.
  expect(() => spreadsheetToXlsx(sheet('01.02.03', 'SUMIF(A:A,"01.02.03",B:B)'), today)).not.toThrow();
});

test('formulas beyond simple arithmetic and aggregates get no value', () => {
  const formulas = [
    ...['1/0', '1/(1/D1)', '2^2', 'A1&0.5', '-B1', 'A1:F1', '{1}', '#N/A', 'ABS(1)'],
    ...['Fremd!A1:A2', 'ROUND(B1,2)', 'ROUND(1,B1)', 'SUM(A1,)', 'SUM(1,"2")', 'AVERAGE(B1:D1)', 'COUNT(A2)'],
    ...['1e308*10', '1.7976931348623157e308'],
  ];
  // The formulas fill row 2 from A2, so `COUNT(A2)` meets the cell with `1/0` and gets no value
  // either. The last number is finite, but rounding it to 15 digits gives Infinity.
  expect(cachedValues([DATA, formulas.map(f)])).toEqual(formulas.map(() => undefined));
});

test('a formula gets the unrounded value of a later one, and cyclic formulas get none', () => {
  // A1 is calculated before B1 is written and uses its full precision. With the rounded
  // 0.333333333333333 it would be 0.999999999999999 instead of 1.
  expect(cachedValues([[f('B1*3'), f('1/3'), f('D1'), f('C1'), f('SUM(E:E)')]])).toEqual([
    '1',
    '0.333333333333333',
    undefined,
    undefined,
    undefined,
  ]);
});

test('a chain of 5,000 references to later cells gets no value, and one to earlier cells gets all values', () => {
  // With offset 2 each formula refers to the cell below it, so the first one nests until the limit
  // of 500 evaluations. With offset 1, below a leading 0, each refers to the cell above, whose
  // result is already stored.
  const chain = (offset: number) => Array.from({ length: 5000 }, (_, row) => [f(`SUM(A${row + offset},1)`)]);
  expect(cachedValues(chain(2))[0]).toBeUndefined();
  expect(cachedValues([[0], ...chain(1)]).at(-1)).toBe('5000');
});

test('large ranges are calculated until the budget of the workbook is spent', () => {
  const numbers = Array.from({ length: 1900 }, () => Array(100).fill(7));
  const values = cachedValues([...numbers, [...Array(30).fill(f('MIN(1:1900)')), f('1')]]);
  // Each MIN costs 1,900 × 100 cells and one evaluation step, 190,001 in all. 26 of them take
  // 4,940,026 of the 5,000,000 steps, and the 27th exceeds the budget. After that even the formula
  // `1` gets no value.
  expect(values).toEqual([...Array(26).fill('7'), ...Array(5).fill(undefined)]);
});

test('an amount that was written as text is refused where a formula cannot calculate with it', () => {
  // The "31" in the header would count as a number written as text anywhere else, but the header
  // row is left out. The formula stands in column C, so `B:B` does not include it.
  const sheetWith = (formula: string, ...texts: string[]) => [
    {
      name: 'Kasse',
      rows: [['Posten', '31'], ...texts.map((text) => ['x', text]), ['Summe', null, f(formula)]],
    },
  ];
  const sheet = (...texts: string[]) => sheetWith('SUM(B:B)', ...texts);
  const hours = ['7:30', '12:15 h', '7,5 h', '8 Std.'];
  const amounts = ['1.250,50 €', '€ 89,90', '1.250,- €', '50 Euro', '49 USD', '1.200,00 CHF'];
  const quantities = ['2 Stück', '1.200 Fl.', '1,5 kg'];
  for (const text of [...amounts, ...quantities, '89,90', '120', '-12.5', '19 %', ...hours]) {
    expect(refusalOf(sheet('bar', text))).toContain(`Blatt „Kasse“, Zelle B3: „${text}“ ist Text`);
  }
  const sums = ['SUMIF(A:A,"x",B:B)', 'SUMIF(B:B,">0")', 'SUMIFS(B:B,A:A,"x")', 'SUMPRODUCT(B:B)'];
  // Neither IFERROR nor a rounding function may hide the text, and `12*B2` finds it as an operand,
  // not as part of a range.
  for (const formula of [...sums, 'IFERROR(SUM(B:B),0)', 'ROUNDUP(SUM(B:B)*1.19,0)', 'ROUND(12*B2,2)']) {
    expect(refusalOf(sheetWith(formula, '89,90'))).toContain('„89,90“ ist Text');
  }
  // Here column B is only compared with the condition and not added up, so its text does no harm.
  expect(() => spreadsheetToXlsx(sheetWith('SUMIF(B:B,"120",C:C)', '120'))).not.toThrow();
  // Postcodes and telephone numbers begin with 0, and 2026 reads as a year, so a sum may skip them
  // like any other text.
  expect(() =>
    spreadsheetToXlsx(sheet('01067', '2026', '0351 1234', 'offen', '12. Mai', '04109 Leipzig', '2026 neu')),
  ).not.toThrow();
});
