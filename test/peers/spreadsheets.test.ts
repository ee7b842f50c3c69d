import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { checkPackage } from '../../server/src/services/office/ooxml/testing.ts';
import { zipFiles } from '../../server/src/services/office/ooxml/zip.ts';
import { FUNCTIONS, XLFN } from '../../server/src/services/office/xlsx/formula/functions.ts';
import { spreadsheetToXlsx } from '../../server/src/services/office/xlsx/index.ts';
import { hasPrograms } from '../programs.ts';
import { hasOfficeJudges, officeJudges } from './libreoffice.ts';
import {
  COST_PLAN,
  FUNCTION_CALLS,
  randomFormulaRows,
  roundedAmounts,
  sumsByCategory,
} from './spreadsheet-samples.ts';

const judges = officeJudges();

function save(name: string, sheets: unknown): Promise<string> {
  const file = spreadsheetToXlsx(sheets);
  checkPackage(file);
  return judges.save(name, file);
}

/** LibreOffice trusts cached values, and calculates only the formulas that have none. */
function saveWithoutCachedValues(name: string, sheets: unknown): Promise<string> {
  const entries = [...checkPackage(spreadsheetToXlsx(sheets))].map(([name, markup]) => ({
    name,
    data: Buffer.from(markup.replace(/(?<=<\/f>)<v>[^<]*<\/v>/g, '')),
  }));
  return judges.save(name, zipFiles(entries));
}

const TEXTS = ['=1+1', '+49 40 123', '01067', '_x0041_', '_x0041_x0042_', '@a', ' <&> 😀'];
const NAMES = FUNCTION_CALLS.map((call) => call.split('(')[0]);

const CALCULATED = {
  'random formulas': { name: 'random', sheets: [{ rows: randomFormulaRows(600) }], least: 300 },
  'rounded amounts of another sheet': { name: 'rounded', sheets: roundedAmounts(500), least: 2000 },
  'sums by category': { name: 'categories', sheets: sumsByCategory(), least: 50 },
};

// LibreOffice takes several seconds to start, so the first test that needs one of these lists converts all of its files.

/** The cells of the first sheets as LibreOffice shows them. No cell may hold a tab, a line break or a quote. */
const shownRows = once(async () => {
  const rows = FUNCTION_CALLS.map((formula, index) => [index + 1, NAMES[index], { formula }]);
  const files = [
    await saveWithoutCachedValues('functions.xlsx', [{ rows, widths: [8, 20, 30] }]),
    await save('texts.xlsx', [{ rows: [TEXTS] }]),
  ];
  const [functions = [], texts = []] = (
    await judges.convert('csv:Text - txt - csv (StarCalc):9,34,76', files)
  ).map((csv) =>
    readFileSync(csv, 'utf8')
      .split('\n')
      .slice(0, -1)
      .map((line) => line.split('\t')),
  );
  return { functions, texts };
});

/** The workbooks of `CALCULATED`, in their order, with the values that LibreOffice calculated. */
const calculated = once(async () => {
  const files = Object.values(CALCULATED).map(({ name, sheets }) =>
    saveWithoutCachedValues(`${name}.xlsx`, sheets),
  );
  return judges.convert('xlsx', await Promise.all(files));
});

/** Returns a function that makes the value at its first call, and again after a failure. */
function once<T>(make: () => Promise<T>): () => Promise<T> {
  let made: Promise<T> | undefined;
  return () => {
    made ??= make().catch((error) => {
      made = undefined;
      throw error;
    });
    return made;
  };
}

/** The stored results of the first sheet's formulas, by cell address. An error value gives NaN. */
async function storedResults(path: string): Promise<Map<string, number>> {
  const sheet = await judges.run('unzip', ['-p', path, 'xl/worksheets/sheet1.xml']);
  const cells = sheet.matchAll(/<c r="(\w+)"[^>]*><f[^>]*>[^<]*<\/f><v>([^<]*)/g);
  return new Map([...cells].map(([, cell, value]) => [cell!, Number(value)]));
}

describe.runIf(hasOfficeJudges() && hasPrograms('unzip'))('Excel files in other programs', () => {
  test('LibreOffice shows the cost plan with every amount in full', async () => {
    const [pdf] = await judges.convert('pdf', [await save('plan.xlsx', COST_PLAN)]);
    const pages = (await judges.pdfPages(pdf!)).map((page) => page.replace(/\s+/g, ' '));
    expect(pages).toHaveLength(3);
    expect(pages.join('')).not.toMatch(/#|Err:/);
    expect(pages[0]).toContain(
      'Personal 168,705.00 € 83.55% Sachkosten 33,226.30 € 16.45% Gesamt 201,931.30 € 100.00%',
    );
    expect(pages[2]).toContain('Gutschrift Strom 11/11/2027 -1,250.00 € 19% -1,487.50 €');
  });

  test('openpyxl finds types, formats, cached values, the frozen row and the filter', async () => {
    const script = `
import json, openpyxl, sys
book = openpyxl.load_workbook(sys.argv[1])
sheet = book['Personal']
print(json.dumps({
  'names': book.sheetnames,
  'row': [[c.data_type, str(c.value), c.number_format] for c in sheet[3]],
  'bold': [sheet['A1'].font.b, sheet['A2'].font.b],
  'pane': sheet.freeze_panes,
  'filter': sheet.auto_filter.ref,
  'width': sheet.column_dimensions['A'].width,
  'sum': openpyxl.load_workbook(sys.argv[1], data_only=True)['Personal']['D5'].value,
}))`;
    expect(await judges.python(script, await save('read.xlsx', COST_PLAN))).toEqual({
      names: ['Übersicht', 'Personal', 'Sachkosten 2027'],
      row: [
        ['s', 'Entwicklung', 'General'],
        ['n', '6250.5', '#,##0.00\\ "€"'],
        ['n', '10', '#,##0'],
        ['f', '=B3*C3', '#,##0.00\\ "€"'],
        ['d', '2027-03-01 00:00:00', 'mm-dd-yy'],
      ],
      bold: [true, false],
      pane: 'A2',
      filter: 'A1:E4',
      width: 26,
      sum: 168_705,
    });
  });

  test('LibreOffice calculates every allowed function', async () => {
    expect(NAMES).toEqual([...FUNCTIONS.keys(), ...XLFN.keys()]);
    const { functions: shown } = await shownRows();
    expect(shown).toHaveLength(115);
    // LibreOffice 7.4 does not know XLOOKUP.
    const failed = shown.filter(([, name, value]) => name !== 'XLOOKUP' && /^$|#|Err:/.test(value!));
    expect(failed.map((row) => row.slice(1))).toEqual([['NA', '#N/A']]);
  });

  test.each(Object.entries(CALCULATED))(
    'the cached values of %s equal those that LibreOffice calculates',
    async (title, { sheets, least }) => {
      const theirs = await storedResults((await calculated())[Object.keys(CALCULATED).indexOf(title)]!);
      const ours = await storedResults(await save('cached.xlsx', sheets));
      expect(ours.size).toBeGreaterThanOrEqual(least);
      const different = [...ours]
        .map(([cell, value]) => ({ cell, value, expected: theirs.get(cell) ?? Number.NaN }))
        .filter(({ value, expected }) => !(Math.abs(value - expected) <= 1e-12 * Math.abs(expected)));
      expect(different).toEqual([]);
    },
  );

  test('LibreOffice reads texts that look like formulas, numbers or character codes unchanged', async () => {
    expect((await shownRows()).texts).toEqual([TEXTS]);
  });
});
