import { HARNESSES, modelFits } from '@norv/shared/harness';
import { type Agent, EFFORTS, type SettingField } from '@norv/shared/records/agent';
import type { Department } from '@norv/shared/records/project';
import { settingOptions } from '@norv/shared/setting-options';
import { MEMORY_MAX } from '@norv/shared/team/memory-sections';
import { parseSchedule } from '#base/time/schedule-language.ts';
import type { AgentChange } from '#services/config/fields.ts';
import { withoutComments } from '#services/config/templates.ts';
import type { SettingCardsEngine } from './index.ts';

interface Setting {
  /** The name of the setting on cards. */
  label: string;
}

/** A setting of an agent. Values are texts, in the form in which a card shows them. */
export interface AgentSetting extends Setting {
  /** The argument of `propose_setting` that proposes a value. */
  argument: string;
  /** Only the reception and the CEO may propose this setting, when the person asked for it. */
  needsPersonsRequest?: true;
  /** The current value. Pass the agent with the settings of the person who sees the card (`store.agentFor`). */
  current(agent: Agent, engine: SettingCardsEngine): string;
  /** Converts a given value to the form on the card. Null if it names something that does not exist. */
  normalize?(given: string, engine: SettingCardsEngine): string | null;
  /** Returns why the agent cannot have this value, or null. */
  refusal?(value: string, agent: Agent): string | null;
  /** Converts a value to a change of the agent's file. Missing for the memory, which is a separate file. */
  change?(value: string, engine: SettingCardsEngine): AgentChange;
}

const NAME_MAX = 40;

/**
 * All fields that a setting card may hold. Entries without `argument` belong to projects, or to old cards that still
 * need their label.
 */
const SETTINGS: Readonly<Record<SettingField, Setting | AgentSetting>> = {
  name: {
    label: 'Name',
    argument: 'name',
    current: ({ name }) => name,
    refusal: (name) => (name.length > NAME_MAX ? `Name: höchstens ${NAME_MAX} Zeichen.` : null),
    change: (name) => ({ name }),
  },
  role: {
    label: 'Rolle',
    argument: 'role',
    current: ({ role }) => role,
    change: (role) => ({ role }),
  },
  model: {
    label: 'Modell (Aufträge)',
    argument: 'model',
    current: ({ model }) => model,
    refusal: unknownModel,
    change: (model) => ({ model }),
  },
  chatModel: {
    label: 'Modell (Chat)',
    argument: 'chat_model',
    current: ({ chatModel, model }) => chatModel ?? model,
    refusal: unknownModel,
    change: (chatModel) => ({ chatModel }),
  },
  effort: {
    label: 'Aufwand',
    argument: 'effort',
    current: ({ effort }) => effort,
    refusal: (value) =>
      EFFORTS.some((effort) => effort === value) ? null : 'Aufwand: low, medium oder high.',
    change: (effort) => ({ effort }),
  },
  heartbeat: {
    label: 'Herzschlag',
    argument: 'heartbeat',
    current: ({ heartbeat }) => heartbeat ?? 'off',
    refusal: (phrase) =>
      parseSchedule(phrase)
        ? null
        : 'Herzschlag: z. B. off · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00.',
    change: (heartbeat) => ({ heartbeat }),
  },
  instructions: {
    label: 'Stellenbeschreibung',
    argument: 'instructions',
    current: ({ description }) => description,
    change: (description) => ({ description }),
  },
  memory: {
    label: 'Gedächtnis',
    argument: 'memory',
    current: (agent, { config }) => config.memory('agent', agent),
    refusal: (text) =>
      withoutComments(text).length > MEMORY_MAX
        ? `Gedächtnis zu lang (max. ${MEMORY_MAX} Zeichen) — weiter verdichten.`
        : null,
  },
  computerUse: {
    label: 'Mein Rechner: Stufe',
    argument: 'computer_use',
    current: ({ computerUse }) => computerUse,
    refusal: (level) =>
      isOption('computerUse', level) ? null : 'Mein Rechner: off, see, operate oder full.',
    change: (computerUse) => ({ computerUse }),
  },
  computerUseApps: {
    label: 'Mein Rechner: Apps',
    argument: 'computer_use_apps',
    current: ({ computerUseApps }) => computerUseApps.join(', '),
    normalize: (given) => listed(given).join(', '),
    change: (apps) => ({ computerUseApps: listed(apps) }),
  },
  computerUseDirs: {
    label: 'Mein Rechner: Ordner',
    argument: 'computer_use_dirs',
    current: ({ computerUseDirs }) => computerUseDirs.join(', '),
    normalize: (given) => listed(given).join(', '),
    change: (folders) => ({ computerUseDirs: listed(folders) }),
  },
  computerUseAutonomy: {
    label: 'Mein Rechner: Selbstständigkeit',
    argument: 'computer_use_autonomy',
    current: ({ computerUseAutonomy }) => computerUseAutonomy,
    refusal: (autonomy) =>
      isOption('computerUseAutonomy', autonomy)
        ? null
        : 'Selbstständigkeit: careful, independent oder autopilot.',
    change: (computerUseAutonomy) => ({ computerUseAutonomy }),
  },
  level: {
    label: 'Vertrauensstufe',
    argument: 'level',
    needsPersonsRequest: true,
    current: ({ level }) => level,
    refusal: (level) => (isOption('level', level) ? null : 'Vertrauensstufe: L0, L1, L2 oder L3.'),
    change: (level) => ({ level }),
  },
  department: {
    label: 'Abteilung',
    argument: 'department',
    needsPersonsRequest: true,
    current: ({ departmentId }, { departments }) => departmentName(departmentId, departments.all()),
    normalize: (given, { departments }) => {
      const id = departmentRef(given, departments.all());
      return id === undefined ? null : departmentName(id, departments.all());
    },
    change: (name, { departments }) => ({ departmentId: departmentRef(name, departments.all()) }),
  },
  monthlyBudgetEur: { label: 'Monatsbudget (€)' },
  goal: { label: 'Ziel' },
  status: { label: 'Status' },
  briefing: { label: 'Briefing' },
  lead: { label: 'Leitung' },
  members: { label: 'Mitglieder' },
  inherits: { label: 'Briefing der Eltern' },
  project: { label: 'Projekt' },
};

export function settingLabel(field: SettingField): string {
  return SETTINGS[field].label;
}

/** Returns the definition of an agent's setting, or null if the field is not one. */
export function agentSetting(field: SettingField): AgentSetting | null {
  const setting = SETTINGS[field];
  return 'argument' in setting ? setting : null;
}

/** Whether the value is one of the field's options. Fields with free text accept every value. */
export function isOption(field: SettingField, value: string): boolean {
  return settingOptions(field)?.some((option) => option.value === value) ?? true;
}

const NO_DEPARTMENT = 'Ohne Abteilung';
const NO_DEPARTMENT_WORDS = ['', 'ohne abteilung', 'ohne', 'keine'];

/**
 * Finds a department by id or name. Returns null if the text means no department, and undefined if there is no match.
 */
export function departmentRef(text: string, departments: readonly Department[]): string | null | undefined {
  const wanted = text.trim().toLowerCase();
  if (NO_DEPARTMENT_WORDS.includes(wanted)) return null;
  const byId = departments.find(({ id }) => id === wanted);
  return (byId ?? departments.find(({ name }) => name.trim().toLowerCase() === wanted))?.id;
}

function departmentName(departmentId: string | null, departments: readonly Department[]): string {
  return departments.find(({ id }) => id === departmentId)?.name ?? NO_DEPARTMENT;
}

/** Splits a list that an agent or a person wrote with commas or line breaks. */
function listed(text: string): string[] {
  const items = text.split(/[,\n]/).map((item) => item.trim());
  return [...new Set(items.filter((item) => item !== ''))];
}

function unknownModel(model: string, { harness }: Agent): string | null {
  if (modelFits(harness, model)) return null;
  const { name, models } = HARNESSES[harness];
  const possible = models.map(({ id }) => id).join(', ');
  return `Unbekanntes Modell „${model}“ für ${name} — möglich: ${possible}. Das KI-Programm selbst kann nur der Nutzer im Profil wechseln.`;
}
