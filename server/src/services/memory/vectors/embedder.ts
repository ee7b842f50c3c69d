/** Turns texts into vectors. Vectors of different embedders can't be compared, so each carries the embedder's id. */
export interface Embedder {
  /** Unique per model and dimension, as in `ollama:qwen3-embedding:0.6b@768`. */
  readonly id: string;
  readonly provider: 'ollama' | 'openai' | 'test';
  readonly name: string;
  readonly dim: number;
  /** `embed` adds these texts in front of every question or document. */
  readonly queryPrefix: string;
  readonly documentPrefix: string;
  /** The cosine from which a hit counts as relevant. */
  readonly threshold: number;
  /** Returns one vector of length 1 per text, in order. Throws `Unreachable` if its service is not there. */
  embed(texts: string[], kind: 'query' | 'document', signal?: AbortSignal): Promise<Float32Array[]>;
  check(): Promise<{ ok: boolean; hint: string | null }>;
}

export const DEFAULT_DIM = 768;

export function modelId({ provider, name, dim }: Pick<Embedder, 'provider' | 'name' | 'dim'>): string {
  return `${provider}:${name}@${dim}`;
}

/** The embedding service can't be reached, or lacks the model. Its jobs wait and are not counted as failed. */
export class Unreachable extends Error {}
