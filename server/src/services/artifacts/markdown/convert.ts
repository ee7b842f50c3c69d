/**
 * Converts Markdown into the body of a page. Only the child process may load this file, because parsing can take long.
 */

import { parseMarkdown } from '@norv/shared/markdown/index';
import { toHast } from 'mdast-util-to-hast';
import { toHtml } from './html.ts';

const OPTIONS = {
  allowDangerousHtml: true,
  footnoteLabel: 'Fußnoten',
  footnoteBackLabel: (referenceIndex: number, rereferenceIndex: number) =>
    `Zurück zur Textstelle ${referenceIndex + 1}${rereferenceIndex > 1 ? `-${rereferenceIndex}` : ''}`,
};

/**
 * Converts GitHub Flavored Markdown. HTML in it is escaped and shown as text, and unsafe addresses are removed. The
 * same input always gives the same output.
 */
export function markdownBody(markdown: string): string {
  return (
    toHtml(toHast(parseMarkdown(markdown), OPTIONS))
      // The kit makes a wide table scroll in this container. Text is escaped, so each match is a real tag.
      .replaceAll('<table>', '<div class="table-container">\n<table>')
      .replaceAll('</table>', '</table>\n</div>')
      // The checkboxes of a task list have no label element.
      .replaceAll('<input type="checkbox"', '<input type="checkbox" aria-label="Erledigt"')
  );
}
