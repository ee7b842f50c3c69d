/** Any HTTP speech service, described by a request template that the owner wrote. */

import type { VoiceInfo } from '@norv/shared/voice';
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

  /** A template has no list. People enter the ids of its voices by hand. */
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

/** Replaces each placeholder by its encoded value; an unknown one by nothing. */
export function fillTemplate(
  template: string,
  values: TemplateValues,
  encode: (value: string, name: string) => string = (value) => value,
): string {
  return template.replace(/\{\{\s*(\w+)\s*\}\}/g, (_placeholder, name: string) =>
    hasValue(values, name) ? encode(values[name], name) : '',
  );
}

/** Members choose text, voice, language and model: none of them may lead the request, and the key, to another path. */
function urlValue(value: string, name: string): string {
  return name === 'key' ? value : urlPart(value);
}

export function insideJsonString(value: string): string {
  return JSON.stringify(value).slice(1, -1);
}

function hasValue(values: TemplateValues, name: string): name is keyof TemplateValues {
  return Object.hasOwn(values, name);
}
