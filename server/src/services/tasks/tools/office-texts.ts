/**
 * Names, descriptions and input schemas of the office tools. The schemas use only features that every harness supports.
 * The forms of a sheet, a cell and a bullet are therefore described in words, and checked by the writer.
 */

import { sizeText, thousands } from '@norv/shared/format';
import { oneOf, schema, type ToolText, text } from '#base/mcp/schema.ts';
import { FORMULA_HINT } from '#prompts/formula-hint.ts';
import { DOCUMENT_MARKDOWN_MAX } from '#services/office/docx/limits.ts';
import { PDF_TOOL } from '#services/office/pdf/index.ts';
import { PRESENTATION_LIMITS, SLIDE_LAYOUTS } from '#services/office/pptx/limits.ts';
import { SPREADSHEET_LIMITS } from '#services/office/xlsx/limits.ts';

/**
 * A predicate without its subject, so each description puts "Sie" or "Es" in front, to fit the
 * gender of the file's noun. It tells the agent about replacement by name and about the card, and
 * the answer of `deliver` in office.ts repeats the advice on show.
 */
const SHOWN =
  'erscheint nach dem Lauf als Karte mit Vorschau im Chat. Gleicher Name = überarbeitete Fassung. Nicht zusätzlich mit show zeigen.';

/** Tells an agent to change a person's own file instead of writing it anew, which would keep only its text. */
const EXISTING_FILE =
  'Die Datei entsteht ganz neu und schlicht. Soll eine Datei geändert werden, die der Nutzer geschickt oder selbst gestaltet hat, ändere diese in der Shell (python-docx, openpyxl, python-pptx): So bleiben Briefkopf, Fußzeile, Bilder und Gestaltung. Hast du keine Shell, sag ihm, dass sie in der neuen Datei fehlen.';

/**
 * Used by the document and the PDF. An extension given anyway does no harm if it is in the kind's
 * `family`: "Bericht.md" loses ".md" in `baseName` and is stored as "Bericht.docx".
 */
const OFFER_NAME = text('Dateiname ohne Endung, z. B. „Angebot Meier“');
/**
 * The fallback described here is in `properties` in office.ts: a title that is missing or blank
 * after trimming gives way to the cleaned name.
 */
const FILE_TITLE = text('Titel in den Dateieigenschaften (optional, sonst der Name)');

/**
 * The size in the description comes from the same constant that `createDocument` checks, so the
 * text and the refusal name the same limit. That limit counts bytes of UTF-8, not characters.
 */
export const DOCUMENT_TEXT: ToolText = {
  name: 'create_document',
  description: `Erstellt eine Word-Datei (.docx) aus Markdown — Überschriften, Absätze, fett/kursiv, Listen, Tabellen, Links, Zitate, Code. Sie ${SHOWN} ${EXISTING_FILE} Höchstens ${sizeText(DOCUMENT_MARKDOWN_MAX)} Markdown — längere Dokumente auf mehrere Dateien aufteilen.`,
  inputSchema: schema(
    {
      name: OFFER_NAME,
      markdown: text(
        'Der ganze Inhalt als Markdown. Zeilen, die getrennt bleiben (Anschrift, Grußformel), enden mit <br>',
      ),
      title: text('Titel in den Dokumenteigenschaften (optional, sonst der Name)'),
    },
    ['name', 'markdown'],
  ),
};

/**
 * Stands both in the tool's description and in the schema of a sheet, so a change reaches the
 * agent in two places. Just the first copy counts towards MAX_TOOL_DESCRIPTION, which
 * office.test.ts checks for each tool.
 */
const CELLS =
  'Zellen: Zahl (1234.5), Text ("Miete"), true/false, null (leer), Datum als Text "2026-11-11" oder Formel als { "formula": "SUM(B2:B9)" }. Nur { formula } wird zur Formel — Text mit = am Anfang bleibt Text.';

/**
 * Joined into one line, as the description of an array item. In the example, row 1 is the header
 * and row 2 the rent, so the sum in row 3 covers B2:B2. `widths` and `formats` go by position:
 * column A is 30 wide without a format, and column B gets an automatic width and euros.
 */
const SHEET = [
  'Ein Blatt, z. B. { "name": "Kosten", "rows": [["Posten", "Betrag"], ["Miete", 1234.5], ["Summe", { "formula": "SUM(B2:B2)" }]], "header": true, "widths": [30, null], "formats": [null, "currency_eur"] }.',
  'name (optional): höchstens 31 Zeichen, ohne [ ] : * ? / \\.',
  'rows: die Zeilen, jede eine Liste von Zellen.',
  'header (optional, Standard true): die erste Zeile ist die Kopfzeile.',
  'widths (optional): je Spalte eine Breite von 1 bis 255 Zeichen oder null für automatisch.',
  'formats (optional): je Spalte number, integer, percent, currency_eur, date oder null.',
  CELLS,
].join(' ');

/**
 * The schema asks for an array of objects, but `createSpreadsheet` checks just that `sheets` is
 * present and not too large, and also takes a string as ready JSON. Rules about cells therefore
 * reach the agent through this text, and their violations come back as errors of the job.
 */
export const SPREADSHEET_TEXT: ToolText = {
  name: 'create_spreadsheet',
  description: [
    `Erstellt eine Excel-Datei (.xlsx) mit einem oder mehreren Blättern. Sie ${SHOWN}`,
    `${EXISTING_FILE} Nach openpyxl zeigen Vorschau und Handys keine Ergebnisse von Formeln, bis der Nutzer die Datei in Excel gespeichert hat; sag ihm auch das.`,
    'Will er eine CSV-Datei, dann schreib sie so, dass ein deutsches Excel Umlaute und Beträge richtig öffnet: Semikolon, Dezimalkomma, „utf-8-sig“. Verlangt ein Programm es anders, gilt das.',
    `${CELLS} Zahlen als Zahlen, nicht als Text; PLZ, IBAN, Telefonnummern als Text. Summen und Rechnungen als Formel, nicht ausgerechnet. Formeln: ${FORMULA_HINT}. Erlaubt sind übliche Funktionen (SUM, AVERAGE, MIN, MAX, COUNT, IF, SUMIF, ROUND, VLOOKUP, INDEX, MATCH, TEXT, DATE, TODAY …) und Bezüge auf eigene Blätter ('Blatt 2'!A1) — keine externen Bezüge, kein HYPERLINK, WEBSERVICE, INDIRECT, FILTER.`,
    `Die erste Zeile ist die Kopfzeile (fett, fixiert, Filter) — header: false schaltet das ab. formats je Spalte: number (1.234,50), integer (1.234), percent (0,19 = 19 %), currency_eur (1.234,50 €), date. ${spreadsheetLimits()}`,
  ].join('\n'),
  inputSchema: schema(
    {
      name: text('Dateiname ohne Endung, z. B. „Kosten Umzug“'),
      sheets: {
        type: 'array',
        description: 'Blätter der Datei, mindestens eins',
        items: { type: 'object', description: SHEET },
      },
      title: FILE_TITLE,
    },
    ['name', 'sheets'],
  ),
};

/**
 * Must stay above SLIDE. `bulletList` is hoisted, but it reads this constant while SLIDE is being
 * built, and an earlier use would throw when the module loads.
 */
const BULLET =
  'Punkt: Text oder { "text": "…", "level": 2 } für einen Unterpunkt (level 1 oder 2). Markdown im Punkt: **fett**, *kursiv*, `Code`, [Link](https://…) — Links nur https oder mailto.';

/**
 * `schema` returns the object type, and the spread adds a description beside it, so the result can
 * serve as `items`. Just `title` is required, because the layout can follow from the fields: a
 * slide with `left` and no `layout` becomes two_columns.
 */
const SLIDE = {
  ...schema(
    {
      layout: oneOf(
        SLIDE_LAYOUTS,
        'Optional — ohne Angabe: left/right → two_columns, bullets → content, sonst title',
      ),
      title: text('Titel der Folie'),
      subtitle: text('Nur bei layout title'),
      bullets: bulletList(`Nur bei layout content. ${BULLET}`),
      left: bulletList('Nur bei two_columns: linke Spalte, Punkte wie bullets'),
      right: bulletList('Nur bei two_columns: rechte Spalte, Punkte wie bullets'),
      notes: text('Sprechernotizen (Klartext, optional)'),
    },
    ['title'],
  ),
  description:
    'Eine Folie, z. B. { "title": "Stand", "bullets": ["Umsatz **+12 %**", { "text": "vor allem im Süden", "level": 2 }], "notes": "Zahlen vom Montag." }',
};

/**
 * The six bullets per slide are advice to the agent. The figures in the last line come from
 * PRESENTATION_LIMITS and change with it.
 */
export const PRESENTATION_TEXT: ToolText = {
  name: 'create_presentation',
  description: [
    `Erstellt eine PowerPoint-Datei (.pptx, 16:9, schlichtes Design). Sie ${SHOWN} ${EXISTING_FILE}`,
    `Layouts: title (title + subtitle), content (title + bullets), two_columns (title + left + right) — ohne layout ergibt es sich aus den Feldern. ${BULLET} Folien knapp halten (höchstens 6 Punkte), Details in notes (Sprechernotizen). Keine Bilder, Tabellen oder Diagramme auf Folien.`,
    presentationLimits(),
  ].join('\n'),
  inputSchema: schema(
    {
      name: text('Dateiname ohne Endung, z. B. „Statusbericht Q4“'),
      slides: { type: 'array', description: 'Folien in Reihenfolge, mindestens eine', items: SLIDE },
      title: FILE_TITLE,
    },
    ['name', 'slides'],
  ),
};

/**
 * Has no `title` and no advice on existing files, unlike the other three. Relative image paths
 * work because `createPdf` passes the run's `workDir` to the renderer. `createPdf` also refuses an
 * empty `html` or `name` itself, and a run without an execution.
 */
export const PDF_TEXT: ToolText = {
  name: PDF_TOOL,
  description: `Erstellt ein PDF aus HTML/CSS (WeasyPrint: Seitenformat per @page, Seitenumbrüche, Kopf-/Fußzeilen, Tabellen, Schriften). Bilder per <img src="…"> — Pfad relativ zum Arbeitsordner, absolut aus einem Arbeitsordner, https-URL oder data:-URL. Es ${SHOWN}`,
  inputSchema: schema({
    name: OFFER_NAME,
    html: text('Vollständiges HTML-Dokument mit <style>; externe Skripte werden nicht ausgeführt'),
  }),
};

/** A bullet can be a text or an object, so the items have no type. */
function bulletList(description: string): object {
  // The list's own description says for which layout it counts, and the one on the items gives the
  // two forms of a bullet.
  return { type: 'array', description, items: { description: BULLET } };
}

/**
 * Runs while SPREADSHEET_TEXT is being built, so it must remain a hoisted function declaration.
 * The limit `input` is left out here, and the agent learns it from the refusal in `jsonInput`.
 */
function spreadsheetLimits(): string {
  const { sheets, rows, cols, cells, formulaTotal } = SPREADSHEET_LIMITS;
  return `Grenzen: ${thousands(sheets)} Blätter, ${thousands(rows)} Zeilen und ${thousands(cols)} Spalten je Blatt, ${thousands(cells)} Zellen, ${sizeText(formulaTotal)} Formeltext.`;
}

/**
 * Also called during module load. The limit for bullets counts per column, so a slide with two
 * columns may hold twice as many.
 */
function presentationLimits(): string {
  const { slides, title, subtitle, bullet, bullets, notes } = PRESENTATION_LIMITS;
  return `Grenzen: ${slides} Folien, title ${title} Zeichen, subtitle ${subtitle}, Punkt ${bullet}, ${bullets} Punkte je Spalte, notes ${thousands(notes)} Zeichen.`;
}
