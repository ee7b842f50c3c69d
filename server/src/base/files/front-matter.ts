/**
 * Markdown files with a YAML header between two `---` lines, such as an agent's `AGENT.md` and a project's
 * `PROJECT.md`. People edit these files, so a fault is reported with its line, and a patch changes only the lines of
 * the fields that it names.
 *
 * The YAML parser takes quadratic time in the number of keys. All YAML from outside therefore goes through
 * `parseYaml`, which refuses a long text before the parser sees it.
 */

import {
  Document,
  type ErrorCode,
  isCollection,
  isMap,
  isNode,
  isScalar,
  parseDocument,
  type YAMLError,
} from 'yaml';
import type { ZodType } from 'zod';
import { HttpError } from '../http-error.ts';

/** The longest header, in UTF-16 code units. */
export const HEADER_MAX = 16_000;

const HEADER_TOO_LONG = `Der Kopf ist zu lang (max. ${HEADER_MAX} Zeichen).`;

/** The first line of a file that has a header. */
export const OPENING = '---\n';

/** How the header of one kind of file is written. */
export interface HeaderFormat {
  /** The fields of a new file in their order, each with the comment that explains it to people. */
  fields: readonly (readonly [field: string, hint?: string])[];
  /** Whether a patch with this value removes the field. */
  removes(field: string, value: unknown): boolean;
  /** A patched line without a comment gains the hint of its field. */
  addsHints?: boolean;
  /** A field that a patch inserts before all others when the header lacks it. Other new fields are appended. */
  firstField?: string;
}

export type YamlReader = typeof readYaml;

export type FrontMatter<Header> = { ok: true; header: Header; body: string } | { ok: false; error: string };

/** Reads a file and checks its header. Never throws: the first fault is returned as a German sentence. */
export function parseFrontMatter<Header>(
  raw: string,
  schema: ZodType<Header>,
  read: YamlReader = readYaml,
): FrontMatter<Header> {
  const failed = (error: string) => ({ ok: false as const, error });
  const text = normalized(raw);
  if (!text.startsWith(OPENING)) {
    return failed('Zeile 1: Der Kopf fehlt — die Datei muss mit „---“ beginnen.');
  }
  const parts = splitFrontMatter(text);
  if (!parts) return failed('Der Kopf ist nicht abgeschlossen — es fehlt die zweite „---“-Zeile.');

  const value = read(parts.header);
  if (typeof value === 'string') return failed(value);
  const result = schema.safeParse(value.fields, { error: defaultMessage });
  if (result.success) return { ok: true, header: result.data, body: parts.body };

  // An unknown field is reported first, because a misspelt one is the reason why another is missing.
  for (const issue of result.error.issues) {
    const field = issue.code === 'unrecognized_keys' ? issue.keys[0] : undefined;
    if (field === undefined) continue;
    return failed(`${issue.path.length > 0 ? '' : lineOf(parts.header, field)}Unbekanntes Feld „${field}“.`);
  }
  const [issue] = result.error.issues;
  const field = String(issue?.path[0]);
  return failed(`${lineOf(parts.header, field)}${field}: ${issue?.message}`);
}

/** The text of a new file. Undefined values are left out. Throws `HttpError` 400 if the header would be too long. */
export function serializeFrontMatter(
  header: Readonly<Record<string, unknown>>,
  body: string,
  format: HeaderFormat,
): string {
  assertFitsHeader(header);
  const document = new Document({});
  for (const [field, hint] of format.fields) {
    if (header[field] !== undefined) setField(document, field, header[field], hint && ` ${hint}`);
  }
  return framed(document.toString(YAML_OUTPUT), body.trim());
}

/**
 * The text of a readable file with some fields replaced, and with a new body if one is given. All other lines of the
 * header stay as they are, and so does the comment behind a replaced value. The result may be invalid, for example
 * when the patch removes a YAML anchor: parse it again before writing it.
 */
export function patchFrontMatter(
  raw: string,
  patch: Readonly<Record<string, unknown>>,
  body: string | undefined,
  format: HeaderFormat,
): string {
  const parts = splitFrontMatter(normalized(raw));
  if (!parts) throw new Error('The file has no header');
  assertFitsHeader(patch);
  const changes = Object.entries(patch).filter(([, value]) => value !== undefined);
  // New fields go before a line "...", which ends the YAML document.
  const end = /(?<=^|\n)\.\.\.(?=\s)/.exec(parts.header)?.index ?? parts.header.length;
  const yaml = parts.header.slice(0, end);
  const sections = sectionsOf(yaml);
  const header = sections ? patchSections(sections, changes, format) : withFields(yaml, changes, format);
  return framed(header + parts.header.slice(end), body?.trim() ?? parts.body);
}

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
export function parseYaml(text: string, { prettyErrors = true } = {}): Document.Parsed {
  if (text.length > HEADER_MAX) throw new HttpError(400, HEADER_TOO_LONG);
  return parseDocument(text, { prettyErrors });
}

/** Returns the fields of a header, or a German sentence that says why it cannot be read. Never throws. */
export function readYaml(header: string): { fields: unknown } | string {
  let document: Document.Parsed;
  try {
    // Pretty errors quote their line, which takes most of a second for a long line with thousands of errors.
    document = parseYaml(header, { prettyErrors: false });
  } catch (error) {
    // The only other failure is a stack overflow in the parser.
    return error instanceof HttpError ? error.message : 'Der Kopf ist zu tief verschachtelt.';
  }
  const [fault] = document.errors;
  // The header begins on the second line of its file.
  if (fault) return yamlFaultText(header, fault, 2);
  if (document.contents === null) return { fields: {} };
  if (!isMap(document.contents)) {
    const isEmpty = isScalar(document.contents) && document.contents.value === null;
    return isEmpty ? { fields: {} } : 'Der Kopf muss aus „feld: wert“-Zeilen bestehen.';
  }
  try {
    return { fields: document.toJS() };
  } catch {
    // Thrown for an alias without an anchor, and for one that would expand too far.
    return `Zeile 1: ${BAD_YAML_ALIAS}`;
  }
}

/** The message for an alias that names no anchor or expands too far. */
export const BAD_YAML_ALIAS =
  'Verweise mit „*“ gehen hier nicht — Werte mit Sternchen in Anführungszeichen setzen.';

/** Describes a syntax error in German, with its line. `firstLine` is the line of the file on which `yaml` begins. */
export function yamlFaultText(yaml: string, fault: Pick<YAMLError, 'code' | 'pos'>, firstLine = 1): string {
  const line = yaml.slice(0, fault.pos[0]).split('\n').length - 1 + firstLine;
  return `Zeile ${line}: ${YAML_FAULTS[fault.code] ?? 'So lässt sich die Zeile nicht lesen.'}`;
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

/**
 * Options for writing YAML: long lines are not wrapped, and lists look as people write them. Missing anchors are found
 * when the result is parsed.
 */
export const YAML_OUTPUT = { lineWidth: 0, flowCollectionPadding: false, verifyAliasOrder: false };

/** The message for a field whose schema gives none. */
function defaultMessage({ input, expected }: { input?: unknown; expected?: unknown }): string {
  if (input === undefined) return 'fehlt';
  return expected === 'object' ? 'muss aus „feld: wert“-Zeilen bestehen' : 'muss Text sein';
}

/** Refuses values that cannot fit into a header before they are written as YAML, which is slow for long lists. */
function assertFitsHeader(values: object): void {
  if (JSON.stringify(values).length > HEADER_MAX) throw new HttpError(400, HEADER_TOO_LONG);
}

function framed(header: string, body: string): string {
  return `${OPENING}${header}---\n${body ? `\n${body}\n` : ''}`;
}

/** "Zeile 7: ", or nothing when no line of the header begins with the field. */
function lineOf(header: string, field: string): string {
  const index = header.split('\n').findIndex((line) => line.startsWith(`${field}:`));
  return index < 0 ? '' : `Zeile ${index + 2}: `;
}

type Change = [field: string, value: unknown];

/** A field with all its lines, or the text between two fields. */
interface Section {
  field: string | null;
  text: string;
}

/**
 * Splits a header into sections, beginning with the comments above the first field. Null if the fields are not on
 * separate lines, as in braces.
 */
function sectionsOf(header: string): Section[] | null {
  const { contents } = parseYaml(header);
  if (!isMap(contents)) return [{ field: null, text: header }];
  const sections: Section[] = [];
  let from = 0;
  for (const { key, value } of contents.items) {
    const start = isScalar(key) ? key.range?.[0] : undefined;
    const end = isNode(value) ? value.range?.[1] : undefined;
    const ownLine = start !== undefined && (start === 0 || header[start - 1] === '\n');
    if (contents.flow || !ownLine || end === undefined) return null;
    sections.push({ field: null, text: header.slice(from, start) });
    // The end of some values is already the beginning of the next line.
    from = header.indexOf('\n', end - 1) + 1;
    sections.push({ field: String(isScalar(key) && key.value), text: header.slice(start, from) });
  }
  return [...sections, { field: null, text: header.slice(from) }];
}

function patchSections(
  sections: readonly Section[],
  changes: readonly Change[],
  format: HeaderFormat,
): string {
  const [opening = '', ...lines] = sections.map(({ field, text }) => {
    const own = changes.filter(([changed]) => changed === field);
    return own.length > 0 ? withFields(text, own, format) : text;
  });
  const added = changes.filter(([changed]) => !sections.some(({ field }) => field === changed));
  const first = added.filter(([field]) => field === format.firstField);
  const last = added.filter(([field]) => field !== format.firstField);
  return opening + withFields('', first, format) + lines.join('') + withFields('', last, format);
}

function withFields(yaml: string, changes: readonly Change[], format: HeaderFormat): string {
  const document: Document = yaml ? parseYaml(yaml) : new Document({});
  for (const [field, value] of changes) replaceField(document, field, value, format);
  const isEmpty = isMap(document.contents) && document.contents.items.length === 0;
  return isEmpty ? '' : document.toString(YAML_OUTPUT);
}

function replaceField(document: Document, field: string, value: unknown, format: HeaderFormat): void {
  if (format.removes(field, value)) {
    document.delete(field);
    return;
  }
  const old = document.get(field, true);
  // The YAML parser attaches a comment after a list's colon to the list's first item.
  const comment = isNode(old)
    ? (old.comment ?? (isCollection(old) ? old.commentBefore : undefined))
    : undefined;
  const hint = format.addsHints ? format.fields.find(([name]) => name === field)?.[1] : undefined;
  setField(document, field, value, comment ?? (hint && ` ${hint}`));
  if (old === undefined && field === format.firstField && isMap(document.contents)) {
    const { items } = document.contents;
    items.unshift(...items.splice(-1));
  }
}

/** Sets a field with the comment at the end of its line. A list is written on that line too. */
function setField(document: Document, field: string, value: unknown, comment: string | undefined): void {
  const node = document.createNode(value, { flow: Array.isArray(value) });
  node.comment = comment;
  document.set(field, node);
}
