/** The layout of a table's columns. All widths are estimates, because the writer has no font to measure. */

import { textWidth } from '../ooxml/measure.ts';

export interface TableLayout {
  /** The width of each column in twips. */
  widths: number[];
  /** The size of the text in half-points. It is smaller than usual in tables with many columns. */
  size: number;
  /** The space to the left and right of each text, in twips. */
  margin: number;
}

export const TABLE_SIZE = 22;
const SIZE_MIN = 12;
const MARGIN = 108;
const MARGIN_MIN = 10;
const TWIPS_PER_HALF_POINT = 10;

const BOLD = 1.06;

/** Places where a line can end. An amount stays with its unit, as in "950,00 €". */
const BREAKS = /(?<!\d)\s+|\s+(?!\S{1,4}(?:\s|$))|(?<=[-–/])/;

/**
 * Gives each column at least its longest word, and shares out the rest by the longest text of each column. If the words
 * of many columns do not fit, the text gets smaller. `rows` has the texts of the cells, with the bold header first.
 */
export function layoutTable(rows: readonly (readonly string[])[], width: number): TableLayout {
  const columns = Array.from({ length: rows[0]?.length ?? 0 }, (_, column) => {
    const measures = rows.map((cells, row) => measure(cells[column] ?? '', row === 0 ? BOLD : 1));
    return {
      word: Math.max(...measures.map(({ word }) => word)),
      // A text of many lines needs no more than a whole one.
      text: Math.min(
        Math.max(...measures.map(({ text }) => text)),
        width / (TABLE_SIZE * TWIPS_PER_HALF_POINT),
      ),
    };
  });
  const marginFor = (size: number) =>
    MARGIN_MIN + ((MARGIN - MARGIN_MIN) * (size - SIZE_MIN)) / (TABLE_SIZE - SIZE_MIN);
  const inTwips = (measured: number, size: number) =>
    measured * size * TWIPS_PER_HALF_POINT + 2 * marginFor(size);
  // A single long word is broken, and does not make the whole table small.
  const isFitting = (size: number) =>
    sum(columns.map(({ word }) => Math.min(inTwips(word, size), width / 5))) <= width;
  let size = TABLE_SIZE;
  while (size > SIZE_MIN && !isFitting(size)) size--;

  const least = fit(
    columns.map(({ word }) => inTwips(word, size)),
    width,
  );
  const wanted = columns.map(({ text }) => inTwips(text, size));
  const missing = wanted.map((text, column) => Math.max(0, text - (least[column] ?? 0)));
  const rest = width - sum(least);
  const forTexts = Math.min(rest, sum(missing));
  const widths = least.map((word, column) => {
    const forText = forTexts > 0 ? (forTexts * (missing[column] ?? 0)) / sum(missing) : 0;
    return Math.floor(word + forText + ((rest - forTexts) * (wanted[column] ?? 0)) / sum(wanted));
  });
  return { widths, size, margin: Math.round(marginFor(size)) };
}

/** Returns the lengths of the longest word and the longest line, in relation to the height of the text. */
function measure(text: string, factor: number): { word: number; text: number } {
  const lines = text.split('\n');
  const longest = (parts: readonly string[]) =>
    parts.reduce((max, part) => Math.max(max, textWidth(part) * factor), 0);
  return { word: longest(lines.flatMap((line) => line.split(BREAKS))), text: longest(lines) };
}

/** Cuts the largest widths to the same size, so that all fit into the total. */
function fit(widths: readonly number[], total: number): number[] {
  let left = total;
  for (const [index, width] of widths.toSorted((a, b) => a - b).entries()) {
    const max = left / (widths.length - index);
    if (width > max) return widths.map((other) => Math.min(other, max));
    left -= width;
  }
  return [...widths];
}

const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0);
