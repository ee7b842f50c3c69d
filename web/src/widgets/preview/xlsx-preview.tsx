/*
 * Shows a workbook as one table at a time, with a choice of sheets when there are several. The
 * chosen index selects the sheet, and changing it mounts a new table. For each cell the table
 * looks up text, formula, strike-through and hidden state in separate parts of the sheet's record,
 * which count rows differently. The footer explains only those markings and limits that apply to
 * the sheet.
 */
import { columnLetters } from '@norv/shared/format';
import type { XlsxPreview as XlsxRecord } from '@norv/shared/records/files';
import { type ReactNode, useMemo, useState } from 'react';
import { cx } from '../../ui/cx.ts';
import { SegmentedChoice } from '../forms/segmented-choice.tsx';
import { tableSizeText } from './csv.ts';
import { DataCell, DataTable, measureColumns, PreviewFooter } from './data-table.tsx';
import { PreviewStates, type ServerPreviewProps } from './server-preview.tsx';
import { PreviewNotice } from './states.tsx';

/**
 * Decides only the alignment: "-1.234,50 €" and "12 %" match and go to the right. So does a date
 * such as "12.03.2024", while "~~12~~ 6" doesn't match because of its markers.
 */
const NUMERIC_CELL = /^-?[\d.,]+\s?[€%]?$/;

type Sheet = XlsxRecord['sheets'][number];

/** The sheets of an Excel file. */
export function XlsxPreview(props: ServerPreviewProps) {
  return (
    <PreviewStates {...props} kind="xlsx">
      {(workbook) => <Workbook {...workbook} />}
    </PreviewStates>
  );
}

function Workbook({ sheets, truncated }: Pick<XlsxRecord, 'sheets' | 'truncated'>) {
  // The index as a string, not the name, identifies a sheet. It also serves as the key of the
  // table, so no state or scroll position passes from one sheet to the next.
  const [chosen, setChosen] = useState('0');
  // Undefined when the workbook has no sheets, which then shows the same notice as a sheet without
  // rows.
  const sheet = sheets[Number(chosen)];
  return (
    <div className="flex h-full min-h-0 flex-col">
      {sheets.length > 1 && (
        <div className="flex-none overflow-x-auto border-b border-line px-3 py-2">
          <SegmentedChoice
            label="Blätter"
            size="sm"
            value={chosen}
            onChange={setChosen}
            options={sheets.map(({ name }, index) => ({ value: String(index), label: name }))}
            className="max-w-none"
          />
        </div>
      )}
      {truncated && (
        <p className="flex-none border-b border-line px-4 py-2 text-label text-text-3">
          Weitere Blätter fehlen in der Vorschau; die ganze Datei gibt es per Download.
        </p>
      )}
      {sheet && sheet.rows.length > 0 ? (
        <SheetTable key={chosen} sheet={sheet} />
      ) : (
        <PreviewNotice text="Leeres Blatt." />
      )}
    </div>
  );
}

/** Crosses out the parts of a cell that are marked as in "~~12~~ 6". */
function crossOut(text: string): ReactNode {
  // Parts at odd indexes lie between two markers: "~~12~~ 6" becomes "", "12" and " 6", and only
  // "12" is crossed out.
  const parts = text.split('~~');
  // Fewer than three parts means no complete pair of markers, so the text keeps a single "~~".
  if (parts.length < 3) return text;
  // biome-ignore lint/suspicious/noArrayIndexKey: a part never changes its place
  return parts.map((part, index) => (index % 2 === 1 ? <s key={index}>{part}</s> : part));
}

function SheetTable({ sheet }: { sheet: Sheet }) {
  const { name, rows, formulas, struck, hidden = [], dependsOnDay, truncated } = sheet;
  const widths = useMemo(() => {
    // Rows can differ in length, so the longest one sets the number of columns. Starting at 1
    // keeps one column even if each row is empty.
    const columns = rows.reduce((most, row) => Math.max(most, row.length), 1);
    return measureColumns(rows, columns);
  }, [rows]);
  const hasFormulas = Object.keys(formulas).length > 0;
  // Holds column letters and row numbers side by side, such as "B" and "2".
  const hiddenNames = new Set(hidden);
  const hiddenColumns = widths.map((_, column) => hiddenNames.has(columnLetters(column)));
  // A file may also hide columns that have no cells.
  const hasHidden = hiddenColumns.includes(true) || hidden.some((position) => /^\d/.test(position));

  function renderCell(row: number, column: number) {
    const text = rows[row]?.[column] ?? '';
    // Keys count from 0, but hidden rows count from 1: the formula of cell B2 is at "1:1", while
    // its hidden row is "2".
    const formula = formulas[`${row}:${column}`];
    return (
      <DataCell
        key={column}
        text={text}
        hint={formula}
        format={crossOut}
        alignRight={text.length < 50 && NUMERIC_CELL.test(text)}
        className={cx(
          struck?.[`${row}:${column}`]
            ? 'line-through'
            : formula && 'underline decoration-dotted underline-offset-4',
          (hiddenColumns[column] || hiddenNames.has(`${row + 1}`)) && 'text-text-3',
        )}
      />
    );
  }

  // The first row sits in the head as row 1, so the table body has one row less and its callback
  // adds 1: body row 0 is rows[1] and is numbered 2. This needs at least one row, which Workbook
  // checks before rendering.
  return (
    <>
      <DataTable
        label={name}
        widths={widths}
        firstRowNumber={2}
        rowCount={rows.length - 1}
        renderCell={(row, column) => renderCell(row + 1, column)}
        head={
          <>
            <tr className="h-7 text-label text-text-3">
              <td className="sticky left-0 border-r border-b border-line bg-side" />
              {widths.map((_, column) => (
                <th
                  // biome-ignore lint/suspicious/noArrayIndexKey: a column is its place
                  key={column}
                  scope="col"
                  className="border-b border-line font-normal"
                >
                  {columnLetters(column)}
                </th>
              ))}
            </tr>
            <tr className="h-8 font-medium">
              <th
                scope="row"
                className="sticky left-0 border-r border-b border-line bg-side px-2 text-right font-normal text-label text-text-3"
              >
                1
              </th>
              {widths.map((_, column) => renderCell(0, column))}
            </tr>
          </>
        }
      />
      <PreviewFooter>
        {tableSizeText(rows.length, widths.length)}
        {truncated && ' · gekürzt, die ganze Tabelle per Download'}
        {hasFormulas && ' · gepunktet: Zelle mit Formel'}
        {dependsOnDay && ' · „heute“ ist der Tag, an dem die Datei gespeichert wurde'}
        {hasHidden && ' · grau: in Excel ausgeblendet'}
      </PreviewFooter>
    </>
  );
}
