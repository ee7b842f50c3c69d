/** The embedding services that a person can choose from, and how a choice becomes an embedder. */

import type { MemoryStatus } from '@norv/shared/records/memory';
import type { Embedder } from '../embedder.ts';
import { HashEmbedder } from './hash.ts';
import { OLLAMA_MODEL, OllamaEmbedder } from './ollama.ts';
import { OPENAI_MODEL, type OpenAiAccess, OpenAiEmbedder } from './openai.ts';

export const MODEL_CHOICE: MemoryStatus['options'] = [
  { choice: `ollama:${OLLAMA_MODEL}`, name: 'Qwen3-Embedding 0.6B (lokal, Ollama)', recommended: true },
  { choice: 'ollama:embeddinggemma', name: 'EmbeddingGemma 300M (lokal, Ollama)', recommended: false },
  {
    choice: `openai:${OPENAI_MODEL}`,
    name: 'OpenAI text-embedding-3-small (API)',
    recommended: false,
  },
];

/** Where the embedding services are. */
export interface EmbeddingServices {
  ollamaUrl?: string;
  openAi: OpenAiAccess;
}

export interface ModelRef {
  provider: string;
  name?: string;
  dim?: number;
}

/** Creates the embedder of a stored model. Null for an unknown provider. */
export function embedderOf(
  { provider, name, dim }: ModelRef,
  { ollamaUrl, openAi }: EmbeddingServices,
): Embedder | null {
  switch (provider) {
    case 'ollama':
      return new OllamaEmbedder({ name, dim, url: ollamaUrl });
    case 'openai':
      return new OpenAiEmbedder({ name, dim, access: openAi });
    case 'test':
      return new HashEmbedder(dim);
    default:
      return null;
  }
}

/** The embedder of a choice: a provider, a colon and the model's name, which may hold colons itself. */
export function embedderFrom(choice: string, services: EmbeddingServices): Embedder | null {
  const [provider = '', ...name] = choice.split(':');
  return embedderOf({ provider, name: name.join(':') }, services);
}
