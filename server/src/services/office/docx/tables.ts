import type { AlignType, Nodes, Table, TableRow } from 'mdast';
import { layoutTable, TABLE_SIZE } from './columns.ts';
import { inlineXml } from './inline.ts';
import { shading, TABLE_BORDERS } from './styles.ts';
import type { Writer } from './writer.ts';

const TEXT_WIDTH_TWIPS = 9070;

/** Word reports a file as damaged if one of its tables has more columns than this. */
const COLUMNS_MAX = 63;

/** The borders are repeated on the table for viewers that do not support table styles. */
const tableProperties = (margin: number): string =>
  '<w:tblPr><w:tblStyle w:val="TableGrid"/><w:tblW w:w="5000" w:type="pct"/>' +
  `${TABLE_BORDERS}<w:tblCellMar><w:left w:w="${margin}" w:type="dxa"/><w:right w:w="${margin}" w:type="dxa"/>` +
  '</w:tblCellMar><w:tblLook w:val="04A0" w:firstRow="1"/></w:tblPr>';

const HEADER_SHADING = shading('F2F2F2');

interface Column {
  index: number;
  align?: AlignType;
}

/** Appends a table. Columns beyond Word's limit continue in further tables below it. */
export function writeTable(writer: Writer, table: Table): void {
  const columns = (table.align ?? []).map((align, index) => ({ index, align }));
  for (let first = 0; first < columns.length; first += COLUMNS_MAX) {
    writeColumns(writer, table.children, columns.slice(first, first + COLUMNS_MAX));
  }
}

function writeColumns(writer: Writer, rows: readonly TableRow[], columns: readonly Column[]): void {
  const texts = rows.map((row) => columns.map(({ index }) => textOf(row.children[index])));
  const { widths, size, margin } = layoutTable(texts, TEXT_WIDTH_TWIPS);
  const format = size === TABLE_SIZE ? {} : { size };
  const grid = widths.map((width) => `<w:gridCol w:w="${width}"/>`).join('');
  writer.body.push(`<w:tbl>${tableProperties(margin)}<w:tblGrid>${grid}</w:tblGrid>`);
  for (const [rowIndex, row] of rows.entries()) {
    const isHeader = rowIndex === 0;
    writer.body.push(isHeader ? '<w:tr><w:trPr><w:tblHeader/></w:trPr>' : '<w:tr>');
    for (const [position, { index, align }] of columns.entries()) {
      writer.body.push(
        `<w:tc><w:tcPr><w:tcW w:w="${widths[position]}" w:type="dxa"/>${isHeader ? HEADER_SHADING : ''}</w:tcPr>`,
      );
      writer.addParagraph(
        `<w:spacing w:after="0"/>${align === 'center' || align === 'right' ? `<w:jc w:val="${align}"/>` : ''}`,
        inlineXml(writer, row.children[index]?.children ?? [], { ...format, bold: isHeader }),
      );
      writer.body.push('</w:tc>');
    }
    writer.body.push('</w:tr>');
  }
  // Word merges tables that have no paragraph between them.
  writer.body.push('</w:tbl><w:p/>');
}

/** Returns about the text that a node shows. */
function textOf(node: Nodes | undefined): string {
  if (!node) return '';
  if (node.type === 'break') return '\n';
  if ('children' in node) return node.children.map(textOf).join('');
  if ('value' in node) return node.value;
  return 'alt' in node ? `[Bild: ${node.alt}]` : '[1]';
}
