/**
 * Markdown files with a YAML header between two `---` lines, such as an agent's `AGENT.md`.
 *
 * The YAML parser takes quadratic time in the number of keys. All YAML from outside therefore goes through
 * `parseYaml`, which refuses a long text before the parser sees it.
 */

import { type Document, type ErrorCode, isMap, isScalar, parseDocument } from 'yaml';
import { HttpError } from './http-error.ts';

/** The longest header, in UTF-16 code units. */
export const HEADER_MAX = 16_000;

export const HEADER_TOO_LONG = `Der Kopf ist zu lang (max. ${HEADER_MAX} Zeichen).`;

/** The first line of a file that has a header. */
export const OPENING = '---\n';

/** Removes a byte order mark and converts Windows line ends. */
export function normalized(raw: string): string {
  return raw.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n');
}

/** Splits a normalized text that starts with `OPENING`. Returns null when the closing line is missing. */
export function splitFrontMatter(text: string): { header: string; body: string } | null {
  const rest = text.slice(OPENING.length);
  const closing = /(?:^|\n)---[ \t]*(?=\n|$)/.exec(rest);
  if (!closing) return null;
  const body = rest.slice(closing.index + closing[0].length).trimEnd();
  const firstLineStart = body.lastIndexOf('\n', body.search(/[^ \t\n]/)) + 1;
  return {
    header: rest.slice(0, closing.index + (closing[0].startsWith('\n') ? 1 : 0)),
    body: body.slice(firstLineStart),
  };
}

/**
 * Parses YAML from outside. Syntax errors are in the document's `errors`. Throws `HttpError` 400 for a text of more
 * than `HEADER_MAX` characters.
 */
export function parseYaml(text: string): Document.Parsed {
  if (text.length > HEADER_MAX) throw new HttpError(400, HEADER_TOO_LONG);
  return parseDocument(text);
}

/** Returns the fields of a header, or a German sentence that says why it cannot be read. Never throws. */
export function readYaml(header: string): { fields: unknown } | string {
  let document: Document.Parsed;
  try {
    document = parseYaml(header);
  } catch (error) {
    // The only other failure is a stack overflow in the parser.
    return error instanceof HttpError ? error.message : 'Der Kopf ist zu tief verschachtelt.';
  }
  const [fault] = document.errors;
  if (fault) {
    const line = (fault.linePos?.[0].line ?? 0) + 1;
    return `Zeile ${line}: ${YAML_FAULTS[fault.code] ?? 'So lässt sich die Zeile nicht lesen.'}`;
  }
  if (document.contents === null) return { fields: {} };
  if (!isMap(document.contents)) {
    const isEmpty = isScalar(document.contents) && document.contents.value === null;
    return isEmpty ? { fields: {} } : 'Der Kopf muss aus „feld: wert“-Zeilen bestehen.';
  }
  try {
    return { fields: document.toJS() };
  } catch {
    // Found only now: an alias to nothing, or one that would grow beyond measure.
    return 'Zeile 1: Verweise mit „*“ gehen hier nicht — Werte mit Sternchen in Anführungszeichen setzen.';
  }
}

const YAML_FAULTS: Partial<Record<ErrorCode, string>> = {
  BAD_DQ_ESCAPE:
    'In „"…"“ steht ein unbekanntes Zeichen nach „\\“ — besser einfache Anführungszeichen nehmen.',
  BAD_INDENT: 'Einrückung passt nicht, oder eine Klammer ist nicht geschlossen.',
  BAD_SCALAR_START: 'Der Wert beginnt mit einem Sonderzeichen — bitte in Anführungszeichen setzen.',
  BLOCK_AS_IMPLICIT_KEY: 'Zweiter Doppelpunkt im Wert — bitte den Wert in Anführungszeichen setzen.',
  DUPLICATE_KEY: 'Das Feld steht doppelt da.',
  MISSING_CHAR: 'Es fehlt ein Zeichen, z. B. ein schließendes Anführungszeichen oder ein Doppelpunkt.',
  MULTILINE_IMPLICIT_KEY: 'Hier fehlt „feld: wert“ — vielleicht ein vergessener Doppelpunkt.',
  MULTIPLE_DOCS: '„...“ und „---“ mit Text dahinter gehen im Kopf nicht.',
  TAB_AS_INDENT: 'Bitte mit Leerzeichen statt Tabs einrücken.',
  UNEXPECTED_TOKEN: 'Hier passt etwas nicht — vielleicht die Einrückung.',
};
