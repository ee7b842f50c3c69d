import type { Timestamp } from '../records/timestamp.ts';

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

/** The desired properties of an agent's voice in calls. The daemon chooses a matching voice. */
export interface VoiceWish {
  gender?: VoiceGender;
  age?: VoiceAge;
  /** Traits of the voice, at most three. */
  character?: VoiceCharacter[];
  /** The language as an ISO 639-1 code. Without one, the main language of the voices applies. */
  language?: string;
}

/** A voice as its provider lists it. */
export interface VoiceInfo {
  /** The provider's identifier, unique only within the provider. */
  id: string;
  name: string;
  /** ISO 639-1 codes, or "multilingual" for every language. Missing when the provider does not say. */
  languages?: string[];
  gender?: VoiceGender;
  age?: VoiceAge;
  /** Words of `CHARACTERS`, which are compared with a wish. */
  traits?: string[];
  /** A sample recording at the provider. */
  previewUrl?: string | null;
  /** Whether the voice was cloned, generated or made for this account, and is no standard voice. */
  custom?: boolean;
}

/** A voice together with the id of the provider that offers it. */
export type VoiceCandidate = VoiceInfo & { provider: string };

export interface VoiceProviderStatus {
  /** "openai", "telnyx" or "elevenlabs"; "openai-compatible:NAME" or "template:NAME" for one that the owner added. */
  id: string;
  name: string;
  kind: 'catalog' | 'openai-compatible' | 'template';
  /** Whether a key is stored. Always true for a provider that the owner added. */
  connected: boolean;
  /** The address at which a key can be created. Only set for the providers of the catalogue. */
  help?: string;
}

/** The state of voice output as a whole. */
export interface VoicesStatus {
  provider: VoiceProviderStatus[];
  /** The id of the provider that is preferred when voices are assigned. */
  default: string | null;
  /** The main language of the voices. */
  language: string;
}

/** The `voice:` header of an agent's file. */
export interface VoiceConfigInfo {
  wish?: VoiceWish;
  /** The provider of a fixed voice. Together with `voice`, it applies while the provider is connected. */
  provider?: string;
  voice?: string;
  /** The provider's speech model, where there are several. */
  model?: string | null;
  /** The speaking speed from 0.5 to 2, where 1 is normal. */
  tempo?: number;
  /** The replacement voice: provider id and voice id, joined by a slash. */
  fallback?: string;
}

/** The data about an agent's voice for its profile. */
export interface AgentVoice {
  config: VoiceConfigInfo | null;
  /** The best voice for the agent's wish, and two alternatives. */
  proposals: VoiceCandidate[];
}

/** The address at which speech servers on one's own machine usually listen, as an example and a default. */
export const LOCAL_SPEECH_SERVER = 'http://127.0.0.1:8880/v1';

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
  /** Of an interrupted answer only the part that was heard. */
  text: string;
  /** Whether the agent was interrupted here. Only set on the agent's lines. */
  interrupted?: boolean;
  /**
   * Set on words of the person that no agent has to read here: a yes or no to a card, a farewell, and last words that
   * became a message of their own.
   */
  settled?: true;
  /** The rest of an interrupted answer. Older records have none. */
  unheard?: string;
  time: Timestamp;
}

/** A language that the connected providers offer. */
export interface VoiceLanguage {
  code: string;
  name: string;
  /** The number of voices that speak the language. `native` is the number of those whose first language it is. */
  voices: number;
  native: number;
  provider: string[];
}
