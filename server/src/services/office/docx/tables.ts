import type { AlignType, Table, TableRow } from 'mdast';
import { inlineXml } from './inline.ts';
import { shading, TABLE_BORDERS } from './styles.ts';
import type { Writer } from './writer.ts';

const TEXT_WIDTH_TWIPS = 9070;

/** Word reports a file as damaged if one of its tables has more columns than this. */
const COLUMNS_MAX = 63;

/** The borders are repeated on the table for viewers that do not support table styles. */
const TABLE_PROPERTIES =
  '<w:tblPr><w:tblStyle w:val="TableGrid"/><w:tblW w:w="5000" w:type="pct"/>' +
  `${TABLE_BORDERS}<w:tblLook w:val="04A0" w:firstRow="1"/></w:tblPr>`;

const HEADER_SHADING = shading('F2F2F2');

interface Column {
  index: number;
  align?: AlignType;
}

/** Appends a table. Columns beyond Word's limit continue in further tables below it. */
export function writeTable(writer: Writer, table: Table): void {
  const count = table.children.reduce((max, row) => Math.max(max, row.children.length), 1);
  const columns = Array.from({ length: count }, (_, index) => ({ index, align: table.align?.[index] }));
  for (let first = 0; first < count; first += COLUMNS_MAX) {
    writeColumns(writer, table.children, columns.slice(first, first + COLUMNS_MAX));
  }
}

function writeColumns(writer: Writer, rows: readonly TableRow[], columns: readonly Column[]): void {
  const width = Math.floor(TEXT_WIDTH_TWIPS / columns.length);
  const grid = `<w:gridCol w:w="${width}"/>`.repeat(columns.length);
  writer.body.push(`<w:tbl>${TABLE_PROPERTIES}<w:tblGrid>${grid}</w:tblGrid>`);
  for (const [rowIndex, row] of rows.entries()) {
    const isHeader = rowIndex === 0;
    const cellStart = `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/>${isHeader ? HEADER_SHADING : ''}</w:tcPr>`;
    writer.body.push(isHeader ? '<w:tr><w:trPr><w:tblHeader/></w:trPr>' : '<w:tr>');
    for (const { index, align } of columns) {
      writer.body.push(cellStart);
      writer.addParagraph(
        `<w:spacing w:after="0"/>${align === 'center' || align === 'right' ? `<w:jc w:val="${align}"/>` : ''}`,
        inlineXml(writer, row.children[index]?.children ?? [], { bold: isHeader }),
      );
      writer.body.push('</w:tc>');
    }
    writer.body.push('</w:tr>');
  }
  // Word merges tables that have no paragraph between them.
  writer.body.push('</w:tbl><w:p/>');
}
