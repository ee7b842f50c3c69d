import { useVirtualizer } from '@tanstack/react-virtual';
import { memo, type ReactNode, useRef } from 'react';
import { cx } from '../../ui/cx.ts';
import { rootFontSize } from '../../ui/theme/root-font-size.ts';

// All sizes are in rem, so that the table grows with the reader's text.
const ROW_HEIGHT = 2;
const CHARACTER_WIDTH = 0.5;
const CELL_PADDING = 1.5;
const NUMBERS_WIDTH = 4;

const MIN_LENGTH = 5;
const MAX_LENGTH = 40;
/** Number of rows that determine the column widths. */
const MEASURED_ROWS = 200;

/** Maximum number of characters per cell and tooltip. The text may be megabytes long. */
const MAX_CELL_LENGTH = 1000;

export interface DataTableProps {
  /** The accessible name. */
  label: string;
  /** The width of each column, from `measureColumns`. */
  widths: readonly number[];
  /** Header rows, which stay in view. */
  head: ReactNode;
  rowCount: number;
  /** A `DataCell` with the column as its key. */
  renderCell: (row: number, column: number) => ReactNode;
  /** Shows row numbers in a column that stays in view. */
  firstRowNumber?: number;
}

/** A table of any size. Only cells near the viewport are rendered, each one line high. */
export function DataTable(props: DataTableProps) {
  const { label, widths, head, rowCount, renderCell, firstRowNumber } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const getScrollElement = () => scroller.current;
  const rem = rootFontSize();
  const rows = useVirtualizer({
    count: rowCount,
    getScrollElement,
    estimateSize: () => ROW_HEIGHT * rem,
    overscan: 10,
  });
  const columns = useVirtualizer({
    horizontal: true,
    count: widths.length,
    getScrollElement,
    estimateSize: (index) => (widths[index] ?? 0) * rem,
    overscan: 3,
  });
  const drawnRows = rows.getVirtualItems();
  const drawnColumns = columns.getVirtualItems();
  const above = drawnRows[0]?.start ?? 0;
  const below = rows.getTotalSize() - (drawnRows.at(-1)?.end ?? 0);
  const hasNumbers = firstRowNumber !== undefined;
  const width = widths.reduce((sum, one) => sum + one, hasNumbers ? NUMBERS_WIDTH : 0);

  return (
    <section
      ref={scroller}
      aria-label={label}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls only what can have the focus
      tabIndex={0}
      className="min-h-0 flex-1 overflow-auto overscroll-contain outline-none focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus"
    >
      <table
        aria-rowcount={rowCount}
        aria-colcount={widths.length}
        style={{ width: `${width}rem` }}
        className="table-fixed border-separate border-spacing-0 text-ui tabular-nums"
      >
        <colgroup>
          {hasNumbers && <col style={{ width: `${NUMBERS_WIDTH}rem` }} />}
          {widths.map((one, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a column is its place
            <col key={index} style={{ width: `${one}rem` }} />
          ))}
        </colgroup>
        <thead className="sticky top-0 z-1 bg-side">{head}</thead>
        <tbody>
          {above > 0 && <tr aria-hidden style={{ height: above }} />}
          {drawnRows.map(({ index }) => (
            <Row
              key={index}
              index={index}
              number={hasNumbers ? index + firstRowNumber : undefined}
              first={drawnColumns[0]?.index ?? 0}
              last={drawnColumns.at(-1)?.index ?? -1}
              columnCount={widths.length}
              renderCell={renderCell}
            />
          ))}
          {below > 0 && <tr aria-hidden style={{ height: below }} />}
        </tbody>
      </table>
    </section>
  );
}

interface RowProps extends Pick<DataTableProps, 'renderCell'> {
  index: number;
  number: number | undefined;
  /** The first and last rendered column. An empty cell on either side spans the others. */
  first: number;
  last: number;
  columnCount: number;
}

const Row = memo(function Row({ index, number, first, last, columnCount, renderCell }: RowProps) {
  const right = columnCount - 1 - last;
  return (
    <tr aria-rowindex={index + 1} className="h-8 hover:bg-quiet">
      {number !== undefined && (
        <th
          scope="row"
          className="sticky left-0 border-r border-b border-line bg-side px-2 text-right font-normal text-label text-text-3"
        >
          {number}
        </th>
      )}
      {first > 0 && <td aria-hidden colSpan={first} className="border-b border-line" />}
      {Array.from({ length: last - first + 1 }, (_, offset) => renderCell(index, first + offset))}
      {right > 0 && <td aria-hidden colSpan={right} className="border-b border-line" />}
    </tr>
  );
});

export interface DataCellProps {
  text: string;
  /** Tooltip to show instead of the cell's text. */
  hint?: string | undefined;
  /** Formats parts of the text. */
  format?: (text: string) => ReactNode;
  alignRight?: boolean;
  className?: string | undefined;
}

export function DataCell({ text, hint, format, alignRight, className }: DataCellProps) {
  const shown = text.slice(0, MAX_CELL_LENGTH);
  return (
    <td
      title={hint?.slice(0, MAX_CELL_LENGTH) ?? shown}
      className={cx('truncate border-b border-line px-3', alignRight && 'text-right', className)}
    >
      {format ? format(shown) : shown}
    </td>
  );
}

/** Computes the widths of `count` columns in rem, so that the content of the first rows fits. */
export function measureColumns(rows: readonly (readonly string[])[], count: number): number[] {
  const lengths = new Array<number>(count).fill(MIN_LENGTH);
  for (const row of rows.slice(0, MEASURED_ROWS)) {
    row.forEach((cell, column) => {
      if (column < count) lengths[column] = Math.max(lengths[column] ?? 0, cell.length + 1);
    });
  }
  return lengths.map((length) => Math.min(MAX_LENGTH, length) * CHARACTER_WIDTH + CELL_PADDING);
}

/** The line below a table, with its size and a hint about omitted content. */
export function PreviewFooter({ children }: { children: ReactNode }) {
  return (
    <footer className="flex-none border-t border-line px-4 py-2 text-label text-text-3">{children}</footer>
  );
}
