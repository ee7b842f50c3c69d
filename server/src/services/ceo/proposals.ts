/**
 * Reads the proposals of the reception and the CEO: new agents, departments and changes. Faulty parts of a model's
 * answer are dropped or corrected. Nothing takes effect before a person accepts a card.
 */

import { type Fields, isRecord, listOf, parseJson } from '@norv/shared/json';
import { INSTRUCTIONS_MAX, MESSAGE_MAX } from '@norv/shared/limits';
import { type AgentProposal, type DepartmentProposal, HARNESS_IDS, LEVELS } from '@norv/shared/records/agent';
import type { AgentProposalCard, TeamProposalCard } from '@norv/shared/records/cards';
import type { Department } from '@norv/shared/records/project';
import { cut, singleLine } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { normalizedName } from '#services/text.ts';
import { readVoiceWish } from '#services/voice/wishes.ts';

/** Most agents in one proposal. */
export const MAX_TEAM = 12;

const MAX_DEPARTMENTS = 8;
const MAX_SETTING_CHANGES = 12;
const MAX_FACTS = 5;

/**
 * The settings of an agent that the reception may propose to change. The reception reads attachments and old
 * messages, which can contain hidden instructions, so memory and computer use are not among them.
 */
export const CONCIERGE_SETTING_FIELDS = [
  'rationale',
  'name',
  'role',
  'instructions',
  'model',
  'chat_model',
  'effort',
  'heartbeat',
  'level',
  'department',
] as const;
type ConciergeSettingField = (typeof CONCIERGE_SETTING_FIELDS)[number];

export interface ConciergeAnswer {
  /** The message to the person. */
  response: string;
  proposals: AgentProposal[];
  departments: DepartmentProposal[];
  /** The agent to whom the person's message is to be handed. */
  forwardTo: string | null;
  settingChanges: { agent: string; fields: Partial<Record<ConciergeSettingField, unknown>> }[];
  remember: { fact: string; rationale: string }[];
}

/** A proposed team whose departments are matched with the existing ones. */
export interface Team {
  proposals: AgentProposal[];
  /** Only those that don't exist yet. */
  departments: DepartmentProposal[];
}

/** Reads the reception's answer: an object, or a text that contains one as JSON. */
export function parseConcierge(raw: unknown): ConciergeAnswer {
  const answer = typeof raw === 'string' ? (jsonIn(raw) ?? { response: raw }) : isRecord(raw) ? raw : {};
  const proposed = Array.isArray(answer.agent_proposals) ? answer.agent_proposals : [answer.agent_proposal];
  return {
    response: asText(answer.response).trim(),
    proposals: proposed
      .map((item) => readProposal(item, 'voice_wish', 'first_message'))
      .filter((proposal) => proposal !== null)
      .slice(0, MAX_TEAM),
    departments: readDepartmentList(
      listOf(answer.departments).map((item) =>
        isRecord(item) ? { ...item, parentId: item.parent ?? item.parentId } : item,
      ),
    ),
    forwardTo: shortText(answer.forward_to, 40),
    settingChanges: listOf(answer.setting_changes).flatMap(readSettingChange).slice(0, MAX_SETTING_CHANGES),
    remember: listOf(answer.remember)
      .map((item) => {
        if (typeof item === 'string') return { fact: item, rationale: '' };
        const { fact, rationale } = isRecord(item) ? item : {};
        return { fact: asText(fact), rationale: asText(rationale) };
      })
      .filter(({ fact }) => fact.trim())
      .slice(0, MAX_FACTS),
  };
}

/** The agents of a team card, as the person sent them back. */
export function readProposalList(raw: unknown): AgentProposal[] {
  if (!Array.isArray(raw)) throw new HttpError(400, 'proposals muss eine Liste sein');
  return raw
    .flatMap((item) => {
      const proposal = readProposal(item, 'voiceWish', 'firstMessage');
      const id = isRecord(item) ? shortText(item.id, 40) : null;
      return proposal ? { ...proposal, ...(id && { id }) } : [];
    })
    .slice(0, MAX_TEAM);
}

/** Reads proposed departments, and gives each a unique key. */
export function readDepartmentList(raw: unknown): DepartmentProposal[] {
  const departments: DepartmentProposal[] = [];
  const taken = new Set<string>();
  for (const item of listOf(raw)) {
    if (departments.length === MAX_DEPARTMENTS) break;
    if (!isRecord(item) || typeof item.name !== 'string') continue;
    const name = cut(singleLine(item.name), 40).trim();
    if (!name) continue;
    let number = departments.length + 1;
    const wished = shortText(item.key, 40) ?? `new:${number}`;
    let key = wished;
    while (taken.has(key)) key = `${wished}:${number++}`;
    taken.add(key);
    departments.push({ key, name, parentId: shortText(item.parentId, Number.POSITIVE_INFINITY) });
  }
  return departments;
}

/** Matches the departments of a team with the existing ones. New ones get placeholders. */
export function normalizeTeam(
  proposals: AgentProposal[],
  departments: DepartmentProposal[],
  existing: Department[],
): Team {
  const existingIds = new Set(existing.map((department) => department.id));
  /** Maps all names and ids by which a proposal can refer to a department to its id or placeholder. */
  const references = new Map<string, string>();
  for (const { id, name } of existing) references.set(normalizedName(id), id).set(normalizedName(name), id);

  const added: DepartmentProposal[] = [];
  for (const { key, name, parentId } of departments) {
    const known = references.get(normalizedName(name));
    if (known !== undefined && existingIds.has(known)) {
      references.set(normalizedName(key), known);
      continue;
    }
    const placeholder = `new:${added.length + 1}`;
    added.push({ key: placeholder, name, parentId: rootDepartment(parentId, existing) });
    references.set(normalizedName(key), placeholder).set(normalizedName(name), placeholder);
  }

  return {
    proposals: proposals.map(({ department, ...proposal }) => {
      const settled = department ? references.get(normalizedName(department)) : undefined;
      return settled === undefined ? proposal : { ...proposal, department: settled };
    }),
    departments: added,
  };
}

/** Removes the department of a proposed agent unless it exists. For a single agent, no new departments are created. */
export function withExistingDepartment(proposal: AgentProposal, existing: Department[]): AgentProposal {
  const { department, ...rest } = proposal;
  return !department || existing.some(({ id }) => id === department) ? proposal : rest;
}

/** The card for a proposal; null if there is nothing to propose. */
export function proposalCard({ proposals, departments }: Team): AgentProposalCard | TeamProposalCard | null {
  const [only, ...others] = proposals;
  if (only && !others.length && !departments.length) {
    return { type: 'agent-proposal', proposal: only, status: 'open' };
  }
  if (!only && !departments.length) return null;
  return { type: 'team-proposal', proposals, departments, status: 'open' };
}

/** The default text of an answer that has none, such as "3 Agenten in 2 neuen Abteilungen". */
export function teamSummary(agents: number, departments: number): string {
  const newDepartments = (ending: string) =>
    departments === 1 ? `1 neue${ending} Abteilung` : `${departments} neue${ending} Abteilungen`;
  if (!agents) return newDepartments('');
  const people = agents === 1 ? '1 Agent' : `${agents} Agenten`;
  return departments ? `${people} in ${newDepartments('n')}` : people;
}

/** Reads one proposed agent; null if it is invalid. Models and cards use different names for two of the fields. */
function readProposal(
  item: unknown,
  voiceField: 'voice_wish' | 'voiceWish',
  messageField: 'first_message' | 'firstMessage',
): AgentProposal | null {
  if (!isRecord(item) || typeof item.name !== 'string' || typeof item.role !== 'string') return null;
  const harness = HARNESS_IDS.find((known) => known !== 'claude' && known === item.harness);
  const voiceWish = readVoiceWish(item[voiceField]);
  const department = shortText(item.department, 60);
  const visibility =
    item.private === true || item.visibility === 'private'
      ? 'private'
      : item.visibility === 'norv'
        ? 'norv'
        : null;
  return {
    name: cut(item.name.trim(), 40),
    role: cut(item.role.trim(), 120),
    description: cut(asText(item.description).trim(), INSTRUCTIONS_MAX),
    level: LEVELS.find((known) => known === item.level) ?? 'L1',
    monthlyBudgetEur: 0,
    firstMessage: cut(asText(item[messageField]).trim(), MESSAGE_MAX),
    ...(harness && { harness }),
    ...(voiceWish && { voiceWish }),
    ...(department && { department }),
    ...(department && item.leads === true && { leads: true }),
    ...(visibility && { visibility }),
    ...(item.incognito === true && { incognito: true }),
  };
}

function readSettingChange(item: unknown): ConciergeAnswer['settingChanges'] {
  if (!isRecord(item)) return [];
  const agent = shortText(item.agent, 60);
  if (!agent) return [];
  const given = CONCIERGE_SETTING_FIELDS.filter((field) => item[field] !== undefined && item[field] !== null);
  return [{ agent, fields: Object.fromEntries(given.map((field) => [field, item[field]])) }];
}

/** The object between the first and the last brace of a text. */
function jsonIn(text: string): Fields | null {
  const start = text.indexOf('{');
  const end = text.lastIndexOf('}');
  if (start < 0 || end < start) return null;
  const value = parseJson(text.slice(start, end + 1));
  return isRecord(value) ? value : null;
}

function rootDepartment(wished: string | null, existing: Department[]): string | null {
  if (!wished) return null;
  const match = existing.find(
    ({ id, name, parentId }) =>
      !parentId && (id === wished || normalizedName(name) === normalizedName(wished)),
  );
  return match?.id ?? null;
}

/** The text, trimmed and shortened; null if it is empty or no text. */
function shortText(value: unknown, length: number): string | null {
  const text = typeof value === 'string' ? value.trim() : '';
  return text ? cut(text, length) : null;
}

function asText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
