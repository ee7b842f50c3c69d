import {
  CHARACTERS,
  LANGUAGE_NAMES,
  type VoiceAge,
  type VoiceCharacter,
  type VoiceGender,
} from '@norv/shared/voice';

export const VOICE_GENDER_LABELS: Record<VoiceGender, string> = {
  female: 'Frau',
  male: 'Mann',
  neutral: 'Neutral',
};

export const VOICE_AGE_LABELS: Record<VoiceAge, string> = { young: 'jung', middle: 'mittel', mature: 'reif' };

/** The traits offered for a voice wish. */
export const VOICE_TRAITS: readonly VoiceCharacter[] = CHARACTERS;

/** "sv" gives "Schwedisch". */
export function languageName(code: string): string {
  return Object.hasOwn(LANGUAGE_NAMES, code) ? (LANGUAGE_NAMES[code] ?? code) : code;
}

/** "DE/EN", or "mehrsprachig"; nothing when the voice names no language. */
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

/** "ElevenLabs", or the name that the owner gave: "kokoro" for `openai-compatible:kokoro`. */
export function voiceProviderName(id: string): string {
  return PROVIDER_NAMES[id] ?? id.slice(id.indexOf(':') + 1);
}

/** Parts of a description that may be missing, as one line. */
export function joinWords(...words: readonly (string | null | undefined)[]): string {
  return words.filter(Boolean).join(' · ');
}
