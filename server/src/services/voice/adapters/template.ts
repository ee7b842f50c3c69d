/** The adapter for any HTTP speech service that the owner describes with a request template. */

import type { VoiceInfo } from '@norv/shared/team/voice';
import { request, urlPart } from '#base/http-client/requests.ts';
import { pcmFromResponse, type ResponseFormat } from '../audio/response.ts';
import { type Capabilities, type SessionOptions, TtsSession, type VoiceProvider } from '../tts-session.ts';

/** The texts hold placeholders such as {{text}}. */
export interface Template {
  url: string;
  method?: 'POST' | 'PUT';
  header: Record<string, string>;
  /** JSON whose placeholders stand inside of its strings. */
  body: string;
  format: ResponseFormat;
}

type TemplateValues = Record<'key' | 'text' | 'voice' | 'language' | 'model' | 'tempo', string>;

export class TemplateVoice implements VoiceProvider {
  readonly id: string;
  readonly capabilities: Capabilities = {
    textStream: false,
    audioStream: true,
    timestamp: 'none',
    clone: false,
  };
  readonly #template: Template;
  readonly #key: string | null;

  constructor(id: string, template: Template, key: string | null) {
    this.id = id;
    this.#template = template;
    this.#key = key;
  }

  /** Always empty, because a template has no list of voices. People enter their ids by hand. */
  async voices(): Promise<VoiceInfo[]> {
    return [];
  }

  session(options: SessionOptions, fromNr = 0): TtsSession {
    return new TtsSession((...sentence) => this.#speak(...sentence), options, fromNr);
  }

  async *#speak(text: string, { voice, language, model, tempo }: SessionOptions, signal: AbortSignal) {
    const { url, method = 'POST', header, body, format } = this.#template;
    const values: TemplateValues = {
      key: this.#key ?? '',
      text,
      voice,
      language,
      model: model ?? '',
      tempo: String(tempo ?? 1),
    };
    const headers: Record<string, string> = { 'content-type': 'application/json' };
    for (const [name, value] of Object.entries(header)) {
      const filled = fillTemplate(value, values);
      if (/[\r\n]/.test(filled)) throw new Error(`Die Kopfzeile „${name}“ enthält einen Zeilenumbruch`);
      headers[name.toLowerCase()] = filled;
    }
    const response = await request(fillTemplate(url, values, urlValue), {
      method,
      headers,
      body: fillTemplate(body, values, insideJsonString),
      signal,
    });
    yield* pcmFromResponse(response, format, this.#key);
  }
}

/** Replaces each placeholder by its encoded value, and removes unknown ones. */
function fillTemplate(
  template: string,
  values: TemplateValues,
  encode: (value: string, name: string) => string = (value) => value,
): string {
  return template.replace(/\{\{\s*(\w+)\s*\}\}/g, (_placeholder, name: string) =>
    hasValue(values, name) ? encode(values[name], name) : '',
  );
}

/**
 * Encodes a value for the address. Members choose text, voice, language and model, and none of these may change the
 * path to which the request and the owner's key are sent.
 */
function urlValue(value: string, name: string): string {
  return name === 'key' ? value : urlPart(value);
}

function insideJsonString(value: string): string {
  return JSON.stringify(value).slice(1, -1);
}

function hasValue(values: TemplateValues, name: string): name is keyof TemplateValues {
  return Object.hasOwn(values, name);
}
