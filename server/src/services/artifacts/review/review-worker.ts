/** The entry point of the review process. Answers jobs until the daemon closes the channel. */

import { errorText } from '@norv/shared/errors';
import { raiseOomScore } from '#base/child-run/serve.ts';
import type { ReviewAnswer, ReviewJob } from './child.ts';
import { LaunchFailure } from './launch.ts';
import { BrowserReviewer } from './reviewer.ts';

const reviewer = new BrowserReviewer({ executablePath: process.argv[2] });

raiseOomScore();
// The driver kills its browser when this process exits.
process.on('disconnect', () => process.exit(0));
process.on('message', (job: ReviewJob) => void answer(job));

async function answer({ id, html }: ReviewJob): Promise<void> {
  try {
    send({ id, review: await reviewer.review(html) });
  } catch (error) {
    send({ id, error: errorText(error), isLaunchFailure: error instanceof LaunchFailure });
  }
}

function send(message: ReviewAnswer): void {
  process.send?.(message);
}
