/**
 * Transcribes recorded speech, and chooses the OpenAI key for all speech functions: voice memos, recognition in
 * calls, the `openai` voices and hosted embeddings.
 */

import { errorText } from '@norv/shared/errors';
import { HARNESSES } from '@norv/shared/harness';
import { fields, textOf } from '@norv/shared/json';
import type { SpeechStatus } from '@norv/shared/records/state';
import { cut, trimTrailing } from '@norv/shared/text';
import { jsonAnswer, request, Unavailable, withoutKey } from '#base/http-client/requests.ts';
import { HttpError } from '#base/http-error.ts';
import type { Vault } from '#services/vault/index.ts';

const SPEECH_TARGET = 'speech';
const SPEECH_KEY_FILE = 'OPENAI_API_KEY';
const CODEX_TARGET = 'codex-login';
const CODEX_KEY_NAME = HARNESSES.codex.login.apiKeyName;

/** The largest recording that can be transcribed. */
export const VOICE_MEMO_MAX = 25 * 1024 * 1024;

const KEY_PATTERN = /^sk-[A-Za-z0-9_-]{20,}$/;
const TIMEOUT_MS = 120_000;
const HINT_MAX = 300;

export interface OpenAiSettings {
  /** The base address for transcription, voices and embeddings; by default the vendor's. */
  url?: string;
  /** The key from the daemon's environment, which is used if the vault has none. */
  key?: string;
  /** The model that transcribes recordings. */
  speechModel?: string;
  /** The model of the streaming recognition in calls. */
  callModel?: string;
  callUrl?: string;
}

export type Transcript =
  | { status: 'ok'; text: string }
  /**
   * `missing` means that there is no key. With `isUnavailable`, the service may transcribe the same sound later. With
   * `isWordless`, it has heard no words.
   */
  | { status: 'missing' | 'error'; hint: string; isUnavailable?: boolean; isWordless?: boolean };

interface Recording {
  data: Uint8Array;
  /** The service recognises the container by the extension of this name. */
  name: string;
  mime: string;
  /** An ISO 639-1 code. Without one, the service detects the language. */
  language?: string;
}

/** Performs one transcription. Throws with a message for people. */
export type Transcriber = (
  recording: Recording,
  service: { baseUrl: string; key: string; model: string },
) => Promise<string>;

export class Speech {
  /** The base address of the OpenAI interface, without a slash at the end. */
  readonly baseUrl: string;
  /** The service and model of the streaming recognition in calls. */
  readonly realtime: { url: string; model: string };
  transcriber: Transcriber = openaiTranscription;

  readonly #vault: Vault;
  readonly #model: string;
  readonly #environmentKey: string | null;

  constructor(vault: Vault, { url, key, speechModel, callModel, callUrl }: OpenAiSettings = {}) {
    this.#vault = vault;
    this.#model = speechModel || 'gpt-4o-transcribe';
    this.#environmentKey = key?.trim() || null;
    this.baseUrl = trimTrailing(url || 'https://api.openai.com/v1', '/');
    this.realtime = {
      url: callUrl || `${this.baseUrl.replace(/^http/, 'ws')}/realtime?intent=transcription`,
      model: callModel || 'gpt-live-transcribe',
    };
  }

  /** Whether a key is available, and from where. Reads no key, so the vault's access log gets no entry. */
  status(): SpeechStatus {
    const source = this.#source();
    return { ready: source !== null, source, model: this.#model };
  }

  /** Stores the daemon's own key; null or an empty text removes it. */
  setKey(key: string | null): void {
    const trimmed = key?.trim() || null;
    if (trimmed && !KEY_PATTERN.test(trimmed)) {
      throw new HttpError(400, 'Das sieht nicht nach einem OpenAI-API-Key aus (beginnt mit sk-).');
    }
    this.#vault.setSystem(SPEECH_TARGET, SPEECH_KEY_FILE, trimmed, 'OpenAI-API-Key (Sprache)');
  }

  /** Reads the key in use. Each call adds an entry to the vault's access log, so call it once per connection. */
  openAiKey(): string | null {
    return (
      this.#vault.systemResolve(SPEECH_TARGET, SPEECH_KEY_FILE) ||
      this.#vault.systemResolve(CODEX_TARGET, CODEX_KEY_NAME) ||
      this.#environmentKey
    );
  }

  /** Transcribes a recording. Never rejects. Pass the key if the caller already has it. */
  async transcript(
    data: Uint8Array,
    name: string,
    mime: string,
    language?: string,
    heldKey?: string | null,
  ): Promise<Transcript> {
    const key = heldKey ?? this.openAiKey();
    if (!key) {
      const hint = 'Kein OpenAI-API-Key hinterlegt — das Memo liegt als Audiodatei vor.';
      return { status: 'missing', hint };
    }
    try {
      const service = { baseUrl: this.baseUrl, key, model: this.#model };
      const text = (await this.transcriber({ data, name, mime, language }, service)).trim();
      return text
        ? { status: 'ok', text }
        : { status: 'error', hint: 'Nichts verstanden.', isWordless: true };
    } catch (error) {
      const hint = cut(withoutKey(errorText(error), key), HINT_MAX);
      return { status: 'error', hint, ...(error instanceof Unavailable && { isUnavailable: true }) };
    }
  }

  #source(): SpeechStatus['source'] {
    if (this.#vault.systemSet(SPEECH_TARGET, SPEECH_KEY_FILE)) return 'norv';
    if (this.#vault.systemSet(CODEX_TARGET, CODEX_KEY_NAME)) return 'codex';
    return this.#environmentKey ? 'env' : null;
  }
}

/** The vendor's newer models end a transcript at this length, after about ten minutes of speech. */
const TOKENS_MAX = 2000;
/** The vendor's model that transcribes recordings of any length. */
const LONG_MODEL = 'whisper-1';
const CUT_OFF = '… (Hier bricht die Abschrift ab. Den Rest gibt es nur in der Aufnahme.)';

const openaiTranscription: Transcriber = async (recording, service) => {
  const { data, name, mime, language } = recording;
  const { baseUrl, key, model } = service;
  const form = new FormData();
  const type = mime.split(';', 1)[0]?.trim();
  form.append('file', new Blob([new Uint8Array(data)], { type }), name);
  form.append('model', model);
  form.append('response_format', 'json');
  if (language) form.append('language', language);

  const response = await request(`${baseUrl}/audio/transcriptions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${key}` },
    body: form,
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const answer = fields(await jsonAnswer(response));
  if (!response.ok) {
    const { status, statusText } = response;
    const { message } = fields(answer.error);
    const reason = `OpenAI ${status}: ${message ? String(message) : statusText}`;
    throw status === 429 || status >= 500 ? new Unavailable(reason) : new Error(reason);
  }
  const text = textOf(answer.text);
  const mayBeCut = Number(fields(answer.usage).output_tokens) >= TOKENS_MAX && model !== LONG_MODEL;
  if (!mayBeCut) return text;
  const whole = await openaiTranscription(recording, { ...service, model: LONG_MODEL }).catch(() => '');
  return whole.length > text.length ? whole : text + CUT_OFF;
};
