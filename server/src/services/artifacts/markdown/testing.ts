import { markdownBody } from './convert.ts';
import { pageFrame, startsWithHeading } from './frame.ts';

/** The page that a save makes of the Markdown, converted in this process. */
export function markdownAsPage(title: string, markdown: string): string {
  return pageFrame(title, markdownBody(markdown), !startsWithHeading(markdown));
}
