/**
 * A stand-in for embedding services on 127.0.0.1. Point a daemon to it with `NORV_OLLAMA_URL` or `NORV_OPENAI_URL`. It
 * answers with vectors of the content words, so only texts with common words are similar. A few synonyms count as the
 * same word, which lets a test tell a hit by meaning from a hit by words. It fails, refuses or stalls on request.
 */

import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { contentWords } from '../../../server/src/services/memory/text.ts';
import { HashEmbedder } from '../../../server/src/services/memory/vectors/embedders/hash.ts';

/** Groups of words that count as the same word. */
const SYNONYMS = [
  ['auto', 'wagen', 'fahrzeug'],
  ['büro', 'arbeitszimmer'],
  ['urlaub', 'ferien'],
  ['hund', 'vierbeiner'],
];

export interface EmbeddingRequest {
  service: 'ollama' | 'openai';
  model: string;
  texts: string[];
  authorization: string | undefined;
}

export class FakeEmbeddings {
  /** All requests for vectors. */
  readonly requests: EmbeddingRequest[] = [];
  /** The models that the local service has. */
  models = ['qwen3-embedding:0.6b', 'embeddinggemma:latest'];
  /** A request with such a text is answered with 400. */
  refuses: (text: string) => boolean = () => false;
  /** The HTTP status of all answers to requests for vectors. Null answers them normally. */
  status: number | null = null;
  /** While this promise is pending, requests for vectors get no answer. */
  stalled: Promise<unknown> | null = null;
  /** A download reports these percentages, and waits for `pullStep` before each. */
  pullPercents = [10, 50, 100];
  pullStep: () => Promise<unknown> = async () => {};
  /** A download ends with this error. */
  pullError: string | null = null;
  #server: Server | null = null;
  #port = 0;

  /** The address for `NORV_OLLAMA_URL`. */
  get url(): string {
    return `http://127.0.0.1:${this.#port}`;
  }

  /** The address for `NORV_OPENAI_URL`. */
  get openAiUrl(): string {
    return `${this.url}/v1`;
  }

  /** Starts the service, after a stop on the same port. */
  async start(): Promise<this> {
    this.#server = createServer((request, response) => {
      this.#answer(request, response).catch(() => response.destroy());
    });
    this.#server.listen(this.#port, '127.0.0.1');
    await once(this.#server, 'listening');
    this.#port = (this.#server.address() as AddressInfo).port;
    return this;
  }

  async stop(): Promise<void> {
    const server = this.#server;
    this.#server = null;
    if (!server) return;
    server.closeAllConnections();
    server.close();
    await once(server, 'close');
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const body = chunks.length > 0 ? JSON.parse(Buffer.concat(chunks).toString()) : {};
    const json = (status: number, value: unknown) => {
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value));
    };
    switch (`${request.method} ${request.url}`) {
      case 'GET /api/tags':
        return json(200, { models: this.models.map((name) => ({ name })) });
      case 'POST /api/pull':
        return this.#pull(body.model, response);
      case 'POST /api/embed': {
        if (!this.models.some((name) => name.replace(':latest', '') === body.model)) {
          return json(404, { error: `model "${body.model}" not found` });
        }
        const texts: string[] = body.input;
        const vectors = await this.#vectors({ service: 'ollama', model: body.model, texts }, request);
        return vectors ? json(200, { embeddings: vectors }) : json(this.status ?? 400, { error: 'refused' });
      }
      case 'POST /v1/embeddings': {
        const texts: string[] = body.input;
        const vectors = await this.#vectors({ service: 'openai', model: body.model, texts }, request);
        if (!vectors) {
          return json(this.status ?? 400, { error: `refused for ${request.headers.authorization}` });
        }
        // Reverse the entries: clients must go by `index` and not by the order.
        return json(200, { data: vectors.map((embedding, index) => ({ index, embedding })).reverse() });
      }
      default:
        return json(404, {});
    }
  }

  /** Returns the vectors, or null for a request that is refused. */
  async #vectors(
    asked: Omit<EmbeddingRequest, 'authorization'>,
    { headers }: IncomingMessage,
  ): Promise<number[][] | null> {
    this.requests.push({ ...asked, authorization: headers.authorization });
    await this.stalled;
    if (this.status !== null || asked.texts.some(this.refuses)) return null;
    const vectors = await new HashEmbedder().embed(asked.texts.map(meaning));
    return vectors.map((vector) => [...vector]);
  }

  async #pull(model: string, response: ServerResponse): Promise<void> {
    response.writeHead(200, { 'content-type': 'application/x-ndjson' });
    for (const percent of this.pullPercents) {
      await this.pullStep();
      const line = `${JSON.stringify({ status: 'pulling', total: 1000, completed: percent * 10 })}\n`;
      // Lines may arrive in pieces.
      response.write(line.slice(0, 9));
      await wait(1);
      response.write(line.slice(9));
    }
    if (this.pullError) response.end(`${JSON.stringify({ error: this.pullError })}\n`);
    else {
      this.models.push(model);
      response.end('\n{"status":"success"}\n');
    }
  }
}

/**
 * The content words of a question without the model's instruction, or of a document without its heading. Each is
 * replaced by the first of its synonyms.
 */
function meaning(text: string): string {
  const words = contentWords(text.slice(text.indexOf('\n') + 1).replace(/^.*?query: /i, ''));
  return words.map((word) => SYNONYMS.find((group) => group.includes(word))?.[0] ?? word).join(' ');
}
