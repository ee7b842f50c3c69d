import { isMascotId } from '@norv/shared/mascots';
import type { Agent } from '@norv/shared/records/agent';
import { Document, isCollection, isMap, isNode, isScalar } from 'yaml';
import {
  HEADER_MAX,
  HEADER_TOO_LONG,
  normalized,
  OPENING,
  parseYaml,
  readYaml,
  splitFrontMatter,
} from '#base/front-matter.ts';
import { HttpError } from '#base/http-error.ts';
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
  const parts = splitFrontMatter(text);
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
  assertFitsHeader(header);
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
  const parts = splitFrontMatter(normalized(raw));
  if (!parts) throw new Error('AGENT.md ohne Kopf');
  assertFitsHeader(patch);
  const changes = Object.entries(patch).filter(([, value]) => value !== undefined);
  // New fields go before a line "...", which ends the YAML document.
  const end = /(?<=^|\n)\.\.\.(?=\s)/.exec(parts.header)?.index ?? parts.header.length;
  const yaml = parts.header.slice(0, end);
  const sections = sectionsOf(yaml);
  const own = (field: string | null) => changes.filter(([changed]) => changed === field);
  const header = sections
    ? sections
        .map(({ field, text }) => (own(field).length > 0 ? withFields(text, own(field)) : text))
        .join('') +
      withFields(
        '',
        changes.filter(([changed]) => !sections.some(({ field }) => field === changed)),
      )
    : withFields(yaml, changes);
  return framed(header + parts.header.slice(end), body ?? parts.body);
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

/** Refuses values that cannot fit into a header before they are written as YAML, which is slow for long lists. */
function assertFitsHeader(values: object): void {
  if (JSON.stringify(values).length > HEADER_MAX) throw new HttpError(400, HEADER_TOO_LONG);
}

function framed(header: string, body: string): string {
  const text = body.trim();
  return `${OPENING}${header}---\n${text ? `\n${text}\n` : ''}`;
}

/** "Zeile 7: ", or nothing when no line of the header begins with the field. */
function lineOf(header: string, field: string): string {
  const index = header.split('\n').findIndex((line) => line.startsWith(`${field}:`));
  return index < 0 ? '' : `Zeile ${index + 2}: `;
}

/** Finds the id without YAML, since the file may be broken anywhere. Searches only as far as a header may reach. */
function idIn(raw: string): string | null {
  // Whole lines only: half an id could be the id of another agent.
  const start = raw.length > HEADER_MAX ? raw.slice(0, raw.lastIndexOf('\n', HEADER_MAX) + 1) : raw;
  return /(?:^|\n)id:[ \t]*["']?([A-Za-z0-9_-]*)/.exec(start)?.[1] || null;
}

/** One field with all its lines, or what stands between two of them. */
interface Section {
  field: string | null;
  text: string;
}

/** Null when the fields don't have lines of their own, as in braces. */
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
    // The end of some values is the beginning of the next line.
    from = header.indexOf('\n', end - 1) + 1;
    sections.push({ field: String(isScalar(key) && key.value), text: header.slice(start, from) });
  }
  return [...sections, { field: null, text: header.slice(from) }];
}

function withFields(yaml: string, changes: [field: string, value: unknown][]): string {
  const document: Document = yaml ? parseYaml(yaml) : new Document({});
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
