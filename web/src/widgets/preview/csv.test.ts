/*
 * Covers parsing, number recognition and sorting of CSV text without rendering a table. Besides
 * the expected results, it limits the processor time for huge broken input.
 */
import { expect, test } from 'vitest';
import { parseCsv, parseNumberCell, sortRows } from './csv.ts';

test('tables are read with their own separator, quotes and line ends', () => {
  const cases: [text: string, name: string, rows: string[][]][] = [
    [
      'a;b,c;d\n1;2;3',
      'a.csv',
      [
        ['a', 'b,c', 'd'],
        ['1', '2', '3'],
      ],
    ],
    ['a;b\tc', 'A.TSV', [['a;b', 'c']]],
    [
      'Kontoauszug\n"Name, Vorname, Ort";Betrag\n"Huber, Anna";1.250,50',
      'a.csv',
      [['Kontoauszug'], ['Name, Vorname, Ort', 'Betrag'], ['Huber, Anna', '1.250,50']],
    ],
    ['\uFEFFa,b\r\n"x""y","1\n2"\r\n\r\nc"d,', 'a.csv', [['a', 'b'], ['x"y', '1\n2'], [''], ['c"d', '']]],
    ['"a"b,"c', 'a.csv', [['ab', 'c']]],
    ['', 'a.csv', []],
  ];
  for (const [text, name, rows] of cases) expect(parseCsv(text, name), text).toEqual(rows);
  // The header plus 5000 rows; the other 3999 lines are not read.
  expect(parseCsv('a\n'.repeat(9000), 'a.csv')).toHaveLength(5001);
});

test('the largest file does not stop the page, even if it is one quoted or separated run', () => {
  const begun = process.cpuUsage();
  for (const text of ['"'.repeat(20_000_000), ';'.repeat(20_000_000), `"${'a""'.repeat(300_000)}`]) {
    expect(parseCsv(text, 'a.csv').length).toBeLessThan(3);
  }
  // Processor time in microseconds, hence the division by 1000. Unlike elapsed time, it leaves out
  // waiting for other processes.
  const { user } = process.cpuUsage(begun);
  expect(user / 1000).toBeLessThan(2000);
});

test('numbers in German notation are parsed, and columns sort by them', () => {
  // "1,500" has three digits after its comma, so the comma counts as a grouping mark and the
  // result is 1500.
  const cells = ['1,5', '1,500', '1.5', '1.234,50 €', '7 %', '12.500 €', '1.234', ' ', 'n/a'];
  expect(cells.map((cell) => parseNumberCell(cell))).toEqual([
    1.5,
    1500,
    1.5,
    1234.5,
    7,
    12500,
    1.234,
    undefined,
    undefined,
  ]);

  const sorted = (...column: string[]) =>
    sortRows(
      column.map((cell) => [cell]),
      { column: 0, descending: false },
    ).flat();
  expect(sorted('12.500 €', '999 €', '1.234 €')).toEqual(['999 €', '1.234 €', '12.500 €']);
  // "999,5" marks the whole column as German, so "1.234" sorts as 1234. The empty cell counts as
  // negative infinity.
  expect(sorted('1.234', '999,5', '', '12.500')).toEqual(['', '999,5', '1.234', '12.500']);
  // One cell that isn't a number makes the whole column sort as text.
  expect(sorted('1.234,50 €', '7 %', 'n/a')).toEqual(['1.234,50 €', '7 %', 'n/a']);
});
