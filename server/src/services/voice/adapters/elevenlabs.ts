import { fields, textOf } from '@norv/shared/json';
import type { VoiceCharacter, VoiceInfo } from '@norv/shared/team/voice';
import { jsonAnswer, request, urlPart, withoutKey } from '#base/http-client/requests.ts';
import { pcmFromResponse } from '../audio/response.ts';
import { languageCode, MULTILINGUAL } from '../languages.ts';
import { type Capabilities, type SessionOptions, TtsSession, type VoiceProvider } from '../tts-session.ts';

const LIST_TIMEOUT_MS = 10_000;
const DEFAULT_MODEL = 'eleven_flash_v2_5';

/** The traits that words in ElevenLabs' descriptions stand for. */
const TRAITS: readonly [RegExp, VoiceCharacter][] = [
  [/calm|soothing|relaxed|soft/i, 'calm'],
  [/warm/i, 'warm'],
  [/clear|crisp|articulate/i, 'clear'],
  [/energetic|upbeat|excited|confident/i, 'energetic'],
  [/professional|formal|news|informative/i, 'factual'],
  [/friendly|pleasant|cheerful/i, 'friendly'],
  [/deep|low/i, 'deep'],
  [/bright|light|high/i, 'bright'],
];

const OWN_CATEGORIES: readonly unknown[] = ['cloned', 'generated', 'professional'];

export class ElevenLabsVoice implements VoiceProvider {
  readonly id = 'elevenlabs';
  readonly capabilities: Capabilities = {
    textStream: true,
    audioStream: true,
    timestamp: 'char',
    clone: true,
  };
  readonly #key: string;
  readonly #baseUrl: string;

  constructor(key: string, baseUrl = 'https://api.elevenlabs.io/v1') {
    this.#key = key;
    this.#baseUrl = baseUrl;
  }

  async voices(): Promise<VoiceInfo[]> {
    const response = await request(`${this.#baseUrl}/voices`, {
      headers: { 'xi-api-key': this.#key },
      signal: AbortSignal.timeout(LIST_TIMEOUT_MS),
    });
    const { voices, detail } = fields(await jsonAnswer(response));
    if (!response.ok) {
      const reason = String(fields(detail).message || response.statusText);
      throw new Error(`ElevenLabs ${response.status}: ${withoutKey(reason, this.#key)}`);
    }
    return Array.isArray(voices) ? voices.map((voice) => toVoice(fields(voice))) : [];
  }

  session(options: SessionOptions, fromNr = 0): TtsSession {
    return new TtsSession((...sentence) => this.#speak(...sentence), options, fromNr);
  }

  async *#speak(text: string, { voice, model, language, tempo }: SessionOptions, signal: AbortSignal) {
    const modelId = model || DEFAULT_MODEL;
    const path = `/text-to-speech/${urlPart(voice)}/stream?output_format=pcm_24000`;
    const response = await request(this.#baseUrl + path, {
      method: 'POST',
      headers: { 'xi-api-key': this.#key, 'content-type': 'application/json' },
      body: JSON.stringify({
        text,
        model_id: modelId,
        // Other models refuse the field.
        language_code: modelId.includes('v2_5') ? language : undefined,
        voice_settings: tempo && tempo !== 1 ? { speed: tempo } : undefined,
      }),
      signal,
    });
    yield* pcmFromResponse(response, { kind: 'pcm', rate: 24_000 }, this.#key);
  }
}

function toVoice(entry: Record<string, unknown>): VoiceInfo {
  const labels = fields(entry.labels);
  const description = [labels.descriptive, labels.description, entry.description].map(textOf).join(' ');
  return {
    id: String(entry.voice_id),
    name: String(entry.name),
    gender: genderOf(labels.gender),
    languages: elevenLanguages(entry.verified_languages, labels.language),
    age: ageOf(labels.age),
    traits: TRAITS.filter(([words]) => words.test(description)).map(([, trait]) => trait),
    previewUrl: typeof entry.preview_url === 'string' ? entry.preview_url : null,
    custom: OWN_CATEGORIES.includes(entry.category),
  };
}

function genderOf(label: unknown): VoiceInfo['gender'] {
  const gender = String(label ?? '').toLowerCase();
  if (gender === 'female' || gender === 'male') return gender;
  return gender ? 'neutral' : undefined;
}

function ageOf(label: unknown): VoiceInfo['age'] {
  const age = String(label ?? '');
  if (age.includes('young')) return 'young';
  if (age.includes('old')) return 'mature';
  return age ? 'middle' : undefined;
}

/** The languages of a voice. A voice without a known one can speak all languages, with its own accent. */
function elevenLanguages(verified: unknown, label: unknown): string[] {
  const entries = Array.isArray(verified) ? verified.map(fields) : [];
  const codes = entries.flatMap(({ language, locale }) => languageCode(language || locale) ?? []);
  return codes.length > 0 ? [...new Set(codes)] : [languageCode(label) ?? MULTILINGUAL];
}
