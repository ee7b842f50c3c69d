/** Converts Markdown into the body of a page. Only the child process may load this file, because parsing can take long. */

import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';

const FOOTNOTES = {
  label: 'Fußnoten',
  backLabel: (referenceIndex: number, rereferenceIndex: number) =>
    `Zurück zur Textstelle ${referenceIndex + 1}${rereferenceIndex > 1 ? `-${rereferenceIndex}` : ''}`,
};

/**
 * Reads GitHub's Markdown. HTML in it is escaped and shows as text, and a dangerous address becomes empty. The same
 * Markdown always gives the same text.
 */
export function markdownBody(markdown: string): string {
  return (
    micromark(markdown, { extensions: [gfm()], htmlExtensions: [gfmHtml(FOOTNOTES)] })
      // The kit lets a wide table scroll in this container. All text is escaped, so each match is a real tag.
      .replaceAll('<table>', '<div class="table-container">\n<table>')
      .replaceAll('</table>', '</table>\n</div>')
      // The boxes of a task list stand beside their text without a label.
      .replaceAll('<input type="checkbox" ', '<input type="checkbox" aria-label="Erledigt" ')
  );
}
