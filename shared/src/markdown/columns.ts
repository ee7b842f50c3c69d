import type { Table } from 'mdast';

/**
 * Gives a table a column for each cell of its longest row. The parser counts only the cells of the head, and browsers
 * show no others: of "| Mo | 8–12 | 14–18 Uhr |" below "| Tag | Zeit |", the end would be missing.
 */
export function keepExtraCells(table: Table): void {
  const align = [...(table.align ?? [])];
  for (const { children } of table.children) {
    const last = children.findLastIndex((cell) => cell.children.length > 0);
    while (align.length <= last) align.push(null);
  }
  table.align = align;
}
