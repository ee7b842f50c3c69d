/** The adapter for OpenAI's speech interface, which many other speech servers offer too. */

import { fields, isRecord } from '@norv/shared/json';
import type { VoiceInfo } from '@norv/shared/team/voice';
import { trimTrailing } from '@norv/shared/text';
import { jsonAnswer, request } from '#base/http-client/requests.ts';
import { pcmFromResponse } from '../audio/response.ts';
import { kokoroTraits, languageCode, MULTILINGUAL } from '../languages.ts';
import { type Capabilities, type SessionOptions, TtsSession, type VoiceProvider } from '../tts-session.ts';

/**
 * Past this limit the abort rejects the request, and `voices` falls back to the built-in list.
 */
const LIST_TIMEOUT_MS = 5_000;
const DEFAULT_MODEL = 'gpt-4o-mini-tts';

/** OpenAI's voices, all of which speak every language. Its interface has no list of them. */
export const OPENAI_VOICES: VoiceInfo[] = (
  [
    ['Alloy', 'neutral'],
    ['Ash', 'male'],
    ['Ballad', 'male'],
    ['Coral', 'female'],
    ['Echo', 'male'],
    ['Fable', 'neutral'],
    ['Nova', 'female'],
    ['Onyx', 'male'],
    ['Sage', 'female'],
    ['Shimmer', 'female'],
    ['Verse', 'male'],
  ] as const
).map(([name, gender]) => ({ id: name.toLowerCase(), name, gender, languages: [MULTILINGUAL] }));

export interface OpenAiVoiceOptions {
  baseUrl: string;
  key?: string | null;
  model?: string;
  /** The sound format to request. */
  format?: 'pcm' | 'wav' | 'mp3';
  /** The known voices. Without them, the server is asked for its list. */
  voices?: VoiceInfo[];
}

export class OpenAiVoice implements VoiceProvider {
  readonly id: string;
  readonly capabilities: Capabilities = {
    textStream: false,
    audioStream: true,
    timestamp: 'none',
    clone: false,
  };
  readonly #options: OpenAiVoiceOptions;
  readonly #baseUrl: string;
  readonly #authorization: Record<string, string>;

  constructor(id: string, options: OpenAiVoiceOptions) {
    this.id = id;
    this.#options = options;
    // The paths bring their own slash, so a base ending in `/v1/` has to give `/v1/audio/speech`
    // and not `/v1//audio/speech`.
    this.#baseUrl = trimTrailing(options.baseUrl, '/');
    // With a missing or empty key, no authorization header is sent at all, rather than one without
    // a token.
    this.#authorization = options.key ? { authorization: `Bearer ${options.key}` } : {};
  }

  /** The server's voices. Never rejects: a server without a list is assumed to have OpenAI's voices. */
  async voices(): Promise<VoiceInfo[]> {
    if (this.#options.voices) return this.#options.voices;
    try {
      const response = await request(`${this.#baseUrl}/audio/voices`, {
        headers: this.#authorization,
        signal: AbortSignal.timeout(LIST_TIMEOUT_MS),
      });
      const answer = await jsonAnswer(response);
      // The list may be the answer itself or stand in its `voices` field.
      const list = Array.isArray(answer) ? answer : fields(answer).voices;
      // `toVoice` gives an array of one voice or none, so `flatMap` drops unusable entries. A
      // refused request counts as an empty list.
      const voices = response.ok && Array.isArray(list) ? list.flatMap(toVoice) : [];
      return voices.length > 0 ? voices : OPENAI_VOICES;
    } catch {
      return OPENAI_VOICES;
    }
  }

  session(options: SessionOptions, fromNr = 0): TtsSession {
    return new TtsSession((...sentence) => this.#speak(...sentence), options, fromNr);
  }

  /**
   * As a generator, this sends nothing until the first piece is read. The session's model goes
   * before the configured one, and an empty name falls through to the next. A tempo of 1.2 is sent
   * as `speed`, while 1, 0 or none gives undefined, which `JSON.stringify` leaves out.
   */
  async *#speak(text: string, { voice, model, tempo }: SessionOptions, signal: AbortSignal) {
    // The key is already in the header. It is read here so that `pcmFromResponse` can remove it
    // from error messages.
    const { key, format = 'pcm' } = this.#options;
    const response = await request(`${this.#baseUrl}/audio/speech`, {
      method: 'POST',
      headers: { ...this.#authorization, 'content-type': 'application/json' },
      body: JSON.stringify({
        model: model || this.#options.model || DEFAULT_MODEL,
        voice,
        input: text,
        response_format: format,
        speed: tempo && tempo !== 1 ? tempo : undefined,
      }),
      signal,
    });
    // Servers do not always send the requested format.
    yield* pcmFromResponse(
      response,
      format === 'pcm' ? { kind: 'pcm', rate: 24_000 } : { kind: 'auto' },
      key,
    );
  }
}

function toVoice(entry: unknown): VoiceInfo[] {
  if (typeof entry !== 'string' && !isRecord(entry)) return [];
  const given = typeof entry === 'string' ? { id: entry } : entry;
  // `||` also skips empty strings: `{ id: '', name: 'Nova' }` gets the id `Nova`, and an entry
  // with neither is dropped.
  const id = String(given.id || given.name || '');
  if (!id) return [];
  const voice: VoiceInfo = { id, name: String(given.name || id) };
  // An id that `kokoroTraits` recognises settles language and gender, even if the entry states a
  // language of its own.
  const kokoro = kokoroTraits(id);
  if (kokoro) return [{ ...voice, languages: [kokoro.language], gender: kokoro.gender }];
  const language = languageCode(given.language ?? given.lang);
  return [language ? { ...voice, languages: [language] } : voice];
}
