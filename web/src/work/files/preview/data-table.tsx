import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useRef } from 'react';
import { cx } from '../../../ui/cx.ts';

/** Rows of one line each, in rem. */
const ROW_HEIGHT = 2;

const MIN_WIDTH = 5;
const MAX_WIDTH = 40;
/** Rows that decide how wide the columns are. */
const MEASURED_ROWS = 200;

/** A tooltip or cell never needs more of a text that may be megabytes long. */
const MAX_CELL_LENGTH = 1000;

export interface DataTableProps {
  /** The accessible name. */
  label: string;
  /** By column, in characters; from `measureColumns`. */
  widths: readonly number[];
  /** Header rows, which stay in view. */
  head: ReactNode;
  rowCount: number;
  /** The cells of a row. */
  renderRow: (index: number) => ReactNode;
  /** Shows row numbers in a column that stays in view. */
  firstRowNumber?: number;
}

/** A table of any length. Only the rows near the viewport are drawn, each one line high. */
export function DataTable(props: DataTableProps) {
  const { label, widths, head, rowCount, renderRow, firstRowNumber } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: rowCount,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT * Number.parseFloat(getComputedStyle(document.documentElement).fontSize),
    overscan: 15,
  });
  const drawn = rows.getVirtualItems();
  const above = drawn[0]?.start ?? 0;
  const below = rows.getTotalSize() - (drawn.at(-1)?.end ?? 0);
  const hasNumbers = firstRowNumber !== undefined;
  const totalWidth = widths.reduce((sum, width) => sum + width, 0);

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
        // Fixed, so that columns keep their width while other rows are drawn.
        style={{ width: `calc(${totalWidth}ch + ${widths.length * 1.5 + (hasNumbers ? 4 : 0)}rem)` }}
        className="table-fixed border-separate border-spacing-0 text-ui tabular-nums"
      >
        <colgroup>
          {hasNumbers && <col style={{ width: '4rem' }} />}
          {widths.map((width, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a column is its place
            <col key={index} style={{ width: `calc(${width}ch + 1.5rem)` }} />
          ))}
        </colgroup>
        <thead className="sticky top-0 z-1 bg-side">{head}</thead>
        <tbody>
          {above > 0 && <tr aria-hidden style={{ height: above }} />}
          {drawn.map(({ index }) => (
            <tr key={index} aria-rowindex={index + 1} className="h-8 hover:bg-quiet">
              {hasNumbers && (
                <th
                  scope="row"
                  className="sticky left-0 border-r border-b border-line bg-side px-2 text-right font-normal text-label text-text-3"
                >
                  {index + firstRowNumber}
                </th>
              )}
              {renderRow(index)}
            </tr>
          ))}
          {below > 0 && <tr aria-hidden style={{ height: below }} />}
        </tbody>
      </table>
    </section>
  );
}

export interface DataCellProps {
  text: string;
  /** In place of the text. */
  hint?: string | undefined;
  alignRight?: boolean;
  className?: string | undefined;
}

export function DataCell({ text, hint, alignRight, className }: DataCellProps) {
  const shown = text.slice(0, MAX_CELL_LENGTH);
  return (
    <td
      title={hint?.slice(0, MAX_CELL_LENGTH) ?? shown}
      className={cx('truncate border-b border-line px-3', alignRight && 'text-right', className)}
    >
      {shown}
    </td>
  );
}

/** Column widths in characters that fit the first rows; there are `count` columns. */
export function measureColumns(rows: readonly (readonly string[])[], count: number): number[] {
  const widths = new Array<number>(count).fill(MIN_WIDTH);
  for (const row of rows.slice(0, MEASURED_ROWS)) {
    row.forEach((cell, column) => {
      if (column < count)
        widths[column] = Math.min(MAX_WIDTH, Math.max(widths[column] ?? 0, cell.length + 1));
    });
  }
  return widths;
}

/** Under a table: its size, and what is missing in it. */
export function PreviewFooter({ children }: { children: ReactNode }) {
  return (
    <footer className="flex-none border-t border-line px-4 py-2 text-label text-text-3">{children}</footer>
  );
}
