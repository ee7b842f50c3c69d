/** The embedded question of a search. */
export interface QueryVector {
  modelId: string;
  vector: Float32Array;
  /** The cosine from which a hit counts as relevant. */
  threshold: number;
}
