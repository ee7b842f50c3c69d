import type { AttachmentPreview, PptxSlide } from '@norv/shared/records/files';
import { htmlToText } from '#services/memory/text.ts';

/** The text of a previewed file for an agent, which names the sheets and slides, and says what is missing. */
export function previewText(preview: AttachmentPreview): string {
  switch (preview.kind) {
    case 'docx':
      return (
        (preview.margins ? `(In Kopf- und Fußzeilen: ${preview.margins.split('\n').join(' · ')})\n\n` : '') +
        docxText(preview.html)
      );
    case 'xlsx':
      return preview.sheets
        .map(({ name, rows, struck = {}, notes = [], truncated }) =>
          [
            // The hints stand above the rows, because a prompt lacks the end of a long text.
            `## Tabellenblatt „${name}“${truncated ? SHEET_GOES_ON : ''}`,
            ...notes.map((note) => `(Notiz an ${oneLine(note)})`),
            ...rows.map((cells, row) => {
              const texts = cells.map((cell, column) =>
                struck[`${row}:${column}`] ? `~~${oneLine(cell)}~~` : oneLine(cell),
              );
              return `${row + 1}: ${texts.join(' | ')}`;
            }),
          ].join('\n'),
        )
        .join('\n\n');
    case 'pptx':
      return [
        '(Nur die Texte: Tabellen, Diagramme und Bilder der Folien fehlen hier. Sag das dem Nutzer, wenn es darauf ankommt.)',
        ...preview.slides.map(slideText),
        ...(preview.truncated ? ['(Es gibt weitere Folien, die hier fehlen.)'] : []),
      ].join('\n\n');
    case 'zip':
      return [
        'Im Archiv liegen:',
        ...preview.entries.filter(({ dir }) => !dir).map(({ path }) => `- ${path}`),
        ...(preview.truncated ? [`(insgesamt ${preview.count} Dateien)`] : []),
      ].join('\n');
  }
}

const SHEET_GOES_ON =
  ' — nur der Anfang, weitere Zeilen oder Spalten fehlen. Sag das dem Nutzer; eine CSV-Datei kannst du ganz lesen.';

function docxText(html: string): string {
  // A paragraph in a cell would break the row, and a bold digit would stand apart from its amount.
  const rows = html
    .replace(/<\/?s>/g, '~~')
    .replace(/<\/?(?:strong|em|b|i|u)>/g, '')
    .replace(/<\/?t(?:head|body)>/g, '')
    .replace(/(<t[dh][^>]*>)<p>/g, '$1')
    .replace(/<\/p>(?=<\/t[dh]>)/g, '');
  return htmlToText(rows).replace(/ +$/gm, '');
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
