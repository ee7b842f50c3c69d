import { errorText } from '@norv/shared/errors';
import { fields, listOf, parseJson } from '@norv/shared/json';
import { trimTrailing } from '@norv/shared/text';
import { jsonAnswer } from '#base/http-client/requests.ts';
import { DEFAULT_DIM, type Embedder, modelId, Unreachable } from '../embedder.ts';
import { answerFields, checkedVectors, errorBody, post } from './answers.ts';

export const OLLAMA_MODEL = 'qwen3-embedding:0.6b';
const CHECK_TIMEOUT_MS = 1500;
/** The most characters of one line in the progress of a download. Real ones are much shorter. */
const LINE_MAX = 100_000;

export interface OllamaOptions {
  name?: string;
  dim?: number;
  /** The service's address, in place of the usual one on this machine. */
  url?: string;
}

/** Embeds with a model of the local Ollama service. */
export class OllamaEmbedder implements Embedder {
  readonly id: string;
  readonly provider = 'ollama';
  readonly name: string;
  readonly dim: number;
  readonly queryPrefix: string;
  readonly documentPrefix: string;
  readonly threshold = 0.45;
  readonly #url: string;

  constructor({ name, dim = DEFAULT_DIM, url }: OllamaOptions = {}) {
    this.name = name || OLLAMA_MODEL;
    this.dim = dim;
    this.id = modelId(this);
    this.#url = baseAddress(url);
    const { query, document } = prefixesOf(this.name);
    this.queryPrefix = query;
    this.documentPrefix = document;
  }

  async embed(texts: string[], kind: 'query' | 'document', signal?: AbortSignal): Promise<Float32Array[]> {
    const prefix = kind === 'query' ? this.queryPrefix : this.documentPrefix;
    const request = {
      url: `${this.#url}/api/embed`,
      // Keep the model loaded. Otherwise many requests would have to wait until it is loaded again.
      body: { model: this.name, input: texts.map((text) => prefix + text), truncate: true, keep_alive: -1 },
      signal,
      unreachable: this.#unreachable,
    };
    const response = await post(request);
    if (response.status === 404) {
      await errorBody(response);
      throw new Unreachable(`Modell ${this.name} fehlt in Ollama — \`ollama pull ${this.name}\``);
    }
    if (!response.ok) throw new Error(`Ollama ${response.status}: ${await errorBody(response)}`);
    const { embeddings } = await answerFields(response, request);
    return checkedVectors(embeddings, { count: texts.length, dim: this.dim, service: 'Ollama' });
  }

  /** `isMissing` means that only the model is missing, so that a download would help. */
  async check(): Promise<{ ok: boolean; hint: string | null; isMissing?: boolean }> {
    try {
      const response = await fetch(`${this.#url}/api/tags`, {
        signal: AbortSignal.timeout(CHECK_TIMEOUT_MS),
      });
      const answer = fields(await jsonAnswer(response));
      if (!response.ok) return { ok: false, hint: `Ollama antwortet mit ${response.status}` };
      const models = listOf(answer.models);
      const isThere = models.some((model) => this.#isNamed(fields(model).name));
      return isThere
        ? { ok: true, hint: null }
        : { ok: false, hint: `Modell fehlt — \`ollama pull ${this.name}\``, isMissing: true };
    } catch {
      return { ok: false, hint: `Ollama läuft nicht (${this.#url})` };
    }
  }

  /** Makes the service download the model. Reports whole percentages. Throws if the download fails. */
  async pull(onProgress: (percent: number) => void = () => {}, signal?: AbortSignal): Promise<void> {
    const response = await post({
      url: `${this.#url}/api/pull`,
      body: { model: this.name, stream: true },
      signal,
      unreachable: this.#unreachable,
    });
    if (!response.ok || !response.body) {
      throw new Error(`Ollama ${response.status}: ${await errorBody(response)}`);
    }
    for await (const line of lines(response.body)) {
      const { error, total, completed } = fields(parseJson(line));
      if (error) throw new Error(errorText(error));
      if (typeof total === 'number' && total > 0) {
        onProgress(Math.floor((100 * (Number(completed) || 0)) / total));
      }
    }
  }

  get #unreachable(): string {
    return `Ollama nicht erreichbar (${this.#url})`;
  }

  /**
   * Whether an entry of the service's list is this model. The service adds the tag `latest` to some names and omits it
   * from others.
   */
  #isNamed(listed: unknown): boolean {
    if (typeof listed !== 'string') return false;
    return [listed, listed.split(':latest')[0]].includes(this.name) || listed === `${this.name}:latest`;
  }
}

function baseAddress(url = '127.0.0.1:11434'): string {
  return trimTrailing(/^https?:\/\//i.test(url) ? url : `http://${url}`, '/');
}

/** Returns the texts with which the model was trained in front of questions and documents. */
function prefixesOf(name: string): { query: string; document: string } {
  if (/gemma/i.test(name)) {
    return { query: 'task: search result | query: ', document: 'title: none | text: ' };
  }
  if (/qwen/i.test(name)) {
    const instruction =
      'Instruct: Given a question, retrieve memories, notes and conversation passages that answer it';
    return { query: `${instruction}\nQuery: `, document: '' };
  }
  return { query: '', document: '' };
}

/** The lines of a body as they arrive, without blank ones. */
async function* lines(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const bytes of body) {
    const pieces = (rest + decoder.decode(bytes, { stream: true })).split('\n');
    rest = pieces.pop() ?? '';
    if (rest.length > LINE_MAX) throw new Error('Ollama: unerwartete Antwort');
    yield* pieces.filter((piece) => piece.trim());
  }
  if (rest.trim()) yield rest;
}
