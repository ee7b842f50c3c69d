/**
 * Reads the colours with which people mark cells, such as the days off in a holiday planner. Agents get them as text,
 * because the cells themselves may be empty.
 */
import { cellAddress } from '@norv/shared/format';
import { attr, elements, first } from './xml.ts';

/** The numbers from this one on stand for colours that the system chooses. */
const AUTOMATIC = 64;
const BASIC = ['#000000', '#FFFFFF', '#FF0000', '#00FF00', '#0000FF', '#FFFF00', '#FF00FF', '#00FFFF'];
/** The beginning of the fixed palette, to whose colours files of old programs refer by number. */
const PALETTE = [...BASIC, ...BASIC];

/** The most ranges that are named for a colour. A long list with a coloured background in every other row has more. */
const RANGES_MAX = 300;

/** The colours of a workbook's design, from the part `xl/theme/theme1.xml`. */
export function themeColors(theme: string): string[] {
  const scheme = first(theme, 'clrScheme')?.body ?? '';
  return Array.from(scheme.matchAll(/="([\da-f]{6})"/gi), ([, color = '']) => color);
}

/** The colour of each background in the part `xl/styles.xml`. */
export function fillColors(styles: string, theme: readonly string[]): (string | undefined)[] {
  return Array.from(elements(first(styles, 'fills')?.body ?? '', 'fill'), ({ body }) => {
    const isSolid = attr(first(body, 'patternFill')?.tag ?? '', 'patternType') === 'solid';
    const color = isSolid ? colorOf(first(body, 'fgColor')?.tag, theme) : undefined;
    return color && color !== '#FFFFFF' ? `Füllfarbe ${color}` : undefined;
  });
}

/** The colour that a font's properties give its text. Black is none, nor is white, which stands on dark headings. */
export function fontColor(font: string, theme: readonly string[]): string | undefined {
  const color = colorOf(first(font, 'color')?.tag, theme);
  return color && !['#000000', '#FFFFFF'].includes(color) ? `Schriftfarbe ${color}` : undefined;
}

function colorOf(tag = '', theme: readonly string[]): string | undefined {
  const indexed = Number(attr(tag, 'indexed') ?? AUTOMATIC);
  if (indexed < AUTOMATIC) return PALETTE[indexed] ?? `Nr. ${indexed}`;
  const place = Number(attr(tag, 'theme') ?? Number.NaN);
  // The first four colours of a design are numbered in pairs, the light one first, and stored the other way round.
  const color = attr(tag, 'rgb')?.slice(-6) ?? theme[place < 4 ? place ^ 1 : place];
  if (!color || !/^[\da-f]{6}$/i.test(color)) return undefined;
  const tint = Math.min(1, Math.max(-1, Number(attr(tag, 'tint')) || 0));
  const shaded = color.replace(/../g, (hex) => {
    const value = Number.parseInt(hex, 16);
    const shade = Math.round(tint < 0 ? value * (1 + tint) : value + (255 - value) * tint);
    return shade.toString(16).padStart(2, '0');
  });
  return `#${shaded.toUpperCase()}`;
}

interface Block {
  row: number;
  column: number;
  lastRow: number;
  lastColumn: number;
}

/** The cells of each colour. Add them row by row, and each row from the left. */
export class ColoredCells {
  readonly #blocks = new Map<string, Block[]>();

  add(color: string, row: number, column: number): void {
    const blocks = this.#blocks.get(color) ?? [];
    this.#blocks.set(color, blocks);
    const last = blocks.at(-1);
    if (last?.row === row && last.lastColumn === column - 1) last.lastColumn = column;
    else blocks.push({ row, column, lastRow: row, lastColumn: column });
  }

  /** Returns a line for each colour, such as "Füllfarbe #92D050: C2:D3, F5". */
  lines(): string[] {
    return Array.from(this.#blocks, ([color, blocks]) => {
      const lowest = new Map<string, Block>();
      const joined = blocks.filter((block) => {
        const columns = `${block.column}:${block.lastColumn}`;
        const above = lowest.get(columns);
        if (above?.lastRow === block.row - 1) {
          above.lastRow = block.row;
          return false;
        }
        lowest.set(columns, block);
        return true;
      });
      const more = joined.length > RANGES_MAX ? ` und ${joined.length - RANGES_MAX} weitere Bereiche` : '';
      return `${color}: ${joined.slice(0, RANGES_MAX).map(rangeText).join(', ')}${more}`;
    });
  }
}

function rangeText({ row, column, lastRow, lastColumn }: Block): string {
  const [start, end] = [cellAddress(column, row), cellAddress(lastColumn, lastRow)];
  return start === end ? start : `${start}:${end}`;
}
