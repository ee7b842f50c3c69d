/*
 * Produces voice wishes in two ways: by filtering untrusted input down to known values, or by
 * guessing from an agent's name and role. The guess looks up the first name in two fixed lists and
 * the role in an ordered table of patterns. Both have a fallback, so a default wish has a gender
 * and traits even for empty texts.
 */
import { fields } from '@norv/shared/json';
import { AGES, CHARACTERS, GENDERS, type VoiceCharacter, type VoiceWish } from '@norv/shared/team/voice';
import { languageCode, MULTILINGUAL } from './languages.ts';

/** Reads a wish from a model or a client, and drops unknown values. Null if nothing is left. */
export function readVoiceWish(raw: unknown): VoiceWish | null {
  if (typeof raw !== 'object' || raw === null) return null;
  const { gender, age, language, character } = fields(raw);
  const wish: VoiceWish = {};
  // `find` returns the listed value with its narrow type, so `raw` needs no cast.
  const knownGender = GENDERS.find((known) => known === gender);
  if (knownGender) wish.gender = knownGender;
  const knownAge = AGES.find((known) => known === age);
  if (knownAge) wish.age = knownAge;
  const code = languageCode(language);
  // A wish names one language, so the multilingual marker counts as no wish.
  if (code && code !== MULTILINGUAL) wish.language = code;
  if (Array.isArray(character)) {
    // Filtering and removing duplicates come before the cut to three, so unknown or repeated
    // traits take no place from valid ones.
    const traits = new Set(character.filter((trait): trait is VoiceCharacter => CHARACTERS.includes(trait)));
    if (traits.size) wish.character = [...traits].slice(0, 3);
  }
  return Object.keys(wish).length ? wish : null;
}

/** A default wish for an agent, derived from its first name and its role. */
export function wishFrom(name: string, role: string): VoiceWish {
  // Copies the traits, because the array in the table is shared by all agents whose role matches
  // that row.
  return { gender: genderOf(name), character: [...traitsFor(role)] };
}

function genderOf(name: string): VoiceWish['gender'] {
  const first = name.trim().split(/\s+/)[0]?.toLowerCase() ?? '';
  if (FEMALE_NAMES.has(first)) return 'female';
  if (MALE_NAMES.has(first)) return 'male';
  // The ending is only a guess for names in neither list. A man's name that ends in "a" must be in
  // `MALE_NAMES`, or it counts as female.
  return first.endsWith('a') ? 'female' : 'neutral';
}

function traitsFor(role: string): readonly VoiceCharacter[] {
  const text = role.toLowerCase();
  // The patterns are lower case, hence the lowered text. Row order decides between several
  // matches: "Texte für Social Media" meets "social" before "text" and gets energetic and
  // friendly.
  return ROLE_TRAITS.find(([words]) => words.test(text))?.[1] ?? ['friendly', 'clear'];
}

/** Traits for words in a role. The first matching row is used. */
const ROLE_TRAITS: readonly [RegExp, readonly VoiceCharacter[]][] = [
  [/buchhalt|finanz|steuer|beleg|rechnung|controlling|recht|vertrag/, ['factual', 'calm']],
  [/support|kunde|service|empfang|betreu|community/, ['friendly', 'warm']],
  [/vertrieb|sales|marketing|social|kampagne|pitch/, ['energetic', 'friendly']],
  [/recherch|analys|daten|seo|preis|research/, ['clear', 'factual']],
  [/code|entwick|devops|server|hosting|technik|it(?![\p{L}\p{N}_])/u, ['clear', 'calm']],
  [/schreib|text|redaktion|lektor|content/, ['warm', 'clear']],
];

/**
 * Entries must be lower case, because `genderOf` lowers the name before it looks here.
 */
const FEMALE_NAMES = names(`
  ada anna anne anja antje birgit britta brigitte carla carmen charlotte clara christiane christine doris
  dagmar edith elisabeth elke ella emily emma esther eva frieda gabriele gerda gisela greta hanna hannah
  heike helene ida ines ingrid iris jule julia karin katharina katrin klara lea lena leonie lilli lotte
  luise maja maren margarete marie marlene martha mia nele nina paula rosa ruth sophie wilma
`);

const MALE_NAMES = names(`
  albert alexander anton arne arthur ben bernd bruno carl christian daniel david emil erik ernst felix finn
  frank franz friedrich fritz georg hans heinrich henri hugo jakob jan jonas julius karl konrad kurt lars
  leo leon lukas martin max moritz oskar otto paul peter theo thomas tim
`);

/**
 * A function declaration is hoisted, so the constants above can call it while the module loads.
 * Without `trim`, the line breaks around a list would add an empty entry, and an empty name would
 * then count as female.
 */
function names(list: string): ReadonlySet<string> {
  return new Set(list.trim().split(/\s+/));
}
