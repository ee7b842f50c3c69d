import { isDeepStrictEqual } from 'node:util';
import { modelFits, modelForHarness } from '@norv/shared/harness';
import { isMascotId } from '@norv/shared/mascots/mascots';
import { type Agent, type AgentVisibility, HARNESS_IDS, type Level } from '@norv/shared/records/agent';
import { settingLock } from '@norv/shared/team/agent-rights';
import { isCeo, isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { parseSchedule } from '#base/time/schedule-language.ts';
import type { AgentConfig } from '#db/store/agents.ts';
import type { Departments } from '#services/ceo/departments/index.ts';
import { asText } from '#services/text.ts';
import type { HeaderPatch } from './agent-file.ts';
import { type AgentHeaderData, checkComputerUse } from './agent-schema.ts';

/** The agent fields that can be changed, with their German names for commit messages and refusals. */
const FIELD_LABEL = {
  name: 'Name',
  role: 'Rolle',
  description: 'Stellenbeschreibung',
  level: 'Stufe',
  model: 'Modell',
  chatModel: 'Chat-Modell',
  effort: 'Aufwand',
  heartbeat: 'Herzschlag',
  artifactReview: 'Sehprüfung',
  computerUse: 'Mein Rechner',
  computerUseApps: 'Apps auf deinem Rechner',
  computerUseDirs: 'Ordner auf deinem Rechner',
  computerUseAutonomy: 'Selbstständigkeit auf deinem Rechner',
  mascot: 'Figur',
  harness: 'KI-Programm',
  computer: 'Computer',
  location: 'Arbeitsort',
  connectors: 'Konnektoren',
  color: 'Farbe',
  departmentId: 'Abteilung',
} as const satisfies Partial<Record<keyof Agent, string>>;
export type AgentField = keyof typeof FIELD_LABEL;

/** The values as the client sent them, unchecked. An undefined field stays unchanged. */
export type AgentChange = { [Field in AgentField]?: unknown };

/**
 * Converts each field's value into header fields. Values that are not checked here are checked when the patched file
 * is parsed.
 */
const HEADER: Record<
  Exclude<AgentField, 'description'>,
  (value: unknown, has: Departments['has']) => HeaderPatch
> = {
  name: (value) => ({ name: trimmed(value) }),
  role: (value) => ({ role: trimmed(value) }),
  level: (value) => ({ level: value }),
  model: (value) => ({ model: trimmed(value) }),
  chatModel: (value) => ({ chat_model: trimmed(value) || null }),
  effort: (value) => ({ effort: value }),
  computer: (value) => ({ computer: value }),
  location: (value) => ({ location: value }),
  color: (value) => ({ color: value }),
  heartbeat: (value) => ({ heartbeat: trimmed(value) || 'off' }),
  artifactReview: (value) => ({ artifact_review: value === true }),
  harness: (value) => {
    if (!HARNESS_IDS.some((id) => id === value)) {
      throw new HttpError(400, 'KI-Programm muss claude, codex oder grok sein');
    }
    return { harness: value };
  },
  mascot: (value) => {
    if (value !== null && !isMascotId(value)) throw new HttpError(400, 'mascot: Figur 01 bis 14');
    return { mascot: value };
  },
  departmentId: (value, has) => {
    if (value && !(typeof value === 'string' && has(value))) {
      throw new HttpError(400, `Abteilung „${asText(value)}“ gibt es nicht`);
    }
    return { department: value || null };
  },
  connectors: (value) => {
    if (!Array.isArray(value) || !value.every((name) => typeof name === 'string')) {
      throw new HttpError(400, 'connectoren muss eine Liste von Namen sein');
    }
    return { connectors: [...new Set(value.map((name) => name.trim()).filter((name) => name !== ''))] };
  },
  computerUse: (value) => ({ computer_use: checkComputerUse({ computerUse: value }).level }),
  computerUseApps: (value) => ({ computer_use_apps: checkComputerUse({ computerUseApps: value }).apps }),
  computerUseDirs: (value) => ({ computer_use_dirs: checkComputerUse({ computerUseDirs: value }).dirs }),
  computerUseAutonomy: (value) => {
    const { autonomy } = checkComputerUse({ computerUseAutonomy: value });
    return { computer_use_autonomy: autonomy === 'careful' ? null : autonomy };
  },
};

/** Converts a change into header fields. The job description is left out, because it stands below the header. */
export function headerChange(
  { description: _, ...change }: AgentChange,
  current: AgentHeaderData,
  has: Departments['has'],
): HeaderPatch {
  const patch: HeaderPatch = {};
  for (const [field, value] of Object.entries(change)) {
    if (value !== undefined && isHeaderField(field)) Object.assign(patch, HEADER[field](value, has));
  }
  return { ...patch, ...fittingModels(patch, current) };
}

/** "Name, Rolle" */
export function labels(fields: readonly string[]): string {
  return fields.map((field) => (isField(field) ? FIELD_LABEL[field] : field)).join(', ');
}

/**
 * Throws 403 if the person may not make this change (`settingLock`). `visibility` is the agent's visibility after the
 * request.
 */
export function assertPersonMay(
  person: string,
  agent: Agent,
  next: AgentConfig,
  visibility: AgentVisibility = agent.visibility,
): void {
  const differing = (Object.keys(FIELD_LABEL) as AgentField[]).filter(
    (field) => !isDeepStrictEqual(agent[field], next[field]),
  );
  const locked = differing.filter((field) => settingLock(agent, field, person, next[field]) !== null);
  const [first] = locked;
  if (first && isCeo(agent.id)) {
    throw new HttpError(403, `Beim CEO ändert nur der Besitzer: ${labels(locked)}.`);
  }
  if (first) throw new HttpError(403, settingLock(agent, first, person, next[first]) ?? '');
  if (visibility !== agent.visibility) assertMayShare(person, visibility, next);
}

/**
 * Throws 403 if only the owner may create an agent with these values or give it to everybody. A shared agent acts with the
 * logins of whoever talks to it: at L3 without asking, and with connectors in the owner's account. Its check-ins run in
 * the owner's chat.
 */
export function assertMayShare(
  person: string,
  visibility: AgentVisibility,
  {
    level,
    heartbeat,
    connectors = [],
  }: { level: Level; heartbeat?: string | null; connectors?: readonly string[] },
): void {
  if (isOwner(person) || visibility !== 'norv') return;
  if (level === 'L3') throw new HttpError(403, 'Agenten für alle auf Stufe L3 ändert nur der Besitzer.');
  if (parseSchedule(heartbeat)?.kind !== 'off') {
    throw new HttpError(
      403,
      'Agenten mit Herzschlag gibt nur der Besitzer für alle frei, denn dabei arbeiten sie dann mit seinen Zugängen. Schalte ihn vorher aus.',
    );
  }
  if (connectors.length === 0) return;
  throw new HttpError(
    403,
    'Agenten mit Konnektoren gibt nur der Besitzer für alle frei, denn sie gehören zu seinem Konto. Nimm sie vorher heraus.',
  );
}

/** After a change of harness, replaces models that the new harness does not have by its models of the same rank. */
function fittingModels({ harness, ...patch }: HeaderPatch, current: AgentHeaderData): HeaderPatch {
  const to = HARNESS_IDS.find((id) => id === harness);
  if (!to || to === current.harness) return {};
  const model = patch.model ?? current.model;
  const chatModel = patch.chat_model === undefined ? current.chat_model : patch.chat_model;
  const fitted: HeaderPatch = {};
  if (typeof model === 'string' && !modelFits(to, model)) {
    fitted.model = modelForHarness(current.harness, to, model);
  }
  if (typeof chatModel === 'string' && !modelFits(to, chatModel)) {
    fitted.chat_model = modelForHarness(current.harness, to, chatModel, 'chatModel');
  }
  return fitted;
}

function isField(name: string): name is AgentField {
  return Object.hasOwn(FIELD_LABEL, name);
}

function isHeaderField(name: string): name is keyof typeof HEADER {
  return Object.hasOwn(HEADER, name);
}

function trimmed(value: unknown): unknown {
  return typeof value === 'string' ? value.trim() : value;
}
