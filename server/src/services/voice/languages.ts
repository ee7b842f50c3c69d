/** Converts the language names of all providers to ISO 639-1 codes. */

import type { VoiceGender } from '@norv/shared/team/voice';

/** The language value of a voice that speaks them all. */
export const MULTILINGUAL = 'multilingual';

/** The ISO code for a language's name or tag, such as "German" or "de-DE"; null if it is unknown. */
export function languageCode(raw: unknown): string | null {
  if (typeof raw !== 'string') return null;
  const text = raw.trim().toLowerCase();
  return LANGUAGE_WORDS.get(text) ?? /^([a-z]{2,3})(?:[-_][a-z0-9]+)*$/.exec(text)?.[1] ?? null;
}

/** Language and gender from the id of a Kokoro voice, such as "af_bella"; null for other ids. */
export function kokoroTraits(id: string): { language: string; gender: VoiceGender } | null {
  const [, letter = '', gender] = /^([a-z])([fm])_/.exec(id) ?? [];
  const language = KOKORO.get(letter);
  return language ? { language, gender: gender === 'f' ? 'female' : 'male' } : null;
}

/** Whether a voice speaks the language. A voice that names no language counts as speaking every one. */
export function speaksLanguage(languages: readonly string[] | undefined, code: string): boolean {
  return !languages?.length || languages.includes(MULTILINGUAL) || languages.includes(code);
}

const KOKORO: ReadonlyMap<string, string> = new Map(
  Object.entries({ a: 'en', b: 'en', e: 'es', f: 'fr', h: 'hi', i: 'it', j: 'ja', p: 'pt', z: 'zh' }),
);

const LANGUAGE_WORDS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    german: 'de',
    deutsch: 'de',
    english: 'en',
    englisch: 'en',
    french: 'fr',
    französisch: 'fr',
    spanish: 'es',
    spanisch: 'es',
    italian: 'it',
    italienisch: 'it',
    portuguese: 'pt',
    dutch: 'nl',
    polish: 'pl',
    turkish: 'tr',
    russian: 'ru',
    japanese: 'ja',
    chinese: 'zh',
    korean: 'ko',
    hindi: 'hi',
    arabic: 'ar',
    swedish: 'sv',
    danish: 'da',
    norwegian: 'no',
    finnish: 'fi',
    czech: 'cs',
    greek: 'el',
    ukrainian: 'uk',
    romanian: 'ro',
    hungarian: 'hu',
    multilingual: MULTILINGUAL,
  }),
);
