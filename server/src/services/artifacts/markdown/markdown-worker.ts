/** The entry of a Markdown child: answers with the page's body, or with its size if it is too large. */
import { errorText } from '@norv/shared/errors';
import { serveChild } from '#base/child-run/serve.ts';
import { markdownBody } from './convert.ts';
import type { MarkdownJob } from './index.ts';

const ANSWER_DEPTH = 2;

serveChild(answerJob, ANSWER_DEPTH);

function answerJob({
  markdown,
  max,
}: MarkdownJob): { body: Uint8Array } | { tooLarge: number } | { error: string } {
  try {
    const body = Buffer.from(markdownBody(markdown));
    return body.length > max ? { tooLarge: body.length } : { body };
  } catch (error) {
    return { error: errorText(error) || 'unbekannter Fehler' };
  }
}
