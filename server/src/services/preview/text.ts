import { cellAddress } from '@norv/shared/format';
import type { AttachmentPreview, PptxSlide, XlsxPreview } from '@norv/shared/records/files';
import { raiseDigits } from '@norv/shared/text';
import { htmlToText } from '#services/memory/text.ts';

/** The text of a previewed file for an agent, which names the sheets and slides, and says what is missing. */
export function previewText(preview: AttachmentPreview): string {
  switch (preview.kind) {
    case 'docx':
      return (
        (preview.hasChanges ? TRACKED_CHANGES : '') +
        (preview.margins ? `(In Kopf- und Fußzeilen: ${preview.margins.split('\n').join(' · ')})\n\n` : '') +
        docxText(preview.html)
      );
    case 'xlsx':
      return [
        ...(preview.truncated
          ? [
              '(Es gibt weitere Tabellenblätter, die hier fehlen. Sag das dem Nutzer, wenn es darauf ankommt.)',
            ]
          : []),
        ...(preview.hiddenSheets
          ? [
              `(In Excel ausgeblendete Tabellenblätter, die hier fehlen: ${preview.hiddenSheets.map(oneLine).join(', ')}. Sag das dem Nutzer, wenn es darauf ankommt.)`,
            ]
          : []),
        ...preview.sheets.map(sheetText),
        // The formulas stand below all rows, because a prompt lacks the end of a long text.
        ...preview.sheets.flatMap(formulasText),
      ].join('\n\n');
    case 'pptx':
      return [
        '(Nur die Texte: Tabellen, Diagramme und Bilder der Folien fehlen hier. Sag das dem Nutzer, wenn es darauf ankommt.)',
        ...preview.slides.map(slideText),
        ...(preview.truncated ? ['(Es gibt weitere Folien, die hier fehlen.)'] : []),
      ].join('\n\n');
    case 'mail':
      return preview.text;
    case 'zip':
      return [
        'Im Archiv liegen:',
        ...preview.entries.filter(({ dir }) => !dir).map(({ path }) => `- ${path}`),
        ...(preview.truncated ? [`(insgesamt ${preview.count} Dateien)`] : []),
      ].join('\n');
  }
}

const TRACKED_CHANGES =
  '(Das Dokument hat nachverfolgte Änderungen. Hier steht es so, als wären alle angenommen: Gelöschtes fehlt, und Neues ist nicht markiert. Sag das dem Nutzer, wenn es darauf ankommt.)\n\n';

const SHEET_GOES_ON =
  ' — nur der Anfang, weitere Zeilen oder Spalten fehlen. Sag das dem Nutzer; eine CSV-Datei kannst du ganz lesen.';

const FORMULAS_KEPT =
  'oben stehen ihre Ergebnisse; in einer neuen Fassung bleiben sie Formeln. Bei mehreren Zellen steht die Formel der ersten';

const SAVED_DAY =
  '(Was hier mit TODAY oder NOW berechnet ist, gilt für den Tag, an dem die Datei gespeichert wurde. Rechne es für heute neu.)';

function sheetText({
  name,
  rows,
  exact = {},
  struck = {},
  merged = {},
  notes = [],
  colors = [],
  hidden = [],
  dependsOnDay,
  truncated,
}: XlsxPreview['sheets'][number]): string {
  const hiddenNames = new Set(hidden);
  const columns = hidden.filter((position) => /^[A-Z]/.test(position));
  return [
    // The hints stand above the rows, because a prompt lacks the end of a long text.
    `## Tabellenblatt „${name}“${truncated ? SHEET_GOES_ON : ''}`,
    ...(columns.length > 0 ? [`(In Excel ausgeblendete Spalten: ${columns.join(', ')})`] : []),
    ...(dependsOnDay ? [SAVED_DAY] : []),
    ...notes.map((note) => `(Notiz an ${oneLine(note)})`),
    ...colors.map((cells) => `(${cells})`),
    ...rows.map((cells, row) => {
      const texts = cells.map((cell, column) => {
        const number = exact[`${row}:${column}`];
        const shown = withoutBorders(oneLine(cell)) + (number ? ` (genau ${number})` : '');
        const text = struck[`${row}:${column}`] ? `~~${shown}~~` : shown;
        const range = merged[`${row}:${column}`];
        return text && range ? `${text} (verbunden: ${range})` : text;
      });
      return `${row + 1}${hiddenNames.has(`${row + 1}`) ? ' (ausgeblendet)' : ''}: ${texts.join(' | ')}`;
    }),
  ].join('\n');
}

/** Lists a sheet's formulas, so that a new version of the file can keep them. One that was filled down stands once. */
function formulasText({ name, formulas }: XlsxPreview['sheets'][number]): string[] {
  const groups: { start: string; end: string; formula: string }[] = [];
  /** For each column, the last formula in a form that is the same in all rows to which it was filled down. */
  const above = new Map<number, { row: number; pattern: string; group: (typeof groups)[number] }>();
  for (const [position, text] of Object.entries(formulas)) {
    const [row = 0, column = 0] = position.split(':').map(Number);
    const cell = cellAddress(column, row);
    const pattern = text.replace(
      /([A-Z])(\d+)\b/g,
      (_, letter, digits) => `${letter}[${Number(digits) - row}]`,
    );
    const last = above.get(column);
    const isFilled = last?.row === row - 1 && last.pattern === pattern;
    const group = isFilled ? last.group : { start: cell, end: cell, formula: oneLine(text) };
    if (!isFilled) groups.push(group);
    group.end = cell;
    above.set(column, { row, pattern, group });
  }
  if (groups.length === 0) return [];
  const lines = groups.map(
    ({ start, end, formula }) => `${start === end ? start : `${start}:${end}`}: ${formula}`,
  );
  return [[`## Formeln in „${name}“ (${FORMULAS_KEPT})`, ...lines].join('\n')];
}

function docxText(html: string): string {
  let notes = 0;
  /** The colour of the last marked text. A customer may want only the yellow ones translated. */
  let mark = '';
  // A bold digit would stand apart from its amount.
  const rows = html
    // A document may have its text in pictures, and would seem empty without them.
    .replace(/<img\b[^>]*>/g, '[Bild, hier nicht lesbar]')
    .replace(/<\/?s>/g, '~~')
    .replace(/<\/?(?:strong|em|b|i|u)>/g, '')
    .replace(/(<\/mark>)?<mark title="([^"]*)"[^>]*>/g, (_, end, color) => {
      // A marked text goes on behind a bold word in it.
      const goesOn = end && color === mark;
      mark = color;
      return goesOn ? '' : `${end ? ']' : ''}[${color}: `;
    })
    .replaceAll('</mark>', ']')
    // Each note begins with the number that stands in the text.
    .replace(/<li id="(?:foot|end)note-[^"]*">(?:<p>\s*)?/g, (start) => `${start}[${++notes}] `)
    .replace(/<sup>([^<]+)<\/sup>/g, (_, raised: string) => raiseDigits(raised))
    .replace(/<\/?t(?:head|body)>/g, '')
    .replace(/<t[dh]\b(?:(?!<t[dh]\b).)*?<\/t[dh]>/gs, cellOnOneLine);
  return htmlToText(withCoveredPlaces(rows)).replace(/ +$/gm, '');
}

/** Several lines in a cell would tear the row, and its other cells would seem to stand in the first columns. */
function cellOnOneLine(cell: string): string {
  return withoutBorders(cell).replace(
    /(<t[dh]\b[^>]*>)?(?:<\/?(?:p|h\d|[uo]l|li|blockquote|pre|br)\b[^>]*>|\n)+(<\/t[dh]>)?/g,
    (_, start = '', end = '') => start + end || ' / ',
  );
}

/** Masks the signs in a cell that would look like its border, as in "Cuvée | Barrique". */
function withoutBorders(cell: string): string {
  return cell.replaceAll('|', '\\|');
}

/** The number of columns that a cell takes, and of the rows below it that it still covers. */
interface Span {
  columns: number;
  rows: number;
}

/**
 * Marks the places that merged cells cover, so that all other cells keep their columns. Otherwise a double lesson on
 * Monday would move Tuesday's lesson beside its second hour to Monday.
 */
function withCoveredPlaces(html: string): string {
  /** For each open table, the column of the next cell, and the last cell that began in each column. */
  const tables: { column: number; spans: Map<number, Span> }[] = [];
  return html.replace(/<(\/?)(table|tr|t[dh])\b([^>]*)>/g, (tag, end, name, attributes) => {
    if (name === 'table' && !end) tables.push({ column: 0, spans: new Map() });
    else if (name === 'table') tables.pop();
    const table = tables.at(-1);
    if (!table || name === 'table' || (end && name !== 'tr')) return tag;
    if (name === 'tr' && !end) {
      table.column = 0;
      return tag;
    }
    let marks = '';
    for (let span = table.spans.get(table.column); span?.rows; span = table.spans.get(table.column)) {
      span.rows--;
      table.column += span.columns;
      marks += `<td>${widthMark(span)}↑</td>`;
    }
    if (end) return marks + tag;
    const span = { columns: spanIn(attributes, 'col'), rows: spanIn(attributes, 'row') - 1 };
    table.spans.set(table.column, span);
    table.column += span.columns;
    return marks + tag + widthMark(span);
  });
}

function spanIn(attributes: string, side: 'col' | 'row'): number {
  return Number(attributes.split(`${side}span="`)[1]?.split('"')[0]) || 1;
}

function widthMark({ columns }: Span): string {
  return columns > 1 ? `(über ${columns} Spalten) ` : '';
}

function slideText({ title, subtitle, lines, notes }: PptxSlide, index: number): string {
  return [
    `## Folie ${index + 1}: ${title}`,
    ...(subtitle ? [subtitle] : []),
    ...lines.map(({ text, level }) => `${'  '.repeat(level - 1)}- ${text}`),
    ...(notes ? [`Notizen: ${notes}`] : []),
  ].join('\n');
}

function oneLine(cell: string): string {
  return cell.replace(/\s+/g, ' ');
}
