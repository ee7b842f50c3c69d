/*
 * Runs the spreadsheet tool end to end: a call goes through the task's tool interface into a real
 * child process, and the result is read back from the run's `outputs` folder. The tests check both
 * the German text that the agent gets and the files that are left on disk.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { taskBench } from '#services/tasks/tools/testing.ts';
import { largestWorkbook } from '../../../../../test/peers/spreadsheet-samples.ts';
import { Office } from '../index.ts';
import { checkPackage } from '../ooxml/testing.ts';

/**
 * Provides the spreadsheet tool of a running task. It uses real child processes, with time limits that also suit a
 * busy machine.
 */
async function spreadsheetTool() {
  const { engine, begin } = await taskBench();
  const office = new Office();
  // The spy forwards to a separate `Office`, since calling the spied method on `engine.office`
  // would only reach the mock again. The limits come after the spread, so they override those of
  // the caller.
  vi.spyOn(engine.office, 'runOffice').mockImplementation((job, options) =>
    office.runOffice(job, { ...options, startMs: 60_000, timeoutMs: 60_000 }),
  );
  const { run, runDir } = await begin();
  const outputs = join(runDir, 'outputs');
  return {
    outputs,
    create: (sheets: unknown) => run.call('create_spreadsheet', { name: 'Plan', sheets }),
    // A refused call may leave no `outputs` folder at all, and `readdirSync` would throw on a
    // missing one.
    files: () => (existsSync(outputs) ? readdirSync(outputs) : []),
  };
}

test.each([
  ['=SUMME(A1;A2)', '„SUMME“ ist ein deutscher Funktionsname'],
  ['=A1;B1', 'Semikolon als Trenner'],
  ["='C:\\x'!A1", 'externe Bezüge'],
  ['=WEBSERVICE("…")', 'Funktion WEBSERVICE ist in Formeln nicht erlaubt.'],
  ["=cmd|' /c calc'!A1", 'unbekannter Name „cmd“'],
  [`="${'x'.repeat(256)}"`, 'Text in einer Formel ist zu lang'],
])(
  'the agent reads where and why a formula is refused, and no file appears (%#)',
  async (formula, reason) => {
    const { create, files } = await spreadsheetTool();
    // Messages quote at most 81 characters. The last case has 259, so its excerpt is `="`, 79
    // times x and an ellipsis.
    const excerpt = formula.length > 81 ? `${formula.slice(0, 81)}…` : formula;
    expect(await create([{ name: 'Kosten', rows: [[1, { formula }]] }])).toContain(
      `Fehler: Blatt „Kosten“, Zelle B1: Formel „${excerpt}“ abgelehnt — ${reason}`,
    );
    expect(files()).toEqual([]);
  },
);

test('the child has enough memory for the largest workbook, and one more cell is refused', {
  timeout: 180_000,
}, async () => {
  const { create, files, outputs } = await spreadsheetTool();
  expect(await create([...largestWorkbook(), { rows: [[1]] }])).toBe(
    'Fehler: Zu viele Zellen (mehr als 200.000) — auf mehrere Dateien aufteilen.',
  );
  expect(files()).toEqual([]);
  // This must follow the check for no files, because both calls share one folder.
  expect(await create(largestWorkbook())).toMatch(/^Gespeichert als outputs\/Plan\.xlsx/);
  const sheet = checkPackage(readFileSync(join(outputs, 'Plan.xlsx'))).get('xl/worksheets/sheet1.xml');
  expect(sheet?.match(/<c /g)?.length).toBe(200_000);
});
