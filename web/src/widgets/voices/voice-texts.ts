import {
  CHARACTERS,
  LANGUAGE_NAMES,
  type VoiceAge,
  type VoiceCharacter,
  type VoiceGender,
} from '@norv/shared/team/voice';

export const VOICE_GENDER_LABELS: Record<VoiceGender, string> = {
  female: 'Frau',
  male: 'Mann',
  neutral: 'Neutral',
};

export const VOICE_AGE_LABELS: Record<VoiceAge, string> = { young: 'jung', middle: 'mittel', mature: 'reif' };

/** The traits offered for a voice wish. */
export const VOICE_TRAITS: readonly VoiceCharacter[] = CHARACTERS;

const TRAIT_LABELS: Record<VoiceCharacter, string> = {
  calm: 'ruhig',
  warm: 'warm',
  clear: 'klar',
  energetic: 'energisch',
  factual: 'sachlich',
  friendly: 'freundlich',
  deep: 'tief',
  bright: 'hell',
};

/** Returns the German word for a voice's trait. A word that the provider made up stays as it is. */
export function voiceTraitLabel(trait: string): string {
  const known = VOICE_TRAITS.find((one) => one === trait);
  return known ? TRAIT_LABELS[known] : trait;
}

/** Returns the name of a language, such as "Schwedisch" for "sv". */
export function languageName(code: string): string {
  return Object.hasOwn(LANGUAGE_NAMES, code) ? (LANGUAGE_NAMES[code] ?? code) : code;
}

/** Returns a voice's languages as "DE/EN" or "mehrsprachig", or undefined if none are known. */
export function voiceLanguagesText(codes?: readonly string[] | null): string | undefined {
  if (!codes?.length) return undefined;
  if (codes.includes('multilingual')) return 'mehrsprachig';
  return codes.map((code) => code.toUpperCase()).join('/');
}

const PROVIDER_NAMES: Readonly<Record<string, string>> = {
  openai: 'OpenAI',
  telnyx: 'Telnyx',
  elevenlabs: 'ElevenLabs',
};

/**
 * Returns the provider's name, such as "ElevenLabs". For `openai-compatible:kokoro` it is the owner's own name
 * "kokoro".
 */
export function voiceProviderName(id: string): string {
  return PROVIDER_NAMES[id] ?? id.slice(id.indexOf(':') + 1);
}

/** Joins the parts of a description with dots and skips missing ones. */
export function joinWithDots(...parts: readonly (string | null | undefined)[]): string {
  return parts.filter(Boolean).join(' · ');
}
