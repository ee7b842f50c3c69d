import { isMascotId } from '@norv/shared/mascots';
import type { Agent } from '@norv/shared/records/agent';
import { Document, type ErrorCode, isCollection, isMap, isNode, isScalar, parseDocument } from 'yaml';
import { type AgentHeader, type AgentHeaderData, checkHeader } from './agent-schema.ts';

/*
 * An agent's AGENT.md: a YAML header between two lines "---", and the job description below it. People edit these
 * files, so a fault is told with its line, and a change touches nothing but the fields that it is about.
 */

export type ParsedAgentMd =
  | { ok: true; header: AgentHeaderData; body: string; raw: string }
  /** `id` ties a broken file to its agent, when its line can still be found. */
  | { ok: false; error: string; id: string | null; raw: string };

export type YamlReader = typeof readYaml;

/** The header of a new file. */
export type AgentHeaderOut = Partial<Omit<AgentHeader, 'monthly_budget_eur'>>;

/** Fields to replace; null empties one. Whoever patches a file reads the result again, which checks the values. */
export type HeaderPatch = { [Field in keyof AgentHeader]?: unknown };

/** The fields of a new file in their order, each with what a person should know when they change it. */
const HEADER_TEMPLATE: readonly (readonly [field: keyof AgentHeaderOut, hint?: string])[] = [
  ['id'],
  ['name'],
  ['role'],
  ['color'],
  ['mascot', 'Figur 01–14 (Maskottchen)'],
  ['department', 'id aus departments.yaml'],
  ['level', 'L0 Beobachter · L1 Assistent · L2 Kollege · L3 Autopilot'],
  ['harness', 'claude · codex · grok'],
  ['model', 'für Aufträge'],
  ['chat_model', 'für den Chat (null = wie model)'],
  ['effort', 'low · medium · high'],
  ['connectors', 'Konnektoren deines Claude-Kontos, z. B. [Gmail]'],
  ['computer', 'linux (eigener Desktop mit Browser) · none'],
  ['location', 'server · mac (nur wenn dein Mac verbunden ist) · auto (Mac, wenn wach, sonst Server)'],
  ['heartbeat', 'off · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00'],
  ['artifact_review', 'true · false — Sehprüfung neuer Artefakte im Browser (die Regelprüfung läuft immer)'],
  ['computer_use', 'off · see · operate · full — was der Agent auf deinem Rechner darf'],
  ['computer_use_apps', 'Apps, die der Agent auf deinem Rechner bedienen darf, z. B. [Mail, Finder]'],
  ['computer_use_dirs', 'Ordner für die Shell auf deinem Rechner (Stufe voll), z. B. [~/Buchhaltung]'],
  ['computer_use_autonomy', 'careful · independent · autopilot — wie oft der Agent auf deinem Rechner fragt'],
  ['voice'],
];

/** Written on one line. */
const LISTS = new Set(['connectors', 'computer_use_apps', 'computer_use_dirs']);

/** Left out of a file instead of being written empty. */
const REMOVED_WHEN_EMPTY = new Set([
  'department',
  'computer_use_apps',
  'computer_use_dirs',
  'computer_use_autonomy',
]);

/** Long lines stay whole, and lists look as people write them. */
const FORMAT = { lineWidth: 0, flowCollectionPadding: false };

/** Reads a file. Never throws: what is wrong comes as a German sentence. */
export function parseAgentMd(raw: string, read: YamlReader = readYaml): ParsedAgentMd {
  const failed = (error: string): ParsedAgentMd => ({ ok: false, error, id: idIn(raw), raw });
  const text = normalized(raw);
  if (!text.startsWith(OPENING)) {
    return failed('Zeile 1: Der Kopf fehlt — die Datei muss mit „---“ beginnen.');
  }
  const parts = split(text);
  if (!parts) return failed('Der Kopf ist nicht abgeschlossen — es fehlt die zweite „---“-Zeile.');

  const value = read(parts.header);
  if (typeof value === 'string') return failed(value);
  const header = checkHeader(value.fields);
  if (!('kind' in header)) return { ok: true, header, body: parts.body, raw };
  if (header.kind === 'unknown') {
    const line = header.nested ? '' : lineOf(parts.header, header.field);
    return failed(`${line}Unbekanntes Feld „${header.field}“.`);
  }
  return failed(`${lineOf(parts.header, header.field)}${header.field}: ${header.message}`);
}

/** The text of a new file. */
export function serializeAgentMd(header: AgentHeaderOut, body: string): string {
  const document = new Document({});
  for (const [field, hint] of HEADER_TEMPLATE) {
    if (header[field] === undefined) continue;
    const node = document.createNode(header[field]);
    if (hint) node.comment = ` ${hint}`;
    if (isCollection(node) && LISTS.has(field)) node.flow = true;
    document.set(field, node);
  }
  return framed(document.toString(FORMAT), body);
}

/**
 * The text of an existing file with some fields replaced. Every other line of the header stays as the person
 * wrote it, and so does the comment behind a replaced value. The file must be one that can be read.
 */
export function patchHeader(raw: string, patch: HeaderPatch, body?: string): string {
  const parts = split(normalized(raw));
  if (!parts) throw new Error('AGENT.md ohne Kopf');
  const changes = Object.entries(patch).filter(([, value]) => value !== undefined);
  const sections = sectionsOf(parts.header);
  const own = (field: string | null) => changes.filter(([changed]) => changed === field);
  const header = sections
    ? sections
        .map(({ field, text }) => (own(field).length > 0 ? withFields(text, own(field)) : text))
        .join('') +
      withFields(
        '',
        changes.filter(([changed]) => !sections.some(({ field }) => field === changed)),
      )
    : withFields(parts.header, changes);
  return framed(header, body ?? parts.body);
}

/** The header of a new file for an agent of the index. */
export function headerFrom(agent: Agent): AgentHeaderOut {
  return {
    id: agent.id,
    name: agent.name,
    role: agent.role,
    color: agent.color,
    mascot: isMascotId(agent.mascot) ? agent.mascot : undefined,
    department: agent.departmentId ?? undefined,
    level: agent.level,
    harness: agent.harness,
    model: agent.model,
    chat_model: agent.chatModel,
    effort: agent.effort,
    connectors: agent.connectors,
    computer: agent.computer,
    location: agent.location,
    heartbeat: agent.heartbeat ?? 'off',
    artifact_review: agent.artifactReview ? undefined : false,
    computer_use: agent.computerUse === 'off' ? undefined : agent.computerUse,
    computer_use_apps: agent.computerUseApps.length > 0 ? agent.computerUseApps : undefined,
    computer_use_dirs: agent.computerUseDirs.length > 0 ? agent.computerUseDirs : undefined,
    computer_use_autonomy: agent.computerUseAutonomy === 'careful' ? undefined : agent.computerUseAutonomy,
  };
}

const OPENING = '---\n';

function normalized(raw: string): string {
  return raw.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n');
}

/** Null when the closing line is missing. */
function split(text: string): { header: string; body: string } | null {
  const rest = text.slice(OPENING.length);
  const closing = /(?:^|\n)---[ \t]*(?=\n|$)/.exec(rest);
  if (!closing) return null;
  const end = closing.index + closing[0].length;
  return {
    header: rest.slice(0, closing.index + (closing[0].startsWith('\n') ? 1 : 0)),
    body: rest
      .slice(end)
      .replace(/^(?:[ \t]*\n)+/, '')
      .trimEnd(),
  };
}

function framed(header: string, body: string): string {
  const text = body.trim();
  return `${OPENING}${header}---\n${text ? `\n${text}\n` : ''}`;
}

/** The fields of a header, or what keeps it from being read. */
export function readYaml(header: string): { fields: unknown } | string {
  const document = parseDocument(header);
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

/** "Zeile 7: ", or nothing when no line of the header begins with the field. */
function lineOf(header: string, field: string): string {
  const index = header.split('\n').findIndex((line) => line.startsWith(`${field}:`));
  return index < 0 ? '' : `Zeile ${index + 2}: `;
}

/** Read without YAML, since the file may be broken anywhere. */
function idIn(raw: string): string | null {
  return /(?:^|\n)id:[ \t]*["']?([A-Za-z0-9_-]*)/.exec(raw)?.[1] || null;
}

/** One field with all its lines, or what stands between two of them. */
interface Section {
  field: string | null;
  text: string;
}

/** Null when the fields don't have lines of their own, as in braces. */
function sectionsOf(header: string): Section[] | null {
  const { contents } = parseDocument(header);
  if (!isMap(contents)) return [{ field: null, text: header }];
  const sections: Section[] = [];
  let from = 0;
  for (const { key, value } of contents.items) {
    const start = isScalar(key) ? key.range?.[0] : undefined;
    const end = isNode(value) ? value.range?.[1] : undefined;
    const ownLine = start !== undefined && (start === 0 || header[start - 1] === '\n');
    if (contents.flow || !ownLine || end === undefined) return null;
    sections.push({ field: null, text: header.slice(from, start) });
    // The end of some values is the beginning of the next line.
    from = header.indexOf('\n', end - 1) + 1;
    sections.push({ field: String(isScalar(key) && key.value), text: header.slice(start, from) });
  }
  return [...sections, { field: null, text: header.slice(from) }];
}

function withFields(yaml: string, changes: [field: string, value: unknown][]): string {
  const document: Document = yaml ? parseDocument(yaml) : new Document({});
  for (const [field, value] of changes) replaceField(document, field, value);
  const isEmpty = isMap(document.contents) && document.contents.items.length === 0;
  return isEmpty ? '' : document.toString(FORMAT);
}

function replaceField(document: Document, field: string, value: unknown): void {
  const isEmpty =
    value === null || value === '' || value === false || (Array.isArray(value) && !value.length);
  if (isEmpty && REMOVED_WHEN_EMPTY.has(field)) {
    document.delete(field);
    return;
  }
  const old = document.get(field, true);
  const node = document.createNode(value);
  // A comment behind the colon of a list stands before its first item.
  if (isNode(old)) node.comment = old.comment ?? (isCollection(old) ? old.commentBefore : undefined);
  if (isCollection(node) && LISTS.has(field)) node.flow = true;
  document.set(field, node);
}
