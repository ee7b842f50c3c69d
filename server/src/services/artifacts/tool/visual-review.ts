/** Has a saved page reviewed in the browser, once per turn or task run. */

import { errorLine } from '@norv/shared/errors';
import type { Artifact } from '@norv/shared/records/artifact';
import { cut } from '@norv/shared/text';
import { renderWithKit } from '../kit/index.ts';
import { reviewText } from '../review/text.ts';
import type { ArtifactsEngine } from '../types.ts';

/** For each run and artifact, the version that was reviewed. */
export type ReviewRecord = Map<string, number>;

export interface VisualReview {
  /** The text for the end of the tool's answer. */
  text: string;
  /** The picture as JPEG. */
  image?: Uint8Array;
}

const NO_REVIEW: VisualReview = { text: '' };
const REASON_MAX = 200;

/**
 * Reviews a saved page, unless this run has already had a review of an earlier version. The agent would otherwise
 * keep improving its page without end. A failed review does not count. Never rejects.
 */
export async function visualReview(
  { daemonOptions, store }: Pick<ArtifactsEngine, 'daemonOptions' | 'store'>,
  agentId: string,
  { id, version }: Artifact,
  source: string,
  reviewed: ReviewRecord,
  runKey: string,
): Promise<VisualReview> {
  const { pageReviewer } = daemonOptions;
  if (!pageReviewer || store.agent(agentId)?.artifactReview === false) return NO_REVIEW;
  const key = `${runKey}\n${id}`;
  const earlier = reviewed.get(key);
  if (earlier !== undefined) {
    return { text: ` Sehprüfung: v${earlier} wurde in diesem Lauf schon gerendert, keine zweite.` };
  }
  try {
    const review = await pageReviewer.review(renderWithKit(source));
    reviewed.set(key, version);
    return { text: reviewText(review), image: review.image };
  } catch (error) {
    const short = cut(errorLine(error), REASON_MAX);
    return { text: ` Sehprüfung nicht möglich (${short}) — gespeichert ist die Seite trotzdem.` };
  }
}
