import { esc } from '../ooxml/text.ts';
import type { ColumnFormat } from './limits.ts';

/** The namespace of all SpreadsheetML parts. */
export const NS_MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

/** The workbook's own number formats, numbered from `OWN_FORMAT` on. Lower ids are built into the file format. */
const OWN_FORMATS = ['#,##0.00\\ "€"', '#,##0.00##\\ "€"', '#,##0.00##'];
const OWN_FORMAT = 164;

/**
 * The ids of the number formats. A `percent` column gets `finePercent`, with two decimals, if its values need them.
 * Prices such as 0,085 € for a word get `fineEur` or `fineNumber`, with up to four decimals.
 * `digits` shows long numbers whole, such as those of articles: without a format, Excel shows them as 4,00638E+12.
 */
export const FORMAT_ID = {
  general: 0,
  digits: 1,
  integer: 3,
  number: 4,
  percent: 9,
  finePercent: 10,
  date: 14,
  currency_eur: OWN_FORMAT,
  fineEur: OWN_FORMAT + 1,
  fineNumber: OWN_FORMAT + 2,
} as const satisfies Record<ColumnFormat, number> & Record<string, number>;

const FONT = '<sz val="11"/><name val="Calibri"/><family val="2"/>';

/** Collects the cell formats of one workbook, numbered by first use. Number 0 is the plain format. */
export class Styles {
  private readonly indexByKey = new Map([[0, 0]]);
  private readonly formats = [formatXml(false, FORMAT_ID.general, false, false)];

  /**
   * The number of a format, for a cell's attribute `s`. A quote prefix tells Excel never to calculate the text. With
   * `wraps`, a long text takes several lines, and the cell's text begins at the top of its row.
   */
  indexOf(isBold: boolean, formatId: number, hasQuotePrefix: boolean, wraps: boolean): number {
    const key = formatId * 8 + (wraps ? 4 : 0) + (isBold ? 2 : 0) + (hasQuotePrefix ? 1 : 0);
    let index = this.indexByKey.get(key);
    if (index === undefined) {
      index = this.formats.push(formatXml(isBold, formatId, hasQuotePrefix, wraps)) - 1;
      this.indexByKey.set(key, index);
    }
    return index;
  }

  /** The markup of `xl/styles.xml`. Call it after all sheets are written. */
  markup(): string {
    return [
      `<styleSheet xmlns="${NS_MAIN}">`,
      `<numFmts count="${OWN_FORMATS.length}">`,
      ...OWN_FORMATS.map((code, i) => `<numFmt numFmtId="${OWN_FORMAT + i}" formatCode="${esc(code)}"/>`),
      '</numFmts>',
      `<fonts count="2"><font>${FONT}</font><font><b/>${FONT}</font></fonts>`,
      '<fills count="2"><fill><patternFill patternType="none"/></fill>',
      '<fill><patternFill patternType="gray125"/></fill></fills>',
      '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>',
      '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
      `<cellXfs count="${this.formats.length}">${this.formats.join('')}</cellXfs>`,
      '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles>',
      '</styleSheet>',
    ].join('');
  }
}

function formatXml(isBold: boolean, formatId: number, hasQuotePrefix: boolean, wraps: boolean): string {
  return [
    `<xf numFmtId="${formatId}" fontId="${isBold ? 1 : 0}" fillId="0" borderId="0" xfId="0"`,
    formatId === FORMAT_ID.general ? '' : ' applyNumberFormat="1"',
    isBold ? ' applyFont="1"' : '',
    hasQuotePrefix ? ' quotePrefix="1"' : '',
    wraps ? ' applyAlignment="1"><alignment vertical="top" wrapText="1"/></xf>' : '/>',
  ].join('');
}
