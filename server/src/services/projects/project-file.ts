/** A project's `PROJECT.md`: a YAML header with a fixed set of fields, and the briefing below it. */

import { LEVELS } from '@norv/shared/records/agent';
import type { ProjectStatus } from '@norv/shared/records/project';
import { cleanName, cut, singleLine, truncate } from '@norv/shared/text';
import * as z from 'zod';
import {
  type HeaderFormat,
  parseFrontMatter,
  patchFrontMatter,
  serializeFrontMatter,
} from '#base/files/front-matter.ts';
import { euros, headerId, shortText, text, textList, yesOrNo } from '#base/files/header-fields.ts';

export const PROJECT_NAME_MAX = 60;
export const GOAL_MAX = 300;

/** The statuses that a header may hold. Archiving is a mark in the index. */
export const HEADER_STATUSES = ['active', 'paused', 'done'] as const;

/** The words for a status in prompts and tool results. */
export const PROJECT_STATUS_TEXT: Record<ProjectStatus, string> = {
  active: 'aktiv',
  paused: 'pausiert',
  done: 'fertig',
  archived: 'archiviert',
};

/**
 * The error message for a name that a person typed. A name in a file may come from an agent, and is cleaned silently
 * instead.
 */
export const UNSAFE_NAME_TEXT = 'Name: keine Steuer-, Richtungs- oder unsichtbaren Zeichen.';

const PROJECT_HEADER = z.strictObject({
  id: headerId().optional(),
  name: z.preprocess(
    (name) => (typeof name === 'string' ? cleanProjectName(name) : name),
    shortText(PROJECT_NAME_MAX),
  ),
  goal: text().max(GOAL_MAX, `höchstens ${GOAL_MAX} Zeichen`).nullish(),
  status: z.enum(HEADER_STATUSES, 'active, paused oder done').default('active'),
  lead: text().nullish(),
  department: text().nullish(),
  members: textList('Liste, z. B. [nora]').default([]),
  inherits: yesOrNo().default(true),

  // These fields are checked but have no effect.
  max_level: z.enum(LEVELS, 'L0, L1, L2 oder L3').nullish(),
  monthly_budget_eur: euros().min(0, 'nicht negativ').nullish(),
  apps: z.array(z.string(), 'muss eine Liste sein').default([]),
  skills: z.array(z.string(), 'muss eine Liste sein').default([]),
});

/** A checked header, with its defaults applied. */
export type ProjectHeader = z.output<typeof PROJECT_HEADER>;

/** Fields to replace. Null removes a field. */
export type HeaderPatch = { [Field in keyof ProjectHeader]?: ProjectHeader[Field] | null };

export type ParsedProjectMd =
  | { ok: true; header: ProjectHeader; body: string; raw: string }
  /** `id` comes from a plain search, so that a broken file can still be matched to its project. */
  | { ok: false; error: string; id: string | null; raw: string };

const FORMAT: HeaderFormat = {
  fields: [
    ['id'],
    ['name'],
    ['goal'],
    ['status', 'active · paused · done'],
    ['lead', 'Agent (Ordnername), leitet das Projekt'],
    ['department', 'id aus departments.yaml — leer = wie Eltern-Projekt bzw. Leitung'],
    ['members', 'weitere Agenten, z. B. [nora]'],
    ['inherits', 'Briefing der Eltern-Projekte mitlesen'],
    ['max_level'],
    ['monthly_budget_eur'],
    ['apps'],
    ['skills'],
  ],
  removes: (_field, value) => value === null,
  addsHints: true,
  firstField: 'id',
};

/** Reads a file. Never throws: a fault is returned as a German sentence. */
export function parseProjectMd(raw: string): ParsedProjectMd {
  const file = parseFrontMatter(raw, PROJECT_HEADER);
  if (file.ok) return { ...file, raw };
  return { ...file, id: /(?:^\uFEFF?|\n)id:\s*["']?([A-Za-z0-9_-]+)/.exec(raw)?.[1] ?? null, raw };
}

/** The id that a file carries, also when the file is broken. */
export function idIn(file: ParsedProjectMd): string | null {
  return file.ok ? (file.header.id ?? null) : file.id;
}

/** The text of a new file. Null values and empty lists of apps and skills are left out. */
export function serializeProjectMd(header: Partial<ProjectHeader> & { name: string }, body: string): string {
  const { apps, skills } = header;
  const values = { ...header, apps: apps?.length ? apps : null, skills: skills?.length ? skills : null };
  const written = Object.entries(values).filter(([, value]) => value !== null);
  return serializeFrontMatter(Object.fromEntries(written), body, FORMAT);
}

/** Replaces fields, and the briefing if one is given, in a file that parses. Parse the result before writing it. */
export function patchHeader(raw: string, patch: HeaderPatch, body?: string): string {
  return patchFrontMatter(raw, patch, body, FORMAT);
}

/**
 * Removes invisible characters from a project's name, which may be that of its folder. On a Mac, the folder also has
 * umlauts in two parts, and agents would not find the project by them.
 */
export function cleanProjectName(name: string): string {
  return cleanName(name).normalize('NFC');
}

/** Returns a typed goal in the form in which it is stored: on one line and cut to the limit. */
export function cleanGoal(goal: string): string {
  return cut(singleLine(goal), GOAL_MAX).trimEnd();
}

/** Shortens a briefing to `max` characters, or with `headingsOnly` to its headings. */
export function truncateBriefing(briefing: string, max: number, headingsOnly = false): string {
  if (!headingsOnly) return truncate(briefing, max);
  const headings = briefing.split('\n').filter((line) => /^#{1,6}\s/.test(line));
  return headings.length > 0 ? `${headings.join('\n')}\n(gekürzt — nur Überschriften)` : '(gekürzt)';
}
