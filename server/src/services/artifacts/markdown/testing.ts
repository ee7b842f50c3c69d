import { markdownBody } from './convert.ts';
import { pageFrame, startsWithHeading } from './frame.ts';

/** Returns the page that saving this Markdown creates. Converts it in this process. */
export function markdownAsPage(title: string, markdown: string): string {
  return pageFrame(title, markdownBody(markdown), !startsWithHeading(markdown));
}
