import { plainMentions } from '@norv/shared/messages/mentions';
import type { Message } from '@norv/shared/records/message';

/**
 * Returns a message as text and, for an agent's answer, also as HTML, which mail and office programs paste with its
 * formatting. The HTML is taken from the rendered answer, which stands beside the given element.
 */
export function messageCopy(
  { author, text }: Message,
  beside: Element | null,
): [text: string, html?: string] {
  const answer = author === 'agent' && beside?.parentElement?.querySelector('.ui-prose');
  if (!answer) return [plainMentions(text)];
  const copy = answer.cloneNode(true) as Element;
  // Links to colleagues and footnotes lead nowhere outside this page.
  for (const link of copy.querySelectorAll('a[href^="#"]')) link.replaceWith(...link.childNodes);
  // The lines of a table come from this page's style, which is not copied.
  for (const table of copy.querySelectorAll('table')) table.setAttribute('border', '1');
  return [plainMentions(text), copy.innerHTML];
}
