import { fields } from '@norv/shared/json';
import { withoutKey } from '#base/http-client/requests.ts';
import { DEFAULT_DIM, type Embedder, modelId, Unreachable } from '../embedder.ts';
import { answerFields, checkedVectors, errorBody, post } from './answers.ts';

export const OPENAI_MODEL = 'text-embedding-3-small';

/** Why OpenAI refuses every text with these statuses, whatever it says. */
const REFUSALS: Partial<Record<number, string>> = {
  401: 'Der API-Key gilt nicht (Einstellungen › Sprachmemos)',
  429: 'Zu viele Anfragen, oder das Guthaben ist aufgebraucht',
};

/** The part of the speech service that provides the address and the API key for all uses of OpenAI. */
export interface OpenAiAccess {
  readonly baseUrl: string;
  openAiKey(): string | null;
  /** Whether there is a key. Unlike `openAiKey`, it leaves no entry in the vault's log. */
  status(): { ready: boolean };
}

export interface OpenAiOptions {
  name?: string;
  dim?: number;
  access: OpenAiAccess;
}

/** Embeds with the OpenAI API. */
export class OpenAiEmbedder implements Embedder {
  readonly id: string;
  readonly provider = 'openai';
  readonly name: string;
  readonly dim: number;
  readonly queryPrefix = '';
  readonly documentPrefix = '';
  readonly threshold = 0.3;
  readonly #access: OpenAiAccess;

  constructor({ name, dim = DEFAULT_DIM, access }: OpenAiOptions) {
    this.name = name || OPENAI_MODEL;
    this.dim = dim;
    this.id = modelId(this);
    this.#access = access;
  }

  async embed(texts: string[], _kind: 'query' | 'document', signal?: AbortSignal): Promise<Float32Array[]> {
    // Read the key for each request, so that a new one is used at once.
    const key = this.#access.openAiKey();
    if (!key) throw new Unreachable('Kein OpenAI-API-Key hinterlegt');
    const request = {
      url: `${this.#access.baseUrl}/embeddings`,
      headers: { authorization: `Bearer ${key}` },
      body: { model: this.name, input: texts, dimensions: this.dim },
      signal,
      unreachable: 'OpenAI nicht erreichbar',
    };
    const response = await post(request);
    if (!response.ok) {
      const { status } = response;
      const body = await errorBody(response, (text) => withoutKey(text, key));
      const refusal = REFUSALS[status];
      if (refusal) throw new Unreachable(`OpenAI ${status}: ${refusal}`);
      if (status >= 500) throw new Unreachable(`OpenAI ${status}`);
      throw new Error(`OpenAI ${status}: ${body}`);
    }
    const { data } = await answerFields(response, request);
    const entries = Array.isArray(data) ? data.map(fields) : [];
    const vectors = entries
      .toSorted((a, b) => Number(a.index) - Number(b.index))
      .map(({ embedding }) => embedding);
    return checkedVectors(vectors, { count: texts.length, dim: this.dim, service: 'OpenAI' });
  }

  async check(): Promise<{ ok: boolean; hint: string | null }> {
    return this.#access.status().ready
      ? { ok: true, hint: null }
      : { ok: false, hint: 'Kein OpenAI-API-Key (Einstellungen › Sprachmemos)' };
  }
}
