import { tokens, words } from '../text.ts';

export interface Candidate {
  score: number;
  text: string;
}

/** How much the score counts against the similarity to the hits that were chosen before. */
const SCORE_SHARE = 0.7;
/** Tokens that the heading and frame of a hit add to its text. */
const FRAME_TOKENS = 20;

/**
 * Chooses up to `k` different texts that fit into the budget, from candidates sorted by score. The first one is always
 * taken, even if it exceeds the budget by itself.
 */
export function chooseHits<T extends Candidate>(candidates: readonly T[], k: number, budget: number): T[] {
  const topScore = candidates[0]?.score || 1;
  const remaining = candidates.map((candidate) => ({
    candidate,
    words: new Set(words(candidate.text)),
    /** The largest similarity to a chosen text. At 1, both have the same words. */
    similarity: 0,
  }));
  const value = ({ candidate, similarity }: (typeof remaining)[number]) =>
    SCORE_SHARE * (candidate.score / topScore) - (1 - SCORE_SHARE) * similarity;
  const chosen: T[] = [];
  let tokensLeft = budget;
  while (remaining.length > 0 && chosen.length < k) {
    const next = remaining.reduce((best, other) => (value(other) > value(best) ? other : best));
    remaining.splice(remaining.indexOf(next), 1);
    const cost = tokens(next.candidate.text) + FRAME_TOKENS;
    if (chosen.length > 0 && (next.similarity === 1 || cost > tokensLeft)) continue;
    chosen.push(next.candidate);
    tokensLeft -= cost;
    for (const other of remaining) {
      other.similarity = Math.max(other.similarity, jaccard(next.words, other.words));
    }
  }
  return chosen;
}

/** The share of words that two texts have in common. */
function jaccard(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  let common = 0;
  for (const word of a) if (b.has(word)) common++;
  return common / (a.size + b.size - common || 1);
}
