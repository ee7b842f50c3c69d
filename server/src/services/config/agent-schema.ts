import { invalidDir } from '@norv/shared/computer-use/access';
import {
  COMPUTER_USE_AUTONOMIES,
  type ComputerUseSettings,
  SELECTABLE_LEVELS,
} from '@norv/shared/computer-use/settings';
import { MASCOT_IDS } from '@norv/shared/mascots/mascots';
import { AGENT_LOCATIONS, EFFORTS, HARNESS_IDS, LEVELS } from '@norv/shared/records/agent';
import { AGES, CHARACTERS, GENDERS } from '@norv/shared/team/voice';
import * as z from 'zod';
import { HEADER_MAX } from '#base/files/front-matter.ts';
import { euros, filled, headerId, shortText, text, textList, yesOrNo } from '#base/files/header-fields.ts';
import { HttpError } from '#base/http-error.ts';
import { parseSchedule } from '#base/time/schedule-language.ts';

const AUTONOMY_MESSAGE = 'careful, independent oder autopilot';
const HEARTBEAT_MESSAGE = 'z. B. off · alle 4h · alle 30min · täglich 08:00 · werktags 08:00, 14:00';
const FALLBACK_MESSAGE = 'anbieter/stimme, z. B. openai/alloy';

/**
 * How an agent sounds in calls. `provider` and `voice` decide if they are set. `wish` has the wanted qualities, from
 * which the same voice can be chosen again.
 */
const VOICE = z.strictObject({
  wish: z
    .strictObject({
      gender: z.enum(GENDERS, 'female, male oder neutral').optional(),
      age: z.enum(AGES, 'young, middle oder mature').optional(),
      character: z
        .array(z.enum(CHARACTERS, `Liste aus ${CHARACTERS.join(', ')}`), 'Liste, z. B. [calm, warm]')
        .max(3, 'höchstens 3 Eigenschaften')
        .optional(),
      language: text().min(2, 'Sprache, z. B. de').optional(),
    })
    .optional(),
  provider: filled().optional(),
  voice: filled().optional(),
  model: filled().nullish(),
  tempo: z.number('Zahl, z. B. 1.05').min(0.5, 'mindestens 0.5').max(2, 'höchstens 2').optional(),
  fallback: text(FALLBACK_MESSAGE)
    .regex(/^[^/\s]+\/[^/\s]+$/, FALLBACK_MESSAGE)
    .optional(),
});

/** The header of an `AGENT.md`: the allowed values of each field, the German error messages and the default values. */
export const AGENT_HEADER = z.strictObject({
  id: headerId().optional(),
  name: shortText(40),
  role: shortText(160),
  color: z
    .string('Farbe als #rrggbb')
    .regex(/^#[0-9a-f]{6}$/i, 'Farbe als #rrggbb')
    .optional(),
  /** A string is accepted as well as a number, because YAML reads 05 as the number 5. */
  mascot: z
    .preprocess(
      (value) => (Number.isInteger(value) ? String(value).padStart(2, '0') : value),
      z.enum(MASCOT_IDS, 'Figur 01 bis 14').nullish(),
    )
    .transform((value) => value ?? null),
  department: text().nullish().default(null),
  level: z.enum(LEVELS, 'L0, L1, L2 oder L3').default('L1'),
  harness: z.enum(HARNESS_IDS, 'claude, codex oder grok').default('claude'),
  model: filled(),
  chat_model: filled().nullish().default(null),
  effort: z.enum(EFFORTS, 'low, medium oder high').default('medium'),
  connectors: textList('Liste, z. B. [Gmail]').default([]),
  computer: z.enum(['linux', 'none'], 'linux oder none').default('linux'),
  location: z.enum(AGENT_LOCATIONS, 'server, mac oder auto').default('server'),
  heartbeat: text(HEARTBEAT_MESSAGE)
    .refine((phrase) => parseSchedule(phrase) !== null, HEARTBEAT_MESSAGE)
    .nullish()
    .default(null),
  artifact_review: yesOrNo().default(true),
  computer_use: z.enum(SELECTABLE_LEVELS, 'off, see, operate oder full').default('off'),
  computer_use_apps: textList('Liste, z. B. [Mail, Finder]')
    .nullish()
    .transform((apps) => apps ?? []),
  computer_use_dirs: textList('Liste, z. B. [~/Buchhaltung]')
    .nullish()
    .transform((dirs) => dirs ?? []),
  computer_use_autonomy: z
    .enum(COMPUTER_USE_AUTONOMIES, AUTONOMY_MESSAGE)
    .nullish()
    .transform((autonomy) => autonomy ?? 'careful'),
  voice: VOICE.optional(),

  // Older files have these fields. They are read and stored, but have no effect.
  monthly_budget_eur: euros().min(0, 'nicht negativ').default(10),
  heartbeat_budget_eur: euros().min(0.01, 'mindestens 0,01').max(20, 'höchstens 20').default(0.25),
  task_budget: yesOrNo().default(true),
  limited_until: text().nullish().default(null),
});

/** The header as written in a file, where fields may be missing. */
export type AgentHeader = z.input<typeof AGENT_HEADER>;
/** The header after parsing, with defaults for missing fields. */
export type AgentHeaderData = z.output<typeof AGENT_HEADER>;
export type VoiceConfig = z.output<typeof VOICE>;

/** The settings for what an agent may do on a person's own computer, named as in the agent record. */
export const COMPUTER_USE_FIELDS = [
  'computerUse',
  'computerUseApps',
  'computerUseDirs',
  'computerUseAutonomy',
] as const;
export type ComputerUsePatch = Partial<Record<(typeof COMPUTER_USE_FIELDS)[number], unknown>>;

/** Returns the given settings in their stored form. Throws for the first invalid one. */
export function checkComputerUse(patch: ComputerUsePatch): Partial<ComputerUseSettings> {
  const settings: Partial<ComputerUseSettings> = {};
  if (patch.computerUse !== undefined) {
    const level = SELECTABLE_LEVELS.find((known) => known === patch.computerUse);
    if (!level) throw new HttpError(400, 'computerUse: off, see, operate oder full');
    settings.level = level;
  }
  if (patch.computerUseApps !== undefined) {
    settings.apps = cleanList('computerUseApps', patch.computerUseApps);
  }
  if (patch.computerUseDirs !== undefined) {
    settings.dirs = cleanList('computerUseDirs', patch.computerUseDirs);
    for (const folder of settings.dirs) {
      const reason = invalidDir(folder);
      if (reason) throw new HttpError(400, `${folder}: ${reason}`);
    }
  }
  if (patch.computerUseAutonomy !== undefined) {
    const autonomy = COMPUTER_USE_AUTONOMIES.find((known) => known === patch.computerUseAutonomy);
    if (!autonomy) throw new HttpError(400, `computerUseAutonomy: ${AUTONOMY_MESSAGE}`);
    settings.autonomy = autonomy;
  }
  return settings;
}

function cleanList(field: string, value: unknown): string[] {
  if (!Array.isArray(value) || !value.every((item) => typeof item === 'string')) {
    throw new HttpError(400, `${field} muss eine Liste sein`);
  }
  // A member's lists are stored in the database, so the size limit for the file's header does not cover them.
  if (JSON.stringify(value).length > HEADER_MAX) {
    throw new HttpError(400, `${field} ist zu lang (max. ${HEADER_MAX} Zeichen).`);
  }
  return [...new Set(value.map((item) => item.trim()).filter((item) => item !== ''))];
}
