/*
 * Lists Telnyx voices and turns text into PCM through its HTTP interface. A session gets `#speak`
 * as its source of sound, which asks for WAV first and repeats the request without format settings
 * if that is refused. Whatever comes back is recognised from its bytes and converted by
 * `pcmFromResponse`. Unlike the OpenAI adapter, a failed voice list is thrown to the caller, with
 * the key removed from the message.
 */
import { fields } from '@norv/shared/json';
import type { VoiceInfo } from '@norv/shared/team/voice';
import { jsonAnswer, request, withoutKey } from '#base/http-client/requests.ts';
import { pcmFromResponse } from '../audio/response.ts';
import { languageCode, MULTILINGUAL } from '../languages.ts';
import { type Capabilities, type SessionOptions, TtsSession, type VoiceProvider } from '../tts-session.ts';

const LIST_TIMEOUT_MS = 10_000;

/** Sub-providers name the format differently, so both names are sent. */
const WAV_SETTINGS = { audio_format: 'wav', output_format: 'wav', sample_rate: 24_000 };

/**
 * The adapter for Telnyx, which passes requests on to several sub-providers. Each of them chooses its own sound
 * format.
 */
export class TelnyxVoice implements VoiceProvider {
  readonly id = 'telnyx';
  readonly capabilities: Capabilities = {
    textStream: true,
    audioStream: true,
    timestamp: 'none',
    clone: false,
  };
  readonly #key: string;
  readonly #baseUrl: string;

  constructor(key: string, baseUrl = 'https://api.telnyx.com/v2/text-to-speech') {
    this.#key = key;
    this.#baseUrl = baseUrl;
  }

  async voices(): Promise<VoiceInfo[]> {
    const response = await request(`${this.#baseUrl}/voices`, {
      headers: { authorization: `Bearer ${this.#key}` },
      signal: AbortSignal.timeout(LIST_TIMEOUT_MS),
    });
    // The body is read before the status is checked, because a refusal carries its reason there.
    const answer = await jsonAnswer(response);
    const { data, voices, errors } = fields(answer);
    if (!response.ok) {
      const { detail } = fields(Array.isArray(errors) ? errors[0] : null);
      const reason = String(detail || response.statusText);
      throw new Error(`Telnyx ${response.status}: ${withoutKey(reason, this.#key)}`);
    }
    // The first array wins, in the order `data`, `voices`, then the answer itself. An answer
    // without one gives an empty list.
    const list = [data, voices, answer].find(Array.isArray) ?? [];
    return list.map((entry: unknown) => toVoice(fields(entry)));
  }

  session(options: SessionOptions, fromNr = 0): TtsSession {
    return new TtsSession((...sentence) => this.#speak(...sentence), options, fromNr);
  }

  async *#speak(text: string, { voice, language }: SessionOptions, signal: AbortSignal) {
    // Both attempts share one signal, so that cancelling also stops the second one. An undefined
    // language is left out of the JSON.
    const send = (settings: object) =>
      request(`${this.#baseUrl}/speech`, {
        method: 'POST',
        headers: { authorization: `Bearer ${this.#key}`, 'content-type': 'application/json' },
        body: JSON.stringify({ text, voice, output_type: 'binary_output', language, ...settings }),
        signal,
      });
    let response = await send({ voice_settings: WAV_SETTINGS });
    if (response.status === 400 || response.status === 422) {
      // Some sub-providers refuse the format fields.
      response.body?.cancel().catch(() => {});
      // Only the first refusal is handled here. If this attempt is refused too, `pcmFromResponse`
      // throws its reason.
      response = await send({});
    }
    yield* pcmFromResponse(response, { kind: 'auto' }, this.#key);
  }
}

/**
 * A voice whose language is not recognised counts as multilingual.
 */
function toVoice({ id, voice_id, name, gender, language }: Record<string, unknown>): VoiceInfo {
  const voiceId = String(id || voice_id || name);
  return {
    id: voiceId,
    name: String(name || voiceId),
    gender: genderOf(gender),
    languages: [languageCode(language) ?? MULTILINGUAL],
  };
}

function genderOf(value: unknown): VoiceInfo['gender'] {
  const gender = String(value ?? '').toLowerCase();
  // The first letter decides: `F` and `Female` both give female. Other text counts as neutral, and
  // a missing or empty value stays undefined.
  if (gender.startsWith('f')) return 'female';
  if (gender.startsWith('m')) return 'male';
  return gender ? 'neutral' : undefined;
}
