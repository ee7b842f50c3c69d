import type { Timestamp } from './records/timestamp.ts';

export const GENDERS = ['female', 'male', 'neutral'] as const;
export type VoiceGender = (typeof GENDERS)[number];

export const AGES = ['young', 'middle', 'mature'] as const;
export type VoiceAge = (typeof AGES)[number];

export const CHARACTERS = [
  'calm',
  'warm',
  'clear',
  'energetic',
  'factual',
  'friendly',
  'deep',
  'bright',
] as const;
export type VoiceCharacter = (typeof CHARACTERS)[number];

/** How an agent should sound in calls; the daemon picks a concrete voice from it. */
export interface VoiceWish {
  gender?: VoiceGender;
  age?: VoiceAge;
  /** At most three. */
  character?: VoiceCharacter[];
  /** ISO 639-1 code; missing means the main language of the voices. */
  language?: string;
}

/** German names of the languages that voices speak, by ISO 639-1 code. */
export const LANGUAGE_NAMES: Readonly<Record<string, string>> = {
  de: 'Deutsch',
  en: 'Englisch',
  fr: 'Französisch',
  es: 'Spanisch',
  it: 'Italienisch',
  pt: 'Portugiesisch',
  nl: 'Niederländisch',
  pl: 'Polnisch',
  tr: 'Türkisch',
  ru: 'Russisch',
  ja: 'Japanisch',
  zh: 'Chinesisch',
  ko: 'Koreanisch',
  hi: 'Hindi',
  ar: 'Arabisch',
  sv: 'Schwedisch',
  da: 'Dänisch',
  no: 'Norwegisch',
  fi: 'Finnisch',
  cs: 'Tschechisch',
  el: 'Griechisch',
  uk: 'Ukrainisch',
  ro: 'Rumänisch',
  hu: 'Ungarisch',
};

/** One line of a call's transcript. */
export interface TranscriptLine {
  role: 'human' | 'agent';
  text: string;
  /** The agent was cut off here; only on its lines. */
  interrupted?: boolean;
  time: Timestamp;
}

/** A language that the connected providers offer. */
export interface VoiceLanguage {
  code: string;
  name: string;
  /** Voices that speak it, and those of which it is the first language. */
  voices: number;
  native: number;
  provider: string[];
}
