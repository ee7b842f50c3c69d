import { isMascotId } from '@norv/shared/mascots/mascots';
import type { Agent } from '@norv/shared/records/agent';
import {
  HEADER_MAX,
  type HeaderFormat,
  parseFrontMatter,
  patchFrontMatter,
  serializeFrontMatter,
  type YamlReader,
} from '#base/files/front-matter.ts';
import type { Unchecked } from '#base/unchecked.ts';
import { AGENT_HEADER, type AgentHeader, type AgentHeaderData } from './agent-schema.ts';

/*
 * Reads and writes an agent's `AGENT.md`: a YAML header between two lines "---", and the job description below it.
 * People edit these files by hand, so an error message names the line, and a change rewrites only the fields that it
 * is about.
 */

export type ParsedAgentMd =
  | { ok: true; header: AgentHeaderData; body: string; raw: string }
  /** `id` is searched for in the raw text, so that a broken file can still be matched to its agent. */
  | { ok: false; error: string; id: string | null; raw: string };

/** The header of a new file. */
export type AgentHeaderOut = Partial<Omit<AgentHeader, 'monthly_budget_eur'>>;

/**
 * New values for header fields; null empties a field. Values are not checked here, so parse the patched text again.
 */
export type HeaderPatch = Unchecked<AgentHeader>;

/** The fields of a new file in their order, each with a hint for the person who edits it. */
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

/** Optional fields that are removed from the file when they have no value, instead of being written empty. */
const REMOVED_WHEN_EMPTY = new Set([
  'department',
  'computer_use_apps',
  'computer_use_dirs',
  'computer_use_autonomy',
]);

const FORMAT: HeaderFormat = {
  fields: HEADER_TEMPLATE,
  removes: (field, value) =>
    REMOVED_WHEN_EMPTY.has(field) &&
    (value === null || value === '' || value === false || (Array.isArray(value) && !value.length)),
};

/** Parses a file. Never throws: an error comes back as a German sentence. */
export function parseAgentMd(raw: string, read?: YamlReader): ParsedAgentMd {
  const file = parseFrontMatter(raw, AGENT_HEADER, read);
  return file.ok ? { ...file, raw } : { ...file, id: findIdInText(raw), raw };
}

/** The text of a new file. */
export function serializeAgentMd(header: AgentHeaderOut, body: string): string {
  return serializeFrontMatter(header, body, FORMAT);
}

/**
 * Replaces some fields in the text of an existing file. All other header lines stay as the person wrote them, and so
 * does a comment behind a replaced value. The file must be valid.
 */
export function patchHeader(raw: string, patch: HeaderPatch, body?: string): string {
  return patchFrontMatter(raw, patch, body, FORMAT);
}

/** Builds the header of a new file from an agent's database record. */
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

/**
 * Finds the id without the YAML parser, because the file may be broken. Searches only the part that can hold the
 * header.
 */
function findIdInText(raw: string): string | null {
  // Cut at a line end: a truncated id could be the id of another agent.
  const start = raw.length > HEADER_MAX ? raw.slice(0, raw.lastIndexOf('\n', HEADER_MAX) + 1) : raw;
  return /(?:^|\n)id:[ \t]*["']?([A-Za-z0-9_-]*)/.exec(start)?.[1] || null;
}
