/*
 * Loads a CSV file as text and shows it as a sortable table. `CsvPreview` deals with loading and
 * errors, and `CsvTable` then parses the text, sorts the rows and passes the cells to `DataTable`
 * by row and column index. Parsing, sorting and measuring are memoized separately, so a click on a
 * header sorts again without parsing again.
 */
import { thousands } from '@norv/shared/format';
import { useMemo, useState } from 'react';
import { ArrowDownIcon, ArrowUpIcon } from '../../ui/icons.ts';
import { CSV_PREVIEW_MAX_ROWS, type CsvSort, nextSort, parseCsv, sortRows, tableSizeText } from './csv.ts';
import { DataCell, DataTable, measureColumns, PreviewFooter } from './data-table.tsx';
import { useFileText } from './file-text.ts';
import { PreviewLoadError, PreviewNotice, PreviewSkeleton } from './states.tsx';

/** Number of rows that determine the number of columns. */
const COUNTED_ROWS = 200;

export interface CsvPreviewProps {
  url: string;
  /** The file's name. The extension ".tsv" means tabs as separators. */
  title: string;
}

/** A CSV file as a table. A click on a column header sorts it. */
export function CsvPreview({ url, title }: CsvPreviewProps) {
  const { text, isCut, error, reload } = useFileText(url);
  if (error) return <PreviewLoadError message={error} retry={reload} />;
  // Only null means loading. An empty text goes on to `CsvTable`, which shows its notice for an
  // empty table.
  if (text === null) return <PreviewSkeleton />;
  return <CsvTable text={text} isCut={isCut} title={title} />;
}

function CsvTable({ text, isCut, title }: { text: string; isCut: boolean; title: string }) {
  // Null stands for the order of the file.
  const [sort, setSort] = useState<CsvSort | null>(null);
  const { header, body } = useMemo(() => {
    // `first` is undefined when the text has no rows.
    const [first, ...others] = parseCsv(text, title);
    return { header: first, body: others };
  }, [text, title]);
  // `sortRows` builds a new array, so `body` keeps the file's order for the third click.
  const rows = useMemo(() => (sort ? sortRows(body, sort) : body), [body, sort]);
  // Rows may be longer than the header: with 3 headings and a row of 5 cells among those counted,
  // there are 5 columns, the last two without a heading.
  const columns = Math.max(header?.length ?? 0, ...rows.slice(0, COUNTED_ROWS).map(({ length }) => length));
  // Measures `body` rather than `rows`, so a new order alone doesn't shift the widths. A longest
  // cell of 10 characters gives (10 + 1) * 0.5 + 1.5 = 7 rem.
  const widths = useMemo(
    () => measureColumns(header ? [header, ...body] : [], columns),
    [header, body, columns],
  );
  // Must come after the hooks, which React needs in the same order on every render.
  if (!header) return <PreviewNotice text="Leere Tabelle." />;

  return (
    <div className="flex h-full min-h-0 flex-col">
      <DataTable
        label={title}
        widths={widths}
        rowCount={rows.length}
        head={
          <tr>
            {widths.map((_, column) => {
              const direction = sort?.column === column && (sort.descending ? 'descending' : 'ascending');
              return (
                <th
                  // biome-ignore lint/suspicious/noArrayIndexKey: a column is its place
                  key={column}
                  scope="col"
                  aria-sort={direction || 'none'}
                  className="border-b border-line-strong p-0 text-left font-medium"
                >
                  <button
                    type="button"
                    title={header[column]?.slice(0, 1000)}
                    onClick={() => setSort(nextSort(sort, column))}
                    className="flex h-9 w-full items-center gap-1 px-3 hover:bg-quiet focus-visible:-outline-offset-2"
                  >
                    <span className="truncate">{header[column]?.slice(0, 1000)}</span>
                    {direction === 'ascending' && <ArrowUpIcon aria-hidden className="size-3 flex-none" />}
                    {direction === 'descending' && <ArrowDownIcon aria-hidden className="size-3 flex-none" />}
                  </button>
                </th>
              );
            })}
          </tr>
        }
        renderCell={(row, column) => <DataCell key={column} text={rows[row]?.[column] ?? ''} />}
      />
      <PreviewFooter>
        {isCut || rows.length >= CSV_PREVIEW_MAX_ROWS
          ? `Erste ${thousands(rows.length)} Zeilen — die ganze Datei per Download.`
          : tableSizeText(rows.length, columns)}
      </PreviewFooter>
    </div>
  );
}
