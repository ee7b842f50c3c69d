/**
 * The fields of a project that the CEO can change. Each has one row with its current value as a card shows it, and with
 * the check that turns a given value into a change. A tool call and a person's click use the same checks.
 */

import type { Agent, ProjectSettingField } from '@norv/shared/records/agent';
import type { Department, Project } from '@norv/shared/records/project';
import { departmentPath } from '@norv/shared/team/departments';
import { singleLine, truncate, unsafeName } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { unixLines } from '#db/text-files.ts';
import type { Engine } from '#engine/index.ts';
import { distinctName, namedAgent, sameNameRefusal } from '#services/named-agent.ts';
import { agentFrom } from '#services/projects/lookup.ts';
import { GOAL_MAX, PROJECT_NAME_MAX, UNSAFE_NAME_TEXT } from '#services/projects/project-file.ts';
import { BRIEFING_MAX } from '#services/projects/proposals/propose.ts';
import type { ProjectPatch } from '#services/projects/types.ts';
import { asText, normalizedName } from '#services/text.ts';
import { proposedDepartment } from '../departments/reference.ts';

/** The fields in the order of a card's rows. */
export const PROJECT_FIELDS = [
  'name',
  'goal',
  'status',
  'lead',
  'members',
  'department',
  'inherits',
  'briefing',
] as const satisfies readonly (ProjectSettingField | 'name' | 'department')[];
export type ProjectField = (typeof PROJECT_FIELDS)[number];

/** The fields that grant no rights and reach no prompt as free text, so that they need no card. */
export const DIRECT_FIELDS: readonly ProjectField[] = ['name', 'status'];

/** Longer lists of members are refused before they are searched for names. */
const MEMBERS_TEXT_MAX = 10_000;

const NO_LEAD = 'Keine Leitung';
const NO_DEPARTMENT = 'Keine eigene (erbt)';
const NONE_WORDS = ['', 'keine', 'keiner', 'ohne', '—', '-', 'erbt'];

const STATUSES: Readonly<Record<string, string>> = {
  active: 'active',
  paused: 'paused',
  done: 'done',
  aktiv: 'active',
  pausiert: 'paused',
  fertig: 'done',
};

const YES = ['true', 'ja', 'yes'];
const NO = ['false', 'nein', 'no'];

/** A project with everything that its values are read from and checked against. */
export interface FieldScope {
  project: Project;
  store: Store;
  projects: Pick<Engine['projects'], 'briefing'>;
  departments: readonly Department[];
  /** The agents that the people behind the conversation see. */
  agents: readonly Agent[];
}

/** A validated value: the change for the project service, and the text for the card. */
export interface FieldValue {
  patch: ProjectPatch;
  shown: string;
}

interface FieldRule {
  current(scope: FieldScope): string;
  /** Throws `HttpError` with a German sentence for a value that cannot be used. */
  parse(given: unknown, scope: FieldScope): FieldValue;
}

const RULES: Readonly<Record<ProjectField, FieldRule>> = {
  name: { current: ({ project }) => project.name, parse: parseName },
  goal: {
    current: ({ project }) => project.goal,
    parse: (given) => {
      const goal = singleLine(asText(given));
      if (goal.length > GOAL_MAX) refuse(`Ziel: höchstens ${GOAL_MAX} Zeichen, ein Satz.`);
      return { patch: { goal }, shown: goal };
    },
  },
  status: {
    current: ({ project }) => project.status,
    parse: (given) => {
      const word = normalizedName(asText(given));
      if (word === 'archived' || word === 'archiviert') {
        refuse('Archivieren ist kein Status — das macht der Nutzer selbst im Menü des Projekts.');
      }
      const status = Object.hasOwn(STATUSES, word) ? STATUSES[word] : undefined;
      if (!status) return refuse('Status: active, paused oder done.');
      return { patch: { status }, shown: status };
    },
  },
  lead: {
    current: ({ project, store, agents }) =>
      project.lead ? (agentName(store, agents, project.lead) ?? project.lead) : NO_LEAD,
    parse: (given, { agents }) => {
      const reference = asText(given).trim();
      if (isNone(reference, NO_LEAD)) return { patch: { lead: null }, shown: NO_LEAD };
      const lead = mustAgent(reference, agents);
      return { patch: { lead: lead.id }, shown: distinctName(lead, agents) };
    },
  },
  members: {
    current: ({ project, store, agents }) =>
      project.members.map((id) => agentName(store, agents, id) ?? id).join(', '),
    parse: (given, { agents }) => {
      const members = Array.isArray(given)
        ? given
            .map((reference) => asText(reference).trim())
            .filter((reference) => reference !== '')
            .map((reference) => mustAgent(reference, agents))
        : membersIn(asText(given), agents);
      const distinct = [...new Set(members)];
      return {
        patch: { members: distinct.map(({ id }) => id) },
        shown: distinct.map((agent) => distinctName(agent, agents)).join(', '),
      };
    },
  },
  department: {
    current: ({ project, departments }) => {
      const own = departments.find(({ id }) => id === project.departmentId);
      return own ? departmentPath(own.id, departments) : NO_DEPARTMENT;
    },
    parse: (given, { departments }) => {
      const reference = asText(given).trim();
      if (isNone(reference, NO_DEPARTMENT)) return { patch: { departmentId: null }, shown: NO_DEPARTMENT };
      const departmentId = proposedDepartment(reference, departments);
      if (departmentId) return { patch: { departmentId }, shown: departmentPath(departmentId, departments) };
      const paths = departments.map(({ id }) => departmentPath(id, departments)).join(', ') || 'keine';
      return refuse(
        `Abteilung „${truncate(reference, 200)}“ gibt es nicht oder mehrfach — mit Pfad angeben: ${paths}.`,
      );
    },
  },
  inherits: {
    current: ({ project }) => String(project.inherits),
    parse: (given) => {
      const word = normalizedName(asText(given));
      if (!YES.includes(word) && !NO.includes(word)) refuse('inherits: true oder false.');
      const inherits = YES.includes(word);
      return { patch: { inherits }, shown: String(inherits) };
    },
  },
  briefing: {
    current: ({ project, projects }) => projects.briefing(project),
    parse: (given) => {
      const briefing = unixLines(asText(given)).trim();
      if (briefing.length > BRIEFING_MAX) refuse(`Briefing zu lang (max. ${BRIEFING_MAX} Zeichen).`);
      return { patch: { briefing }, shown: briefing };
    },
  },
};

export function isProjectField(field: string): field is ProjectField {
  return PROJECT_FIELDS.some((known) => known === field);
}

/** The project's present value, as a card shows it. */
export function currentValue(field: ProjectField, scope: FieldScope): string {
  return RULES[field].current(scope).trim();
}

/** Checks a value from a tool call or from a card. Throws `HttpError` with a German sentence. */
export function parseValue(field: ProjectField, given: unknown, scope: FieldScope): FieldValue {
  return RULES[field].parse(given, scope);
}

function parseName(given: unknown, { project, store }: FieldScope): FieldValue {
  const text = asText(given);
  // Check this before collapsing white space, so that a line break is refused and not turned into a space.
  if (unsafeName(text)) refuse(UNSAFE_NAME_TEXT);
  const name = singleLine(text);
  if (!name || name.length > PROJECT_NAME_MAX) refuse(`Name: 1–${PROJECT_NAME_MAX} Zeichen.`);
  const sibling = store
    .projects()
    .find(
      (other) =>
        other.id !== project.id &&
        other.parentId === project.parentId &&
        normalizedName(other.name) === normalizedName(name),
    );
  if (sibling) {
    throw new HttpError(
      409,
      `Ein Projekt „${sibling.name}“ gibt es auf dieser Ebene schon — such einen anderen Namen.`,
    );
  }
  return { patch: { name }, shown: name };
}

/** Reads names that are separated by commas or line breaks. The name of a known agent may itself contain a comma. */
function membersIn(text: string, agents: readonly Agent[]): Agent[] {
  if (text.length > MEMBERS_TEXT_MAX) refuse('Mitglieder: nur Namen, mit Komma getrennt.');
  const byLength = agents
    .map((agent) => ({ agent, name: distinctName(agent, agents) }))
    .sort((a, b) => b.name.length - a.name.length);
  const found: Agent[] = [];
  for (let rest = text.trim(); rest !== ''; ) {
    const named = byLength.find(
      ({ name }) =>
        rest.slice(0, name.length).toLowerCase() === name.toLowerCase() &&
        /^\s*(?:[,\n]|$)/.test(rest.slice(name.length)),
    );
    const item = named ? rest.slice(0, named.name.length) : (/^[^,\n]*/.exec(rest)?.[0] ?? '');
    if (item.trim()) found.push(named?.agent ?? mustAgent(item.trim(), agents));
    rest = rest.slice(item.length).replace(/^\s*,?\s*/, '');
  }
  return found;
}

function mustAgent(reference: string, agents: readonly Agent[]): Agent {
  const named = namedAgent(agents, reference);
  if (named) return named;
  const names = agents.map((agent) => distinctName(agent, agents));
  const isAmbiguous = sameNameRefusal(agents, reference) !== null;
  const agent = agents[names.indexOf(reference)] ?? (isAmbiguous ? null : agentFrom(reference, agents));
  if (agent) return agent;
  const count = isAmbiguous ? 'mehrfach' : 'nicht';
  const list = names.join(', ') || '(keine)';
  return refuse(`Agent „${truncate(reference, 200)}“ gibt es ${count}. Agenten: ${list}.`);
}

/**
 * The agent's name as `distinctName` writes it; null if it does not exist or is another person's private agent.
 * `agents` are those that the person sees.
 */
export function agentName(store: Store, agents: readonly Agent[], agentId: string): string | null {
  const seen = agents.find(({ id }) => id === agentId);
  if (seen) return distinctName(seen, agents);
  // Archived agents are in no list, but their names may be shown.
  const agent = store.agent(agentId);
  return agent && agent.visibility !== 'private' ? agent.name : null;
}

function isNone(reference: string, label: string): boolean {
  const word = normalizedName(reference);
  return NONE_WORDS.includes(word) || word === normalizedName(label);
}

function refuse(message: string): never {
  throw new HttpError(400, message);
}
